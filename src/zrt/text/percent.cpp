// Percent encoding. The checked forms measure, and then hand over to the unchecked ones.
#include "zrt/text/codec.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// Sets bit byte % 64 of word byte / 64, so 'A' (65) becomes bit 1 of Bits[1]. The members aren't
// checked here; callers vet them first, since has() knows nothing from 0x80 up.
constexpr zpercentmap with(zpercentmap map, string_view members) {
  for (uint8 byte : members) map.Bits[byte / 64] |= uint64{1} << byte % 64;
  return map;
}

constexpr bool has(const zpercentmap& map, uint8 byte) {
  // The range test comes first, so a byte of 0x80 or more never indexes Bits and counts as outside
  // the set.
  return byte < 0x80 && (map.Bits[byte / 64] >> byte % 64 & 1);
}

constexpr zpercentmap kUnreserved =
    with({}, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~");
// '%' is not among these, so encode() refuses it as extra-safe. Left bare, it would read as an
// escape when decoded.
constexpr zpercentmap kUriCharacters = with(kUnreserved, ":/?#[]@!$&'()*+,;=");

struct Encoder {
  // Under spaceAsPlus a space needs no escape, because write() turns it into the single byte '+'.
  // length() and write() both ask here, which keeps the measured size equal to the written one.
  bool escapes(uint8 byte) const { return !has(map, byte) && !(spaceAsPlus && byte == ' '); }
  size_t length(uint8 byte) const { return escapes(byte) ? 3 : 1; }

  void write(uint8 byte, char* out) const {
    if (escapes(byte)) {
      out[0] = '%';
      out[1] = ascii::kUpperHexDigits[byte >> 4];
      out[2] = ascii::kUpperHexDigits[byte & 0xF];
    } else {
      out[0] = spaceAsPlus && byte == ' ' ? '+' : byte;
    }
  }

  zpercentmap map;
  bool spaceAsPlus;
};

template <class Output>
ResultOf<Output> encode(zbytesview data, zstrview extraSafe, Output output) {
  if (!isValid(extraSafe)) return fail(ZERR_ARGUMENT);
  for (char c : asText(extraSafe)) {
    if (has(kUriCharacters, c)) continue;
    return kCodecErrors.fail(ZERR_VALUE, ZCODEC_ERROR_PERCENT_CONFIG, "percent-encode",
                             "extra-safe contains a non-URI character");
  }
  if (!output.accepts(data) || output.touches(extraSafe)) return fail(ZERR_ARGUMENT);
  zpercentmap map = with(kUnreserved, asText(extraSafe));
  size_t length;
  // The measure raises its own error, so an empty result is enough here.
  if (!zrtPercentMeasure(data.Data, data.Size, &map, false, &length)) return {};
  return output.deliver(length, [&](char* out) {
    zrtPercentEncodeMeasured(data.Data, data.Size, &map, false, out, length, false);
  });
}

// Decodes the byte at `at`, which is inside the text, and steps over it. Negative for a bad escape.
int decodeNext(zstrview text, bool plusAsSpace, size_t& at) {
  char c = text.Data[at];
  if (c != '%') {
    at++;
    // The cast keeps bytes of 0x80 and above positive; a negative one would look like a bad
    // escape.
    return plusAsSpace && c == '+' ? ' ' : static_cast<uint8>(c);
  }
  // `at` is below Size, so the subtraction can't wrap. With "%4" only 2 bytes are left, and the
  // escape is refused before a digit is read. `at` stays put on a refusal.
  if (text.Size - at < 3) return -1;
  int high = ascii::hexValue(text.Data[at + 1]), low = ascii::hexValue(text.Data[at + 2]);
  if (high < 0 || low < 0) return -1;
  at += 3;
  // For "%41" this is 4 << 4 | 1 = 65, 'A'.
  return high << 4 | low;
}

template <class Output>
ResultOf<Output> decode(zstrview text, Output output) {
  if (!output.accepts(text)) return fail(ZERR_ARGUMENT);
  size_t size;
  // Both passes take '+' literally and step with decodeNext(), so the size measured is the size
  // written.
  if (!zrtPercentDecodeMeasure(text, false, &size)) return {};
  return output.deliver(size, [&](char* out) { zrtPercentDecodeMeasured(text, false, out); });
}

}  // namespace

bool zrtPercentMapInit(zpercentmap* map, zstrview safe, bool includeUnreserved) {
  if (!isValid(safe) || !isOutput(map, safe)) return fail(ZERR_ARGUMENT);
  if (!std::all_of(safe.Data, safe.Data + safe.Size, ascii::isVisible)) {
    return kCodecErrors.fail(ZERR_VALUE, ZCODEC_ERROR_PERCENT_CONFIG, "percent-map",
                             "safe set contains a non-visible ASCII byte");
  }
  *map = with(includeUnreserved ? kUnreserved : zpercentmap{}, asText(safe));
  return true;
}

