/*
 * Writes the pattern index and byte offset of a failure into the error's data, as in
 * pattern=1;offset=3, and reads them back. The keys passed to readNumber must match those that
 * Work::fail prints.
 */
#include "zrt/pattern/error.h"

#include <charconv>
#include <cstdio>
#include <string_view>

namespace zrt::pattern {
namespace {

zerrkind kindOf(zpatternerror code) {
  if (code == ZPATTERN_ERROR_CONFIG) return ZERR_ARGUMENT;
  if (code == ZPATTERN_ERROR_PATTERN) return ZERR_VALUE;
  return code == ZPATTERN_ERROR_CONFLICT ? ZERR_EXISTS : ZERR_RANGE;
}

bool readNumber(const zerror* error, std::string_view key, size_t* number) {
  if (!number) return refuse();
  if (!error || std::string_view(zrtErrorDomain(error)) != kErrors.name) return false;
  std::string_view data = zrtErrorData(error);
  while (!data.starts_with(key)) {
    // Drops one field at a time, so offset= is found behind pattern=1; and a key that is absent
    // ends in false.
    if (data.find(';') == data.npos) return false;
    data.remove_prefix(data.find(';') + 1);
  }
  size_t found;
  auto [end, problem] = std::from_chars(data.begin() + key.size(), data.end(), found);
  if (problem != std::errc() || (end != data.end() && *end != ';')) return false;
  *number = found;
  return true;
}

}  // namespace

Failed Work::fail(zpatternerror code, cstr message, size_t offset) const {
  char data[64] = "";
  // With two 20-digit numbers the data is 56 characters and its terminator, which fits in 64. A
  // size of 0 also tells the next step to leave out the semicolon.
  int size = pattern == ZRT_NPOS ? 0 : std::snprintf(data, sizeof data, "pattern=%zu", pattern);
  if (offset != ZRT_NPOS) {
    std::snprintf(data + size, sizeof data - size, "%soffset=%zu", size ? ";" : "", offset);
  }
  return kErrors.fail(kindOf(code), code, operation, message, data);
}

}  // namespace zrt::pattern

bool zrtPatternErrorOffset(const zerror* error, size_t* offset) {
  return zrt::pattern::readNumber(error, "offset=", offset);
}

bool zrtPatternErrorPattern(const zerror* error, size_t* index) {
  return zrt::pattern::readNumber(error, "pattern=", index);
}
