/* Wall-clock instants and the calendar. Intervals and deadlines use zrtClock (zrt/wait.h).
 *
 * The calendar is Gregorian throughout, has a year 0 and knows no leap seconds. It works in UTC
 * unless an offset is named. Outputs are written only on success. */
#ifndef ZRT_TIME_H
#define ZRT_TIME_H

#include "zrt/error.h"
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

/* The codes of the domain "zrt.time", with the kind of each. */
typedef enum ztimeerror {
  ZTIME_ERROR_RANGE = 1,            /* RANGE: a field or an offset */
  ZTIME_ERROR_OVERFLOW = 2,         /* RANGE: the result */
  ZTIME_ERROR_FORMAT = 3,           /* VALUE */
  ZTIME_ERROR_PARSE = 4,            /* VALUE */
  ZTIME_ERROR_LOCAL_GAP = 5,        /* VALUE: the clocks skipped that time */
  ZTIME_ERROR_LOCAL_FOLD = 6,       /* VALUE: they showed it twice */
  ZTIME_ERROR_LOCAL_UNSUPPORTED = 7 /* UNSUPPORTED */
} ztimeerror;

typedef enum ztimeweekday {
  ZTIME_SUNDAY = 0,
  ZTIME_MONDAY = 1,
  ZTIME_TUESDAY = 2,
  ZTIME_WEDNESDAY = 3,
  ZTIME_THURSDAY = 4,
  ZTIME_FRIDAY = 5,
  ZTIME_SATURDAY = 6
} ztimeweekday;

typedef enum ztimeunit {
  ZTIME_UNIT_MICROSECOND = 0,
  ZTIME_UNIT_MILLISECOND = 1,
  ZTIME_UNIT_SECOND = 2,
  ZTIME_UNIT_MINUTE = 3,
  ZTIME_UNIT_HOUR = 4,
  ZTIME_UNIT_DAY = 5,
  ZTIME_UNIT_WEEK = 6,
  ZTIME_UNIT_MONTH = 7,
  ZTIME_UNIT_QUARTER = 8,
  ZTIME_UNIT_YEAR = 9
} ztimeunit;

/* What to make of a local time that occurs twice. */
typedef enum ztimefold {
  ZTIME_FOLD_REJECT = 0,
  ZTIME_FOLD_EARLIER = 1,
  ZTIME_FOLD_LATER = 2
} ztimefold;

typedef struct zdatetime {
  int64 Year;
  int Month; /* 1 to 12 */
  int Day;   /* from 1 */
  int Hour;
  int Minute;
  int Second;
  int Microsecond;
  int Offset; /* seconds east of UTC, less than a day either way */
  /* Only ever outputs: */
  int Weekday; /* ztimeweekday */
  int YearDay; /* from 1 */
  int IsDST;   /* always -1, unknown */
} zdatetime;

ZRT_API ztime zrtNow(void);

/* ---- Between instants and fields ---- */

ZRT_API bool zrtIsLeapYear(int64 iYear);
/* 0 with the ARGUMENT error for a month outside 1 to 12. */
ZRT_API int zrtDaysInMonth(int64 iYear, int iMonth);
ZRT_API int zrtDaysInYear(int64 iYear);

ZRT_API bool zrtDate(int64 iYear, int iMonth, int iDay, ztime* pTime);
ZRT_API bool zrtDateTime(int64 iYear, int iMonth, int iDay, int iHour, int iMinute, int iSecond,
                         int iMicrosecond, ztime* pTime);
/* The instant that the fields denote at their own offset. */
ZRT_API bool zrtTimeMake(const zdatetime* pDateTime, ztime* pTime);
ZRT_API bool zrtTimeSplit(ztime iTime, zdatetime* pDateTime);
ZRT_API bool zrtTimeSplitAt(ztime iTime, int iOffset, zdatetime* pDateTime);

ZRT_API bool zrtTimeFromUnix(int64 iSeconds, ztime* pTime);
ZRT_API bool zrtTimeFromUnixMs(int64 iMilliseconds, ztime* pTime);
/* Rounded down, before 1970 too. */
ZRT_API int64 zrtTimeUnix(ztime iTime);
ZRT_API int64 zrtTimeUnixMs(ztime iTime);

ZRT_API int64 zrtYear(ztime iTime);
ZRT_API int zrtMonth(ztime iTime);
ZRT_API int zrtDay(ztime iTime);
ZRT_API int zrtHour(ztime iTime);
ZRT_API int zrtMinute(ztime iTime);
ZRT_API int zrtSecond(ztime iTime);
ZRT_API int zrtMicrosecond(ztime iTime);
ZRT_API int zrtWeekday(ztime iTime);
ZRT_API int zrtDayOfYear(ztime iTime);
ZRT_API int zrtQuarter(ztime iTime);
/* The day's midnight (0 with an error for the very first day), and the microseconds since. */
ZRT_API ztime zrtDatePart(ztime iTime);
ZRT_API ztime zrtTimePart(ztime iTime);

