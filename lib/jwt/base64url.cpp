/*
 * Decodes unpadded Base64 for URLs in a copy whose last character is first made canonical.
 * hasSpareBits() compares with that same character, so a caller can refuse a second spelling of
 * the same bytes.
 */
#include "jwt/base64url.h"

#include "jwt/errors.h"

namespace zrt::jwt {
namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// The last character with its spare bits cleared, as the runtime's decoder demands.
char canonicalEnd(std::string_view text) {
  // "e31" has 18 bits, 2 of them spare: '1' is digit 53, which is cut to 52, and the text becomes
  // "e30".
  size_t digit = kAlphabet.find(text.back()), spareBits = text.size() * 6 % 8;
  return digit == kAlphabet.npos ? text.back() : kAlphabet[digit >> spareBits << spareBits];
}

}  // namespace

bool decodeBase64Url(std::string_view text, Bytes& data) {
  data.clear();
  if (text.empty()) return true;
  // A single character left over has 6 bits, too few for a byte.
  if (text.size() % 4 == 1)
    return kErrors.fail(ZJWT_ERROR_MALFORMED, "base64url decode: invalid length");
  if (!data.append(asSpan(bytesView(text)))) return false;
  data.back() = canonicalEnd(text);
  size_t size;
  if (!zrtBase64Decode(reinterpret_cast<cstr>(data.data()), data.size(), data.data(), data.size(),
                       &size, &common::kBase64Url)) {
    return kErrors.fail(ZJWT_ERROR_MALFORMED, "base64url decode: invalid character");
  }
  data.truncate(size);
  return true;
}

bool hasSpareBits(std::string_view text) {
  return !text.empty() && text.back() != canonicalEnd(text);
}

}  // namespace zrt::jwt
