// The system's time zone: the one that TZ names, or else /etc/localtime.
#pragma once

#include <cstdint>
#include <optional>

namespace zrt::platform {

// Picks up a change of zone.
void reloadTimeZone();

// Seconds east of UTC, less than a day either way. Nothing when the system can't tell.
std::optional<int> utcOffsetAt(int64_t unixSeconds);

// The errno value that stands for that failure.
extern const int kTimeOutOfRange;

}  // namespace zrt::platform
