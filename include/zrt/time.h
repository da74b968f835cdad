/* Wall-clock instants and the calendar. Intervals and deadlines use zrtClock (zrt/wait.h). */
#ifndef ZRT_TIME_H
#define ZRT_TIME_H

#include "zrt/wait.h"

/* Microseconds since 1970-01-01T00:00:00 UTC; negative before it. */
typedef int64 ztime;

#define ZRT_TIME_MICROSECOND INT64_C(1)
#define ZRT_TIME_MILLISECOND INT64_C(1000)
#define ZRT_TIME_SECOND INT64_C(1000000)
#define ZRT_TIME_MINUTE INT64_C(60000000)
#define ZRT_TIME_HOUR INT64_C(3600000000)
#define ZRT_TIME_DAY INT64_C(86400000000)
#define ZRT_TIME_WEEK INT64_C(604800000000)

ZRT_API ztime zrtNow(void);

#endif
