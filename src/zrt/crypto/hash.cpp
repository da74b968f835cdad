// The exported names of the hashes.
#include "zrt/crypto/hash.h"

using namespace zrt;
using namespace zrt::crypto;

// Turns hash numbers into digest sizes and one-shot calls, and gives each algorithm its C entry
// points from one macro. Those entry points only forward to Hash, which checks and computes. Calls
// by number go through withSignatureHash, which accepts SHA-1 to SHA-512, while the size table
// also covers SHA-512/256 and MD5.
size_t zrtCryptoHashSize(zcryptohash hash) {
  static constexpr uint8 kSizes[] = {Sha1::kSize,   Sha224::kSize,     Sha256::kSize, Sha384::kSize,
                                     Sha512::kSize, Sha512_256::kSize, Md5::kSize};
  // The subtraction is unsigned, so a number below SHA-1 wraps to a huge index and yields 0 like
  // one past the end.
  size_t index = size_t(hash) - ZCRYPTO_HASH_SHA1;
  return index < std::size(kSizes) ? kSizes[index] : 0;
}

bool zrtCryptoHashBuffer(zcryptohash hash, const void* data, size_t size, void* digest) {
  return withSignatureHash(hash, [&]<class Algorithm>(Algorithm) {
    return Hash<Algorithm>::of({{data, size}}, digest);
  });
}

bool zrtCryptoHashDigest(zcryptohash hash, zbytesview data, void* digest, size_t* size) {
  if (!digest || !size || (!data.Data && data.Size != 0)) return fail(ZERR_ARGUMENT);
  // An unsupported number sets no error by itself, so this probe does it, before *size is written.
  if (!withSignatureHash(hash, [](auto) { return true; })) return fail(ZERR_UNSUPPORTED);
  *size = zrtCryptoHashSize(hash);
  return zrtCryptoHashBuffer(hash, data.Data, data.Size, digest);
}

#define EXPORT_HASH(Name)                                                     \
  void zrt##Name##Init(Name::State* state) { Hash<Name>::init(state); }       \
  bool zrt##Name##Update(Name::State* state, const void* data, size_t size) { \
    return Hash<Name>::update(state, data, size);                             \
  }                                                                           \
  bool zrt##Name##Final(const Name::State* state, void* digest) {             \
    return Hash<Name>::final(state, {}, digest);                              \
  }                                                                           \
  bool zrt##Name(const void* data, size_t size, void* digest) {               \
    return Hash<Name>::of({{data, size}}, digest);                            \
  }

EXPORT_HASH(Md5)
EXPORT_HASH(Sha1)
EXPORT_HASH(Sha224)
EXPORT_HASH(Sha256)
EXPORT_HASH(Sha384)
EXPORT_HASH(Sha512)
EXPORT_HASH(Sha512_256)
