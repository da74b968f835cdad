// AES for processors without instructions for it, and without a table that a secret could index.
//
// Four blocks are sliced into eight words: bit i of word b is bit b of byte i. A logical operation
// then works on all 64 bytes at once, and the S-box is computed from its definition. In each word a
// block is a group of 16 bits, a column a group of 4, and the row is the position in that.
#include "zrt/crypto/aes.h"

namespace zrt::crypto {
namespace {

constexpr size_t kBatchSize = 4 * ZRT_AES_BLOCK_SIZE;
constexpr uint64 kEachBlock = 0x0001000100010001, kEachColumn = 0x1111111111111111;

// 64 elements of GF(2^8): word b holds their coefficients of x^b.
using Slices = std::array<uint64, 8>;

// Of a matrix of 8 by 8 bits with one row in each byte.
uint64 transposed(uint64 bits) {
  for (auto [distance, mask] : {std::pair<int, uint64>{7, 0x00aa00aa00aa00aa},
                                {14, 0x0000cccc0000cccc},
                                {28, 0x00000000f0f0f0f0}}) {
    uint64 difference = (bits ^ bits >> distance) & mask;
    bits ^= difference ^ difference << distance;
  }
  return bits;
}

// At most a batch; the rest counts as zeros.
Slices slice(const void* data, size_t size) {
  Slices slices{};
  for (size_t at = 0; at < size; at += 8) {
    uint64 bits = transposed(loadLittle<uint64>(static_cast<cbytes>(data) + at));
    for (int b = 0; b < 8; b++) slices[b] |= (bits >> 8 * b & 0xff) << at;
  }
  return slices;
}

void unslice(const Slices& slices, void* data, size_t size) {
  for (size_t at = 0; at < size; at += 8) {
    uint64 bits = 0;
    for (int b = 0; b < 8; b++) bits |= (slices[b] >> at & 0xff) << 8 * b;
    storeLittle(static_cast<bytes>(data) + at, transposed(bits));
  }
}

Slices operator^(Slices left, const Slices& right) {
#pragma GCC unroll 8
  for (int b = 0; b < 8; b++) left[b] ^= right[b];
  return left;
}

// Modulo x^8 + x^4 + x^3 + x + 1.
Slices timesX(const Slices& a) {
  return {a[7], a[0] ^ a[7], a[1], a[2] ^ a[7], a[3] ^ a[7], a[4], a[5], a[6]};
}

Slices multiply(const Slices& left, const Slices& right) {
  Slices product{};
#pragma GCC unroll 8
  for (int i = 7; i >= 0; i--) {
    product = timesX(product);
#pragma GCC unroll 8
    for (int b = 0; b < 8; b++) product[b] ^= left[b] & right[i];
  }
  return product;
}

// Squaring only doubles the exponents; this is the result, reduced.
Slices square(const Slices& a) {
  return {a[0] ^ a[4] ^ a[6], a[4] ^ a[6] ^ a[7], a[1] ^ a[5], a[4] ^ a[5] ^ a[6] ^ a[7],
          a[2] ^ a[4] ^ a[7], a[5] ^ a[6],        a[3] ^ a[5], a[6] ^ a[7]};
}

// The 254th power.
Slices invert(const Slices& a) {
  const Slices a2 = square(a), a3 = multiply(a2, a), a12 = square(square(a3));
  const Slices a15 = multiply(a12, a3), a240 = square(square(square(square(a15))));
  return multiply(multiply(a240, a12), a2);
}

// Each byte becomes the XOR of the constant and of itself rotated left by each of the amounts.
template <int... Amounts>
Slices affine(const Slices& a, uint8 constant) {
  Slices result;
  for (int b = 0; b < 8; b++) {
    result[b] = (a[(b + 8 - Amounts) % 8] ^ ...) ^ -uint64(constant >> b & 1);
  }
  return result;
}

Slices subBytes(const Slices& a) { return affine<0, 1, 2, 3, 4>(invert(a), 0x63); }
Slices inverseSubBytes(const Slices& a) { return invert(affine<1, 3, 6>(a, 0x05)); }

// Rotates each group of `width` bits to the right. `groups` has the lowest bit of each.
uint64 rotateGroups(uint64 word, uint64 groups, int width, int amount) {
  const uint64 wrapping = groups * ((1 << amount) - 1);
  return (word & ~wrapping) >> amount | (word & wrapping) << (width - amount);
}

// Row r moves r times `step` columns to the left: a step of 3 undoes one of 1.
Slices shiftRows(const Slices& a, int step) {
  Slices result{};
  for (int row = 0; row < 4; row++) {
    for (int b = 0; b < 8; b++) {
      result[b] |= rotateGroups(a[b] & kEachColumn << row, kEachBlock, 16, row * step % 4 * 4);
    }
  }
  return result;
}

// Each byte is replaced by the one that many rows further down its column.
Slices below(Slices a, int rows) {
  for (uint64& word : a) word = rotateGroups(word, kEachColumn, 4, rows);
  return a;
}

Slices mixColumns(const Slices& a) {
  const Slices next = below(a, 1), pair = a ^ next;
  return timesX(pair) ^ next ^ below(pair, 2);
}

// The inverse polynomial is the forward one times 4x^2 + 5.
Slices inverseMixColumns(const Slices& a) {
  return mixColumns(a ^ timesX(timesX(a ^ below(a, 2))));
}

// The round keys, sliced once for an operation.
class SlicedKey {
 public:
  explicit SlicedKey(const zaes& key) : rounds_(key.Rounds) {
    for (size_t round = 0; round <= rounds_; round++) {
      keys_[round] = slice(key.RoundKey + round * ZRT_AES_BLOCK_SIZE, ZRT_AES_BLOCK_SIZE);
      for (uint64& word : keys_[round]) word *= kEachBlock;
    }
  }
  ~SlicedKey() { wipeSpills(); }

