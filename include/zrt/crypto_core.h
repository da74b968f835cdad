/* What all cryptographic functions share.
 *
 * - Nothing is allocated but errors, and no secret steers a branch or a memory address.
 * - A state is a plain record of the caller's and may be copied. Its Guard is written by Init; a
 *   record that is unset, cleared, damaged or of another algorithm is refused with STATE.
 * - A Final works on a copy: the state can take more data and be finished again.
 * - A pointer may be NULL only when its size is 0. Keys, nonces, digests and tags without a size
 *   argument have the size of their algorithm.
 * - Everything is checked before anything is written: a failure leaves states and outputs alone.
 *   Bad pointers and forbidden overlaps are ARGUMENT errors; an algorithm's limit or too small an
 *   output, RANGE. */
#ifndef ZRT_CRYPTO_CORE_H
#define ZRT_CRYPTO_CORE_H

#include "zrt/error.h"

/* The codes of the domain "zrt.crypto". */
typedef enum zcryptoerror {
  ZCRYPTO_ERROR_AUTHENTICATION = 2, /* a tag does not match the data */
  ZCRYPTO_ERROR_KEY_AGREEMENT = 3,  /* the peer's key yields no valid shared secret */
  ZCRYPTO_ERROR_KEY = 4,
  ZCRYPTO_ERROR_SIGNATURE = 5
} zcryptoerror;

typedef enum zcryptohash {
  ZCRYPTO_HASH_SHA1 = 1,
  ZCRYPTO_HASH_SHA224 = 2,
  ZCRYPTO_HASH_SHA256 = 3,
  ZCRYPTO_HASH_SHA384 = 4,
  ZCRYPTO_HASH_SHA512 = 5,
  ZCRYPTO_HASH_SHA512_256 = 6,
  ZCRYPTO_HASH_MD5 = 7
} zcryptohash;

#define ZRT_MD5_SIZE 16u
#define ZRT_SHA1_SIZE 20u
#define ZRT_SHA224_SIZE 28u
#define ZRT_SHA256_SIZE 32u
#define ZRT_SHA384_SIZE 48u
#define ZRT_SHA512_SIZE 64u
#define ZRT_SHA512_256_SIZE 32u

/* The size of the algorithm's digest, or 0 without an error for any other value. */
ZRT_API size_t zrtCryptoHashSize(zcryptohash eHash);

/* Compares in a time that depends on the size alone. */
ZRT_API ZRT_NODISCARD bool zrtConstTimeEqual(const void* pLeft, const void* pRight, size_t iSize);

#endif
