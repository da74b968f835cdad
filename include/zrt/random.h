/* Random numbers, from two sources.
 *
 * PCG32 is fast and reproducible, and an attacker can predict it: use it for shuffles, jitter and
 * test data. Keys, nonces and tokens take the zrtSecure functions, which ask the system.
 *
 * A call that fails returns 0, false or NULL and draws nothing. An alphabet has 1 to 94 different
 * characters from '!' to '~'; the default one is digits, letters, '-' and '_'. */
#ifndef ZRT_RANDOM_H
#define ZRT_RANDOM_H

#include "zrt/error.h"

/* The codes of the domain "zrt.random". */
typedef enum zrandomerror { ZRANDOM_ERROR_SYSTEM = 1 } zrandomerror;

/* ---- A generator of the caller's, for one thread at a time ---- */

/* Needs no release. The fields are not for callers to change. */
typedef struct zrng {
  uint64 State;
  uint64 Increment;
  uint32 Guard;
  uint32 Reserved;
} zrng;

/* A fixed sequence that needs no seeding. */
#define ZRT_RNG_INITIALIZER \
  { UINT64_C(0x853C49E6748FEA9B), UINT64_C(0xDA3E39CB94B95BDB), 0x524E4731u, 0 }

ZRT_API void zrtRngSeed(zrng* pRng, uint64 iSeed, uint64 iStream);
/* Whether it has been seeded. The other functions refuse one that hasn't with the STATE error. */
ZRT_API bool zrtRngReady(const zrng* pRng);
ZRT_API uint32 zrtRng32(zrng* pRng);
ZRT_API uint64 zrtRng64(zrng* pRng);
ZRT_API bool zrtRngBytes(zrng* pRng, ptr pBuffer, size_t iSize);
/* Without bias, in [0, iBound), [iMin, iMax), [iMin, iMax] and [0, 1). None may be empty. */
ZRT_API uint32 zrtRngBelow32(zrng* pRng, uint32 iBound);
ZRT_API uint64 zrtRngBelow64(zrng* pRng, uint64 iBound);
ZRT_API int64 zrtRngRange(zrng* pRng, int64 iMin, int64 iMax);
ZRT_API int64 zrtRngRangeClosed(zrng* pRng, int64 iMin, int64 iMax);
ZRT_API double zrtRngReal(zrng* pRng);
ZRT_API bool zrtRngShuffle(zrng* pRng, ptr pItems, size_t iCount, size_t iItemSize);
/* Writes `iLength` characters and a terminator; RANGE when they don't fit. */
ZRT_API bool zrtRngText(zrng* pRng, zstrview tAlphabet, str sOutput, size_t iCapacity,
                        size_t iLength);
/* The same as a new string, for zrtFree. */
ZRT_API str zrtRngStringFrom(zrng* pRng, zstrview tAlphabet, size_t iLength);
ZRT_API str zrtRngString(zrng* pRng, size_t iLength);

/* ---- The same on the calling thread's own generator, which seeds itself ---- */

ZRT_API void zrtRandSeed(uint64 iSeed, uint64 iStream);
ZRT_API uint32 zrtRand32(void);
ZRT_API uint64 zrtRand64(void);
ZRT_API bool zrtRandBytes(ptr pBuffer, size_t iSize);
ZRT_API uint64 zrtRandBelow(uint64 iBound);
ZRT_API int64 zrtRandRange(int64 iMin, int64 iMax);
ZRT_API int64 zrtRandRangeClosed(int64 iMin, int64 iMax);
ZRT_API double zrtRandReal(void);
ZRT_API bool zrtRandShuffle(ptr pItems, size_t iCount, size_t iItemSize);
ZRT_API bool zrtRandText(zstrview tAlphabet, str sOutput, size_t iCapacity, size_t iLength);
ZRT_API str zrtRandStringFrom(zstrview tAlphabet, size_t iLength);
ZRT_API str zrtRandString(size_t iLength);

/* Other names for the functions above, which say that they are not secure. */
ZRT_API void zrtFastRandSeed(uint64 iSeed, uint64 iStream);
ZRT_API uint32 zrtFastRand32(void);
ZRT_API uint64 zrtFastRand64(void);
ZRT_API bool zrtFastRandBytes(ptr pBuffer, size_t iSize);
ZRT_API uint64 zrtFastRandBelow(uint64 iBound);
ZRT_API int64 zrtFastRandRange(int64 iMin, int64 iMax);
ZRT_API int64 zrtFastRandRangeClosed(int64 iMin, int64 iMax);
ZRT_API double zrtFastRandReal(void);
ZRT_API bool zrtFastRandShuffle(ptr pItems, size_t iCount, size_t iItemSize);

/* ---- The system's cryptographic source. On failure the output is all zero bytes. ---- */

ZRT_API bool zrtSecureRandom(ptr pBuffer, size_t iSize);
ZRT_API bool zrtSecureText(zstrview tAlphabet, str sOutput, size_t iCapacity, size_t iLength);
ZRT_API str zrtSecureStringFrom(zstrview tAlphabet, size_t iLength);
ZRT_API str zrtSecureString(size_t iLength);

#endif
