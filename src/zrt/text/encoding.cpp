// Byte-order marks, and guessing the encoding of bytes that have none.
#include "zrt/text/encoding.h"

#include <bit>

#include "zrt/text/strings.h"

using std::string_view;

namespace zrt::text {
namespace {

using namespace std::string_view_literals;

// Encoding::ordered swaps bytes for the big-endian encodings alone, which is right only on a
// little-endian machine.
static_assert(std::endian::native == std::endian::little);

// In the order of detection: the mark of UTF-32 LE begins with that of UTF-16 LE, and of two
// equally likely guesses the earlier wins.
constexpr Encoding kEncodings[] = {{ZENCODING_UTF32_LE, 4, false, "\xFF\xFE\0\0"sv},
                                   {ZENCODING_UTF32_BE, 4, true, "\0\0\xFE\xFF"sv},
                                   {ZENCODING_UTF16_LE, 2, false, "\xFF\xFE"},
                                   {ZENCODING_UTF16_BE, 2, true, "\xFE\xFF"},
                                   {ZENCODING_UTF8, 1, false, "\xEF\xBB\xBF"}};

// A sequence cut off at the end also has a status other than ZUTF_OK, so UTF-16 data of odd length
// fails here.
bool isEncoded(string_view data, const Encoding& encoding) {
  while (!data.empty()) {
    Decoded decoded = encoding.decode(data);
    if (decoded.status != ZUTF_OK) return false;
    data.remove_prefix(decoded.length);
  }
  return true;
}

// Text in UTF-16 or UTF-32 gives itself away by zero bytes in the upper half of its units.
uint8 confidenceIn(const Encoding& encoding, string_view data) {
  size_t size = encoding.unitSize, units = data.size() / size, upper = 0, lower = 0;
  if (size == 1 || units < 2 || !isEncoded(data, encoding)) return 0;
  for (size_t i = 0; i < data.size(); i++) {
    // The bit `size / 2` of the index tells the halves of a unit apart. "A" in UTF-16 LE is 41 00:
    // the zero at index 1 is in the second half, which is the upper one for little endian.
    bool inFirstHalf = !(i & size / 2);
    if (data[i] == 0) (inFirstHalf == encoding.bigEndian ? upper : lower)++;
  }
  if (size == 4) {
    // A UTF-32 unit has two upper bytes, so `upper` can reach 2 * units. The highest byte of a
    // valid scalar is zero, which alone gives `units`.
    if (upper < units || lower >= upper) return 0;
    if (units == 2) return 80;
    if (upper == 2 * units) return units == 3 ? 85 : 90;
    // Half of the units, rounded up, must also have a zero second-highest byte: with 5 units, 5 +
    // 3 = 8 of 10 upper bytes.
    return upper >= units + (units + 1) / 2 ? 85 : 80;
  }
  // At least a third of the units, rounded up, need a zero upper byte, and zeros in lower bytes
  // must stay below half that number. With 4 units, `upper` must be 2 or more.
  if (upper < (units + 2) / 3 || 2 * lower >= upper) return 0;
  if (units == 2) return 70;
  if (upper == units) return units == 3 ? 80 : 85;
  // `data.size() / 8` is a quarter of the units, so about three quarters must have a zero upper
  // byte: 6 of 8 units for 78.
  return upper >= units - data.size() / 8 ? 78 : 70;
}

zencodingguess guessUnmarked(string_view data) {
  zencodingguess best{};
  bool hasZero = data.find('\0') != ZRT_NPOS;
  for (const Encoding& encoding : kEncodings) {
    uint8 confidence = hasZero ? confidenceIn(encoding, data) : 0;
    if (confidence > best.Confidence) best = {encoding.name, 0, confidence};
  }
  if (best.Confidence > 0 || data.empty() || !isUtf8(data)) return best;
  // The counts agree only if each scalar takes one byte.
  bool isAscii = countScalars(data) == data.size();
  // Multi-byte sequences that happen to be valid are strong evidence for UTF-8, while plain ASCII
  // would fit many other encodings.
  return {ZENCODING_UTF8, 0, uint8(!isAscii ? 90 : hasZero ? 50 : 40)};
}

}  // namespace

// The result points into a static table, so it stays valid and must not be freed.
const Encoding* Encoding::find(zencoding name) {
  for (const Encoding& encoding : kEncodings) {
    if (encoding.name == name) return &encoding;
  }
  return nullptr;
}

}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

size_t zrtEncodingUnitSize(zencoding name) {
  const Encoding* encoding = Encoding::find(name);
  return encoding ? encoding->unitSize : 0;
}

zencoding zrtEncodingBom(zbytesview data, size_t* size) {
  if (!isOptionalOutput(size, data)) return fail(ZERR_ARGUMENT).as(ZENCODING_UNKNOWN);
  setOptional(size, 0);
  if (!requireViews(data)) return ZENCODING_UNKNOWN;
  for (const Encoding& encoding : kEncodings) {
    if (!asText(data).starts_with(encoding.mark)) continue;
    setOptional(size, encoding.mark.size());
    return encoding.name;
  }
  return ZENCODING_UNKNOWN;
}

size_t zrtEncodingWriteBom(zencoding name, bytes target, size_t capacity) {
  const Encoding* encoding = Encoding::find(name);
  size_t size = 0;
  CallerBuffer output(target, capacity, &size, Terminator::kNone);
  if (!encoding || !output.accepts()) return fail(ZERR_ARGUMENT).as(0);
  return deliverText(output, encoding->mark) ? size : 0;
}

zencodingguess zrtEncodingGuess(zbytesview data) {
  if (!requireViews(data)) return {};
  size_t markSize = 0;
  zencoding marked = zrtEncodingBom(data, &markSize);
  // `markSize` is nonzero only if a mark was found. It is returned too, so that the caller can
  // skip the mark.
  return markSize ? zencodingguess{marked, markSize, 100} : guessUnmarked(asText(data));
}
