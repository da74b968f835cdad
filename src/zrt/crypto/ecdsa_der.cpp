// An ECDSA signature as DER: SEQUENCE { INTEGER r, INTEGER s }. Signatures are public, so nothing
// here needs constant time or wiping.
#include <cstring>

#include "zrt/core/output.h"
#include "zrt/crypto/checks.h"
#include "zrt/crypto_curve.h"

namespace zrt::crypto {
namespace {

constexpr uint8 kInteger = 0x02, kSequence = 0x30;
constexpr uint8 kLengthFollows = 0x81;  // For lengths from 128 to 255.
constexpr size_t kMaxScalarSize = 66;
constexpr size_t kMaxIntegerSize = 3 + kMaxScalarSize;  // With tag, length and sign byte.

bool isScalarSize(size_t size) { return size >= 1 && size <= kMaxScalarSize; }

// Returns the end of what it wrote.
uint8* putInteger(uint8* out, ByteSpan number) {
  while (number.size() > 1 && number[0] == 0) number = number.subspan(1);
  bool needsSign = number[0] >= 0x80;
  *out++ = kInteger;
  *out++ = number.size() + needsSign;
  if (needsSign) *out++ = 0;
  return std::copy(number.begin(), number.end(), out);
}

// Takes one item with the tag from the front of `der`.
bool takeItem(ByteSpan& der, uint8 tag, ByteSpan& content) {
  if (der.size() < 2 || der[0] != tag) return false;
  size_t header = der[1] == kLengthFollows ? 3 : 2;
  if (der.size() < header) return false;
  size_t length = der[header - 1];
  if ((length >= 0x80) != (header == 3) || length > der.size() - header) return false;
  content = der.subspan(header, length);
  der = der.subspan(header + length);
  return true;
}

// Writes the number at the right end of `size` bytes that are zero.
bool takeInteger(ByteSpan& der, uint8* out, size_t size) {
  ByteSpan number;
  if (!takeItem(der, kInteger, number) || number.empty() || number[0] >= 0x80) return false;
  if (number.size() > 1 && number[0] == 0) {
    if (number[1] < 0x80) return false;
    number = number.subspan(1);
  }
  if (number.size() > size) return false;
  std::copy_backward(number.begin(), number.end(), out + size);
  return true;
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtEcdsaDerEncode(const void* raw, size_t scalarSize, void* der, size_t capacity,
                       size_t* size) {
  Region input{raw, 2 * scalarSize};
  if (!raw || !size || !isScalarSize(scalarSize) || (!der && capacity != 0) ||
      input.overlaps(Region::of(size))) {
    return fail(ZERR_ARGUMENT);
  }
  // The header goes in front of the content once its length is known.
  uint8 encoding[3 + 2 * kMaxIntegerSize];
  uint8* start = encoding + 3;
  uint8* end = putInteger(start, {input.begin(), scalarSize});
  end = putInteger(end, {input.begin() + scalarSize, scalarSize});
  size_t length = end - start;
  *--start = length;
  if (length >= 0x80) *--start = kLengthFollows;
  *--start = kSequence;

  ByteSpan result(start, end);
  if (der && Region::of(size).overlaps({der, result.size()})) return fail(ZERR_ARGUMENT);
  return deliverText(CallerBuffer(der, capacity, size, Terminator::kNone),
                     asText(bytesView(result)));
}

bool zrtEcdsaDerDecode(const void* der, size_t derSize, void* raw, size_t scalarSize) {
  if (!der || !raw || !isScalarSize(scalarSize)) return fail(ZERR_ARGUMENT);
  ByteSpan rest(static_cast<cbytes>(der), derSize), content;
  uint8 decoded[2 * kMaxScalarSize] = {};
  if (!takeItem(rest, kSequence, content) || !rest.empty() ||
      !takeInteger(content, decoded, scalarSize) ||
      !takeInteger(content, decoded + scalarSize, scalarSize) || !content.empty()) {
    return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, "ecdsa-der-decode",
                              "the ECDSA signature is not canonical DER");
  }
  std::memcpy(raw, decoded, 2 * scalarSize);
  return true;
}
