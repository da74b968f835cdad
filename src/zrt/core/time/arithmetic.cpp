// Comparing instants, moving them by units, and the periods around them.
#include <algorithm>

#include "zrt/core/time/calendar.h"
#include "zrt/math.h"

namespace zrt::calendar {
namespace {

// By unit: in microseconds up to the week, and in months from there on.
constexpr int64 kUnitLengths[] = {ZRT_TIME_MICROSECOND,
                                  ZRT_TIME_MILLISECOND,
                                  ZRT_TIME_SECOND,
                                  ZRT_TIME_MINUTE,
                                  ZRT_TIME_HOUR,
                                  ZRT_TIME_DAY,
                                  ZRT_TIME_WEEK,
                                  1,
                                  3,
                                  12};

// Taking the unit as unsigned turns a negative one into a huge number, so one comparison refuses
// both ends. The table is indexed by unit and must keep the enum's order.
bool checkUnit(unsigned unit) { return unit < std::size(kUnitLengths) || fail(ZERR_ARGUMENT); }

// Months since January of year 0, so 1970-01 is 23640.
int64 monthNumber(const zdatetime& fields) { return fields.Year * 12 + fields.Month - 1; }

std::optional<ztime> addMonths(ztime time, Wide months) {
  zdatetime fields = split(time);
  // An int64 count of years times 12 can exceed 64 bits, so the sum is wide and must be narrowed
  // before the 64-bit division below.
  std::optional<int64> month = narrow(monthNumber(fields) + months);
  if (!month) return std::nullopt;
  // Flooring keeps the month within 1 to 12 even for negative month numbers. Thirteen months
  // before 1970-01 is 23627, which gives year 1968 and month 12.
  fields.Year = floorDivide(*month, 12);
  fields.Month = floorModulo(*month, 12) + 1;
  // A day the target month lacks becomes its last one: 2024-01-31 plus a month is 2024-02-29.
  // Subtracting the month again therefore gives the 29th, not the 31st.
  fields.Day = std::min(fields.Day, zrtDaysInMonth(fields.Year, fields.Month));
  return make(fields);
}

template <class T>
void storeIfAsked(T* output, std::type_identity_t<T> value) {
  if (output) *output = value;
}

// The month or year that begins with the first of `month`.
bool periodFrom(int64 year, int month, ztimeunit unit, ztime* start, ztime* end) {
  if (!start && !end) return fail(ZERR_ARGUMENT);
  ztime first, next;
  // Both ends are computed even if only one is asked for, so the call fails when either can't be
  // represented, and nothing is stored before both succeed.
  if (!zrtDate(year, month, 1, &first) || !zrtTimeAdd(first, 1, unit, &next)) return false;
  storeIfAsked(start, first);
  storeIfAsked(end, next);
  return true;
}

}  // namespace
}  // namespace zrt::calendar

using namespace zrt;
using namespace zrt::calendar;

bool zrtTimeNear(ztime left, ztime right, uint64 tolerance) {
  return zrtMathIntNear(left, right, tolerance);
}

bool zrtTimeSameDay(ztime left, ztime right) {
  // Plain division rounds towards zero and would put -1 and 1, on either side of the epoch, in the
  // same day.
  return floorDivide(left, ZRT_TIME_DAY) == floorDivide(right, ZRT_TIME_DAY);
}

bool zrtTimeSameMonth(ztime left, ztime right) {
  return monthNumber(split(left)) == monthNumber(split(right));
}

bool zrtTimeSameYear(ztime left, ztime right) { return zrtYear(left) == zrtYear(right); }

bool zrtTimeIn(ztime time, ztime start, ztime end) { return start <= time && time <= end; }

// Intervals include both ends, so 1 to 2 overlaps 2 to 3. One whose end precedes its start
// overlaps nothing.
bool zrtTimeOverlap(ztime start1, ztime end1, ztime start2, ztime end2) {
  return std::max(start1, start2) <= std::min(end1, end2);
}

