/* Hashes that are no cryptographic digests. A result depends only on the bytes and on the seed or
 * key, on every machine, so it may be stored. Where a stranger chooses the bytes and collisions
 * would hurt, use SipHash with a secret key.
 *
 * `pData` may be NULL when `iSize` is 0; otherwise that is an ARGUMENT error and the result is 0.
 */
#ifndef ZRT_HASH_H
#define ZRT_HASH_H

#include "zrt/error.h"

/* The forms without a seed use 0. */
ZRT_API uint64 zrtHash64(const void* pData, size_t iSize);
ZRT_API uint64 zrtHash64Seed(const void* pData, size_t iSize, uint64 iSeed);
ZRT_API uint32 zrtHash32(const void* pData, size_t iSize);
ZRT_API uint32 zrtHash32Seed(const void* pData, size_t iSize, uint32 iSeed);

/* ---- SipHash-2-4 ---- */

/* The first and the last eight bytes of the key, each read little-endian. */
typedef struct zsipkey {
  uint64 Low;
  uint64 High;
} zsipkey;

/* A hash under way. It owns nothing and may be copied; leave its fields alone. */
typedef struct zsiphash {
  uint64 State[4];
  uint64 Total;
  uint8 Tail[8];
  uint32 Guard;
  uint8 TailSize;
} zsiphash;

ZRT_API zsipkey zrtSipKey(uint64 iLow, uint64 iHigh);
ZRT_API uint64 zrtSipHash(const void* pData, size_t iSize, zsipkey tKey);

ZRT_API void zrtSipHashInit(zsiphash* pState, zsipkey tKey);
/* The data may be cut anywhere, but must lie outside the state. A failure changes nothing. */
ZRT_API bool zrtSipHashUpdate(zsiphash* pState, const void* pData, size_t iSize);
/* The hash of all data so far; more may follow. */
ZRT_API uint64 zrtSipHashFinal(const zsiphash* pState);

#endif
