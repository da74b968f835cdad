/* Trust stores: copies of trusted certificates, each held once, and their anchors.
 *
 * A store has no lock: many threads may read it, or one may add to it. Adding invalidates the
 * pointers and sources that it has given out, but not the views in those records. */
#ifndef ZRT_X509_STORE_H
#define ZRT_X509_STORE_H

#include "zrt/x509_path.h"

typedef struct zx509store zx509store;

ZRT_API zx509store* zrtX509StoreCreate(void);
/* A new store after zrtX509StoreAddSystem. */
ZRT_API zx509store* zrtX509StoreSystem(void);
/* NULL is ignored. */
ZRT_API void zrtX509StoreFree(zx509store* pStore);

/* X509_DONE when the store has these bytes already. */
ZRT_API zx509result zrtX509StoreAdd(zx509store* pStore, const void* pDer, size_t iSize);

/* These add all or nothing. `pAdded`, which may be NULL, gets the number of new certificates. */

/* Every CERTIFICATE block, of which there must be one. */
ZRT_API bool zrtX509StoreAddPem(zx509store* pStore, cstr sText, size_t iSize, size_t* pAdded);
/* PEM, or one certificate in DER. */
ZRT_API bool zrtX509StoreAddFile(zx509store* pStore, cstr sPath, size_t* pAdded);
/* Reads the system's bundle of roots afresh, or the file that SSL_CERT_FILE names, and skips the
 * certificates that it can't use. Without the file, or without any root, it fails with NOT_FOUND.
 */
ZRT_API bool zrtX509StoreAddSystem(zx509store* pStore, size_t* pAdded);

/* In the order of adding. */
ZRT_API size_t zrtX509StoreCount(const zx509store* pStore);
ZRT_API const zx509cert* zrtX509StoreCertificate(const zx509store* pStore, size_t iIndex);
ZRT_API const zx509anchor* zrtX509StoreAnchor(const zx509store* pStore, size_t iIndex);

/* The caller's candidates and the store's anchors, for zrtX509PathBuild. An empty store is a STATE
 * error. */
ZRT_API bool zrtX509StoreSource(const zx509store* pStore, const zx509cert* const* ppIssuers,
                                size_t iIssuerCount, zx509pathsource* pSource);

#endif
