/* What a TLS server proves itself with: a chain of certificates and the key of its leaf.
 *
 * An identity never changes and is reference counted, so threads and sessions may share it. It
 * copies what it is made from, and wipes its key when the last reference goes. Errors have the code
 * ZTLS_ERROR_IDENTITY. */
#ifndef ZRT_TLS_IDENTITY_H
#define ZRT_TLS_IDENTITY_H

#include "zrt/tls_registry.h"
#include "zrt/x509_cert.h"

typedef struct ztlsidentity ztlsidentity;

/* The certificates are DER, in the order of sending with the leaf first. The key is unencrypted DER
 * and must be the leaf's. Besides PKCS#8, it may be:
 *   RSA           PKCS#1. It has two primes and 1024 to 8192 bits; the leaf may be RSA-PSS.
 *   P-256, P-384  SEC 1, or the bare scalar.
 *   Ed25519       the seed, bare or in an OCTET STRING. */
ZRT_API ztlsidentity* zrtTlsIdentityRsa(const zbytesview* pCertificates, size_t iCount,
                                        zbytesview tPrivateKey);
ZRT_API ztlsidentity* zrtTlsIdentityP256(const zbytesview* pCertificates, size_t iCount,
                                         zbytesview tPrivateKey);
ZRT_API ztlsidentity* zrtTlsIdentityP384(const zbytesview* pCertificates, size_t iCount,
                                         zbytesview tPrivateKey);
ZRT_API ztlsidentity* zrtTlsIdentityEd25519(const zbytesview* pCertificates, size_t iCount,
                                            zbytesview tPrivateKey);

/* For a key that is kept elsewhere. Several threads may run the callbacks at once. */
typedef struct ztlsidentityconfig {
  const zbytesview* Certificates;
  size_t CertificateCount;
  ztlsidentitytype Type; /* of the leaf's key */
  /* Optional: narrows the schemes that go with the type. */
  bool (*Supports)(ptr pContext, ztlsversion eVersion, ztlssignature eScheme);
  /* Hashes, signs and encodes as the scheme says. With a NULL output it only stores the exact size.
   * When it fails it writes nothing. */
  bool (*Sign)(ptr pContext, ztlsversion eVersion, ztlssignature eScheme, zbytesview tMessage,
               void* pOutput, size_t iCapacity, size_t* pSize);
  /* Optional: runs when the last reference goes, and not if creation fails. */
  void (*Release)(ptr pContext);
  ptr Context;
} ztlsidentityconfig;

ZRT_API ztlsidentity* zrtTlsIdentityCreate(const ztlsidentityconfig* pConfig);

ZRT_API ztlsidentity* zrtTlsIdentityRetain(const ztlsidentity* pIdentity);
/* NULL is ignored. */
ZRT_API void zrtTlsIdentityRelease(ztlsidentity* pIdentity);

/* The views are valid while a reference is held. */
ZRT_API ztlsidentitytype zrtTlsIdentityType(const ztlsidentity* pIdentity);
ZRT_API size_t zrtTlsIdentityCertificateCount(const ztlsidentity* pIdentity);
ZRT_API bool zrtTlsIdentityCertificate(const ztlsidentity* pIdentity, size_t iIndex,
                                       zbytesview* pCertificate);
ZRT_API bool zrtTlsIdentityPublicKey(const ztlsidentity* pIdentity, zx509pubkey* pKey);

/* "No" is not an error. */
ZRT_API bool zrtTlsIdentityCanSign(const ztlsidentity* pIdentity, ztlsversion eVersion,
                                   ztlssignature eScheme);
/* Signs the whole message, not its digest. NULL with a capacity of 0 asks for the exact size, which
 * for ECDSA costs as much as signing: 1,024 bytes hold any signature of a built-in key. */
ZRT_API bool zrtTlsIdentitySign(const ztlsidentity* pIdentity, ztlsversion eVersion,
                                ztlssignature eScheme, zbytesview tMessage, void* pOutput,
                                size_t iCapacity, size_t* pSize);

#endif
