// The key schedule of AES (FIPS 197), and the exported functions on single blocks.
#include "zrt/crypto/aes.h"

#include "platform/cpu.h"

namespace zrt::crypto {
namespace {

constexpr uint32 kGuard = guardOf("AES ");

uint32 availableBackends() {
  return platform::cpuFeatures() & (platform::kCpuAes | platform::kCpuCarrylessMultiply);
}

// Extends the key at the start of RoundKey to the whole schedule.
void expandKey(zaes& key, size_t keyWords) {
  auto substitute = backendOf(key).substitute;
  auto word = [&](size_t index) { return loadLittle<uint32>(key.RoundKey + 4 * index); };
  uint32 roundConstant = 1;
  // Each round needs four words and the start four more: a 16-byte key has 10 rounds and thus 44
  // words.
  for (size_t i = keyWords; i < 4 * (key.Rounds + 1); i++) {
    uint32 previous = word(i - 1);
    if (i % keyWords == 0) {
      // Words are loaded little-endian, so rotating right by 8 moves the second byte to the front,
      // and the constant lands in the first byte.
      previous = substitute(std::rotr(previous, 8)) ^ roundConstant;
      // Doubles in AES's byte field: 0x80 becomes 0x100 ^ 0x11b = 0x1b.
      roundConstant = roundConstant << 1 ^ (roundConstant >> 7) * 0x11b;
    } else if (keyWords == 8 && i % 8 == 4) {
      previous = substitute(previous);
    }
    storeLittle(key.RoundKey + 4 * i, word(i - keyWords) ^ previous);
  }
}

bool checkBlockCall(const zaes* state, const void* input, const void* output) {
  const Region from{input, ZRT_AES_BLOCK_SIZE}, to{output, ZRT_AES_BLOCK_SIZE};
  // Input and output may be the same block or separate ones. A partial overlap is refused, and so
  // is touching the key record.
  if (!state || !input || !output || Region::of(state).overlapsAny({from, to}) ||
      from.overlapsPartly(to)) {
    return fail(ZERR_ARGUMENT);
  }
  return checkAes(*state);
}

}  // namespace

bool checkAes(const zaes& key) {
  return (key.Guard == kGuard && (key.Rounds == 10 || key.Rounds == 12 || key.Rounds == 14) &&
          (key.Backend & ~availableBackends()) == 0) ||
         fail(ZERR_STATE);
}

const AesBackend& backendOf(const zaes& key) {
  return key.Backend & platform::kCpuAes ? kAesInstructions : kAesSliced;
}

}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtAesInit(zaes* state, const void* key, size_t keySize) {
  if (!state || !key || (keySize != 16 && keySize != 24 && keySize != 32)) {
    return fail(ZERR_ARGUMENT);
  }
  // 16, 24 and 32 bytes give 10, 12 and 14 rounds. The schedule is built apart from `*state`, so
  // the key is read in full before the record is overwritten, and a refused call leaves the old
  // record as it was.
  Secret<zaes> fresh{
      {.Guard = kGuard, .Rounds = uint32(keySize / 4 + 6), .Backend = availableBackends()}};
  std::memcpy(fresh.RoundKey, key, keySize);
  expandKey(fresh, keySize / 4);
  wipeSpills();
  *state = fresh;
  return true;
}

void zrtAesClear(zaes* state) {
  if (state) wipe(*state);
}

bool zrtAesEncrypt(const zaes* state, const void* input, void* output) {
  if (!checkBlockCall(state, input, output)) return false;
  backendOf(*state).encrypt(*state, input, output);
  return true;
}

bool zrtAesDecrypt(const zaes* state, const void* input, void* output) {
  if (!checkBlockCall(state, input, output)) return false;
  backendOf(*state).decrypt(*state, input, output);
  return true;
}
