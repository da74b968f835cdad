/* Elliptic curves: key agreement on P-256, P-384, X25519 and X448, and signatures with ECDSA and
 * Ed25519.
 *
 * Keys, points and signatures are byte strings of the fixed sizes below. Any buffers may overlap,
 * except the two outputs of a KeyPair function, which draws from the system's random source. A
 * failing call writes nothing. Private keys are handled in constant time. The first call on a curve
 * builds a table that all threads then share, which takes less than a millisecond. */
#ifndef ZRT_CRYPTO_CURVE_H
#define ZRT_CRYPTO_CURVE_H

#include "zrt/crypto_core.h"

/* ---- P-256 and P-384 ----
 *
 * A private key or scalar is big-endian, above 0 and below the group's order. A public key or point
 * is 04, X, Y and lies on the curve. A shared secret is the X of the product. Anything else gives a
 * PROTOCOL error with ZCRYPTO_ERROR_KEY, or from Shared with ZCRYPTO_ERROR_KEY_AGREEMENT. */

#define ZRT_P256_PRIVATE_SIZE 32u
#define ZRT_P256_PUBLIC_SIZE 65u
#define ZRT_P256_SHARED_SIZE 32u
#define ZRT_P384_PRIVATE_SIZE 48u
#define ZRT_P384_PUBLIC_SIZE 97u
#define ZRT_P384_SHARED_SIZE 48u

/* An invalid point is no error. */
ZRT_API ZRT_NODISCARD bool zrtP256Valid(const void* pPublic);
ZRT_API bool zrtP256Multiply(const void* pScalar, const void* pPoint, void* pOutput);
/* Fails when the sum is the point at infinity. */
ZRT_API bool zrtP256Add(const void* pLeft, const void* pRight, void* pOutput);
ZRT_API bool zrtP256Public(const void* pPrivate, void* pPublic);
ZRT_API bool zrtP256Shared(const void* pPrivate, const void* pPeerPublic, void* pShared);
ZRT_API bool zrtP256KeyPair(void* pPrivate, void* pPublic);

ZRT_API ZRT_NODISCARD bool zrtP384Valid(const void* pPublic);
ZRT_API bool zrtP384Multiply(const void* pScalar, const void* pPoint, void* pOutput);
ZRT_API bool zrtP384Add(const void* pLeft, const void* pRight, void* pOutput);
ZRT_API bool zrtP384Public(const void* pPrivate, void* pPublic);
ZRT_API bool zrtP384Shared(const void* pPrivate, const void* pPeerPublic, void* pShared);
ZRT_API bool zrtP384KeyPair(void* pPrivate, void* pPublic);

/* ---- ECDSA ----
 *
 * A raw signature is r and s, each as long as a private key; the DER form is a SEQUENCE of the two
 * INTEGERs. A bad signature or public key gives a PROTOCOL error with ZCRYPTO_ERROR_SIGNATURE. */

#define ZRT_ECDSA_P256_SIGNATURE_SIZE 64u
#define ZRT_ECDSA_P384_SIGNATURE_SIZE 96u
#define ZRT_ECDSA_P256_DER_MAX_SIZE 72u
#define ZRT_ECDSA_P384_DER_MAX_SIZE 104u

/* `iScalarSize` is 1 to 66. `*pSize` gets the size of the encoding, also when it doesn't fit, which
 * is a RANGE error. NULL with a capacity of 0 asks for the size alone. */
ZRT_API bool zrtEcdsaDerEncode(const void* pRaw, size_t iScalarSize, void* pDer, size_t iCapacity,
                               size_t* pSize);
/* Accepts only the shortest encoding, with nothing after it. */
ZRT_API bool zrtEcdsaDerDecode(const void* pDer, size_t iDerSize, void* pRaw, size_t iScalarSize);

/* `pHash` is a digest under `Hash`: SHA-256, SHA-384 or SHA-512, others being UNSUPPORTED. Signing
 * is deterministic (RFC 6979) and yields the lower of the two possible s. The DER forms treat their
 * output as zrtEcdsaDerEncode does. */
ZRT_API bool zrtEcdsaP256Sign(zcryptohash Hash, const void* pHash, const void* pPrivate,
                              void* pSignature);
ZRT_API bool zrtEcdsaP256SignDer(zcryptohash Hash, const void* pHash, const void* pPrivate,
                                 void* pDer, size_t iCapacity, size_t* pSize);
ZRT_API bool zrtEcdsaP384Sign(zcryptohash Hash, const void* pHash, const void* pPrivate,
                              void* pSignature);
ZRT_API bool zrtEcdsaP384SignDer(zcryptohash Hash, const void* pHash, const void* pPrivate,
                                 void* pDer, size_t iCapacity, size_t* pSize);

/* These take a digest of any size but 0, and either s. */
ZRT_API ZRT_NODISCARD bool zrtEcdsaP256Verify(const void* pHash, size_t iHashSize,
                                              const void* pSignature, const void* pPublic);
