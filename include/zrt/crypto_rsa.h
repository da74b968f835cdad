/* RSA (RFC 8017): the raw operations, and signatures after PKCS#1 v1.5 and PSS.
 *
 * Keys are views of the caller's big-endian numbers. They are checked on every call and only read,
 * so threads may share them. A private operation is blinded, takes constant time, verifies its
 * result before it writes it, and needs about 26 KiB of stack.
 *
 * An unusable key gives a VALUE error with ZCRYPTO_ERROR_KEY, as does any failure of the raw
 * operations. The signature functions report everything else, NULL arguments too, as PROTOCOL with
 * ZCRYPTO_ERROR_SIGNATURE. */
#ifndef ZRT_CRYPTO_RSA_H
#define ZRT_CRYPTO_RSA_H

#include "zrt/crypto_core.h"

#define ZRT_RSA_MODULUS_MIN_SIZE 128u
#define ZRT_RSA_MAX_MODULUS_SIZE 1024u

/* For zrtRsaPssVerify: a salt of whatever length the signature has. */
#define ZRT_RSA_PSS_SALT_ANY SIZE_MAX

typedef struct zrsapublickey {
  const void* Modulus; /* odd, without a leading zero byte */
  size_t ModulusSize;
  const void* Exponent; /* odd and at least 3, in no more bytes than the modulus */
  size_t ExponentSize;
} zrsapublickey;

/* Has either all five values from Prime1 on, or none of them and PrivateExponent, which is much
 * slower. An absent value has both a NULL pointer and the size 0. With their leading zero bytes,
 * the five may each have up to 513 bytes, and PrivateExponent as many as the modulus. */
typedef struct zrsaprivatekey {
  zrsapublickey Public;
  const void* PrivateExponent; /* d */
  size_t PrivateExponentSize;
  const void* Prime1; /* p; neither prime has more than half the modulus's bytes, rounded up */
  size_t Prime1Size;
  const void* Prime2; /* q */
  size_t Prime2Size;
  const void* Exponent1; /* d mod (p - 1) */
  size_t Exponent1Size;
  const void* Exponent2; /* d mod (q - 1) */
  size_t Exponent2Size;
  const void* Coefficient; /* 1/q mod p */
  size_t CoefficientSize;
} zrsaprivatekey;

/* Raise a number below the modulus to the public or the private exponent, without any padding.
 * Input and output have ModulusSize bytes and may be the same buffer. */
ZRT_API bool zrtRsaPublic(const zrsapublickey* pKey, const void* pInput, size_t iInputSize,
                          void* pOutput);
ZRT_API bool zrtRsaPrivate(const zrsaprivatekey* pKey, const void* pInput, size_t iInputSize,
                           void* pOutput);

/* ---- Signatures ----
 *
 * `pHash` is the message's digest under `iHash`: SHA-1, SHA-224, SHA-256, SHA-384 or SHA-512. A
 * signature has ModulusSize bytes. Verification accepts only the encoding that signing makes. */

ZRT_API bool zrtRsaPkcs1Sign(const zrsaprivatekey* pKey, zcryptohash iHash, const void* pHash,
                             void* pSignature);
ZRT_API ZRT_NODISCARD bool zrtRsaPkcs1Verify(const zrsapublickey* pKey, zcryptohash iHash,
                                             const void* pHash, const void* pSignature,
                                             size_t iSignatureSize);

/* `iMaskHash`, one of the same five, is the hash of MGF1. The first form draws a salt as long as
 * the digest; the second takes the caller's, which may be empty. */
ZRT_API bool zrtRsaPssSign(const zrsaprivatekey* pKey, zcryptohash iHash, zcryptohash iMaskHash,
                           const void* pHash, void* pSignature);
ZRT_API bool zrtRsaPssSignSalt(const zrsaprivatekey* pKey, zcryptohash iHash, zcryptohash iMaskHash,
                               const void* pSalt, size_t iSaltSize, const void* pHash,
                               void* pSignature);
/* A caller that takes `iSaltSize` from outside must not let it be ZRT_RSA_PSS_SALT_ANY. */
ZRT_API ZRT_NODISCARD bool zrtRsaPssVerify(const zrsapublickey* pKey, zcryptohash iHash,
                                           zcryptohash iMaskHash, size_t iSaltSize,
                                           const void* pHash, const void* pSignature,
                                           size_t iSignatureSize);

#endif
