/*
 * Compares two byte ranges by gathering the differences of all bytes before deciding, so that the
 * position of a mismatch does not show in the timing; with no bytes, equalSecrets returns true.
 */
#include "zrt/crypto/secret.h"

#include "zrt/crypto/checks.h"

namespace zrt::crypto {

bool equalSecrets(const void* left, const void* right, size_t size) {
  uint64 difference = 0;
  for (size_t i = 0; i < size; i++) {
    difference =
        opaque(difference | (static_cast<cbytes>(left)[i] ^ static_cast<cbytes>(right)[i]));
  }
  return declassified(maskIfZero(difference)) != 0;
}

}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtConstTimeEqual(const void* left, const void* right, size_t size) {
  if (anyMissing({{left, size}, {right, size}})) return fail(ZERR_ARGUMENT);
  return equalSecrets(left, right, size);
}
