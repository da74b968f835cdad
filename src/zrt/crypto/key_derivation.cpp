// HKDF (RFC 5869) and PBKDF2 (RFC 8018). Both key one HMAC state and finish copies of it.
#include "zrt/crypto/hmac.h"

namespace zrt::crypto {
namespace {

// An empty salt stands for a digest's worth of zeros, and HMAC pads both to the same block.
template <class Algorithm>
bool extract(Region salt, Region material, void* key) {
  // The salt is HMAC's key and is checked in Hmac::init; Hmac::of checks the output pointer.
  if (material.missing()) return fail(ZERR_ARGUMENT);
  return Hmac<Algorithm>::of(salt, {material}, key);
}

// Each block is the MAC of the previous block, the info and a one-byte index. For 42 bytes with
// SHA-256 that makes two blocks, of which 32 and 10 bytes are used.
template <class Algorithm>
bool expand(Region key, Region info, void* output, size_t size) {
  if (anyMissing({key, info, {output, size}})) return fail(ZERR_ARGUMENT);
  // The index has one byte and starts at 1, so there can be 255 blocks.
  if (size > 255 * Algorithm::kSize) return failSizeOverflow();
  // The info is read again for each block, after earlier output has been written. The key may
  // overlap the output, since init reads it in full before that.
  if (info.overlaps({output, size})) return fail(ZERR_ARGUMENT);
  if (size == 0) return true;

  Secret<typename Hmac<Algorithm>::State> keyed;
  if (!Hmac<Algorithm>::init(&keyed, key.data, key.size)) return false;
  SecretBytes<Algorithm::kSize> block{};
  for (size_t done = 0; done < size; done += block.size()) {
    const uint8 index = done / block.size() + 1;
    // The first block has no predecessor, so it gets an empty region and not a block of zeros.
    const Region previous{block.data(), done == 0 ? 0 : block.size()};
    // The block is both input and output, which works because final writes the MAC after reading
    // the pieces.
    if (!Hmac<Algorithm>::final(&keyed, {previous, info, Region::of(&index)}, block.data()))
      return false;
    std::memcpy(static_cast<bytes>(output) + done, block.data(),
                std::min(block.size(), size - done));
  }
  return true;
}

template <class Algorithm>
bool hkdf(Region salt, Region material, Region info, void* output, size_t size) {
  SecretBytes<Algorithm::kSize> key;
  // If extract fails, expand never runs and the output stays untouched.
  return extract<Algorithm>(salt, material, key.data()) &&
         expand<Algorithm>(Region::of(&key), info, output, size);
}

// Refuses bad arguments before anything is written. pbkdf2 relies on this when it ignores the
// results of update and final.
template <class Algorithm>
bool checkPbkdf2(Region password, Region salt, uint32 iterations, Region output) {
  // The inner hash also takes the key's block and the index.
  constexpr size_t kMaxSalt = Algorithm::kBlockSize == 64 ? UINT64_MAX / 8 - 64 - 4 : SIZE_MAX;
  for (Region region : {password, salt, output}) {
    if (!zrtMemRangeValid(region.data, region.size)) return fail(ZERR_ARGUMENT);
  }
  if (output.size == 0 || iterations == 0 || output.overlapsAny({password, salt}))
    return fail(ZERR_ARGUMENT);
  // The block index has 32 bits and starts at 1, which limits the output to 2^32 - 1 digests.
  return (salt.size <= kMaxSalt && output.size <= UINT32_MAX * Algorithm::kSize) ||
         fail(ZERR_RANGE);
}

// The password is HMAC's key. Both states are prepared once and final leaves them unchanged, so
// neither the password nor the salt is hashed again for later blocks.
template <class Algorithm>
bool pbkdf2(Region password, Region salt, uint32 iterations, void* output, size_t size) {
  using Mac = Hmac<Algorithm>;
  if (!checkPbkdf2<Algorithm>(password, salt, iterations, {output, size})) return false;
  Secret<typename Mac::State> keyed;
  if (!Mac::init(&keyed, password.data, password.size)) return false;
  Secret<typename Mac::State> salted = keyed;
  Mac::update(&salted, salt.data, salt.size);

  SecretBytes<Algorithm::kSize> link, block;
  for (size_t done = 0; done < size; done += block.size()) {
    // The index goes in high byte first, so the first block appends 00 00 00 01 to the salt.
    const uint32 index = swapBytes(uint32(done / block.size() + 1));
    Mac::final(&salted, {Region::of(&index)}, link.data());
    block = link;
    // The link made from the salt counts as the first iteration, so the loop starts at 1 and a
    // single iteration skips it.
    for (uint32 round = 1; round < iterations; round++) {
      // Each link is the MAC of the one before and replaces it in place, while block gathers the
      // XOR of them all.
      Mac::final(&keyed, {Region::of(&link)}, link.data());
      for (size_t i = 0; i < block.size(); i++) block[i] ^= link[i];
    }
    std::memcpy(static_cast<bytes>(output) + done, block.data(),
                std::min(block.size(), size - done));
  }
  return true;
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

// The one-call HKDF keeps the extracted key in a local buffer, whereas Extract and Expand pass it
// through the caller.
#define EXPORT_KEY_DERIVATION(Name)                                                                \
  bool zrtHkdf##Name##Extract(const void* salt, size_t saltSize, const void* material,             \
                              size_t materialSize, void* key) {                                    \
    return extract<Name>({salt, saltSize}, {material, materialSize}, key);                         \
  }                                                                                                \
  bool zrtHkdf##Name##Expand(const void* key, size_t keySize, const void* info, size_t infoSize,   \
                             void* output, size_t size) {                                          \
    return expand<Name>({key, keySize}, {info, infoSize}, output, size);                           \
  }                                                                                                \
  bool zrtHkdf##Name(const void* salt, size_t saltSize, const void* material, size_t materialSize, \
                     const void* info, size_t infoSize, void* output, size_t size) {               \
    return hkdf<Name>({salt, saltSize}, {material, materialSize}, {info, infoSize}, output, size); \
  }                                                                                                \
  bool zrtPbkdf2##Name(const void* password, size_t passwordSize, const void* salt,                \
                       size_t saltSize, uint32 iterations, void* output, size_t size) {            \
    return pbkdf2<Name>({password, passwordSize}, {salt, saltSize}, iterations, output, size);     \
  }

EXPORT_KEY_DERIVATION(Sha256)
EXPORT_KEY_DERIVATION(Sha384)
EXPORT_KEY_DERIVATION(Sha512)
