// Instants as text. One engine both measures and writes, so the two lengths always agree.
#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "zrt/core/time/calendar.h"
#include "zrt/core/time/placeholder.h"

namespace zrt::calendar {
namespace {

// Stores what fits in the caller's buffer, and counts everything.
class Writer {
 public:
  // The buffer may be null when the capacity is 0. Nothing is stored then, which is how newText
  // measures.
  Writer(char* buffer, size_t capacity) : buffer_(buffer), capacity_(capacity) {}

  // putItem calls this again for %F, %R and %T, whose expansions contain none of the three, so it
  // nests only once. After a failure the text before the bad item is already stored and counted,
  // and finish has to discard it.
  bool write(const zdatetime& fields, std::string_view format) {
    while (!format.empty()) {
      FormatItem item = takeItem(format);
      if (item.problem) return failTime(ZTIME_ERROR_FORMAT, "format", item.problem);
      // putOffset would silently drop the seconds and print an offset of 30 as +0000. Formats
      // without %z don't show the offset and pass.
      if (item.letter == 'z' && fields.Offset % 60) {
        return failTime(ZTIME_ERROR_RANGE, "format",
                        "the time format cannot represent UTC offset seconds");
      }
      putItem(fields, item);
    }
    return true;
  }

  // Without its trailing zeros, and nothing at all for 0.
  void putFraction(int microseconds) {
    // Without this the loop below would never end, as 0 stays divisible by 10.
    if (microseconds == 0) return;
    int digits = 6;
    // Each zero removed also narrows the field, which keeps the leading zeros right: 120 becomes
    // 12 in five digits, ".00012".
    for (; microseconds % 10 == 0; microseconds /= 10) --digits;
    put('.');
    putNumber(microseconds, digits);
  }

  // The result of a Write function.
  size_t finish(bool succeeded) {
    // The null goes after the text, at the last byte if the text was cut, or at the start after a
    // failure. The returned length leaves it out, so a result of `capacity_` or more means that
    // the text was cut.
    if (capacity_) buffer_[succeeded ? std::min(length_, capacity_ - 1) : 0] = 0;
    return succeeded ? length_ : SIZE_MAX;
  }

 private:
  void putItem(const zdatetime& fields, FormatItem item) {
    // takeItem lets '-' through only for the seven letters whose cases use this width.
    const int width = item.modifier == '-' ? 1 : 2;
    // clang-format off
    switch (item.letter) {
      case 0:   return put(item.literal);
      case 'Y': return putYear(fields.Year);
      // The remainder of a negative year would be negative and turn into a huge uint32. Year -1
      // gives 01.
      case 'y': return putNumber(std::abs(fields.Year) % 100, 2);
      case 'm': return putNumber(fields.Month, width);
      case 'd': return putNumber(fields.Day, width);
      case 'e': return putNumber(fields.Day, width, ' ');
      case 'H': return putNumber(fields.Hour, width);
      // Hour 0 gives 11 % 12 + 1 = 12, and hour 13 gives 24 % 12 + 1 = 1.
      case 'I': return putNumber((fields.Hour + 11) % 12 + 1, width);
      case 'M': return putNumber(fields.Minute, width);
      case 'S': return putNumber(fields.Second, width);
      case 'f': return putNumber(fields.Microsecond, 6);
      case 'j': return putNumber(fields.YearDay, 3);
      case 'q': return putNumber(quarterOf(fields.Month), 1);
      case 'w': return putNumber(fields.Weekday, 1);
      case 'A': case 'a': return put(item.spell(kWeekdayNames[fields.Weekday]));
      case 'B': case 'b': return put(item.spell(kMonthNames[fields.Month - 1]));
      case 'p': return put(kHalfDayNames[fields.Hour / 12]);
      case 'P': return put(fields.Hour < 12 ? "am" : "pm");
      case 'z': return putOffset(fields.Offset, item.modifier == ':');
      // Only %F, %R and %T get here, as takeItem has refused unknown letters. Their expansions are
      // well formed and have no %z, so the result can be ignored.
      default:  write(fields, item.expansion());
    }
    // clang-format on
  }

  // The sign stands outside the four digits, so -1 becomes -0001. Longer years keep all their
  // digits.
  void putYear(int64 year) {
    if (year < 0) put('-');
    putNumber(std::abs(year), 4);
  }

  void putOffset(int seconds, bool colon) {
    // The sign comes from the whole offset, because the hours alone would lose it: -1800 has 0
    // hours and must print as -0030.
    put(seconds < 0 ? '-' : '+');
    putNumber(std::abs(seconds) / 3600, 2);
    if (colon) put(':');
    putNumber(std::abs(seconds) / 60 % 60, 2);
  }