bool zrtTimeAdd(ztime time, int64 value, ztimeunit unit, ztime* result) {
  if (!checkUnit(unit)) return false;
  Wide amount = Wide{value} * kUnitLengths[unit];
  if (unit >= ZTIME_UNIT_MONTH) return deliver(addMonths(time, amount), result, "add");
  // The amount has to fit by itself, even where adding it to a negative time would bring the sum
  // back into range.
  return deliver(narrow(amount) ? narrow(time + amount) : std::nullopt, result, "add");
}

bool zrtTimeDiff(ztime start, ztime end, ztimeunit unit, int64* count) {
  if (!count) return fail(ZERR_ARGUMENT);
  if (!checkUnit(unit)) return false;
  if (unit < ZTIME_UNIT_MONTH) {
    return deliver(narrow((Wide{end} - start) / kUnitLengths[unit]), count, "diff");
  }

  // Going by the months alone may count one unit that is not complete.
  int64 units = (monthNumber(split(end)) - monthNumber(split(start))) / kUnitLengths[unit];
  // From 2024-01-31 10:00 to 2024-02-29 09:00 the month numbers differ by 1, but one month from
  // the start is 10:00 on the 29th, past the end, so the count drops to 0.
  ztime reached;
  if (!zrtTimeAdd(start, units, unit, &reached)) return false;
  *count = end >= start ? units - (reached > end) : units + (reached < end);
  return true;
}

bool zrtMonthRange(ztime time, ztime* start, ztime* end) {
  zdatetime fields = split(time);
  return periodFrom(fields.Year, fields.Month, ZTIME_UNIT_MONTH, start, end);
}

bool zrtYearRange(ztime time, ztime* start, ztime* end) {
  return periodFrom(zrtYear(time), 1, ZTIME_UNIT_YEAR, start, end);
}

bool zrtWeekRange(ztime time, int firstWeekday, ztime* start, ztime* end) {
  if ((!start && !end) || firstWeekday < 0 || firstWeekday > 6) return fail(ZERR_ARGUMENT);
  // Steps back to the latest day that has the first weekday. Day 0 is a Thursday, 4, so with
  // Monday, 1, the week starts 3 days earlier, on 1969-12-29.
  Wide day = floorDivide(time, ZRT_TIME_DAY) - floorModulo(zrtWeekday(time) - firstWeekday, 7);
  ztime first, next;
  if (!deliver(narrow(day * ZRT_TIME_DAY), &first, "week-range") ||
      !deliver(narrow((day + 7) * ZRT_TIME_DAY), &next, "week-range")) {
    return false;
  }
  storeIfAsked(start, first);
  storeIfAsked(end, next);
  return true;
}

bool zrtISOWeek(ztime time, int64* weekYear, int* week, int* weekday) {
  if (!weekYear && !week && !weekday) return fail(ZERR_ARGUMENT);
  zdatetime fields = split(time);
  int dayOfWeek = fields.Weekday == ZTIME_SUNDAY ? 7 : fields.Weekday;
  // A week belongs to the year of its Thursday.
  int64 year = fields.Year;
  // The day of the year on which this week's Thursday falls, possibly outside the year. Monday
  // 2024-12-30 is day 365, so its Thursday is 368; less 366 that is day 2 of 2025, in week 1.
  int thursday = fields.YearDay + ZTIME_THURSDAY - dayOfWeek;
  // Friday 2021-01-01 gives 0, which becomes day 366 of 2020 and so week 53. The year is
  // decremented first here, but incremented only after its length is taken below.
  if (thursday < 1) thursday += zrtDaysInYear(--year);
  if (thursday > zrtDaysInYear(year)) thursday -= zrtDaysInYear(year++);
  storeIfAsked(weekYear, year);
  storeIfAsked(week, (thursday + 6) / 7);
  storeIfAsked(weekday, dayOfWeek);
  return true;
}
