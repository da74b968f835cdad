// Local time. The system only says which offset holds at an instant, so the way back tries every
// offset that occurs near the wall time.
#include <algorithm>

#include "platform/time_zone.h"
#include "zrt/core/time/calendar.h"

namespace zrt::calendar {
namespace {

// Unix seconds of 1601-01-01, and of the last instant that 64 bits of 100 ns from there can count.
constexpr int64 kFirstLocal = -11644473600, kLastLocal = kFirstLocal + UINT64_MAX / 10000000;

// Offsets are shorter than a day, so the instant sought lies well inside the radius. An offset is
// tried only if it holds at one of the probes.
constexpr int64 kSearchRadius = 72 * 3600, kSearchStep = 30 * 60;

std::optional<int> offsetAt(int64 unixSeconds) {
  if (unixSeconds < kFirstLocal || unixSeconds > kLastLocal) return std::nullopt;
  return platform::utcOffsetAt(unixSeconds);
}

}  // namespace
}  // namespace zrt::calendar

using namespace zrt;
using namespace zrt::calendar;

bool zrtTimeLocal(ztime time, zdatetime* fields) {
  if (!fields) return fail(ZERR_ARGUMENT);
  platform::reloadTimeZone();
  std::optional<int> offset = offsetAt(zrtTimeUnix(time));
  if (!offset) {
    return failTime(ZTIME_ERROR_LOCAL_UNSUPPORTED, "local",
                    "time is outside the operating system timezone range",
                    platform::kTimeOutOfRange);
  }
  *fields = split(time, *offset);
  return true;
}

bool zrtTimeFromLocal(const zdatetime* fields, ztimefold fold, ztime* time) {
  if (!fields || !time || static_cast<unsigned>(fold) > ZTIME_FOLD_LATER) {
    return fail(ZERR_ARGUMENT);
  }
  // Reads the wall time as if it were UTC, whatever offset the caller left in the fields.
  zdatetime asUtc = *fields;
  asUtc.Offset = 0;
  ztime wall;
  if (!zrtTimeMake(&asUtc, &wall)) return false;

  platform::reloadTimeZone();
  const int64 seconds = zrtTimeUnix(wall);
  ztime earliest = INT64_MAX, latest = INT64_MIN;
  std::optional<int> tried;
  for (int64 probe = seconds - kSearchRadius; probe <= seconds + kSearchRadius;
       probe += kSearchStep) {
    std::optional<int> offset = offsetAt(probe);
    // Neighbouring probes with the same offset are tried once. An offset counts only if it holds
    // at the instant it leads to: for 02:30 skipped between 3600 and 7200, 3600 leads to 01:30
    // UTC, where 7200 holds, and 7200 to 00:30, where 3600 holds, so neither counts.
    if (!offset || offset == std::exchange(tried, offset) ||
        offsetAt(seconds - *offset) != offset) {
      continue;
    }
    earliest = std::min(earliest, wall - *offset * ZRT_TIME_SECOND);
    latest = std::max(latest, wall - *offset * ZRT_TIME_SECOND);
  }
  // The starting values are the wrong way round, and stay so only if no offset counted.
  if (earliest > latest) {
    return failTime(ZTIME_ERROR_LOCAL_GAP, "from-local",
                    "local wall time does not exist in the system timezone");
  }
  // With a single candidate both are equal, and the fold makes no difference.
  if (earliest < latest && fold == ZTIME_FOLD_REJECT) {
    return failTime(ZTIME_ERROR_LOCAL_FOLD, "from-local",
                    "local wall time is ambiguous in the system timezone");
  }
  *time = fold == ZTIME_FOLD_LATER ? latest : earliest;
  return true;
}
