// Dates are counted in eras of 400 years and in years that begin with March, which puts the leap
// day last and makes the months' lengths a linear pattern.
#include "zrt/core/time/calendar.h"

namespace zrt::calendar {
namespace {

// 400 years of 365 days, and 97 leap days.
constexpr int64 kDaysPerEra = 146097;
constexpr int64 kEpochDay = 719468;    // 1970-01-01, counted from 0000-03-01.
constexpr int64 kYearLimit = 1000000;  // Well beyond any ztime, and far from overflowing.

// For years 0 to 399 of an era. The leap day that the 400-year rule restores ends the era's last
// year, so no term for it is needed here.
int64 daysBeforeYear(int64 yearOfEra) { return 365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100; }
// From March on, the months repeat lengths of 31, 30, 31, 30 and 31 days, 153 for every five. The
// rounding places the long ones: one month gives 31 days, two give 61, and eleven, up to February,
// give 337.
int daysBeforeMonth(int monthsFromMarch) { return (153 * monthsFromMarch + 2) / 5; }

// Days since 1970-01-01.
int64 dayNumber(int64 year, int month, int day) {
  // January and February close the year that began the March before. 1970-01-01 thus lies in year
  // 1969, ten months after March, and comes to 584388 + 134774 + 306 days, which is exactly
  // kEpochDay.
  if (month <= 2) --year;
  return floorDivide(year, 400) * kDaysPerEra + daysBeforeYear(floorModulo(year, 400)) +
         daysBeforeMonth((month + 9) % 12) + day - 1 - kEpochDay;
}

void setDate(zdatetime& fields, int64 day) {
  int64 era = floorDivide(day + kEpochDay, kDaysPerEra);
  int dayOfEra = floorModulo(day + kEpochDay, kDaysPerEra);
  // Takes the leap days out before dividing by 365. The last term matters only on the era's final
  // day: 146096 - 100 + 4 - 1 is 145999, which gives year 399, where 146000 would give 400.
  int yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
  int daysFromMarch = dayOfEra - daysBeforeYear(yearOfEra);
  // The inverse of daysBeforeMonth: day 30 gives 152 / 153, still March, and day 31 gives 157 /
  // 153, April.
  int monthsFromMarch = (5 * daysFromMarch + 2) / 153;
  fields.Day = daysFromMarch - daysBeforeMonth(monthsFromMarch) + 1;
  fields.Month = (monthsFromMarch + 2) % 12 + 1;
  fields.Year = 400 * era + yearOfEra + (fields.Month <= 2);
  // Day 0, 1970-01-01, was a Thursday.
  fields.Weekday = floorModulo(day + ZTIME_THURSDAY, 7);
  // Needs the calendar year set above, not the one that starts in March.
  fields.YearDay = day - dayNumber(fields.Year, 1, 1) + 1;
}

bool within(int64 value, int64 lowest, int64 highest) {
  return value >= lowest && value <= highest;
}

bool isOffset(int seconds) { return within(seconds, -86399, 86399); }

bool checkOffset(int seconds, cstr operation) {
  return isOffset(seconds) ||
         failTime(ZTIME_ERROR_RANGE, operation, "UTC offset is outside the supported range");
}

// The month is tested first because zrtDaysInMonth reports an error of its own for a bad one. The
// year is left out, so that one too far away counts as an overflow and not as a bad component.
bool isDateAndTime(const zdatetime& fields) {
  return within(fields.Month, 1, 12) &&
         within(fields.Day, 1, zrtDaysInMonth(fields.Year, fields.Month)) &&
         within(fields.Hour, 0, 23) && within(fields.Minute, 0, 59) &&
         within(fields.Second, 0, 59) && within(fields.Microsecond, 0, 999999);
}

}  // namespace

std::optional<ztime> make(const zdatetime& fields) {
  // The year limit has to hold before dayNumber runs, whose 64-bit arithmetic would overflow for
  // extreme years.
  if (!isOffset(fields.Offset) || !isDateAndTime(fields) ||
      !within(fields.Year, -kYearLimit, kYearLimit)) {
    return std::nullopt;
  }
  // May be negative or exceed a day, as with 00:30 at an offset of two hours; the sum below
  // carries that into the neighbouring day.
  int64 seconds = fields.Hour * 3600 + fields.Minute * 60 + fields.Second - fields.Offset;
  // A year within kYearLimit can still lie some 3e19 microseconds away, more than 64 bits hold,
  // hence the wide product.
  return narrow(Wide{dayNumber(fields.Year, fields.Month, fields.Day)} * ZRT_TIME_DAY +
                seconds * ZRT_TIME_SECOND + fields.Microsecond);
}

zdatetime split(ztime time, int offset) {
  // Offsets are whole seconds, so the microseconds can be taken from the time itself. For -1 the
  // second is -1 and the microsecond 999999, the last instant of 1969.
  int64 seconds = zrtTimeUnix(time) + offset;
  int secondOfDay = floorModulo(seconds, 86400);
  zdatetime fields{.Hour = secondOfDay / 3600,
                   .Minute = secondOfDay / 60 % 60,
                   .Second = secondOfDay % 60,
                   .Microsecond = static_cast<int>(floorModulo(time, ZRT_TIME_SECOND)),
                   .Offset = offset,
                   .IsDST = -1};
  setDate(fields, floorDivide(seconds, 86400));
  return fields;
}

Failed failTime(ztimeerror code, cstr operation, cstr message, int systemCode) {
  // Relies on the order of the enum: where a new code is placed decides its kind.
  zerrkind kind = code <= ZTIME_ERROR_OVERFLOW ? ZERR_RANGE : ZERR_VALUE;
  if (code == ZTIME_ERROR_LOCAL_UNSUPPORTED) kind = ZERR_UNSUPPORTED;
  return fail({kind, code, systemCode, "zrt.time", operation, message});
}

// On failure the output keeps its value, which callers such as zrtDatePart build on.
bool deliver(std::optional<int64> result, int64* output, cstr operation) {
  if (!output) return fail(ZERR_ARGUMENT);
  if (!result) {
    return failTime(ZTIME_ERROR_OVERFLOW, operation,
                    "time value is outside the representable range");
  }
  *output = *result;
  return true;
}

}  // namespace zrt::calendar