  // Both have frames of their own, which the destructor wipes.
  [[gnu::noinline]] void encrypt(const void* input, void* output, size_t size) const {
    Slices state = slice(input, size) ^ keys_[0];
    for (size_t round = 1; round <= rounds_; round++) {
      state = shiftRows(subBytes(state), 1);
      state = (round < rounds_ ? mixColumns(state) : state) ^ keys_[round];
    }
    unslice(state, output, size);
  }

  [[gnu::noinline]] void decrypt(const void* input, void* output, size_t size) const {
    Slices state = slice(input, size) ^ keys_[rounds_];
    for (size_t round = rounds_; round-- > 0;) {
      state = inverseSubBytes(shiftRows(state, 3)) ^ keys_[round];
      if (round > 0) state = inverseMixColumns(state);
    }
    unslice(state, output, size);
  }

 private:
  size_t rounds_;
  SecretArray<Slices, ZRT_AES_MAX_ROUND_KEY_SIZE / ZRT_AES_BLOCK_SIZE> keys_;
};

uint32 substitute(uint32 word) {
  uint64 padded = word;
  unslice(subBytes(slice(&padded, sizeof padded)), &padded, sizeof padded);
  return padded;
}

void encrypt(const zaes& key, const void* input, void* output) {
  SlicedKey(key).encrypt(input, output, ZRT_AES_BLOCK_SIZE);
}

void decrypt(const zaes& key, const void* input, void* output) {
  SlicedKey(key).decrypt(input, output, ZRT_AES_BLOCK_SIZE);
}

void counterMode(const zaes& key, uint128 counter, Region input, void* output) {
  const SlicedKey sliced(key);
  uint32 low = counter;
  applyStream<kBatchSize>(input, output, [&](bytes stream) {
    for (size_t at = 0; at < kBatchSize; at += ZRT_AES_BLOCK_SIZE) {
      low = opaque(low + 1);  // It may be secret, so the compiler must not end the loop by it.
      storeBig(stream + at, counter >> 32 << 32 | low);
    }
    sliced.encrypt(stream, stream, kBatchSize);
  });
}

}  // namespace

const AesBackend kAesSliced = {substitute, encrypt, decrypt, counterMode};

}  // namespace zrt::crypto
