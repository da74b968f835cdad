// The calendar's two conversions, without errors, and what else the time functions share.
#pragma once

#include <optional>

#include "zrt/core/error.h"
#include "zrt/time.h"

namespace zrt::calendar {

// Sums and products of instants are formed in this, and narrowed at the end.
using Wide = __int128;

constexpr std::optional<ztime> narrow(Wide value) {
  if (value < INT64_MIN || value > INT64_MAX) return std::nullopt;
  return static_cast<ztime>(value);
}

// For a positive divisor.
constexpr int64 floorDivide(int64 value, int64 divisor) {
  return value / divisor - (value % divisor < 0);
}
constexpr int64 floorModulo(int64 value, int64 divisor) {
  return value % divisor + (value % divisor < 0 ? divisor : 0);
}

constexpr int quarterOf(int month) { return (month - 1) / 3 + 1; }

// Nothing for a field or an offset out of range, and for an instant that a ztime can't hold.
std::optional<ztime> make(const zdatetime& fields);
// The offset is less than a day.
zdatetime split(ztime time, int offset = 0);

// The kind follows from the code.
[[gnu::cold]] Failed failTime(ztimeerror code, cstr operation, cstr message, int systemCode = 0);
// Stores a result, or reports its absence as an overflow.
bool deliver(std::optional<int64> result, int64* output, cstr operation);

}  // namespace zrt::calendar
