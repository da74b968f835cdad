// The five ways of storing Unicode as bytes.
#pragma once

#include <algorithm>
#include <cstring>

#include "zrt/text/unicode.h"

namespace zrt::text {

class Encoding {
 public:
  // Null for anything but the five.
  static const Encoding* find(zencoding name);

  // As decodeScalar, with lengths in bytes. Too few bytes for a unit are one open sequence.
  Decoded decode(std::string_view data) const {
    if (unitSize == 1) return decodeScalar(data);
    return unitSize == 2 ? decodeUnits<uint16>(data) : decodeUnits<uint32>(data);
  }

  // Writes at most four bytes and returns their number.
  size_t encode(uint32 scalar, char* out) const {
    if (unitSize == 1) return encodeScalar(scalar, out);
    return unitSize == 2 ? encodeUnits<uint16>(scalar, out) : encodeUnits<uint32>(scalar, out);
  }

  zencoding name;
  size_t unitSize;
  bool bigEndian;
  std::string_view mark;

 private:
  uint16 ordered(uint16 unit) const { return bigEndian ? __builtin_bswap16(unit) : unit; }
  uint32 ordered(uint32 unit) const { return bigEndian ? __builtin_bswap32(unit) : unit; }

  template <class Unit>
  Decoded decodeUnits(std::string_view data) const {
    Unit units[4 / sizeof(Unit)];
    size_t count = std::min(std::size(units), data.size() / sizeof(Unit));
    if (count == 0) return {ZUTF_MORE, 0, data.size()};
    for (size_t i = 0; i < count; i++) {
      std::memcpy(&units[i], &data[i * sizeof(Unit)], sizeof(Unit));
      units[i] = ordered(units[i]);
    }
    Decoded decoded = decodeScalar(units, count);
    decoded.length *= sizeof(Unit);
    return decoded;
  }

  template <class Unit>
  size_t encodeUnits(uint32 scalar, char* out) const {
    Unit units[4 / sizeof(Unit)] = {};
    size_t count = encodeScalar(scalar, units);
    for (Unit& unit : units) unit = ordered(unit);
    std::memcpy(out, units, sizeof units);
    return count * sizeof(Unit);
  }
};

}  // namespace zrt::text
