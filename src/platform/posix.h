// What the platform layer's own files share. No other layer includes this.
#pragma once

#include <time.h>

#include <cerrno>
#include <cstdint>

namespace zrt::platform {

// Repeats a system call that a signal interrupted.
template <class Call>
auto retry(Call&& call) {
  for (;;) {
    auto result = call();
    if (result != -1 || errno != EINTR) return result;
  }
}

// The error code of a system call that returns -1 on failure.
inline int errorOf(int result) { return result < 0 ? errno : 0; }

inline timespec toTimespec(uint64_t microseconds) {
  return {static_cast<time_t>(microseconds / 1000000),
          static_cast<long>(microseconds % 1000000 * 1000)};
}

}  // namespace zrt::platform
