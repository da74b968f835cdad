/* Hashes, HMAC and key derivation, under the rules of zrt/crypto_core.h. A state belongs to one
 * thread at a time. It has no Clear: use zrtSecureZero on one that has seen a secret. */
#ifndef ZRT_CRYPTO_HASH_H
#define ZRT_CRYPTO_HASH_H

#include "zrt/crypto_core.h"

/* ---- Hashes: MD5 (RFC 1321, for old protocols only), SHA-1 and SHA-2 (FIPS 180-4) ----
 *
 * A message has fewer than 2^61 bytes, or 2^125 with 128-byte blocks. A digest may overlap the
 * data. */

#define ZRT_MD5_BLOCK_SIZE 64u
#define ZRT_SHA1_BLOCK_SIZE 64u
#define ZRT_SHA224_BLOCK_SIZE 64u
#define ZRT_SHA256_BLOCK_SIZE 64u
#define ZRT_SHA384_BLOCK_SIZE 128u
#define ZRT_SHA512_BLOCK_SIZE 128u
#define ZRT_SHA512_256_BLOCK_SIZE 128u

/* Size counts the bytes so far; the last BufferSize of them wait in Buffer for a whole block. */
typedef struct zmd5 {
  uint32 State[4];
  uint64 Size;
  uint8 Buffer[ZRT_MD5_BLOCK_SIZE];
  uint32 Guard;
  uint32 BufferSize;
} zmd5;

typedef struct zsha1 {
  uint32 State[5];
  uint64 Size;
  uint8 Buffer[ZRT_SHA1_BLOCK_SIZE];
  uint32 Guard;
  uint32 BufferSize;
} zsha1;

typedef struct zsha256 {
  uint32 State[8];
  uint64 Size;
  uint8 Buffer[ZRT_SHA256_BLOCK_SIZE];
  uint32 Guard;
  uint32 BufferSize;
} zsha256;

typedef struct zsha512 {
  uint64 State[8];
  uint64 SizeLow;
  uint64 SizeHigh;
  uint8 Buffer[ZRT_SHA512_BLOCK_SIZE];
  uint32 Guard;
  uint32 BufferSize;
} zsha512;

typedef zsha256 zsha224;
typedef zsha512 zsha384;
typedef zsha512 zsha512_256;

