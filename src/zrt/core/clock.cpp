/*
 * Deadlines are absolute times in microseconds on the monotonic clock, so setting the wall clock
 * doesn't move them. Only `zrtNow` reads the wall clock.
 */
#include "platform/clock.h"

#include "platform/thread.h"
#include "zrt/time.h"

using namespace zrt;

uint64 zrtClock() { return platform::monotonicMicroseconds(); }

double zrtTimer() { return zrtClock() / 1e6; }

ztime zrtNow() { return platform::wallMicroseconds(); }

zdeadline zrtDeadlineAfter(uint64 timeout) {
  if (timeout == ZRT_DEADLINE_NEVER) return ZRT_DEADLINE_NEVER;
  zdeadline deadline;
  // A sum that overflows would land in the past, so it becomes a deadline that never comes.
  return __builtin_add_overflow(zrtClock(), timeout, &deadline) ? ZRT_DEADLINE_NEVER : deadline;
}

bool zrtDeadlineExpired(zdeadline deadline) {
  return deadline == 0 ||
         zrtDeadlineRemaining(deadline) == 0;  // Polls pass 0; spare them the clock.
}

uint64 zrtDeadlineRemaining(zdeadline deadline) {
  if (deadline == ZRT_DEADLINE_NEVER) return ZRT_DEADLINE_NEVER;
  uint64 now = zrtClock();
  return now < deadline ? deadline - now : 0;
}

// Widened before multiplying, since 5,000,000 ms is already more microseconds than 32 bits hold.
void zrtSleep(uint32 milliseconds) { zrtSleepUs(milliseconds * uint64{1000}); }

void zrtSleepUs(uint64 microseconds) {
  if (microseconds == 0) return platform::yieldThread();
  // Rounds up to whole milliseconds, 1 to 1000 and 1500 to 2000, unless adding 999 would wrap.
  uint64 rounded =
      microseconds > UINT64_MAX - 999 ? UINT64_MAX : (microseconds + 999) / 1000 * 1000;
  platform::sleepUntil(zrtDeadlineAfter(rounded));
}

void zrtSleepUntil(zdeadline deadline) { platform::sleepUntil(deadline); }
