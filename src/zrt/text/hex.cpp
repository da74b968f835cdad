// Bytes as pairs of hexadecimal digits.
#include "zrt/text/codec.h"

using namespace zrt;
using namespace zrt::text;

namespace {

// Shared by the variant that fills a caller's buffer and the one that allocates; `output` decides
// where the digits go.
template <class Output>
ResultOf<Output> encode(zbytesview data, uint32 flags, Output output) {
  if (!output.accepts(data)) return fail(ZERR_ARGUMENT);
  if (flags & ~ZHEX_UPPER) {
    return kCodecErrors.fail(ZERR_VALUE, ZCODEC_ERROR_HEX_CONFIG, "hex-encode",
                             "invalid HEX encode flags");
  }
  // Keeps `2 * data.Size` from wrapping around.
  if (data.Size > SIZE_MAX / 2) return failSizeOverflow();
  cstr digits = flags & ZHEX_UPPER ? ascii::kUpperHexDigits : ascii::kLowerHexDigits;
  return output.deliver(2 * data.Size, [&](char* out) {
    // Goes from the end so that the digits may start at the same address as the data: byte i is
    // read before positions 2i and 2i + 1 are written, and the bytes still to be read lie below
    // them.
    for (size_t i = data.Size; i-- > 0;) {
      uint8 byte = data.Data[i];
      out[2 * i] = digits[byte >> 4];
      out[2 * i + 1] = digits[byte & 0xF];
    }
  });
}

Failed malformed(cstr message) {
  return kCodecErrors.fail(ZERR_PROTOCOL, ZCODEC_ERROR_HEX_FORMAT, "hex-decode", message);
}

template <class Output>
ResultOf<Output> decode(zstrview text, uint32 flags, Output output) {
  if (!output.accepts(text)) return fail(ZERR_ARGUMENT);
  if (flags & ~ZHEX_IGNORE_SPACE) {
    return kCodecErrors.fail(ZERR_VALUE, ZCODEC_ERROR_HEX_CONFIG, "hex-decode",
                             "invalid HEX decode flags");
  }
  // This pass checks every character and counts the digits, so that the size is known before
  // anything is written. "4a 4B" with ZHEX_IGNORE_SPACE has 4 digits and gives 2 bytes.
  size_t digits = 0;
  for (char c : asText(text)) {
    if (ascii::hexValue(c) >= 0) {
      digits++;
    } else if (!(flags & ZHEX_IGNORE_SPACE) || !ascii::isSpace(c)) {
      return malformed("HEX text contains a non-hexadecimal character");
    }
  }
  if (digits % 2) return malformed("HEX text must contain an even number of digits");

  return output.deliver(digits / 2, [&](char* out) {
    // Needs no end check, as it is called exactly `digits` times. Spaces can be skipped whatever
    // the flags, since the first pass has rejected them where they aren't allowed.
    auto nextDigit = [at = text.Data]() mutable {
      while (ascii::isSpace(*at)) at++;
      return ascii::hexValue(*at++);
    };
    for (size_t i = 0; i < digits / 2; i++) {
      int high = nextDigit();
      // `high` is read in a statement of its own because the operands of | have no fixed order.
      // "4a" gives 4 << 4 | 10, which is 0x4A. By now at least 2i + 2 characters are consumed, so
      // decoding in place doesn't overwrite unread text.
      out[i] = high << 4 | nextDigit();
    }
  });
}

}  // namespace

bool zrtHexEncode(const void* data, size_t size, char* output, size_t capacity, size_t* outSize,
                  uint32 flags) {
  return encode(inputOf(data, size), flags, CallerBuffer(output, capacity, outSize));
}

bool zrtHexDecode(zstrview text, void* output, size_t capacity, size_t* outSize, uint32 flags) {
  return decode(text, flags, CallerBuffer(output, capacity, outSize, Terminator::kNone));
}

str zrtHexEncodeNew(const void* data, size_t size, uint32 flags) {
  return encode(inputOf(data, size), flags, NewBlock());
}

bytes zrtHexDecodeNew(zstrview text, size_t* outSize, uint32 flags) {
  return decode(text, flags, NewBytes(outSize));
}