bool zrtPercentMeasure(const void* data, size_t size, const zpercentmap* map, bool spaceAsPlus,
                       size_t* outSize) {
  zbytesview input = inputOf(data, size);
  if (!isValid(input) || !map || !isOutput(outSize, input, Region::of(map))) {
    return fail(ZERR_ARGUMENT);
  }
  // An escape takes 3 bytes, so this bound keeps the sum from wrapping and leaves room for a
  // terminator.
  if (size >= SIZE_MAX / 3) return failSizeOverflow();
  Encoder encoder{*map, spaceAsPlus};
  size_t length = 0;
  for (uint8 byte : asSpan(input)) length += encoder.length(byte);
  *outSize = length;
  return true;
}

// Checks nothing: output must hold what zrtPercentMeasure() gave for the same data, map and flag.
// It runs forwards, so data must not start where output does, or the 3 bytes of an escape would
// cover input still to be read.
size_t zrtPercentWriteMeasured(const void* data, size_t size, const zpercentmap* map,
                               bool spaceAsPlus, char* output) {
  Encoder encoder{*map, spaceAsPlus};
  size_t written = 0;
  for (uint8 byte : asSpan(inputOf(data, size))) {
    encoder.write(byte, output + written);
    written += encoder.length(byte);
  }
  return written;
}

// Works from the end, so `measured` must be the exact length. Data may lie at the start of output:
// with k bytes unread, the next write goes no lower than their encoded length, which is at least
// k. If only the space in "a b" is escaped, measured is 5, 'b' goes to 4, "%20" to 1 and 'a' to 0.
void zrtPercentEncodeMeasured(const void* data, size_t size, const zpercentmap* map,
                              bool spaceAsPlus, char* output, size_t measured, bool terminate) {
  Encoder encoder{*map, spaceAsPlus};
  char* out = output + measured;
  if (terminate) *out = 0;
  while (size > 0) {
    uint8 byte = static_cast<cbytes>(data)[--size];
    out -= encoder.length(byte);
    encoder.write(byte, out);
  }
}

bool zrtPercentEncode(const void* data, size_t size, zstrview extraSafe, char* output,
                      size_t capacity, size_t* outSize) {
  return encode(inputOf(data, size), extraSafe, CallerBuffer(output, capacity, outSize));
}

bool zrtPercentWrite(const void* data, size_t size, zstrview extraSafe, char* output,
                     size_t capacity, size_t* outSize) {
  return encode(inputOf(data, size), extraSafe,
                CallerBuffer(output, capacity, outSize, Terminator::kNone));
}

str zrtPercentEncodeNew(const void* data, size_t size, zstrview extraSafe, size_t* outSize) {
  return encode(inputOf(data, size), extraSafe, NewBlock(outSize));
}

bool zrtPercentDecodeMeasure(zstrview text, bool plusAsSpace, size_t* outSize) {
  if (!isValid(text) || !isOutput(outSize, text)) return fail(ZERR_ARGUMENT);
  size_t size = 0;
  // `at` moves by 1 or 3 while size grows by 1, so "a%20b" counts 3.
  for (size_t at = 0; at < text.Size; size++) {
    if (decodeNext(text, plusAsSpace, at) >= 0) continue;
    return kCodecErrors.fail(ZERR_PROTOCOL, ZCODEC_ERROR_PERCENT_FORMAT, "percent-decode",
                             "input contains an invalid percent escape");
  }
  *outSize = size;
  return true;
}

size_t zrtPercentDecodeMeasured(zstrview text, bool plusAsSpace, void* output) {
  size_t written = 0;
  for (size_t at = 0; at < text.Size;) {
    int byte = decodeNext(text, plusAsSpace, at);
    if (byte < 0) break;
    // `at` is already past the bytes just read and stays ahead of `written`, so the output may
    // start where the text does.
    static_cast<bytes>(output)[written++] = byte;
  }
  return written;
}

zpercentnext zrtPercentNext(zstrview text, bool plusAsSpace, size_t* offset, uint8* byte) {
  if (!isValid(text) || !isOutput(offset, text) || !isOutput(byte, text, Region::of(offset))) {
    return ZPERCENT_NEXT_ERROR;
  }
  // An offset right at the end is the normal finish; one beyond it is an error.
  if (*offset >= text.Size) return *offset == text.Size ? ZPERCENT_NEXT_END : ZPERCENT_NEXT_ERROR;
  int decoded = decodeNext(text, plusAsSpace, *offset);
  // *offset has not moved, so another call meets the same escape.
  if (decoded < 0) return ZPERCENT_NEXT_ERROR;
  *byte = decoded;
  return ZPERCENT_NEXT_BYTE;
}

bool zrtPercentDecode(zstrview text, void* output, size_t capacity, size_t* outSize) {
  return decode(text, CallerBuffer(output, capacity, outSize, Terminator::kNone));
}

bytes zrtPercentDecodeNew(zstrview text, size_t* outSize) {
  return decode(text, NewBytes(outSize));
}
