// GHASH, the authenticator of GCM.
#pragma once

#include "zrt/crypto/blocks.h"
#include "zrt/crypto_cipher.h"

namespace zrt::crypto {

// The hash, as a big-endian number, of two padded pieces and the block of their sizes in bits.
uint128 ghash(const zaesgcm& state, Region first, Region second);

}  // namespace zrt::crypto
