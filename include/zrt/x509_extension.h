/* The extensions of a certificate: all of them as they are, and the common ones as typed values. */
#ifndef ZRT_X509_EXTENSION_H
#define ZRT_X509_EXTENSION_H

#include "zrt/x509_name.h"

/* ---- Any extension. A list is the `Extensions` of a certificate, CRL or entry, or empty. ---- */

typedef struct zx509extcursor {
  zdercursor Items;
} zx509extcursor;

ZRT_API bool zrtX509ExtensionInit(const zx509cert* pCert, zx509extcursor* pCursor);
ZRT_API bool zrtX509ExtensionListInit(zbytesview tList, zx509extcursor* pCursor);
ZRT_API zx509result zrtX509ExtensionRead(zx509extcursor* pCursor, zx509ext* pExtension);

/* An absent extension is a NOT_FOUND error. */
ZRT_API bool zrtX509ExtensionFind(const zx509cert* pCert, const void* pOid, size_t iOidSize,
                                  zx509ext* pExtension);
ZRT_API bool zrtX509ExtensionListFind(zbytesview tList, const void* pOid, size_t iOidSize,
                                      zx509ext* pExtension);

/* ---- Typed values ---- */

typedef enum zx509keyusage {
  X509_USAGE_DIGITAL_SIGNATURE = 0x0001,
  X509_USAGE_CONTENT_COMMITMENT = 0x0002,
  X509_USAGE_KEY_ENCIPHERMENT = 0x0004,
  X509_USAGE_DATA_ENCIPHERMENT = 0x0008,
  X509_USAGE_KEY_AGREEMENT = 0x0010,
  X509_USAGE_CERT_SIGN = 0x0020,
  X509_USAGE_CRL_SIGN = 0x0040,
  X509_USAGE_ENCIPHER_ONLY = 0x0080,
  X509_USAGE_DECIPHER_ONLY = 0x0100
} zx509keyusage;

typedef struct zx509basicconstraints {
  bool CA;
  bool HasPathLimit;
  uint32 PathLimit;
} zx509basicconstraints;

typedef struct zx509oidcursor {
  zdercursor Items;
} zx509oidcursor;

/* Issuer and Serial come together, and name the certificate of the authority. */
typedef struct zx509authoritykeyid {
  bool HasKeyId;
  zbytesview KeyId;
  bool HasIssuer;
  zx509gencursor Issuer;
  bool HasSerial;
  zbytesview Serial; /* with its sign byte */
} zx509authoritykeyid;

/* X509_DONE when the certificate lacks the extension. A malformed one is an error; so are key
 * identifiers that are marked critical. */
ZRT_API zx509result zrtX509KeyUsage(const zx509cert* pCert, uint16* pUsage);
ZRT_API zx509result zrtX509BasicConstraints(const zx509cert* pCert,
                                            zx509basicconstraints* pConstraints);
ZRT_API zx509result zrtX509ExtendedKeyUsage(const zx509cert* pCert, zx509oidcursor* pPurposes);
ZRT_API zx509result zrtX509SubjectKeyId(const zx509cert* pCert, zbytesview* pKeyId);
ZRT_API zx509result zrtX509AuthorityKeyId(const zx509cert* pCert, zx509authoritykeyid* pIdentifier);
ZRT_API zx509result zrtX509SubjectAltName(const zx509cert* pCert, zx509gencursor* pNames);
ZRT_API zx509result zrtX509IssuerAltName(const zx509cert* pCert, zx509gencursor* pNames);
ZRT_API zx509result zrtX509NameConstraints(const zx509cert* pCert,
                                           zx509nameconstraints* pConstraints);

/* The same from an extension's value. */
ZRT_API bool zrtX509SubjectKeyIdParse(zbytesview tDer, zbytesview* pKeyId);
ZRT_API bool zrtX509AuthorityKeyIdParse(zbytesview tDer, zx509authoritykeyid* pIdentifier);

/* A SEQUENCE of 1 to 1,024 different object identifiers. */
ZRT_API bool zrtX509OidInit(zbytesview tDer, zx509oidcursor* pCursor);
ZRT_API zx509result zrtX509OidRead(zx509oidcursor* pCursor, zbytesview* pOid);

#endif
