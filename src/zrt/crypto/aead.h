// What the two authenticated ciphers share: the rules for their arguments.
#pragma once

#include "zrt/core/checked.h"
#include "zrt/crypto/checks.h"

namespace zrt::crypto {

// The caller's memory in one encryption or decryption.
struct AeadCall {
  Region nonce, aad, input;
  void* output;
  Region tag;

  Region outputRegion() const { return {output, input.size}; }
  bool incomplete() const { return anyMissing({nonce, aad, input, outputRegion(), tag}); }
  bool overlapsWrongly(Region key) const {
    return outputRegion().overlapsAny({key, nonce, aad}) || outputRegion().overlapsPartly(input) ||
           tag.overlapsAny({key, nonce, aad, input, outputRegion()});
  }
};

inline Failed failAuthentication(cstr operation) {
  return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_AUTHENTICATION, operation,
                            "authentication tag verification failed");
}

// Whether a text and its tag fit the output.
inline bool checkSeal(size_t textSize, size_t tagSize, Region output) {
  size_t needed;
  if (!addSizes(textSize, tagSize, &needed)) return false;
  if (!output.data) return fail(ZERR_ARGUMENT);
  return output.size >= needed || fail(ZERR_RANGE);
}

// Whether the input has a tag, and the text before that fits the output.
inline bool checkOpen(Region input, size_t tagSize, Region output, cstr operation) {
  if (input.missing()) return fail(ZERR_ARGUMENT);
  if (input.size < tagSize) return failAuthentication(operation);
  if (!output.data && input.size > tagSize) return fail(ZERR_ARGUMENT);
  return output.size >= input.size - tagSize || fail(ZERR_RANGE);
}

}  // namespace zrt::crypto
