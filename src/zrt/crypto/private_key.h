// What the operations on private keys share.
#pragma once

#include <cstring>

#include "zrt/crypto/checks.h"
#include "zrt/crypto/secret.h"
#include "zrt/random.h"

namespace zrt::crypto {

// More stack than any operation on a curve uses. private_key_test.cpp checks that it is.
inline constexpr size_t kCurveStackDepth = 8 << 10;

[[gnu::noinline]] auto inOwnFrame(auto& work) { return work(); }

// Runs `work`, and then zeroes the stack that it used. Big-number arithmetic leaves secrets in
// countless temporaries and spilled registers, which no wiping by name would reach.
template <size_t kDepth = kCurveStackDepth>
auto onWipedStack(auto work) {
  Defer afterwards([] { wipeSpills<kDepth>(); });
  return inOwnFrame(work);
}

// Draws private keys until `derive(privateKey, publicKey)` accepts one, which it may adjust.
template <size_t kPrivateSize, size_t kPublicSize>
bool generateKeyPair(void* privateOut, void* publicOut, auto derive) {
  if (!privateOut || !publicOut ||
      Region{privateOut, kPrivateSize}.overlaps({publicOut, kPublicSize})) {
    return fail(ZERR_ARGUMENT);
  }
  SecretBytes<kPrivateSize> drawn;
  do {
    if (!zrtSecureRandom(drawn.data(), kPrivateSize)) return false;
  } while (!derive(drawn.data(), publicOut));
  std::memcpy(privateOut, drawn.data(), kPrivateSize);
  return true;
}

}  // namespace zrt::crypto
