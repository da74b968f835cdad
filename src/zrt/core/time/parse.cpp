// Instants from text. One parser follows formats; RFC 3339 and HTTP dates are formats with a few
// rules of their own.
#include <span>

#include "zrt/core/ascii.h"
#include "zrt/core/time/calendar.h"
#include "zrt/core/time/placeholder.h"

namespace zrt::calendar {
namespace {

// Matching only collects what the text says, and finish then combines it, since a format may put
// the parts in any order. A parser serves one text: a failed match leaves it partly consumed and
// its fields partly set.
class Parser {
 public:
  // HTTP's names have one spelling, and its two-digit years lie around the present.
  enum Dialect { kGeneral, kHttp };

  explicit Parser(std::string_view text, Dialect dialect = kGeneral)
      : text_(text), dialect_(dialect) {}

  // Consumes as much of the text as the format describes.
  bool match(std::string_view format) {
    while (!format.empty()) {
      FormatItem item = takeItem(format);
      // Tells a bad format from text that doesn't fit it. Matching ends at the first mismatch, so
      // a bad item after that goes unnoticed.
      malformed_ = item.problem;
      if (malformed_ || !matchItem(item, format)) return false;
    }
    return true;
  }

  bool skip(char c) {
    if (!text_.starts_with(c)) return false;
    text_.remove_prefix(1);
    return true;
  }

  // Digits after a point, if there is one. Those beyond the sixth are dropped.
  bool matchFraction() {
    if (!skip('.')) return true;
    if (!atDigit()) return false;
    // The weight reaches 0 after six digits, so later ones are consumed but add nothing. A
    // fraction of .5 gives 500000.
    for (int weight = 100000; atDigit(); weight /= 10) fields_.Microsecond += takeDigit() * weight;
    return true;
  }

  bool malformed() const { return malformed_; }
  int offset() const { return fields_.Offset; }

  // The instant, if the text is used up and its fields exist and agree.
  std::optional<ztime> finish() {
    // The day of the year may supply the month, so it has to be resolved before the quarter is
    // compared with it.
    if (!text_.empty() || !resolveHour() || !resolveYearDay() || !resolveQuarter()) {
      return std::nullopt;
    }
    fields_.Month = month_ == kAbsent ? 1 : month_;
    fields_.Day = day_ == kAbsent ? 1 : day_;
    std::optional<ztime> time = make(fields_);
    // The weekday belongs to the date as written, so it is compared at the text's own offset and
    // not in UTC.
    if (time && !agree(weekday_, split(*time, fields_.Offset).Weekday)) return std::nullopt;
    return time;
  }

 private:
  static constexpr int kAbsent = -1;

  bool matchItem(FormatItem item, std::string_view restOfFormat) {
    const int fewest = item.modifier == '-' ? 1 : 2;
    // clang-format off
    switch (item.letter) {
      case 0:   return skip(item.literal);
      // In %Y%m%d a longer year would swallow the month. Elsewhere 19 digits are allowed, as many
      // as INT64_MAX has.
      case 'Y': return matchYear(startsWithDigits(restOfFormat) ? 4 : 19);
      case 'y': return matchShortYear();
      case 'm': return number(month_, fewest, 2);
      case 'd': return number(day_, fewest, 2);
      // A day padded with a space has exactly one digit after it.
      case 'e': return fewest == 2 && skip(' ') ? number(day_, 1, 1) : number(day_, fewest, 2);
      case 'H': return number(hour24_, fewest, 2);
      case 'I': return number(hour12_, fewest, 2);
      case 'M': return number(fields_.Minute, fewest, 2);
      case 'S': return number(fields_.Second, fewest, 2);
      case 'f': return number(fields_.Microsecond, 6, 6);
      case 'j': return number(yearDay_, 3, 3);
      case 'q': return number(quarter_, 1, 1);
      case 'w': return number(weekday_, 1, 1);
      case 'A': case 'a': return name(weekday_, item, kWeekdayNames, 0);
      case 'B': case 'b': return name(month_, item, kMonthNames, 1);
      case 'p': case 'P': return name(halfDay_, item, kHalfDayNames, 0);
      case 'z': return matchOffset(item.modifier == ':');
      // The remaining letters, such as F and T, stand for longer formats, which are matched in
      // turn.
      default:  return match(item.expansion());
    }
    // clang-format on
  }

  // Only then must a year stop after four digits.
  static bool startsWithDigits(std::string_view format) {
    return !format.empty() &&
           std::string_view("HIMSdfjmqwy").find(takeItem(format).letter) != format.npos;
  }

  bool matchYear(int mostDigits) {
    bool negative = !skip('+') && skip('-');
    uint64 magnitude;
    // Nineteen digits always fit the unsigned magnitude, so the comparison with INT64_MAX sees the
    // true value.
    if (!number(magnitude, 4, mostDigits) || magnitude > INT64_MAX) return false;
    fields_.Year = negative ? -magnitude : magnitude;
    return true;
  }

