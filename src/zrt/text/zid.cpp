// The text of an identifier is Base64 over an alphabet in ASCII order, which keeps the bytes'
// order.
#include "zrt/zid.h"

#include <charconv>
#include <cstring>
#include <span>

#include "zrt/codec.h"
#include "zrt/random.h"
#include "zrt/text/strings.h"

using namespace zrt;
using namespace zrt::text;

namespace {

constexpr ErrorDomain kErrors{"zrt.zid"};
constexpr zbase64config kText{"-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz",
                              ZBASE64_NO_PADDING};
// Flipping the sign bit lets signed times sort as unsigned numbers: -1 becomes 0x7FFFFFFFFFFFFFFF
// and 0 becomes 0x8000000000000000, so -1 still comes first.
constexpr uint64 kSignBit = uint64{1} << 63;

Failed malformed(cstr message, size_t offset) {
  return kErrors.failAt(ZERR_VALUE, ZID_ERROR_FORMAT, "parse", message, offset);
}

}  // namespace

bool zrtZidMake(zid* id) { return zrtZidMakeMany(id, 1); }

bool zrtZidMakeMany(zid* ids, size_t count) {
  if (count == 0) return true;
  if (!ids) return fail(ZERR_ARGUMENT);
  size_t size;
  // Random bytes fill the whole array at once, if its size doesn't overflow. The loop then
  // overwrites the start of each identifier with its time.
  if (!multiplySizes(count, sizeof(zid), &size) || !zrtSecureRandom(ids, size)) return false;
  for (zid& id : std::span(ids, count)) {
    // The swap puts the highest byte first on a little-endian machine, so that comparing bytes
    // compares times. Identifiers with equal stamps are ordered by their random rest.
    uint64 stamp = __builtin_bswap64(zrtNow() ^ kSignBit);
    std::memcpy(id.Data, &stamp, sizeof stamp);
  }
  return true;
}

str zrtZidMakeString() {
  zid id;
  return zrtZidMake(&id) ? zrtZidFormat(&id) : nullptr;
}

str zrtZidFormat(const zid* id) { return zrtBase64EncodeNew(id, sizeof(zid), &kText); }

bool zrtZidWrite(const zid* id, char* output, size_t capacity) {
  if (!id || !output) return fail(ZERR_ARGUMENT);
  // A buffer that is too small still ends up as an empty string. With a capacity of 0 there is no
  // byte to write.
  if (capacity > 0 && capacity < ZID_TEXT_CAPACITY) output[0] = 0;
  size_t size;
  return zrtBase64Encode(id, sizeof(zid), output, std::min<size_t>(capacity, ZID_TEXT_CAPACITY),
                         &size, &kText);
}

bool zrtZidParse(zstrview text, zid* id) {
  if (!id || !requireViews(text)) return fail(ZERR_ARGUMENT);
  if (text.Size != ZID_TEXT_SIZE) {
    // The offset is that of the first missing or surplus byte: 10 for a text of 10 bytes, 32 for
    // one of 40.
    return malformed("ZID text must contain exactly 32 bytes",
                     std::min<size_t>(text.Size, ZID_TEXT_SIZE));
  }
  if (size_t bad = asText(text).find_first_not_of(kText.Alphabet); bad != ZRT_NPOS) {
    return malformed("ZID text contains an invalid byte", bad);
  }
  // Decoded into a local, so that a failure leaves the caller's identifier as it was.
  zid parsed;
  size_t size;
  if (!zrtBase64Decode(text.Data, text.Size, &parsed, sizeof parsed, &size, &kText)) return false;
  *id = parsed;
  return true;
}

bool zrtZidErrorOffset(const zerror* error, size_t* offset) {
  if (!offset) return fail(ZERR_ARGUMENT);
  std::string_view data = zrtErrorData(error), key = "offset=";
  if (std::strcmp(zrtErrorDomain(error), kErrors.name) || !data.starts_with(key)) return false;
  size_t value;
  auto [end, problem] = std::from_chars(data.begin() + key.size(), data.end(), value);
  // The number must reach the end of the data: "offset=12" gives 12, but "offset=12x" is refused.
  if (problem != std::errc() || end != data.end()) return false;
  *offset = value;
  return true;
}

bool zrtZidTime(const zid* id, ztime* time) {
  if (!id || !time) return fail(ZERR_ARGUMENT);
  uint64 stamp;
  std::memcpy(&stamp, id->Data, sizeof stamp);
  *time = __builtin_bswap64(stamp) ^ kSignBit;
  return true;
}

int zrtZidCompare(const zid* left, const zid* right) {
  if (!left || !right) return fail(ZERR_ARGUMENT).as(0);
  return std::clamp(std::memcmp(left, right, sizeof(zid)), -1, 1);
}

bool zrtZidEqual(const zid* left, const zid* right) {
  // A comparison with null gives 0 as well, so the pointers need their own test.
  return zrtZidCompare(left, right) == 0 && left && right;
}

bool zrtZidIsZero(const zid* id) {
  constexpr zid kZero = ZID_ZERO;
  return zrtZidEqual(id, &kZero);
}
