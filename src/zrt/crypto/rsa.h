// The raw RSA operations, for callers that word their own errors.
#pragma once

#include "zrt/crypto_rsa.h"

namespace zrt::crypto {

enum class RsaResult {
  kOk,
  kBadKey,
  kBadInput,  // Not below the modulus.
  kNoRandom,  // The only one that has set an error.
};

bool isValidRsaKey(const zrsapublickey& key);

// Input and output have the size of the modulus and may overlap. Only success writes the output.
RsaResult rsaPublic(const zrsapublickey& key, const void* input, void* output);
RsaResult rsaPrivate(const zrsaprivatekey& key, const void* input, void* output);

}  // namespace zrt::crypto
