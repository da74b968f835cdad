// HMAC (RFC 2104). A state is two hash states that have each taken one block made from the key:
// Inner goes on with the message, and Outer never changes.
#pragma once

#include "zrt/crypto/hash.h"

namespace zrt::crypto {

// The exported functions for `Sha256`, `Sha384` or `Sha512`, with all their checks.
template <class Algorithm>
class Hmac {
 public:
  using State = std::conditional_t<std::is_same_v<Algorithm, Sha256>, zhmacsha256, zhmacsha512>;

  static bool init(State* state, const void* key, size_t keySize) {
    if (!state || (!key && keySize != 0)) return fail(ZERR_ARGUMENT);
    // The key may lie in the state, so it is read in full first.
    SecretBytes<Algorithm::kBlockSize> block{};
    if (keySize <= block.size()) {
      std::copy_n(static_cast<cbytes>(key), keySize, block.data());
    } else if (!H::of({{key, keySize}}, block.data())) {
      return false;
    }
    auto start = [&](typename H::State* hash, uint8 pad) {
      for (uint8& byte : block) byte ^= pad;
      H::init(hash);
      H::update(hash, block.data(), block.size());
    };
    start(&state->Inner, kInnerPad);
    start(&state->Outer, kInnerPad ^ kOuterPad);
    state->Guard = kGuard;
    return true;
  }

  static bool update(State* state, const void* data, size_t size) {
    return check(state) && H::update(&state->Inner, data, size);
  }

  // The MAC of the state's message followed by the pieces. The state stays as it is.
  static bool final(const State* state, std::initializer_list<Region> pieces, void* mac) {
    if (!check(state)) return false;
    if (!mac) return fail(ZERR_ARGUMENT);
    SecretBytes<Algorithm::kSize> inner;
    return H::final(&state->Inner, pieces, inner.data()) &&
           H::final(&state->Outer, {Region::of(&inner)}, mac);
  }

  static bool of(Region key, std::initializer_list<Region> pieces, void* mac) {
    if (!mac) return fail(ZERR_ARGUMENT);
    Secret<State> state;
    return init(&state, key.data, key.size) && final(&state, pieces, mac);
  }

 private:
  using H = Hash<Algorithm>;
  static constexpr uint8 kInnerPad = 0x36, kOuterPad = 0x5c;
  static constexpr uint32 kGuard = std::is_same_v<Algorithm, Sha256>   ? guardOf("HM26")
                                   : std::is_same_v<Algorithm, Sha384> ? guardOf("HM38")
                                                                       : guardOf("HM51");

  static bool check(const State* state) {
    if (!state) return fail(ZERR_ARGUMENT);
    return state->Guard == kGuard || fail(ZERR_STATE);
  }
};

}  // namespace zrt::crypto
