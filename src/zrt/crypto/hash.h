// The hashes. They differ in their compression function and a few constants, which a type such as
// `Sha256` gathers; buffering, padding and checks are written once, in `Hash<Sha256>`.
#pragma once

#include "zrt/crypto/blocks.h"
#include "zrt/crypto/checks.h"
#include "zrt/crypto/secret.h"
#include "zrt/crypto_hash.h"

namespace zrt::crypto {

// Each takes `count` whole blocks into the record's chaining value.
void compress(zmd5& state, cbytes blocks, size_t count);
void compress(zsha1& state, cbytes blocks, size_t count);
// Serves SHA-224 too, whose state has the same layout and the same rounds.
void compress(zsha256& state, cbytes blocks, size_t count);
void compress(zsha512& state, cbytes blocks, size_t count);

// The block size is read off the record's buffer, so the two can't disagree. The guard ties an
// initialised state to one algorithm, which matters where two share a record, as SHA-224 and
// SHA-256 do.
template <class Record, size_t Size, uint32 Guard>
struct HashAlgorithm {
  using State = Record;
  static constexpr size_t kSize = Size;
  static constexpr size_t kBlockSize = sizeof(Record::Buffer);
  static constexpr uint32 kGuard = Guard;
};

struct Md5 : HashAlgorithm<zmd5, ZRT_MD5_SIZE, guardOf("MD5 ")> {
  static constexpr uint32 kInitial[] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
};
struct Sha1 : HashAlgorithm<zsha1, ZRT_SHA1_SIZE, guardOf("SHA1")> {
  static constexpr uint32 kInitial[] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};
};
struct Sha224 : HashAlgorithm<zsha224, ZRT_SHA224_SIZE, guardOf("SH24")> {
  static constexpr uint32 kInitial[] = {0xc1059ed8, 0x367cd507, 0x3070dd17, 0xf70e5939,
                                        0xffc00b31, 0x68581511, 0x64f98fa7, 0xbefa4fa4};
};
struct Sha256 : HashAlgorithm<zsha256, ZRT_SHA256_SIZE, guardOf("SH26")> {
  static constexpr uint32 kInitial[] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                        0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
};
struct Sha384 : HashAlgorithm<zsha384, ZRT_SHA384_SIZE, guardOf("S384")> {
  static constexpr uint64 kInitial[] = {0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17,
                                        0x152fecd8f70e5939, 0x67332667ffc00b31, 0x8eb44a8768581511,
                                        0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};
};
struct Sha512 : HashAlgorithm<zsha512, ZRT_SHA512_SIZE, guardOf("S512")> {
  static constexpr uint64 kInitial[] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                        0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                        0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
};
// The starting values are its own, so the digest is not a prefix of the SHA-512 digest.
struct Sha512_256 : HashAlgorithm<zsha512_256, ZRT_SHA512_256_SIZE, guardOf("S526")> {
  static constexpr uint64 kInitial[] = {0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151,
                                        0x963877195940eabd, 0x96283ee2a88effe3, 0xbe5e1e2553863992,
                                        0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2};
};

// The exported functions of one algorithm, with all their checks.
template <class Algorithm>
class Hash {
 public:
  using State = typename Algorithm::State;

  static void init(State* state) {
    if (!state) return zrtSetErrorKind(ZERR_ARGUMENT);
    *state = {.Guard = Algorithm::kGuard};
    // The copy has the size of the field, so kInitial must fill the chaining value exactly.
    std::memcpy(state->State, Algorithm::kInitial, sizeof state->State);
  }

  static bool update(State* state, const void* data, size_t size) {
    if (!check(state)) return false;
    if (!data && size != 0) return fail(ZERR_ARGUMENT);
    // Subtracting from the limit avoids a sum that could wrap. It can't go below zero, because
    // check has bounded the length.
    if (size > kMaxLength - length(*state)) return failSizeOverflow();
    absorb(*state, {data, size}, compress);
    // The length must follow the buffer at once, or the next check finds that they disagree.
    setLength(*state, length(*state) + size);
    return true;
  }

