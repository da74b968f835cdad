#include "platform/time_zone.h"

#include <cstdlib>

#include "platform/posix.h"

namespace zrt::platform {

const int kTimeOutOfRange = EOVERFLOW;

void reloadTimeZone() { tzset(); }

std::optional<int> utcOffsetAt(int64_t unixSeconds) {
  time_t time = unixSeconds;
  tm local;
  if (!localtime_r(&time, &local) || std::abs(local.tm_gmtoff) >= 86400) return std::nullopt;
  return local.tm_gmtoff;
}

}  // namespace zrt::platform
