/* The monotonic clock, deadlines and the outcome of a wait.
 *
 * Blocking calls come in up to four forms: plain (no limit), For (microseconds from now), Until (a
 * deadline) and UntilCancel (a deadline and a cancel token). Nothing in this header can fail. */
#ifndef ZRT_WAIT_H
#define ZRT_WAIT_H

#include "zrt/core.h"

/* A point on zrtClock. */
typedef uint64 zdeadline;

/* Never reached. As a time-out it means "wait for ever". */
#define ZRT_DEADLINE_NEVER UINT64_MAX

/* Only ZWAIT_ERROR comes with a current error. */
typedef enum zwaitresult {
  ZWAIT_ERROR = -1,
  ZWAIT_OK = 0,
  ZWAIT_TIMEOUT = 1,
  ZWAIT_CANCELLED = 2,
  ZWAIT_CLOSED = 3
} zwaitresult;

/* Microseconds on a clock that never goes back and has no relation to the calendar. */
ZRT_API uint64 zrtClock(void);
/* The same reading in seconds. */
ZRT_API double zrtTimer(void);

/* The deadline `iTimeoutUs` from now; ZRT_DEADLINE_NEVER when that is beyond the clock's range. */
ZRT_API zdeadline zrtDeadlineAfter(uint64 iTimeoutUs);
ZRT_API bool zrtDeadlineExpired(zdeadline iDeadline);
/* Microseconds left: 0 once it is reached, ZRT_DEADLINE_NEVER for that deadline. */
ZRT_API uint64 zrtDeadlineRemaining(zdeadline iDeadline);

/* Sleep at least this long, rounded up to whole milliseconds; 0 only yields the processor. */
ZRT_API void zrtSleep(uint32 iMilliseconds);
ZRT_API void zrtSleepUs(uint64 iMicroseconds);
ZRT_API void zrtSleepUntil(zdeadline iDeadline);

#endif
