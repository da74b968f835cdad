/*
 * Checks the public functions that write and parse times, mostly with tables of inputs and
 * expected strings. A parsed instant is written back as text, so one column can hold either the
 * time or the name of the operation that refused. The writing tests also cover cut output, cleared
 * buffers and years or offsets that a form cannot hold.
 */
#include "testing/test.h"
#include "zrt/time.h"

namespace zrt {
namespace {

using namespace std::literals;
using test::takeText;

constexpr ztime kSample = 784111777 * ZRT_TIME_SECOND;  // 1994-11-06T08:49:37Z, a Sunday.

// A parser's outcome as "2024-01-02 03:04:05.000006", or the operation that refused.
std::string outcome(auto parse, auto... texts) {
  ztime time;
  if (!parse(strView(texts)..., &time)) return zrtErrorOperation(zrtGetError());
  std::string text = takeText(zrtTimeFormat(time, 0, strView("%F %T.%f")));
  // The fraction has to go first, since " 00:00:00" is a suffix only once ".000000" is gone:
  // "2024-02-29 00:00:00.000000" shrinks to "2024-02-29".
  for (std::string_view zero : {".000000", " 00:00:00"}) {
    if (text.ends_with(zero)) text.resize(text.size() - zero.size());
  }
  return text;
}

// No case sets the day of the year, yet %j gives 095 for 5 April 2009 (31 + 28 + 31 + 5), because
// the fields are turned into an instant and split again. The offset -19800 is minus five and a
// half hours, and hour 0 must read as 12AM.
TEST(TimeText, WritesEveryPlaceholder) {
  const struct {
    zdatetime fields;
    cstr format, text;
  } kCases[] = {
      {{2009, 4, 5, 13, 5, 9, 120}, "%y|%m|%-m|%d|%e|%-e|%j|%q|%w|%%", "09|04|4|05| 5|5|095|2|0|%"},
      {{2009, 4, 5, 13, 5, 9, 120},
       "%A %a %B %b %I %-I %p %P %-M %f",
       "Sunday Sun April Apr 01 1 PM pm 5 000120"},
      {{7, 1, 1, 0, 30, 0, 0, -19800}, "%F %R %I%p %z %:z", "0007-01-01 00:30 12AM -0530 -05:30"},
      {{-1, 1, 1}, "%Y %y %z", "-0001 01 +0000"},
      {{12345, 1, 1}, "%Y", "12345"},
      {{2009, 4, 5}, "", ""}};
  for (auto [fields, format, text] : kCases) {
    EXPECT_EQ(takeText(zrtDateTimeFormat(&fields, strView(format))), text);
  }
}

TEST(TimeText, CutsLongTextAndClearsAfterABadFormat) {
  char buffer[10];
  // The result counts the whole text, "1994-11-06", although only nine characters and the null
  // fit.
  EXPECT_EQ(zrtTimeWrite(buffer, 10, kSample, 0, strView("%F")), 10u);
  EXPECT_STREQ(buffer, "1994-11-0");
  // The format lies inside the output buffer, which is refused before anything is written.
  EXPECT_EQ(zrtTimeWrite(buffer, 10, kSample, 0, {buffer, 2}), SIZE_MAX);
  const std::pair<std::string_view, cstr> kCases[] = {
      {"a\0"sv, "time format contains an embedded null byte"},
      {"a%", "time format ends with an incomplete placeholder"},
      {"a%-", "time format ends with an incomplete placeholder"},
      {"a%:m", "the colon modifier is only valid for the UTC offset"},
      {"a%-Y", "the no-padding modifier is only valid for numeric fields"},
      {"a%Q", "time format contains an unknown placeholder"}};
  for (auto [format, message] : kCases) {
    // Each format starts with an 'a' that is written before the problem is met, so an empty buffer
    // proves that partial text is discarded.
    EXPECT_EQ(zrtTimeWrite(buffer, 10, 0, 0, strView(format)), SIZE_MAX);
    EXPECT_STREQ(buffer, "");
    EXPECT_ERROR(ZERR_VALUE, message);
    // The text matches that leading 'a', so a mismatch there can't be the reason for the refusal.
    EXPECT_EQ(outcome(zrtTimeParse, "a", format), "parse-format");
  }
  // %z has only hours and minutes, so an offset of 30 seconds has no form.
  EXPECT_FAILS(zrtTimeFormat(0, 30, strView("%z")), ZERR_RANGE);
}

TEST(TimeText, WritesTheFixedForms) {
  // The extra 999999 microseconds are dropped, not rounded up to second 38.
  EXPECT_EQ(takeText(zrtTimeHTTPDate(kSample + 999999)), "Sun, 06 Nov 1994 08:49:37 GMT");
  EXPECT_EQ(takeText(zrtTimeRFC3339(0, 0)), "1970-01-01T00:00:00Z");
  // 120 microseconds lose their trailing zero, and the offset of one minute back crosses into the
  // previous year.
  EXPECT_EQ(takeText(zrtTimeRFC3339(120, -60)), "1969-12-31T23:59:00.00012-00:01");
  EXPECT_FAILS(zrtTimeRFC3339(0, 30), ZERR_RANGE, "RFC 3339 cannot represent UTC offset seconds");
  // Both ends of the int64 range lie over 290000 years from 1970, far outside four digits.
  EXPECT_FAILS(zrtTimeRFC3339(INT64_MAX, 0), ZERR_RANGE);
  EXPECT_FAILS(zrtTimeHTTPDate(INT64_MIN), ZERR_RANGE);
}

// Fields that the format leaves out come from 1970-01-01 00:00:00, so quarter 3 alone means 1
// July. Fields that say the same thing twice must agree: day 060 of 2024 is 29 February (31 + 29),
// so month 02 passes and 03 fails. Likewise weekday 4 fits 1 January 1970, a Thursday, even though
// the offset moves the instant to the day before.
TEST(TimeText, ParsesStrictlyByFormat) {
  const struct {
    cstr format, text, result;
  } kCases[] = {{"%Y%m%d", "20240229", "2024-02-29"},
                {"%Y%m%d", "20230229", "parse"},
                {"%F", "12345-01-01", "12345-01-01"},
                {"%F", "-0044-03-15", "-0044-03-15"},
                {"%F", "999-01-01", "parse"},
                {"%F", "2024-01-02 ", "parse"},
                {"%Y", "9999999999999999999", "parse"},
                {"%-m/%-d/%y", "1/31/99", "2099-01-31"},
                {"%m", "1", "parse"},
                {"%m", "00", "parse"},
                {"%B%e", "mARCH 5", "1970-03-05"},
                {"%I:%M %p", "12:30 am", "1970-01-01 00:30:00"},
                {"%I:%M %P", "12:30 PM", "1970-01-01 12:30:00"},
                {"%I:%M", "11:30", "parse"},
                {"%H %p", "11 AM", "parse"},
                {"%I%p", "13PM", "parse"},
                {"%Y %j", "2023 366", "parse"},
                {"%Y %j %m", "2024 060 02", "2024-02-29"},
                {"%Y %j %m", "2024 060 03", "parse"},
                {"%q", "3", "1970-07-01"},
                {"%q", "5", "parse"},
                {"%q %b", "3 Jun", "parse"},
                {"%a %F", "tue 2024-01-02", "2024-01-02"},
                {"%a %F", "Mon 2024-01-02", "parse"},
                {"%w %R%z", "4 00:30+0100", "1969-12-31 23:30:00"},
                {"%T.%f%:z", "00:00:00.000007-00:30", "1970-01-01 00:30:00.000007"},
                {"%z", "+0060", "parse"}};
  for (auto [format, text, result] : kCases) {
    EXPECT_EQ(outcome(zrtTimeParse, text, format), result) << format << " " << text;
  }
}

// The operation in a failed result shows which shape the text was taken for, and "parse-any" means
// that none fitted. A seventh fraction digit is cut off. The two-digit year 99 means 1999 in an
// HTTP date, unlike the 2099 that %y gives above.
TEST(TimeText, RecognisesCommonShapes) {
  const std::pair<cstr, cstr> kCases[] = {
      {"2024-01-02t03:04:05.1234567z", "2024-01-02 03:04:05.123456"},
      {"2024-01-02T03:04:05.5+01:00", "2024-01-02 02:04:05.500000"},
      {"2024-01-02T03:04:05+24:00", "rfc3339-parse"},
      {"2024-01-02T03:04:05.Z", "rfc3339-parse"},
      {"2024-01-02T23:59:60Z", "rfc3339-parse"},
      {"2024-01-02 03:04:05Z", "parse-any"},
      {"Sun, 06 Nov 1994 08:49:37 GMT", "1994-11-06 08:49:37"},
      {"Sun Nov  6 08:49:37 1994", "1994-11-06 08:49:37"},
      {"Tuesday, 02-Jan-24 03:04:05 GMT", "2024-01-02 03:04:05"},
      {"Friday, 31-Dec-99 00:00:00 GMT", "1999-12-31"},
      {"sun, 06 Nov 1994 08:49:37 GMT", "http-date-parse"},
      {"Mon, 06 Nov 1994 08:49:37 GMT", "http-date-parse"},
      {"Sun, 06 Nov 01994 08:49:37 GMT", "http-date-parse"},
      {"12:34:56", "1970-01-01 12:34:56"},
      {"2024/01/02", "2024-01-02"},
      {"20240102030405", "2024-01-02 03:04:05"},
      {"20240102 030405", "2024-01-02 03:04:05"},
      {"2024.01.02 03:04:05", "2024-01-02 03:04:05"},
      {"2024-01-32", "parse"},
      {"", "parse-any"}};
  for (auto [text, result] : kCases) EXPECT_EQ(outcome(zrtTimeParseAny, text), result) << text;
  // Five-digit years are fine for %F, but not for RFC 3339.
  EXPECT_EQ(outcome(zrtTimeParseRFC3339, "12024-01-02T03:04:05Z"), "rfc3339-parse");
  ztime time;
  // For the Try form, a day that doesn't exist is a plain false with no error set.
  EXPECT_FAILS(zrtTimeTryParseHTTPDate(strView("Sun, 31 Feb 1994 08:49:37 GMT"), &time), ZERR_NONE);
}

}  // namespace
}  // namespace zrt
