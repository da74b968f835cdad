/* Certificates, their public keys and their signatures; and what all of X.509 shares.
 *
 * - Parsing allocates nothing. Records and cursors are plain values that point into the caller's
 *   DER, which must outlive them. Any number of threads may read them.
 * - An input is exactly one canonical DER value. An object identifier is its content bytes.
 * - Only success writes an output or moves a cursor.
 * - Errors have the domain "zrt.x509". Malformed or untrustworthy input is PROTOCOL, with
 *   "offset=…" as data where that is known and the error of a lower layer as cause. */
#ifndef ZRT_X509_CERT_H
#define ZRT_X509_CERT_H

#include "zrt/asn1.h"
#include "zrt/time.h"

typedef enum zx509error {
  X509_ERROR_DER = 1,
  X509_ERROR_CERTIFICATE = 2,
  X509_ERROR_VERSION = 3,
  X509_ERROR_SERIAL = 4,
  X509_ERROR_ALGORITHM = 5,
  X509_ERROR_NAME = 6,
  X509_ERROR_TIME = 7,
  X509_ERROR_PUBLIC_KEY = 8,
  X509_ERROR_EXTENSION = 9,
  X509_ERROR_DUPLICATE_EXTENSION = 10,
  X509_ERROR_SIGNATURE = 11,
  X509_ERROR_NOT_FOUND = 12,
  X509_ERROR_GENERAL_NAME = 13,
  X509_ERROR_OID_LIST = 14,
  X509_ERROR_KEY_USAGE = 15,
  X509_ERROR_BASIC_CONSTRAINTS = 16,
  X509_ERROR_EXTENDED_KEY_USAGE = 17,
  X509_ERROR_KEY_IDENTIFIER = 18,
  X509_ERROR_DNS_NAME = 19,
  X509_ERROR_IDENTITY = 20,
  X509_ERROR_SIGNATURE_ALGORITHM = 21,
  X509_ERROR_TRUST_ANCHOR = 22,
  X509_ERROR_ISSUER = 23,
  X509_ERROR_PATH = 24,
  X509_ERROR_PATH_CONSTRAINT = 25,
  X509_ERROR_CRITICAL_EXTENSION = 26,
  X509_ERROR_PURPOSE = 27,
  X509_ERROR_PATH_BUILD = 28,
  X509_ERROR_TRUST_STORE = 29,
  X509_ERROR_TRUST_STORE_FILE = 30,
  X509_ERROR_TRUST_STORE_SYSTEM = 31,
  X509_ERROR_CRL = 32,
  X509_ERROR_CRL_ENTRY = 33,
  X509_ERROR_CRL_NUMBER = 34,
  X509_ERROR_CRL_ISSUING_POINT = 35,
  X509_ERROR_CRL_REASON = 36,
  X509_ERROR_CRL_INVALIDITY_DATE = 37,
  X509_ERROR_CRL_CERTIFICATE_ISSUER = 38,
  X509_ERROR_DISTRIBUTION_POINT = 39,
  X509_ERROR_CRL_POLICY = 40,
  X509_ERROR_CRL_SCOPE = 41,
  X509_ERROR_CRL_DELTA = 42,
  X509_ERROR_REVOCATION = 43,
  X509_ERROR_NAME_CONSTRAINTS = 44
} zx509error;

/* Compare it with its constants: in a condition, X509_ERROR would count as true. */
typedef enum zx509result {
  X509_ERROR = -1,
  X509_DONE = 0, /* the end of a list, absent, or no match; no error is set */
  X509_VALUE = 1
} zx509result;

/* ---- Certificates ---- */

typedef enum zx509version {
  X509_VERSION_1 = 1,
  X509_VERSION_2 = 2,
  X509_VERSION_3 = 3
} zx509version;

typedef struct zx509algorithm {
  zbytesview Raw;
  zbytesview Oid;
  zbytesview Parameters; /* their whole encoding */
  bool HasParameters;
} zx509algorithm;

/* Views are whole encodings unless noted, and empty for what is absent. */
typedef struct zx509cert {
  zbytesview Raw;
  zbytesview Tbs; /* what the signature covers */
  zx509version Version;
  zbytesview Serial; /* the INTEGER's content, with its sign byte */
  zx509algorithm TbsSignature;
  zbytesview Issuer;
  ztime NotBefore;
  ztime NotAfter;
  zbytesview Subject;
  zbytesview SubjectPublicKeyInfo;
  zbytesview IssuerUniqueId; /* the bits */
  uint8 IssuerUniqueIdUnusedBits;
  zbytesview SubjectUniqueId; /* the bits */
  uint8 SubjectUniqueIdUnusedBits;
  zbytesview Extensions; /* the SEQUENCE */
  zx509algorithm SignatureAlgorithm;
  zbytesview Signature; /* the bits */
} zx509cert;

