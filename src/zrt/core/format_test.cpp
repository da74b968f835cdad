/*
 * Checks the printf-style formatter from outside, mostly through zrtSetErrorFormat: a good format
 * must come back as the error's message, a refused one as a ZERR_VALUE error with fixed wording.
 * The refusal tests pass pointers to a sentinel, so that a write through an argument would show.
 * The last test reaches the measuring and writing functions through a variadic helper.
 */
#include "testing/memory_testing.h"
#include "zrt/error_format.h"

namespace zrt {
namespace {

void expectMessage(cstr expected, cstr format, auto... arguments) {
  zrtSetErrorFormat(ZERR_IO, "zrt.test", 7, format, arguments...);
  EXPECT_ERROR(ZERR_IO, expected) << format;
}

TEST(Format, FollowsPrintf) {
  expectMessage("[  -42|ff|1.50|ab|%n]", "[%5d|%x|%.2f|%.*s|%%n]", -42, 255, 1.5, 2, "abc");
  // The second argument comes first, then the first one padded to the width in the third: b, a
  // space, then a behind three more spaces.
  expectMessage("b    a", "%2$s %1$*3$s", "a", "b", 4);
  expectMessage("-9000000000 7 ffffffffff wide", "%I64d %I32u %Ix %ws", int64{-9000000000}, 7,
                size_t{0xffffffffff}, L"wide");
  // With its zero byte a text of 511 just fills the 512 inline bytes of a FormattedText; 512 is
  // the first length that needs the heap.
  for (size_t length : {511, 512, 5000}) {
    std::string text(length, 'x');
    expectMessage(text.c_str(), "%s", text.c_str());
  }
}

TEST(Format, NeverWritesThroughAnArgument) {
  auto expectRefusal = [](cstr format, cstr message) {
    int64 sentinel = -1;
    zrtSetErrorFormat(ZERR_IO, "zrt.test", 7, format, &sentinel, &sentinel);
    EXPECT_ERROR(ZERR_VALUE, message) << format;
    EXPECT_EQ(sentinel, -1) << format;
  };
  for (cstr format : {"%n", "%5n", "%lln", "%hhn", "%zn", "%I64n", "%1$n", "%01$n", "%%%n", "%-.*n",
                      "%qn", "%Zn", "%I5n", "%I-5n", "%#I#n", "%I32qn"}) {
    EXPECT_FALSE(zrtFormatCheckSafe(format)) << format;
    expectRefusal(format, "%n is not allowed by the safe error formatter");
  }
  for (cstr format : {"%m", "%I6", "100%"}) {
    EXPECT_TRUE(zrtFormatCheckSafe(format)) << format;
    expectRefusal(format, "invalid error format");
  }
  // Position 0 is invalid in itself, yet the %n after it decides which message is reported.
  expectRefusal("%0$%n", "%n is not allowed by the safe error formatter");
}

TEST(Format, SurvivesFailedAllocations) {
  EXPECT_EQ(3u, test::failEachAllocation([] {
              zrtSetErrorFormat(ZERR_IO, "zrt.test", 7, "%600I64d", int64{1});
              return zrtErrorKind(zrtGetError()) == ZERR_IO;
            }));
}

int write(str buffer, size_t size, cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  int length = buffer ? zrtFormatWriteV(buffer, size, format, arguments)
                      : zrtFormatMeasureV(format, arguments);
  va_end(arguments);
  return length;
}

TEST(Format, MeasuresAndTruncates) {
  char buffer[4];
  EXPECT_EQ(write(nullptr, 0, "%d", 12345), 5);
  // The result is the whole length, 5, though only three digits and the zero byte fit.
  EXPECT_EQ(write(buffer, sizeof buffer, "%d", 12345), 5);
  EXPECT_STREQ(buffer, "123");
  EXPECT_EQ(write(buffer, sizeof buffer, "%n", nullptr), -1);
}

}  // namespace
}  // namespace zrt