  // The digest of the state's message followed by the pieces. The state stays as it is.
  static bool final(const State* state, std::initializer_list<Region> pieces, void* digest) {
    if (!check(state)) return false;
    // finish pads and swaps in place, so it gets a copy.
    Secret<State> copy{*state};
    return finish(copy, pieces, digest);
  }

  static bool of(std::initializer_list<Region> pieces, void* digest) {
    Secret<State> state;
    init(&state);
    return finish(state, pieces, digest);
  }

 private:
  static constexpr size_t kBlockSize = Algorithm::kBlockSize;
  static constexpr bool kWide = kBlockSize == 128;
  using Length = std::conditional_t<kWide, uint128, uint64>;
  // For a 64-bit length that is 2^61 - 1 bytes, or 2^64 - 8 bits.
  static constexpr Length kMaxLength = ~Length{0} / 8;  // The padding counts bits.

  static Length length(const State& state) {
    if constexpr (kWide) {
      return Length{state.SizeHigh} << 64 | state.SizeLow;
    } else {
      return state.Size;
    }
  }

  static void setLength(State& state, Length length) {
    if constexpr (kWide) {
      state.SizeLow = length;
      state.SizeHigh = length >> 64;
    } else {
      state.Size = length;
    }
  }

  static bool check(const State* state) {
    if (!state) return fail(ZERR_ARGUMENT);
    // After 100 bytes of SHA-256 the buffer must hold 100 % 64 = 36. This also keeps BufferSize
    // below the block size, so pad has room for its first byte.
    return (state->Guard == Algorithm::kGuard && length(*state) <= kMaxLength &&
            state->BufferSize == length(*state) % kBlockSize) ||
           fail(ZERR_STATE);
  }

  // MD5 writes its numbers low byte first and the SHA family high byte first. Swapping before a
  // little-endian store gives the latter.
  static auto inByteOrder(auto word) {
    return std::is_same_v<Algorithm, Md5> ? word : swapBytes(word);
  }

  static void pad(State& state) {
    constexpr size_t kLengthAt = kBlockSize - sizeof(Length);
    state.Buffer[state.BufferSize] = 0x80;
    std::fill(state.Buffer + state.BufferSize + 1, std::end(state.Buffer), 0);
    // For SHA-256 the length starts at byte 56. With 55 bytes buffered, 0x80 lands on byte 55 and
    // the length still fits. With 56 it would run into the length, so this block goes out without
    // one, and a block of zeros carries it.
    if (state.BufferSize >= kLengthAt) {
      compress(state, state.Buffer, 1);
      std::fill_n(state.Buffer, kLengthAt, 0);
    }
    // The product can't overflow, since update never lets the length pass kMaxLength.
    storeLittle(state.Buffer + kLengthAt, inByteOrder(length(state) * 8));
    compress(state, state.Buffer, 1);
  }

  // Uses the state up.
  static bool finish(State& state, std::initializer_list<Region> pieces, void* digest) {
    if (!digest) return fail(ZERR_ARGUMENT);
    for (Region piece : pieces) {
      // Going through update gives each piece the checks for null and for total length.
      if (!update(&state, piece.data, piece.size)) return false;
    }
    pad(state);
    for (auto& word : state.State) word = inByteOrder(word);
    // Copies only the front of the chaining value where the digest is shorter, such as 28 of 32
    // bytes for SHA-224. This is the first write to the digest and comes after all pieces are
    // read, so the digest may lie over a piece.
    std::memcpy(digest, state.State, Algorithm::kSize);
    return true;
  }
};

// Calls `use(Sha256())` or its like for a hash that signatures may name, and returns its result.
// False without an error for any other.
bool withSignatureHash(zcryptohash hash, auto use) {
  // The object passed is empty and only carries its type into a generic lambda. MD5 and
  // SHA-512/256 end up in the default case.
  switch (hash) {
    case ZCRYPTO_HASH_SHA1:
      return use(Sha1());
    case ZCRYPTO_HASH_SHA224:
      return use(Sha224());
    case ZCRYPTO_HASH_SHA256:
      return use(Sha256());
    case ZCRYPTO_HASH_SHA384:
      return use(Sha384());
    case ZCRYPTO_HASH_SHA512:
      return use(Sha512());
    default:
      return false;
  }
}

}  // namespace zrt::crypto