typedef struct zx509ext {
  zbytesview Raw;
  zbytesview Oid;
  bool Critical;
  zbytesview Value; /* the DER inside the OCTET STRING */
} zx509ext;

/* Checks the structure, with at most 1,024 extensions. It neither verifies the signature nor looks
 * at the clock, and lets unknown extensions and algorithms pass. */
ZRT_API ZRT_NODISCARD bool zrtX509Parse(const void* pDer, size_t iSize, zx509cert* pCert);
/* Both ends of the period count. A time outside it is no error. */
ZRT_API ZRT_NODISCARD bool zrtX509ValidAt(const zx509cert* pCert, ztime iTime);
/* A UTCTime or GeneralizedTime, in whole seconds and ending in Z. */
ZRT_API bool zrtX509TimeParse(zbytesview tDer, ztime* pTime);
ZRT_API bool zrtX509AlgorithmParse(zbytesview tDer, zx509algorithm* pAlgorithm);

/* ---- Public keys ---- */

/* What a certificate declares, whether or not signatures by it can be verified. */
typedef enum zx509keytype {
  X509_KEY_UNKNOWN = 0,
  X509_KEY_RSA = 1,
  X509_KEY_RSA_PSS = 2,
  X509_KEY_EC = 3,
  X509_KEY_ED25519 = 4,
  X509_KEY_ED448 = 5,
  X509_KEY_X25519 = 6,
  X509_KEY_X448 = 7
} zx509keytype;

typedef enum zx509curve {
  X509_CURVE_UNKNOWN = 0,
  X509_CURVE_P256 = 1,
  X509_CURVE_P384 = 2,
  X509_CURVE_P521 = 3
} zx509curve;

typedef struct zx509pubkey {
  zx509keytype Type;
  zx509curve Curve; /* of an EC key */
  zx509algorithm Algorithm;
  zbytesview Key;     /* the bits of subjectPublicKey; on a known curve an uncompressed point */
  zbytesview Modulus; /* of an RSA key, without a sign byte */
  zbytesview Exponent;
} zx509pubkey;

ZRT_API bool zrtX509PublicKey(const zx509cert* pCert, zx509pubkey* pKey);

/* ---- Signatures ---- */

/* The same numbers as zcryptohash. */
typedef enum zx509hash {
  X509_HASH_NONE = 0,
  X509_HASH_SHA1 = 1,
  X509_HASH_SHA224 = 2,
  X509_HASH_SHA256 = 3,
  X509_HASH_SHA384 = 4,
  X509_HASH_SHA512 = 5
} zx509hash;

typedef enum zx509signaturetype {
  X509_SIGNATURE_RSA_PKCS1 = 1,
  X509_SIGNATURE_RSA_PSS = 2,
  X509_SIGNATURE_ECDSA = 3, /* on the curve of the key */
  X509_SIGNATURE_ED25519 = 4,
  X509_SIGNATURE_ED448 = 5
} zx509signaturetype;

typedef struct zx509signature {
  zx509signaturetype Type;
  zx509hash Hash; /* none for Ed25519 and Ed448 */
  /* Zero except for RSA-PSS: */
  zx509hash MaskHash;
  size_t SaltSize;
  uint32 Trailer; /* 1 */
} zx509signature;

/* X509_DONE for an algorithm that isn't known. */
ZRT_API zx509result zrtX509SignatureParse(const zx509algorithm* pAlgorithm,
                                          zx509signature* pScheme);

/* These check the mathematics and apply no policy: SHA-1 is accepted. A wrong signature, or a key
 * that doesn't go with it, is a PROTOCOL error. Ed448, curves other than P-256 and P-384, RSA
 * exponents beyond 256 bits and unknown algorithms are UNSUPPORTED. */
ZRT_API ZRT_NODISCARD bool zrtX509SignatureVerify(const zx509signature* pScheme,
                                                  zbytesview tContent, zbytesview tSignature,
                                                  const zx509pubkey* pKey);
ZRT_API ZRT_NODISCARD bool zrtX509CertificateVerifyKey(const zx509cert* pCert,
                                                       const zx509pubkey* pKey);
ZRT_API ZRT_NODISCARD bool zrtX509CertificateVerify(const zx509cert* pCert,
                                                    const zx509cert* pIssuer);

#endif
