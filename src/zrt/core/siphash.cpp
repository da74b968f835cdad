// SipHash-2-4. Tail holds the last Total mod 8 bytes, which don't fill a word yet.
#include <bit>

#include "zrt/core/error.h"
#include "zrt/core/hash.h"
#include "zrt/core/record.h"

namespace zrt {
namespace {

constexpr uint32 kGuard = guardOf("SIP2");

void runRounds(uint64 (&v)[4], int count) {
  while (count-- > 0) {
    v[0] += v[1];
    v[2] += v[3];
    v[1] = std::rotl(v[1], 13) ^ v[0];
    v[3] = std::rotl(v[3], 16) ^ v[2];
    v[0] = std::rotl(v[0], 32) + v[3];
    v[2] += v[1];
    v[1] = std::rotl(v[1], 17) ^ v[2];
    v[3] = std::rotl(v[3], 21) ^ v[0];
    v[2] = std::rotl(v[2], 32);
  }
}

void absorbWord(zsiphash& state, uint64 word) {
  state.State[3] ^= word;
  runRounds(state.State, 2);
  state.State[0] ^= word;
}

void absorbByte(zsiphash& state, uint8 byte) {
  state.Tail[state.TailSize++] = byte;
  if (state.TailSize < 8) return;
  absorbWord(state, loadLittle<uint64>(state.Tail));
  state.TailSize = 0;
}

bool checkState(const zsiphash* state) {
  if (!state) return fail(ZERR_ARGUMENT);
  // TailSize must follow from Total, which also keeps the next write to Tail within its 8 bytes.
  return (state->Guard == kGuard && state->TailSize == state->Total % 8) || fail(ZERR_STATE);
}

}  // namespace
}  // namespace zrt

using namespace zrt;

zsipkey zrtSipKey(uint64 low, uint64 high) { return {low, high}; }

uint64 zrtSipHash(const void* data, size_t size, zsipkey key) {
  zsiphash state;
  zrtSipHashInit(&state, key);
  return zrtSipHashUpdate(&state, data, size) ? zrtSipHashFinal(&state) : 0;
}

void zrtSipHashInit(zsiphash* state, zsipkey key) {
  if (!state) return zrtSetErrorKind(ZERR_ARGUMENT);
  *state = {.State = {key.Low ^ 0x736F6D6570736575, key.High ^ 0x646F72616E646F6D,
                      key.Low ^ 0x6C7967656E657261, key.High ^ 0x7465646279746573},
            .Guard = kGuard};
}

bool zrtSipHashUpdate(zsiphash* state, const void* data, size_t size) {
  if ((!data && size) || zrtMemRangesOverlap(data, size, state, sizeof *state)) {
    return fail(ZERR_ARGUMENT);
  }
  if (!checkState(state)) return false;
  if (size > UINT64_MAX - state->Total) return failSizeOverflow();

  zsiphash next = *state;  // A copy can stay in registers.
  next.Total += size;
  const uint8 *input = static_cast<const uint8*>(data), *end = input + size;
  while (input < end && next.TailSize != 0) absorbByte(next, *input++);
  // Whole words skip Tail, which is empty here if any input is left. With 3 bytes held and 14
  // coming, 5 complete the held word, 8 go in directly and 1 is kept.
  for (; end - input >= 8; input += 8) absorbWord(next, loadLittle<uint64>(input));
  while (input < end) absorbByte(next, *input++);
  *state = next;
  return true;
}

uint64 zrtSipHashFinal(const zsiphash* state) {
  if (!checkState(state)) return 0;
  // Works on a copy, so the state can take more data afterwards.
  zsiphash last = *state;
  // Tail is not cleared after a full word, so its bytes from TailSize on may be stale and are
  // masked out. With 3 bytes held the mask is 0xFFFFFF, with none it is 0.
  uint64 tail = loadLittle<uint64>(last.Tail) & ((uint64{1} << 8 * last.TailSize) - 1);
  // The shift leaves Total modulo 256 in the top byte, which a tail of at most 7 bytes never
  // reaches. A total of 20 puts 0x14 there, above 4 tail bytes.
  absorbWord(last, last.Total << 56 | tail);
  last.State[2] ^= 0xFF;
  runRounds(last.State, 4);
  return last.State[0] ^ last.State[1] ^ last.State[2] ^ last.State[3];
}
