/*
 * Checks the calendar against the C library on random instants, where each one is split, rebuilt
 * and compared with gmtime_r and strftime. Fixed cases then cover the limits: refused fields, the
 * operation named by each overflow, ends of months, periods before 1970, and local times that
 * occur twice or not at all. Expected instants are mostly written as text and read by the parser,
 * so a fault in parsing can fail these tests as well.
 */
#include <ctime>
#include <random>

#include "testing/test.h"
#include "zrt/time.h"

namespace zrt {
namespace {

// Text that doesn't parse is recorded as a failure, and the test goes on with the epoch.
ztime at(cstr text) {
  ztime time = 0;
  EXPECT_TRUE(zrtTimeParseAny(strView(text), &time)) << text;
  return time;
}

// The call under test is made while the arguments are evaluated, so the error read here is the one
// it left.
void expectOverflowIn(cstr operation, bool succeeded) {
  EXPECT_FALSE(succeeded);
  EXPECT_STREQ(zrtErrorOperation(zrtGetError()), operation);
  EXPECT_ERROR(ZERR_RANGE, "time value is outside the representable range");
}

TEST(Calendar, AgreesWithTheCLibraryOverTheWholeRange) {
  // The fixed seed makes each run try the same instants.
  std::mt19937_64 random(1);
  for (size_t i = 0; i < test::rounds(30000, 5000000); ++i) {
    // The two extremes come first, each with a hundred random offsets. The shift by up to 23 bits
    // keeps the sign and brings other instants closer to 1970, where unshifted ones would seldom
    // fall.
    ztime time = i < 100 ? INT64_MIN : i < 200 ? INT64_MAX : ztime(random()) >> random() % 24;
    int offset = int(random() % 172799) - 86399;
    time_t seconds = zrtTimeUnix(time) + offset;
    tm want;
    gmtime_r(&seconds, &want);
    zdatetime got;
    ztime back;
    // Holds at the extremes too, where the wall time may lie outside the range, because make
    // subtracts the offset before it narrows.
    ASSERT_TRUE(zrtTimeSplitAt(time, offset, &got) && zrtTimeMake(&got, &back) && back == time)
        << time;
    ASSERT_EQ(std::tuple(got.Year, got.Month, got.Day, got.Hour, got.Minute, got.Second,
                         got.Weekday, got.YearDay),
              std::tuple(want.tm_year + 1900, want.tm_mon + 1, want.tm_mday, want.tm_hour,
                         want.tm_min, want.tm_sec, want.tm_wday, want.tm_yday + 1));

    // zrtISOWeek works in UTC, so the offset is taken off again.
    seconds -= offset;
    char isoWeek[40];
    // The minus signs drop the padding, to match std::to_string. gmtime_r refills the fields as
    // the argument is evaluated.
    std::strftime(isoWeek, sizeof isoWeek, "%-G %-V %u", gmtime_r(&seconds, &want));
    int64 year;
    int week, weekday;
    zrtISOWeek(time, &year, &week, &weekday);
    ASSERT_EQ(std::to_string(year) + " " + std::to_string(week) + " " + std::to_string(weekday),
              isoWeek);
  }
}

TEST(Calendar, RefusesFieldsAndResultsOutOfRange) {
  // No failing call may write its output; the last line checks that the 7 survived them all.
  ztime time = 7;
  for (zdatetime fields : {zdatetime{2023, 2, 29},
                           {-100, 2, 29},
                           {2024, 13, 1},
                           {2024, 1, 0},
                           {2024, 1, 1, 23, 59, 60}}) {
    EXPECT_FAILS(zrtTimeMake(&fields, &time), ZERR_RANGE,
                 "date or time component is outside its valid range");
  }
  zdatetime fields;
  EXPECT_FAILS(zrtTimeSplitAt(0, 86400, &fields), ZERR_RANGE,
               "UTC offset is outside the supported range");
  // The year 300000 passes the year limit and fails only when narrowed, while the other two are
  // stopped by the limit.
  for (int64 year : {int64{300000}, INT64_MIN, INT64_MAX})
    expectOverflowIn("make", zrtDate(year, 1, 1, &time));
  expectOverflowIn("from-unix", zrtTimeFromUnix(9223372036855, &time));
  // The 0 that zrtDatePart returns on overflow converts to false here.
  expectOverflowIn("date-part", zrtDatePart(INT64_MIN));
  expectOverflowIn("add", zrtTimeAdd(INT64_MAX, 1, ZTIME_UNIT_MICROSECOND, &time));
  // The sum would fit, but the amount exceeds INT64_MAX by 224193.
  expectOverflowIn("add", zrtTimeAdd(INT64_MIN, 9223372036855, ZTIME_UNIT_SECOND, &time));
  expectOverflowIn("add", zrtTimeAdd(0, INT64_MIN, ZTIME_UNIT_YEAR, &time));
  expectOverflowIn("diff", zrtTimeDiff(INT64_MIN, INT64_MAX, ZTIME_UNIT_MICROSECOND, &time));
  // The start would fit; the call fails because the week's end does not.
  expectOverflowIn("week-range", zrtWeekRange(INT64_MAX, 0, &time, nullptr));
  expectOverflowIn("make", zrtYearRange(INT64_MIN, nullptr, &time));
  EXPECT_FAILS(zrtTimeAdd(0, 1, ztimeunit(10), &time), ZERR_ARGUMENT);
  EXPECT_EQ(time, 7);
}

TEST(Calendar, AddsAndCountsWholeUnits) {
  const struct {
    cstr start;
    int64 count;
    ztimeunit unit;
    cstr end;
  } kCases[] = {{"2024-01-31 10:00:00", 1, ZTIME_UNIT_MONTH, "2024-02-29 10:00:00"},
                {"2020-02-29 12:00:00", 1, ZTIME_UNIT_YEAR, "2021-02-28 12:00:00"},
                {"2024-05-31", -1, ZTIME_UNIT_QUARTER, "2024-02-29"},
                {"1970-01-15", -13, ZTIME_UNIT_MONTH, "1968-12-15"},
                {"1970-01-01", -2, ZTIME_UNIT_WEEK, "1969-12-18"}};
  for (auto [start, count, unit, end] : kCases) {
    int64 result, sign = count < 0 ? -1 : 1;
    EXPECT_TRUE(zrtTimeAdd(at(start), count, unit, &result) && result == at(end)) << start;
    EXPECT_TRUE(zrtTimeDiff(at(start), at(end), unit, &result) && result == count) << start;
    // An end one microsecond nearer to the start leaves the last unit incomplete, in either
    // direction, so the count is one closer to zero.
    EXPECT_TRUE(zrtTimeDiff(at(start), at(end) - sign, unit, &result) && result == count - sign)
        << start;
  }
}

TEST(Calendar, PeriodsBeforeTheEpoch) {
  ztime start, end;
  EXPECT_TRUE(zrtWeekRange(0, ZTIME_MONDAY, &start, &end) && start == at("1969-12-29") &&
              end == at("1970-01-05"));
  EXPECT_TRUE(zrtMonthRange(-1, &start, &end) && start == at("1969-12-01") && end == 0);
  EXPECT_EQ(zrtDatePart(-1), -ZRT_TIME_DAY);
  EXPECT_FALSE(zrtTimeSameDay(-1, 1) || zrtTimeSameMonth(0, at("1971-01-01")));
  // Intervals that touch overlap; a reversed one doesn't.
  EXPECT_TRUE(zrtTimeOverlap(1, 2, 2, 3) && !zrtTimeOverlap(2, 1, 0, 3));
}

TEST(Calendar, LocalTimeHasGapsAndFolds) {
  // The first call comes before TZ is set, so the later ones also show that a change of zone is
  // noticed. In this zone 02:30 on 2024-10-27 occurs at 00:30 UTC with an offset of 7200 and again
  // an hour later with 3600, while 02:30 on 2024-03-31 is skipped.
  IN_FRESH_PROCESS({
    zdatetime fields;
    zrtTimeLocal(0, &fields);
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    zdatetime repeated{2024, 10, 27, 2, 30, 0, 5}, skipped{2024, 3, 31, 2, 30};
    ztime time;
    EXPECT_TRUE(zrtTimeFromLocal(&repeated, ZTIME_FOLD_EARLIER, &time) &&
                time == 1729989000'000005);
    EXPECT_TRUE(zrtTimeLocal(time, &fields) && fields.Offset == 7200 && fields.Microsecond == 5);
    EXPECT_TRUE(zrtTimeFromLocal(&repeated, ZTIME_FOLD_LATER, &time) && time == 1729992600'000005);
    EXPECT_FAILS(zrtTimeFromLocal(&repeated, ZTIME_FOLD_REJECT, &time), ZERR_VALUE,
                 "local wall time is ambiguous in the system timezone");
    EXPECT_FAILS(zrtTimeFromLocal(&skipped, ZTIME_FOLD_LATER, &time), ZERR_VALUE,
                 "local wall time does not exist in the system timezone");
    skipped.Hour = 3;
    EXPECT_TRUE(zrtTimeFromLocal(&skipped, ZTIME_FOLD_REJECT, &time) &&
                time == at("2024-03-31 01:30:00"));
    EXPECT_FAILS(zrtTimeLocal(at("1601-01-01") - 1, &fields), ZERR_UNSUPPORTED);
  });
}

}  // namespace
}  // namespace zrt
