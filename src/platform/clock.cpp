#include "platform/clock.h"

#include "platform/posix.h"

namespace zrt::platform {
namespace {

int64_t read(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * 1000000 + now.tv_nsec / 1000;
}

}  // namespace

uint64_t monotonicMicroseconds() { return read(CLOCK_MONOTONIC); }

uint64_t coarseMicroseconds() { return read(CLOCK_MONOTONIC_COARSE); }

uint64_t threadMicroseconds() { return read(CLOCK_THREAD_CPUTIME_ID); }

int64_t wallMicroseconds() { return read(CLOCK_REALTIME); }

void sleepUntil(uint64_t deadline) {
  timespec end = toTimespec(deadline);
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) continue;
}

}  // namespace zrt::platform