using namespace zrt;
using namespace zrt::calendar;

bool zrtIsLeapYear(int64 year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

// A month outside 1 to 12 sets an error and gives 0 days.
int zrtDaysInMonth(int64 year, int month) {
  static constexpr uint8 kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (!within(month, 1, 12)) return fail(ZERR_ARGUMENT).as(0);
  return kDays[month - 1] + (month == 2 && zrtIsLeapYear(year));
}

int zrtDaysInYear(int64 year) { return 365 + zrtIsLeapYear(year); }

bool zrtDate(int64 year, int month, int day, ztime* time) {
  return zrtDateTime(year, month, day, 0, 0, 0, 0, time);
}

bool zrtDateTime(int64 year, int month, int day, int hour, int minute, int second, int microsecond,
                 ztime* time) {
  zdatetime fields{year, month, day, hour, minute, second, microsecond};
  return zrtTimeMake(&fields, time);
}

bool zrtTimeMake(const zdatetime* fields, ztime* time) {
  if (!fields || !time) return fail(ZERR_ARGUMENT);
  // Repeats the checks of make to tell the errors apart. What make still refuses after them is a
  // matter of range, which deliver reports as an overflow. Weekday and YearDay are not read.
  if (!checkOffset(fields->Offset, "make")) return false;
  if (!isDateAndTime(*fields)) {
    return failTime(ZTIME_ERROR_RANGE, "make", "date or time component is outside its valid range");
  }
  return deliver(make(*fields), time, "make");
}

bool zrtTimeSplit(ztime time, zdatetime* fields) { return zrtTimeSplitAt(time, 0, fields); }

bool zrtTimeSplitAt(ztime time, int offset, zdatetime* fields) {
  if (!fields) return fail(ZERR_ARGUMENT);
  if (!checkOffset(offset, "split")) return false;
  *fields = split(time, offset);
  return true;
}

bool zrtTimeFromUnix(int64 seconds, ztime* time) {
  return deliver(narrow(Wide{seconds} * ZRT_TIME_SECOND), time, "from-unix");
}

bool zrtTimeFromUnixMs(int64 milliseconds, ztime* time) {
  return deliver(narrow(Wide{milliseconds} * ZRT_TIME_MILLISECOND), time, "from-unix-ms");
}

int64 zrtTimeUnix(ztime time) { return floorDivide(time, ZRT_TIME_SECOND); }
int64 zrtTimeUnixMs(ztime time) { return floorDivide(time, ZRT_TIME_MILLISECOND); }

// These getters work in UTC and split the whole time on each call, so code that needs several
// fields does better with one zrtTimeSplit.
int64 zrtYear(ztime time) { return split(time).Year; }
int zrtMonth(ztime time) { return split(time).Month; }
int zrtDay(ztime time) { return split(time).Day; }
int zrtHour(ztime time) { return split(time).Hour; }
int zrtMinute(ztime time) { return split(time).Minute; }
int zrtSecond(ztime time) { return split(time).Second; }
int zrtMicrosecond(ztime time) { return split(time).Microsecond; }
int zrtWeekday(ztime time) { return split(time).Weekday; }
int zrtDayOfYear(ztime time) { return split(time).YearDay; }
int zrtQuarter(ztime time) { return quarterOf(zrtMonth(time)); }

ztime zrtDatePart(ztime time) {
  // With no status to return, an overflow gives 0 and sets the error. It happens on the first day
  // of the range, whose midnight lies below INT64_MIN.
  ztime midnight = 0;
  deliver(narrow(Wide{time} - zrtTimePart(time)), &midnight, "date-part");
  return midnight;
}

ztime zrtTimePart(ztime time) { return floorModulo(time, ZRT_TIME_DAY); }