/* In the system's time zone, from the year 1601 on. The second ignores the record's offset. */
ZRT_API bool zrtTimeLocal(ztime iTime, zdatetime* pDateTime);
ZRT_API bool zrtTimeFromLocal(const zdatetime* pDateTime, ztimefold eFold, ztime* pTime);

/* ---- Arithmetic ---- */

ZRT_API bool zrtTimeNear(ztime iLeft, ztime iRight, uint64 iToleranceUs);
ZRT_API bool zrtTimeSameDay(ztime iLeft, ztime iRight);
ZRT_API bool zrtTimeSameMonth(ztime iLeft, ztime iRight);
ZRT_API bool zrtTimeSameYear(ztime iLeft, ztime iRight);
/* These intervals include both ends. A reversed one is empty. */
ZRT_API bool zrtTimeIn(ztime iTime, ztime iStart, ztime iEnd);
ZRT_API bool zrtTimeOverlap(ztime iStart1, ztime iEnd1, ztime iStart2, ztime iEnd2);

/* Months, quarters and years keep the day of the month, or end at a shorter month's last. */
ZRT_API bool zrtTimeAdd(ztime iTime, int64 iValue, ztimeunit eUnit, ztime* pTime);
/* The whole units from start to end; negative when the end comes first. */
ZRT_API bool zrtTimeDiff(ztime iStart, ztime iEnd, ztimeunit eUnit, int64* pCount);

/* The period around an instant, without its end. Here and below, some outputs may be NULL, not all.
 */
ZRT_API bool zrtMonthRange(ztime iTime, ztime* pStart, ztime* pEnd);
ZRT_API bool zrtYearRange(ztime iTime, ztime* pStart, ztime* pEnd);
ZRT_API bool zrtWeekRange(ztime iTime, int iFirstWeekday, ztime* pStart, ztime* pEnd);
/* The ISO 8601 week date, whose weekdays run from Monday 1 to Sunday 7. */
ZRT_API bool zrtISOWeek(ztime iTime, int64* pWeekYear, int* pWeek, int* pWeekday);

/* ---- Text ----
 *
 * The placeholders of a format, in English whatever the locale:
 *   %Y  year, 4 digits or more   %y  its last two       %q  quarter       %j  day of the year
 *   %m  month                    %B  its name           %b  abbreviated
 *   %d  day                      %e  padded with a space
 *   %w  weekday, Sunday 0        %A  its name           %a  abbreviated
 *   %H  hour                     %I  1 to 12            %p  AM or PM      %P  am or pm
 *   %M  minute                   %S  second             %f  microsecond
 *   %F  %Y-%m-%d                 %R  %H:%M              %T  %H:%M:%S
 *   %z  +0100                    %:z +01:00             %%  a percent sign
 * A hyphen, as in %-d, drops the padding of m, d, e, H, I, M and S.
 *
 * The Write forms behave like snprintf: they store what fits, with a terminator, and return the
 * length of the whole text, or SIZE_MAX on failure. The others return a new string, for zrtFree. */

ZRT_API size_t zrtTimeWrite(str sBuffer, size_t iCapacity, ztime iTime, int iOffset,
                            zstrview tFormat);
ZRT_API str zrtTimeFormat(ztime iTime, int iOffset, zstrview tFormat);
ZRT_API size_t zrtDateTimeWrite(str sBuffer, size_t iCapacity, const zdatetime* pDateTime,
                                zstrview tFormat);
ZRT_API str zrtDateTimeFormat(const zdatetime* pDateTime, zstrview tFormat);
/* "2024-01-02T03:04:05.5+01:00", for the years 0 to 9999. */
ZRT_API size_t zrtTimeWriteRFC3339(str sBuffer, size_t iCapacity, ztime iTime, int iOffset);
ZRT_API str zrtTimeRFC3339(ztime iTime, int iOffset);
/* "Sun, 06 Nov 1994 08:49:37 GMT", for the same years. */
ZRT_API size_t zrtTimeWriteHTTPDate(str sBuffer, size_t iCapacity, ztime iTime);
ZRT_API str zrtTimeHTTPDate(ztime iTime);

/* The whole text must match, and fields that say the same thing must agree. Those that the format
 * lacks are as in 1970-01-01T00:00:00Z. Names match in any case, and %y counts from 2000. */
ZRT_API bool zrtDateTimeParse(zstrview tText, zstrview tFormat, zdatetime* pDateTime);
ZRT_API bool zrtTimeParse(zstrview tText, zstrview tFormat, ztime* pTime);
ZRT_API bool zrtTimeParseRFC3339(zstrview tText, ztime* pTime);
/* Any of HTTP's three forms. The Try form never sets an error. */
ZRT_API bool zrtTimeParseHTTPDate(zstrview tText, ztime* pTime);
ZRT_API bool zrtTimeTryParseHTTPDate(zstrview tText, ztime* pTime);
/* Either of the two above, or one of 20240102, 2024-01-02, 2024/01/02, 03:04:05, 20240102030405,
 * "20240102 030405" and "2024-01-02 03:04:05", the last also with slashes or points. */
ZRT_API bool zrtTimeParseAny(zstrview tText, ztime* pTime);

#endif