  void putNumber(uint32 value, int width, char padding = '0') {
    // Enough for 4294967295, the largest uint32, so to_chars can't run out of room.
    char digits[10];
    char* end = std::to_chars(digits, std::end(digits), value).ptr;
    for (int count = end - digits; count < width; ++count) put(padding);
    put({digits, end});
  }

  void put(std::string_view text) {
    for (char c : text) put(c);
  }

  void put(char c) {
    // Keeps the last byte for the null. Written as `capacity_ - 1`, the limit would wrap around at
    // capacity 0.
    if (length_ + 1 < capacity_) buffer_[length_] = c;
    ++length_;
  }

  char* buffer_;
  size_t capacity_;
  size_t length_ = 0;
};

// The format may not overlap the buffer, since it is still being read while text is stored.
bool checkBuffer(cstr buffer, size_t capacity, zstrview format = {}) {
  bool overlaps = zrtMemRangesOverlap(buffer, capacity, format.Data, format.Size);
  return ((buffer || !capacity) && isValid(format) && !overlaps) || fail(ZERR_ARGUMENT);
}

bool checkFourDigits(int64 year, cstr operation, cstr message) {
  return (year >= 0 && year <= 9999) || failTime(ZTIME_ERROR_RANGE, operation, message);
}

bool writeRfc3339(Writer& writer, ztime time, int offset) {
  constexpr cstr kOperation = "rfc3339-format";
  if (offset % 60) {
    return failTime(ZTIME_ERROR_RANGE, kOperation, "RFC 3339 cannot represent UTC offset seconds");
  }
  zdatetime fields;
  // The year is checked after the offset is applied, so near either end of the range the same
  // instant can pass with one offset and fail with another.
  if (!zrtTimeSplitAt(time, offset, &fields) ||
      !checkFourDigits(fields.Year, kOperation,
                       "RFC 3339 requires a four-digit non-negative year")) {
    return false;
  }
  // This format is fixed and has no %z, so it can't fail.
  writer.write(fields, "%FT%T");
  writer.putFraction(fields.Microsecond);
  return writer.write(fields, offset ? "%:z" : "Z");
}

// The text of a Write function as a new string.
str newText(auto write, auto... arguments) {
  // The first run only measures, and it also reports bad arguments before any memory is taken.
  size_t length = write(nullptr, 0, arguments...);
  if (length == SIZE_MAX) return nullptr;
  Owned<char> text(static_cast<str>(zrtMalloc(length + 1)));
  // Owned frees the text if the second run fails. On success it passes to the caller.
  return text && write(text.get(), length + 1, arguments...) != SIZE_MAX ? text.release() : nullptr;
}

}  // namespace
}  // namespace zrt::calendar

using namespace zrt;
using namespace zrt::calendar;

size_t zrtTimeWrite(str buffer, size_t capacity, ztime time, int offset, zstrview format) {
  zdatetime fields;
  // These failures leave the buffer untouched, while a bad format empties it.
  if (!checkBuffer(buffer, capacity, format) || !zrtTimeSplitAt(time, offset, &fields)) {
    return SIZE_MAX;
  }
  Writer writer(buffer, capacity);
  return writer.finish(writer.write(fields, asText(format)));
}

size_t zrtDateTimeWrite(str buffer, size_t capacity, const zdatetime* fields, zstrview format) {
  ztime time;
  // Going through an instant derives the weekday and the day of the year from the date, whatever
  // the caller's record holds for them.
  if (!zrtTimeMake(fields, &time)) return SIZE_MAX;
  return zrtTimeWrite(buffer, capacity, time, fields->Offset, format);
}

size_t zrtTimeWriteRFC3339(str buffer, size_t capacity, ztime time, int offset) {
  if (!checkBuffer(buffer, capacity)) return SIZE_MAX;
  Writer writer(buffer, capacity);
  return writer.finish(writeRfc3339(writer, time, offset));
}

size_t zrtTimeWriteHTTPDate(str buffer, size_t capacity, ztime time) {
  if (!checkBuffer(buffer, capacity)) return SIZE_MAX;
  zdatetime fields = split(time);
  Writer writer(buffer, capacity);
  // A bad year stops before any text is written, and finish then leaves an empty string.
  return writer.finish(checkFourDigits(fields.Year, "http-date-format",
                                       "HTTP-date requires a four-digit non-negative year") &&
                       writer.write(fields, kHttpDateFormat));
}

str zrtTimeFormat(ztime time, int offset, zstrview format) {
  return newText(zrtTimeWrite, time, offset, format);
}

str zrtDateTimeFormat(const zdatetime* fields, zstrview format) {
  return newText(zrtDateTimeWrite, fields, format);
}

str zrtTimeRFC3339(ztime time, int offset) { return newText(zrtTimeWriteRFC3339, time, offset); }

str zrtTimeHTTPDate(ztime time) { return newText(zrtTimeWriteHTTPDate, time); }