  bool matchShortYear() {
    if (!number(fields_.Year, 2, 2)) return false;
    // In general 24 means 2024. For HTTP the present century is assumed, unless that lands over 50
    // years ahead: in 2024, 94 becomes 2094 and then 1994, while 70 stays 2070.
    int64 present = dialect_ == kHttp ? zrtYear(zrtNow()) : 2000;
    fields_.Year += floorDivide(present, 100) * 100;
    if (dialect_ == kHttp && fields_.Year > present + 50) fields_.Year -= 100;
    return true;
  }

  bool matchOffset(bool colon) {
    fields_.Offset = 0;
    if (skip('Z') || skip('z')) return true;
    int sign = skip('+') ? 1 : skip('-') ? -1 : 0, hours, minutes;
    if (!sign || !number(hours, 2, 2) || (colon && !skip(':')) || !number(minutes, 2, 2)) {
      return false;
    }
    fields_.Offset = sign * (hours * 3600 + minutes * 60);
    // The limits keep the offset below a day, as make requires.
    return hours <= 23 && minutes <= 59;
  }

  bool name(int& value, FormatItem item, std::span<const std::string_view> names, int first) {
    for (size_t i = 0; i < names.size(); ++i) {
      // Near the end of the text substr gives fewer characters, which then compare unequal.
      std::string_view wanted = item.spell(names[i]), found = text_.substr(0, wanted.size());
      if (dialect_ == kHttp ? found != wanted : !ascii::equalFold(found, wanted)) continue;
      text_.remove_prefix(found.size());
      value = first + i;
      return true;
    }
    return false;
  }

  // Stops at the most digits and leaves the rest to the next item, which is how 20240131 is
  // divided. The value is overwritten even on failure, and nothing checks for overflow, so callers
  // must limit the digits to what its type holds.
  bool number(auto& value, int fewestDigits, int mostDigits) {
    int digits = 0;
    for (value = 0; digits < mostDigits && atDigit(); ++digits) value = value * 10 + takeDigit();
    return digits >= fewestDigits;
  }

  bool atDigit() const { return !text_.empty() && ascii::isDigit(text_.front()); }
  // Only valid after atDigit.
  int takeDigit() { return std::exchange(text_, text_.substr(1)).front() - '0'; }

  // Sets a field from another one, unless the text gave it differently.
  static bool agree(int& field, int implied) {
    int given = std::exchange(field, implied);
    return given == kAbsent || given == implied;
  }

  bool resolveHour() {
    if (hour12_ == kAbsent) {
      fields_.Hour = hour24_ == kAbsent ? 0 : hour24_;
      // An AM or PM without a 12-hour number is refused, and so is one beside a 24-hour number.
      return halfDay_ == kAbsent;
    }
    // The remainder makes 12 the first hour of its half: 12 AM is 0, 12 PM is 12 and 7 PM is 19.
    fields_.Hour = hour12_ % 12 + 12 * halfDay_;
    return hour12_ >= 1 && hour12_ <= 12 && halfDay_ != kAbsent && hour24_ == kAbsent;
  }

  bool resolveYearDay() {
    if (yearDay_ == kAbsent) return true;
    // Also makes the loop below end by December. Day 60 becomes February 29 in 2024 and March 1 in
    // 2023.
    if (yearDay_ < 1 || yearDay_ > zrtDaysInYear(fields_.Year)) return false;
    int month = 1, day = yearDay_;
    while (day > zrtDaysInMonth(fields_.Year, month)) day -= zrtDaysInMonth(fields_.Year, month++);
    return agree(month_, month) && agree(day_, day);
  }

  bool resolveQuarter() {
    if (quarter_ == kAbsent) return true;
    // A quarter alone means its first month, 7 for the third.
    if (month_ == kAbsent) month_ = 3 * quarter_ - 2;
    // Quarter 0 would otherwise agree with the month -2 derived from it. Quarter 5 passes as month
    // 13, which make refuses.
    return quarter_ >= 1 && quarterOf(month_) == quarter_;
  }

