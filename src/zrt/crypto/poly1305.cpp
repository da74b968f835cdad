// Poly1305 (RFC 8439): a polynomial in r modulo p = 2^130 - 5. The public record holds r and the
// sum h in limbs of 26 bits; the arithmetic uses words of 64, which need far fewer products.
// Between blocks h is reduced only to below 2p.
#include <immintrin.h>

#include "zrt/crypto/blocks.h"
#include "zrt/crypto_cipher.h"

namespace zrt::crypto {
namespace {

constexpr uint32 kGuard = guardOf("POLY");
constexpr size_t kBlockSize = ZRT_POLY1305_BLOCK_SIZE;
constexpr size_t kSpillDepth = 512;  // Reaches the frame of `addBlocks`, which keeps parts of r.

// low + 2^64 * high + 2^128 * top
struct Number {
  uint64 low, high, top;

  void add(uint64 otherLow, uint64 otherHigh, uint64 otherTop) {
    unsigned long long sumLow, sumHigh, sumTop;
    uint8 carry = _addcarry_u64(0, low, otherLow, &sumLow);
    carry = _addcarry_u64(carry, high, otherHigh, &sumHigh);
    _addcarry_u64(carry, top, otherTop, &sumTop);
    *this = {sumLow, sumHigh, sumTop};
  }
};

Number fromLimbs(const uint32 (&limbs)[5]) {
  uint128 value = 0;
  for (int i = 0; i < 5; i++) value |= uint128{limbs[i]} << 26 * i;
  return {uint64(value), uint64(value >> 64), limbs[4] >> 24};
}

void toLimbs(Number number, uint32 (&limbs)[5]) {
  const uint128 value = uint128{number.high} << 64 | number.low;
  for (int i = 0; i < 5; i++) limbs[i] = value >> 26 * i & 0x3ffffff;
  limbs[4] |= number.top << 24;
}

// Clamping keeps both words of r below 2^60, so that no sum overflows, and makes the high one a
// multiple of 4, so that its products at 2^128 come down as 5/4 of themselves.
Number multiply(Number h, Number r) {
  const uint64 wrapped = r.high + r.high / 4;
  const uint128 low = uint128{h.low} * r.low + uint128{h.high} * wrapped;
  const uint128 high =
      uint128{h.low} * r.high + uint128{h.high} * r.low + h.top * wrapped + uint64(low >> 64);
  const uint64 top = h.top * r.low + uint64(high >> 64);
  Number product{uint64(low), uint64(high), top % 4};
  product.add(top / 4 * 5, 0, 0);
  return product;
}

// `marker` is the bit above a block's 128.
[[gnu::noinline]] void addBlocks(zpoly1305& state, cbytes blocks, size_t count, uint64 marker) {
  const Number r = fromLimbs(state.R);
  Number h = fromLimbs(state.H);
  for (; count > 0; count--, blocks += kBlockSize) {
    h.add(loadLittle<uint64>(blocks), loadLittle<uint64>(blocks + 8), marker);
    h = multiply(h, r);
  }
  toLimbs(h, state.H);
}

void addWholeBlocks(zpoly1305& state, cbytes blocks, size_t count) {
  addBlocks(state, blocks, count, 1);
}

// Uses the state up.
void finish(zpoly1305& state, void* tag) {
  if (state.BufferSize != 0) {
    std::fill(state.Buffer + state.BufferSize, std::end(state.Buffer), 0);
    state.Buffer[state.BufferSize] = 1;
    addBlocks(state, state.Buffer, 1, 0);
  }
  // h is at least p exactly when h + 5 reaches 2^130, and then that is h - p in the low 128 bits.
  Number h = fromLimbs(state.H), raised = h;
  raised.add(5, 0, 0);
  h.add(5 & maskOfBit(raised.top / 4), 0, 0);
  storeLittle(tag, (uint128{h.high} << 64 | h.low) + loadLittle<uint128>(state.Pad));
}

bool check(const zpoly1305* state, Region argument) {
  if (!state) return fail(ZERR_ARGUMENT);
  if (state->Guard != kGuard || state->BufferSize >= kBlockSize) return fail(ZERR_STATE);
  return !(argument.missing() || argument.overlaps(Region::of(state))) || fail(ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtPoly1305Init(zpoly1305* state, const void* key) {
  if (!state || !key) return fail(ZERR_ARGUMENT);
  const auto from = static_cast<cbytes>(key);
  Secret<zpoly1305> fresh{{.Guard = kGuard}};
  toLimbs({loadLittle<uint64>(from) & 0x0ffffffc0fffffff,
           loadLittle<uint64>(from + 8) & 0x0ffffffc0ffffffc, 0},
          fresh.R);
  std::memcpy(fresh.Pad, from + 16, sizeof fresh.Pad);
  *state = fresh;
  return true;
}

bool zrtPoly1305Update(zpoly1305* state, const void* data, size_t size) {
  if (!check(state, {data, size})) return false;
  absorb(*state, {data, size}, addWholeBlocks);
  wipeSpills<kSpillDepth>();
  return true;
}

bool zrtPoly1305Final(const zpoly1305* state, void* tag) {
  if (!check(state, {tag, ZRT_POLY1305_TAG_SIZE})) return false;
  Secret<zpoly1305> copy{*state};
  finish(copy, tag);
  wipeSpills<kSpillDepth>();
  return true;
}

bool zrtPoly1305(const void* key, const void* data, size_t size, void* tag) {
  Secret<zpoly1305> state;
  return zrtPoly1305Init(&state, key) && zrtPoly1305Update(&state, data, size) &&
         zrtPoly1305Final(&state, tag);
}
