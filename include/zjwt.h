/* JSON Web Tokens (RFC 7519) in the compact form of RFC 7515, and key sets (RFC 7517).
 *
 * Tokens and other texts that come back are freed with zrtFree, values with zrtValueRelease. All
 * functions are reentrant, and any number of threads may verify with one key or key set.
 *
 * A failure sets an error of kind STATE in the domain "zrt.jwt", or the allocator's. */
#ifndef ZJWT_H
#define ZJWT_H

#include "zrt/error.h"
#include "zrt/value.h"

#define ZJWT_VERSION_MAJOR 1
#define ZJWT_VERSION_MINOR 0
#define ZJWT_VERSION_PATCH 0

enum {
  ZJWT_ALG_INVALID = -1,
  ZJWT_ALG_NONE = 0, /* neither made nor accepted */
  ZJWT_ALG_HS256 = 1,
  ZJWT_ALG_HS384 = 2,
  ZJWT_ALG_HS512 = 3,
  ZJWT_ALG_RS256 = 4,
  ZJWT_ALG_RS384 = 5,
  ZJWT_ALG_RS512 = 6,
  ZJWT_ALG_ES256 = 7
};

enum {
  ZJWT_ERROR_ARGUMENT = 1,
  ZJWT_ERROR_MALFORMED = 2,
  ZJWT_ERROR_ALG_MISMATCH = 3, /* an unknown algorithm, or one that doesn't go with the key */
  ZJWT_ERROR_SIGNATURE = 4,
  ZJWT_ERROR_EXPIRED = 5,
  ZJWT_ERROR_NOT_YET = 6,
  ZJWT_ERROR_ISSUER = 7,
  ZJWT_ERROR_AUDIENCE = 8,
  ZJWT_ERROR_KEY_NOT_FOUND = 9,
  ZJWT_ERROR_PARSE = 10 /* of JSON or of a key */
};

/* The current error's code if it is this library's, else 0. Success leaves an older error. */
ZRT_API int zjwtLastError(void);

/* "HS256" to "ES256", or NULL. */
ZRT_API cstr zjwtAlgName(int iAlg);
/* The reverse, by exact match. Everything else is ZJWT_ALG_INVALID, "none" too. */
ZRT_API int zjwtAlgParse(cstr sName);

/* ---- Claims ---- */

/* "exp" and "nbf" are always checked if they are there, and must be integers. Passing no record is
 * the same as passing a zeroed one. */
typedef struct zjwtcheck {
  cstr Issuer;       /* NULL, or what "iss" must be */
  cstr Audience;     /* NULL, or what "aud" must be or, as an array, hold */
  int64 NowOverride; /* if positive, the time in seconds since 1970 to use instead of the clock's */
  int32 ClockLeeway; /* seconds of tolerance for "exp" and "nbf" */
} zjwtcheck;

ZRT_API void zjwtCheckInit(zjwtcheck* pCheck);
ZRT_API ZRT_NODISCARD bool zjwtClaimsValid(const zvalue* pClaims, const zjwtcheck* pCheck);
/* Copies a string claim with a terminator, cutting what doesn't fit. False for one that has a zero
 * byte itself. Never sets an error. */
ZRT_API bool zjwtClaimString(const zvalue* pClaims, cstr sName, char* sOutput, size_t iCapacity);

/* ---- Signing ---- */

typedef struct zjwtconfig {
  int Alg;
  /* For HS a secret that isn't empty. For RS and ES an unencrypted private key as PEM: PKCS#8,
   * PKCS#1 or SEC 1. */
  cstr KeyPem;
  cstr KeyId;        /* the header's "kid", of up to 255 bytes; like the other texts optional */
  cstr Issuer;       /* "iss" */
  cstr Audience;     /* "aud" */
  cstr Subject;      /* "sub" */
  int ExpireSeconds; /* unless 0, "exp" lies so far from now */
  cstr Jti;          /* "jti" */
} zjwtconfig;

/* HS256, and nothing else set. */
ZRT_API void zjwtConfigInit(zjwtconfig* pConfig);
/* Writes the configured claims and "iat" into `pClaims`, an object, where they stay even if the
 * signing then fails. */
ZRT_API str zjwtSign(const zjwtconfig* pConfig, zvalue* pClaims);

/* zjwtSign with only Alg, KeyPem and ExpireSeconds. */
ZRT_API str zjwtHs256(zvalue* pClaims, cstr sSecret, int iExpireSeconds);
ZRT_API str zjwtHs384(zvalue* pClaims, cstr sSecret, int iExpireSeconds);
ZRT_API str zjwtHs512(zvalue* pClaims, cstr sSecret, int iExpireSeconds);
ZRT_API str zjwtRs256(zvalue* pClaims, cstr sPrivatePem, int iExpireSeconds);
ZRT_API str zjwtRs384(zvalue* pClaims, cstr sPrivatePem, int iExpireSeconds);
ZRT_API str zjwtRs512(zvalue* pClaims, cstr sPrivatePem, int iExpireSeconds);
ZRT_API str zjwtEs256(zvalue* pClaims, cstr sPrivatePem, int iExpireSeconds);

/* ---- Reading without any check: anybody can have written what these return ---- */

/* The claims. `pAlg` may be NULL, and is left alone if the header can't be read or names none. */
ZRT_API zvalue* zjwtDecode(cstr sToken, int* pAlg);
/* The header. Both outputs may be NULL. `*pKeyId` is a new text, or NULL without a "kid". */
ZRT_API zvalue* zjwtDecodeHeader(cstr sToken, int* pAlg, str* pKeyId);

/* ---- Verifying ----
 *
 * These return the claims if both they and the signature pass. The claims are checked first, so
 * ZJWT_ERROR_EXPIRED and its like don't say that a token is genuine. The token names its algorithm,
 * but is refused if that is of another family than the key. */

/* `sKey` is a public key if it is PEM, else a secret, which must not be empty. */
ZRT_API ZRT_NODISCARD zvalue* zjwtVerify(cstr sToken, cstr sKey, const zjwtcheck* pCheck);

/* An RSA or P-256 public key, read once from a "PUBLIC KEY" or "RSA PUBLIC KEY" block. */
typedef struct zjwtkey zjwtkey;

ZRT_API zjwtkey* zjwtKeyParse(cstr sPublicPem);
ZRT_API void zjwtKeyFree(zjwtkey* pKey);
ZRT_API ZRT_NODISCARD zvalue* zjwtVerifyKey(cstr sToken, const zjwtkey* pKey,
                                            const zjwtcheck* pCheck);

typedef struct zjwtjwks zjwtjwks;

/* The document may list up to 16 keys. All but well-formed RSA and P-256 keys are skipped, and so
 * are those with a "kid" of more than 127 bytes; the set may end up empty. */
ZRT_API zjwtjwks* zjwtJwksParse(cstr sJson);
ZRT_API void zjwtJwksFree(zjwtjwks* pSet);
/* Uses the first key with the token's "kid". If the token has none, it is the first key that isn't
 * marked as one for encryption. */
ZRT_API ZRT_NODISCARD zvalue* zjwtVerifyJwks(cstr sToken, const zjwtjwks* pSet,
                                             const zjwtcheck* pCheck);

#endif