  std::string_view text_;
  Dialect dialect_;
  bool malformed_ = false;
  // A time without a date thus falls on 1970-01-01.
  zdatetime fields_ = {.Year = 1970};
  // Kept apart from fields_ so that a part the text left out differs from one given as 0.
  int month_ = kAbsent, day_ = kAbsent, yearDay_ = kAbsent, quarter_ = kAbsent, weekday_ = kAbsent;
  int hour24_ = kAbsent, hour12_ = kAbsent, halfDay_ = kAbsent;
};

// In a shape, 0 stands for a digit and _ for any byte.
bool hasShape(std::string_view text, std::string_view shape) {
  // Given both ends, std::equal also requires equal lengths.
  return std::equal(text.begin(), text.end(), shape.begin(), shape.end(), [](char c, char wanted) {
    return wanted == '0' ? ascii::isDigit(c) : wanted == '_' || c == wanted;
  });
}

// The shapes only select a format, whose parser does the real checking; letters in place of digits
// pass here and fail there.
constexpr struct {
  std::string_view shape, format;
} kCommonShapes[] = {{"00000000", "%Y%m%d"},
                     {"__:__:__", "%T"},
                     {"____-__-__", "%Y-%m-%d"},
                     {"____/__/__", "%Y/%m/%d"},
                     {"00000000000000", "%Y%m%d%H%M%S"},
                     {"00000000 000000", "%Y%m%d %H%M%S"},
                     {"____-__-__ ________", "%Y-%m-%d %T"},
                     {"____/__/__ ________", "%Y/%m/%d %T"},
                     {"____.__.__ ________", "%Y.%m.%d %T"}};

std::optional<ztime> parseRfc3339(std::string_view text) {
  Parser parser(text);
  // The shape holds the year to four digits without a sign, which %F alone would not.
  bool matches = hasShape(text.substr(0, 5), "0000-") && parser.match("%F") &&
                 (parser.skip('T') || parser.skip('t')) && parser.match("%T") &&
                 parser.matchFraction() && parser.match("%:z");
  return matches ? parser.finish() : std::nullopt;
}

// The length tells the three forms apart, and holds a year to four digits.
std::optional<ztime> parseHttpDate(std::string_view text) {
  Parser parser(text, Parser::kHttp);
  std::string_view format = text.size() == 29   ? kHttpDateFormat
                            : text.size() == 24 ? "%a %b %e %T %Y"
                                                : "%A, %d-%b-%y %T GMT";
  return parser.match(format) ? parser.finish() : std::nullopt;
}

bool checkArguments(zstrview text, const void* output) {
  return (isValid(text) && output) || fail(ZERR_ARGUMENT);
}

bool store(std::optional<ztime> parsed, ztime* time) {
  if (parsed) *time = *parsed;
  return parsed.has_value();
}

}  // namespace
}  // namespace zrt::calendar

using namespace zrt;
using namespace zrt::calendar;

bool zrtDateTimeParse(zstrview text, zstrview format, zdatetime* fields) {
  if (!checkArguments(text, fields) || !checkArguments(format, fields)) return false;
  Parser parser(asText(text));
  std::optional<ztime> parsed = parser.match(asText(format)) ? parser.finish() : std::nullopt;
  // Has to come before the test for a result, since a malformed format gives none either.
  if (parser.malformed()) {
    return failTime(ZTIME_ERROR_FORMAT, "parse-format", "time format is malformed");
  }
  if (!parsed) {
    return failTime(ZTIME_ERROR_PARSE, "parse", "time text does not match the complete format");
  }
  *fields = split(*parsed, parser.offset());
  // Splitting at the text's offset keeps the wall time as written and fills in the weekday and the
  // day of the year.
  return true;
}

bool zrtTimeParse(zstrview text, zstrview format, ztime* time) {
  zdatetime fields;
  return checkArguments(text, time) && zrtDateTimeParse(text, format, &fields) &&
         zrtTimeMake(&fields, time);
}

bool zrtTimeParseRFC3339(zstrview text, ztime* time) {
  if (!checkArguments(text, time)) return false;
  return store(parseRfc3339(asText(text)), time) ||
         failTime(ZTIME_ERROR_PARSE, "rfc3339-parse", "text is not a complete RFC 3339 timestamp");
}

// Sets no error itself when the text doesn't parse; zrtTimeParseHTTPDate adds that.
bool zrtTimeTryParseHTTPDate(zstrview text, ztime* time) {
  return isValid(text) && time && store(parseHttpDate(asText(text)), time);
}

bool zrtTimeParseHTTPDate(zstrview text, ztime* time) {
  if (!checkArguments(text, time)) return false;
  return zrtTimeTryParseHTTPDate(text, time) ||
         failTime(ZTIME_ERROR_PARSE, "http-date-parse",
                  "text is not a supported complete HTTP-date");
}

bool zrtTimeParseAny(zstrview view, ztime* time) {
  if (!checkArguments(view, time)) return false;
  std::string_view text = asText(view);
  // Has to precede the test for 24 characters, because 2024-01-31T10:00:00.123Z has that length
  // too.
  if (text.size() > 19 && hasShape(text.substr(0, 10), "____-__-__") &&
      ascii::toUpper(text[10]) == 'T') {
    return zrtTimeParseRFC3339(view, time);
  }
  if (text.size() == 24 ||
      (text.size() >= 3 && ascii::equalFold(text.substr(text.size() - 3), "GMT"))) {
    return zrtTimeParseHTTPDate(view, time);
  }
  // The first shape that fits decides, and an error from its format is final.
  for (auto [shape, format] : kCommonShapes) {
    if (hasShape(text, shape)) return zrtTimeParse(view, strView(format), time);
  }
  return failTime(ZTIME_ERROR_PARSE, "parse-any",
                  "time text does not match a supported complete shape");
}
