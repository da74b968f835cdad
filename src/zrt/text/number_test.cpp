// The digits are compared with the C library's here and with Python's in oracle_test.py.
#include "zrt/text/number.h"

#include <bit>
#include <cmath>
#include <random>

#include "zrt/text/text_testing.h"

namespace zrt::test {
namespace {

using namespace text;

// Checks reading, writing and formatting of numbers in two ways: tables of exact results and
// messages, and random values that are read back or compared with strtoll and strtod. In the parse
// tables `ending` is the whole expected text if the parse succeeds and the tail of the error
// message if it fails. The generators have a fixed seed, so a failing round can be repeated.
constexpr uint32 kSpace = ZNUMBER_PARSE_SPACE, kPrefix = ZNUMBER_PARSE_PREFIX,
                 kSeparator = ZNUMBER_PARSE_SEPARATOR, kSpecial = ZNUMBER_PARSE_SPECIAL;

// The cases pair up around the rules: the lowest int64 and one past the highest, "0b1" in base 16
// with and without the prefix flag, and a separator at the start, doubled and at the end.
TEST(Integers, Parse) {
  struct {
    cstr text;
    uint32 base, flags;
    cstr ending;
  } cases[] = {{"-9223372036854775808", 0, 0, "-9223372036854775808"},
               {"9223372036854775808", 0, 0, "outside the destination range"},
               {"+zZ", 36, 0, "1295"},
               {" -0b1_01\n", 0, kSpace | kPrefix | kSeparator, "-5"},
               {"0X1f", 16, kPrefix, "31"},
               {"0b1", 16, kPrefix, "prefix does not match the requested base"},
               {"0b1", 16, 0, "177"},
               {"0x", 0, kPrefix, "does not end with a digit"},
               {"-", 0, 0, "does not end with a digit"},
               {"1_", 0, kSeparator, "does not end with a digit"},
               {"0x_1", 0, kPrefix | kSeparator, "must appear between digits"},
               {"1__0", 0, kSeparator, "must appear between digits"},
               {"1_0", 0, 0, "digit outside its base"},
               {"+-1", 0, 0, "digit outside its base"},
               {"8", 8, 0, "digit outside its base"},
               {"  ", 0, kSpace, "int-parse: signed integer text is empty"},
               {"1", 1, 0, "between 2 and 36"},
               {"1", 0, kSpecial, "invalid integer parse flags"}};
  for (auto [text, base, flags, ending] : cases) {
    // A value that no case expects, to show that a failed parse has not stored anything.
    int64 value = 77;
    bool parsed = zrtIntParse(V(text), base, flags, &value);
    std::string result = parsed ? std::to_string(value) : takeDescription();
    // The conditional binds more loosely than `&&`, so a failure has to meet both conditions, the
    // message and the untouched value.
    EXPECT_TRUE(parsed ? result == ending : result.ends_with(ending) && value == 77)
        << text << ": " << result;
  }
  uint64 value;
  EXPECT_TRUE(zrtUIntParse(V("18446744073709551615"), 10, 0, &value) && value == UINT64_MAX);
  EXPECT_FAILS(zrtUIntParse(V("18446744073709551616"), 10, 0, &value), ZERR_RANGE);
  // A sign on unsigned text is malformed text, while a number too large is a range error, hence
  // the different kinds.
  EXPECT_FAILS(zrtUIntParse(V("+5"), 10, 0, &value), ZERR_PROTOCOL,
               "unsigned integer text cannot contain a sign");
}

TEST(Integers, WriteAndReadBack) {
  EXPECT_EQ(outcome(zrtUIntString(255, 16, ZNUMBER_UPPER | ZNUMBER_PREFIX | ZNUMBER_PLUS)),
            "+0XFF");
  // The longest integer text there is: a sign, two characters of prefix and 64 digits, which fills
  // `kMaxIntegerText` exactly.
  EXPECT_EQ(outcome(zrtIntString(INT64_MIN, 2, ZNUMBER_PREFIX)), "-0b1" + std::string(63, '0'));
  EXPECT_EQ(outcome(zrtUIntString(UINT64_MAX, 10, 0)), "18446744073709551615");
  EXPECT_FAILS(zrtIntString(1, 10, ZNUMBER_PREFIX), ZERR_VALUE);
  EXPECT_FAILS(zrtIntString(1, 37, 0), ZERR_VALUE);
  std::mt19937_64 random(1);
  for (size_t round = rounds(10'000, 1'000'000); round > 0; round--) {
    // The random shift gives values of all lengths. Without it nearly all would have close to 64
    // bits.
    int64 value = int64(random()) >> random() % 64, back;
    // Runs through the bases 2 to 36.
    uint32 base = 2 + round % 35;
    // One more than the text needs, for the terminator that strtoll relies on.
    char text[kMaxIntegerText + 1];
    size_t size;
    ASSERT_TRUE(zrtIntWrite(value, base, text, sizeof text, &size, round % 2));
    ASSERT_EQ(std::strtoll(text, nullptr, base), value);
    ASSERT_TRUE(zrtIntParse({text, size}, base, 0, &back) && back == value) << text;
  }
}

TEST(Doubles, Grammar) {
  // Twenty-one digits do not fit an int64, so these exponents reach the cap in
  // `Decimal::readExponent`. Zero stays zero, a negative exponent gives zero with its sign, and a
  // positive one overflows.
  std::string nines(21, '9');
  // The two values near 2.47e-324 lie on either side of half the smallest double, so one becomes
  // zero and the other 5e-324.
  struct {
    std::string text;
    uint32 flags;
    cstr ending;
  } cases[] = {{"5.", 0, "5.0"},
               {"+.5E+1", 0, "5.0"},
               {" -0 ", kSpace, "-0.0"},
               {"1_0.2_5e0_1", kSeparator, "102.5"},
               {"0e" + nines, 0, "0.0"},
               {"-1e-" + nines, 0, "-0.0"},
               {"2.4703282292062327e-324", 0, "0.0"},
               {"2.4703282292062328e-324", 0, "5e-324"},
               {"-Infinity", kSpecial, "-inf"},
               {"NaN", kSpecial, "nan"},
               {"1e" + nines, 0, "overflows double"},
               {"1.7976931348623159e308", 0, "overflows double"},
               {"inf", 0, "has no decimal digit"},
               {"infinit", kSpecial, "has no decimal digit"},
               {".", 0, "has no decimal digit"},
               {"--1", 0, "has no decimal digit"},
               {"1e+", 0, "exponent has no valid digit"},
               {"1e_1", kSeparator, "exponent has no valid digit"},
               {"1_.5", kSeparator, "floating-point integer part"},
               {"1._5", kSeparator, "floating-point fraction"},
               {"1_0", 0, "after floating-point value"},
               {"0x10", 0, "after floating-point value"},
               {"-", 0, "not followed by a value"},
               {"", 0, "text is empty"},
               {"1", kPrefix, "invalid floating-point parse flags"}};
  for (auto& [text, flags, ending] : cases) {
    double value = 77;
    bool parsed = zrtNumParse(V(text), flags, &value);
    // The parsed value is written again in its shortest form, so "+.5E+1" is expected as "5.0".
    std::string result = parsed ? outcome(zrtNumString(value, 0)) : takeDescription();
    EXPECT_TRUE(parsed ? result == ending : result.ends_with(ending) && value == 77)
        << text << ": " << result;
  }
}

void expectAsStrtod(const std::string& text) {
  double expected = std::strtod(text.c_str(), nullptr), plain, separated;
  // The zero does not change the value, but std::from_chars stops at the separator, so this copy
  // has to take the long road through `Decimal`. The text itself must start with a digit.
  std::string split = "0_" + text;
  // strtod returns infinity on overflow, and that is exactly when parsing has to fail.
  ASSERT_EQ(parseDouble(text, &plain), std::isfinite(expected)) << text;
  ASSERT_EQ(zrtNumParse(V(split), kSeparator, &separated), std::isfinite(expected)) << text;
  ASSERT_TRUE(std::isinf(expected) || (plain == expected && separated == expected)) << text;
}

TEST(Doubles, ParseAsTheCLibraryDoes) {
  std::mt19937_64 random(1);
  // A failed ASSERT only leaves the helper it stands in, so the loop has to check for failure
  // itself.
  for (size_t round = rounds(20'000, 1'000'000); round > 0 && !HasFailure(); round--) {
    // The exponents run from -360 to 339, past both ends of what a double can hold.
    expectAsStrtod(std::to_string(random() >> random() % 64) + "." +
                   std::to_string(random() >> random() % 64) + "e" +
                   std::to_string(int(random() % 700) - 360));
    if (round % 50) continue;

    // Exactly halfway between two doubles, then a little above, far behind the stored digits.
    double below = std::bit_cast<double>(random() >> (round % 100 ? 2 : 10));
    // The midpoint needs one bit more than a double has, hence long double. The shifts clear the
    // sign and the top exponent bit, so `below` is positive and finite; the shift by 10 keeps it
    // among the smallest doubles, whose decimal expansions are the longest.
    long double halfway = (static_cast<long double>(below) + std::nextafter(below, INFINITY)) / 2;
    char text[1100];
    std::snprintf(text, sizeof text, "%.1000Le", halfway);
    expectAsStrtod(text);
    // Index 1001 is the last of the 1000 decimals, behind one digit and the point. `Decimal` does
    // not store a digit that far back and must still notice it, or the tie would go to the even
    // neighbour.
    text[1001] = '1';
    expectAsStrtod(text);
  }
}

TEST(Doubles, ShortestLayout) {
  // The cases sit on the borders of the layouts: 1e21 is the first with an exponent, 1e-6 the last
  // small one without. 2^64 shows the fewest digits filled up with zeros, not its exact value
  // 18446744073709551616.
  std::pair<double, cstr> cases[] = {{100, "100.0"},
                                     {1e20, "100000000000000000000.0"},
                                     {1e21, "1e+21"},
                                     {0x1p53 + 2, "9007199254740994.0"},
                                     {0x1p64, "18446744073709552000.0"},
                                     {1e-6, "0.000001"},
                                     {1.23e-7, "1.23e-7"},
                                     {1e-100, "1e-100"},
                                     {-1.2345678901234567e-6, "-0.0000012345678901234567"},
                                     {-NAN, "nan"}};
  for (auto [value, expected] : cases) EXPECT_EQ(outcome(zrtNumString(value, 0)), expected);
  EXPECT_EQ(outcome(zrtNumString(-0.0, ZNUMBER_FLOAT_COMPACT)), "-0");
  EXPECT_FAILS(zrtNumString(1, 2), ZERR_VALUE, "invalid floating-point write flags");
}

TEST(Formats, WhereTheyDifferFromPythons) {
  // The width is 12, but the separators among the padding zeros are added on top, which makes 14
  // characters.
  EXPECT_EQ(outcome(zrtIntFormat(-1234, V("012,"))), "-0,000,001,234");
  EXPECT_EQ(outcome(zrtIntFormat(5, V("#B"))), "0B101");
  // The width counts bytes. This character takes three in UTF-8, so one space is left.
  EXPECT_EQ(outcome(zrtIntFormat(0x20AC, V("4c"))), " €");
  // Zero, a negative value, a surrogate and a value whose low 32 bits are the letter A: none is a
  // character, and each leaves only the padding.
  for (int64 noCharacter : {0L, -65L, 0xD800L, 0x100000041L}) {
    EXPECT_EQ(outcome(zrtIntFormat(noCharacter, V("2c"))), "  ");
  }
  // Infinity has no digits, so the zero flag pads with spaces, and "#" adds no point.
  EXPECT_EQ(outcome(zrtNumFormat(-INFINITY, V("#06,F"))), "  -INF");
  EXPECT_EQ(outcome(zrtNumFormat(-NAN, V("+%"))), "+nan%");
  EXPECT_EQ(outcome(zrtNumFormat(1e22, V("#"))), "1.e+22");
  EXPECT_EQ(outcome(zrtNumFormat(1234567, V(","))), "1,234,567.0");
  // The double nearest to 2.675 lies slightly below it, so correct rounding goes down.
  EXPECT_EQ(outcome(zrtNumFormat(2.675, V(".2"))), "2.67");
  // 0.125 is an exact tie at two decimals and goes to the even 0.12. The flag then puts back the
  // point that precision 0 removed.
  EXPECT_EQ(outcome(zrtNumFormat(0.125, V("#.0%"))), "12.%");
  // A sign, 309 digits, 2 more from moving the point, the point, 1000 decimals and the percent
  // sign make 1314.
  EXPECT_EQ(outcome(zrtNumFormat(-1.7976931348623157e308, V("#.1000%"))).size(), 1314u);
}

TEST(Formats, Mistakes) {
  std::pair<cstr, cstr> cases[] = {
      {">5", "invalid number format syntax"},
      {"5.", "number format precision requires digits"},
      {".1001", "number format precision exceeds 1000 digits"},
      {"999999999999999999999", "number format field is too large"},
      {".2d", "integer format does not accept precision"},
      {",x", "comma grouping is only valid for decimal integers"},
      {"-c", "character format only accepts width"},
      {"f", "invalid integer format type"},
      {"018446744073709551614,", "formatted number is too large"},
      {"18446744073709551615", "formatted number cannot include a terminator"}};
  // The last two cases are about length: the first has so many padding zeros that their separators
  // wrap size_t, the second is SIZE_MAX long and leaves no room for a terminator.
  for (auto [format, message] : cases) {
    EXPECT_EQ(outcome(zrtUIntFormat(65, V(format))), std::string("uint-format: ") + message);
  }
  // The same type is valid for integers, so the check depends on the kind of number.
  EXPECT_EQ(outcome(zrtNumFormat(1, V("d"))), "num-format: invalid floating-point format type");
}

}  // namespace
}  // namespace zrt::test