ZRT_API void zrtMd5Init(zmd5* pState);
ZRT_API bool zrtMd5Update(zmd5* pState, const void* pData, size_t iSize);
ZRT_API bool zrtMd5Final(const zmd5* pState, void* pDigest);
ZRT_API bool zrtMd5(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha1Init(zsha1* pState);
ZRT_API bool zrtSha1Update(zsha1* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha1Final(const zsha1* pState, void* pDigest);
ZRT_API bool zrtSha1(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha224Init(zsha224* pState);
ZRT_API bool zrtSha224Update(zsha224* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha224Final(const zsha224* pState, void* pDigest);
ZRT_API bool zrtSha224(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha256Init(zsha256* pState);
ZRT_API bool zrtSha256Update(zsha256* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha256Final(const zsha256* pState, void* pDigest);
ZRT_API bool zrtSha256(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha384Init(zsha384* pState);
ZRT_API bool zrtSha384Update(zsha384* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha384Final(const zsha384* pState, void* pDigest);
ZRT_API bool zrtSha384(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha512Init(zsha512* pState);
ZRT_API bool zrtSha512Update(zsha512* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha512Final(const zsha512* pState, void* pDigest);
ZRT_API bool zrtSha512(const void* pData, size_t iSize, void* pDigest);

ZRT_API void zrtSha512_256Init(zsha512_256* pState);
ZRT_API bool zrtSha512_256Update(zsha512_256* pState, const void* pData, size_t iSize);
ZRT_API bool zrtSha512_256Final(const zsha512_256* pState, void* pDigest);
ZRT_API bool zrtSha512_256(const void* pData, size_t iSize, void* pDigest);

/* Both hash with SHA-1, SHA-224, SHA-256, SHA-384 or SHA-512. For any other algorithm the first
 * fails with UNSUPPORTED, the second without an error. */
ZRT_API bool zrtCryptoHashDigest(zcryptohash eHash, zbytesview tData, void* pDigest, size_t* pSize);
ZRT_API bool zrtCryptoHashBuffer(zcryptohash eHash, const void* pData, size_t iSize, void* pDigest);

/* ---- HMAC (RFC 2104): a key of any size, and a MAC of the digest's size ---- */

typedef struct zhmacsha256 {
  zsha256 Inner;
  zsha256 Outer;
  uint32 Guard;
} zhmacsha256;

typedef struct zhmacsha512 {
  zsha512 Inner;
  zsha512 Outer;
  uint32 Guard;
} zhmacsha512;

typedef zhmacsha512 zhmacsha384;

ZRT_API bool zrtHmacSha256Init(zhmacsha256* pState, const void* pKey, size_t iKeySize);
ZRT_API bool zrtHmacSha256Update(zhmacsha256* pState, const void* pData, size_t iSize);
ZRT_API bool zrtHmacSha256Final(const zhmacsha256* pState, void* pMac);
ZRT_API bool zrtHmacSha256(const void* pKey, size_t iKeySize, const void* pData, size_t iSize,
                           void* pMac);

ZRT_API bool zrtHmacSha384Init(zhmacsha384* pState, const void* pKey, size_t iKeySize);
ZRT_API bool zrtHmacSha384Update(zhmacsha384* pState, const void* pData, size_t iSize);
ZRT_API bool zrtHmacSha384Final(const zhmacsha384* pState, void* pMac);
ZRT_API bool zrtHmacSha384(const void* pKey, size_t iKeySize, const void* pData, size_t iSize,
                           void* pMac);

ZRT_API bool zrtHmacSha512Init(zhmacsha512* pState, const void* pKey, size_t iKeySize);
ZRT_API bool zrtHmacSha512Update(zhmacsha512* pState, const void* pData, size_t iSize);
ZRT_API bool zrtHmacSha512Final(const zhmacsha512* pState, void* pMac);
ZRT_API bool zrtHmacSha512(const void* pKey, size_t iKeySize, const void* pData, size_t iSize,
                           void* pMac);

/* ---- HKDF (RFC 5869) ----
 *
 * Extract writes a key of the digest's size. Expand makes up to 255 times that size from it, into
 * an output that may overlap the key but not the info. The third function does both. */

ZRT_API bool zrtHkdfSha256Extract(const void* pSalt, size_t iSaltSize, const void* pIkm,
                                  size_t iIkmSize, void* pPrk);
ZRT_API bool zrtHkdfSha256Expand(const void* pPrk, size_t iPrkSize, const void* pInfo,
                                 size_t iInfoSize, void* pOutput, size_t iOutputSize);
ZRT_API bool zrtHkdfSha256(const void* pSalt, size_t iSaltSize, const void* pIkm, size_t iIkmSize,
                           const void* pInfo, size_t iInfoSize, void* pOutput, size_t iOutputSize);

ZRT_API bool zrtHkdfSha384Extract(const void* pSalt, size_t iSaltSize, const void* pIkm,
                                  size_t iIkmSize, void* pPrk);
ZRT_API bool zrtHkdfSha384Expand(const void* pPrk, size_t iPrkSize, const void* pInfo,
                                 size_t iInfoSize, void* pOutput, size_t iOutputSize);
ZRT_API bool zrtHkdfSha384(const void* pSalt, size_t iSaltSize, const void* pIkm, size_t iIkmSize,
                           const void* pInfo, size_t iInfoSize, void* pOutput, size_t iOutputSize);

ZRT_API bool zrtHkdfSha512Extract(const void* pSalt, size_t iSaltSize, const void* pIkm,
                                  size_t iIkmSize, void* pPrk);
ZRT_API bool zrtHkdfSha512Expand(const void* pPrk, size_t iPrkSize, const void* pInfo,
                                 size_t iInfoSize, void* pOutput, size_t iOutputSize);
ZRT_API bool zrtHkdfSha512(const void* pSalt, size_t iSaltSize, const void* pIkm, size_t iIkmSize,
                           const void* pInfo, size_t iInfoSize, void* pOutput, size_t iOutputSize);

/* ---- PBKDF2 (RFC 8018) ----
 *
 * At least one iteration and one byte of output, which overlaps neither password nor salt. */

ZRT_API bool zrtPbkdf2Sha256(const void* pPassword, size_t iPasswordSize, const void* pSalt,
                             size_t iSaltSize, uint32 iIterations, void* pOutput,
                             size_t iOutputSize);
ZRT_API bool zrtPbkdf2Sha384(const void* pPassword, size_t iPasswordSize, const void* pSalt,
                             size_t iSaltSize, uint32 iIterations, void* pOutput,
                             size_t iOutputSize);
ZRT_API bool zrtPbkdf2Sha512(const void* pPassword, size_t iPasswordSize, const void* pSalt,
                             size_t iSaltSize, uint32 iIterations, void* pOutput,
                             size_t iOutputSize);

#endif
