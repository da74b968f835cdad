// AES in two forms with the same results. A key's record names the one that it uses.
#pragma once

#include "zrt/crypto/blocks.h"
#include "zrt/crypto_cipher.h"

namespace zrt::crypto {

// Everywhere the output may be the input.
struct AesBackend {
  // The S-box on each of four bytes, for the key schedule.
  uint32 (*substitute)(uint32 word);
  void (*encrypt)(const zaes& key, const void* input, void* output);
  void (*decrypt)(const zaes& key, const void* input, void* output);
  // XORs the input with the encryptions of the blocks after `counter`, a big-endian number of which
  // only the low 32 bits count up.
  void (*counterMode)(const zaes& key, uint128 counter, Region input, void* output);
};

extern const AesBackend kAesInstructions;
extern const AesBackend kAesSliced;

// Sets the STATE error for a record that is unset, damaged or meant for another processor.
bool checkAes(const zaes& key);
const AesBackend& backendOf(const zaes& key);

}  // namespace zrt::crypto