ZRT_API ZRT_NODISCARD bool zrtEcdsaP256VerifyDer(const void* pHash, size_t iHashSize,
                                                 const void* pDer, size_t iDerSize,
                                                 const void* pPublic);
ZRT_API ZRT_NODISCARD bool zrtEcdsaP384Verify(const void* pHash, size_t iHashSize,
                                              const void* pSignature, const void* pPublic);
ZRT_API ZRT_NODISCARD bool zrtEcdsaP384VerifyDer(const void* pHash, size_t iHashSize,
                                                 const void* pDer, size_t iDerSize,
                                                 const void* pPublic);

/* ---- X25519 and X448 (RFC 7748) ----
 *
 * Any bytes are a private key and any are a point. Shared is the plain function, except that it
 * refuses a result of all zeros with PROTOCOL and ZCRYPTO_ERROR_KEY_AGREEMENT. KeyPair writes its
 * private key clamped. */

#define ZRT_X25519_PRIVATE_SIZE 32u
#define ZRT_X25519_PUBLIC_SIZE 32u
#define ZRT_X25519_SHARED_SIZE 32u
#define ZRT_X448_PRIVATE_SIZE 56u
#define ZRT_X448_PUBLIC_SIZE 56u
#define ZRT_X448_SHARED_SIZE 56u

ZRT_API bool zrtX25519(const void* pScalar, const void* pPoint, void* pOutput);
ZRT_API bool zrtX25519Public(const void* pPrivate, void* pPublic);
ZRT_API bool zrtX25519Shared(const void* pPrivate, const void* pPeerPublic, void* pShared);
ZRT_API bool zrtX25519KeyPair(void* pPrivate, void* pPublic);

ZRT_API bool zrtX448(const void* pScalar, const void* pPoint, void* pOutput);
ZRT_API bool zrtX448Public(const void* pPrivate, void* pPublic);
ZRT_API bool zrtX448Shared(const void* pPrivate, const void* pPeerPublic, void* pShared);
ZRT_API bool zrtX448KeyPair(void* pPrivate, void* pPublic);

/* ---- Ed25519 (RFC 8032) ---- */

#define ZRT_ED25519_SEED_SIZE 32u
#define ZRT_ED25519_PUBLIC_SIZE 32u
#define ZRT_ED25519_SIGNATURE_SIZE 64u
#define ZRT_ED25519_PREHASH_SIZE 64u
#define ZRT_ED25519_CONTEXT_MAX_SIZE 255u

/* A signature made in one mode fails in the others. */
typedef enum zed25519mode {
  ZED25519_PURE = 0,    /* takes no context */
  ZED25519_CONTEXT = 1, /* Ed25519ctx; the context may be empty */
  ZED25519_PREHASH = 2  /* Ed25519ph; the message is the SHA-512 digest of the real one */
} zed25519mode;

/* A seed expanded for signing. Signing only reads it, so threads may share it. */
typedef struct zed25519key {
  uint8 Scalar[32];
  uint8 Prefix[32];
  uint8 Public[ZRT_ED25519_PUBLIC_SIZE];
  uint32 Guard;
} zed25519key;

ZRT_API bool zrtEd25519KeyInit(zed25519key* pKey, const void* pSeed);
/* Wipes the key, after which signing gives the STATE error. NULL is ignored. */
ZRT_API void zrtEd25519KeyClear(zed25519key* pKey);
ZRT_API bool zrtEd25519Public(const void* pSeed, void* pPublic);
ZRT_API bool zrtEd25519KeyPair(void* pSeed, void* pPublic);

/* Sign and SignKey use the pure mode; Sign expands its seed each time. */
ZRT_API bool zrtEd25519Sign(const void* pSeed, const void* pMessage, size_t iMessageSize,
                            void* pSignature);
ZRT_API bool zrtEd25519SignKey(const zed25519key* pKey, const void* pMessage, size_t iMessageSize,
                               void* pSignature);
ZRT_API bool zrtEd25519SignMode(const zed25519key* pKey, zed25519mode eMode, const void* pContext,
                                size_t iContextSize, const void* pMessage, size_t iMessageSize,
                                void* pSignature);

/* Strict: every encoding must be canonical, and the public key a point of the prime order (else
 * VALUE with ZCRYPTO_ERROR_KEY). A bad signature gives PROTOCOL with ZCRYPTO_ERROR_SIGNATURE. */
ZRT_API ZRT_NODISCARD bool zrtEd25519Verify(const void* pPublic, const void* pMessage,
                                            size_t iMessageSize, const void* pSignature);
ZRT_API ZRT_NODISCARD bool zrtEd25519VerifyMode(const void* pPublic, zed25519mode eMode,
                                                const void* pContext, size_t iContextSize,
                                                const void* pMessage, size_t iMessageSize,
                                                const void* pSignature);

#endif
