// Display formats of numbers, in three steps: read the format, write the number's bare text, and
// lay it out with sign, padding and groups.
#include <charconv>
#include <cmath>

#include "zrt/core/ascii.h"
#include "zrt/text/number.h"
#include "zrt/text/strings.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// Turns a number and a short format text such as "+012,.2f" into display text. `Format` reads that
// text from left to right into fields, `Numeral` writes the magnitude into its own buffer and cuts
// it into prefix, digits and rest, and `layOut` works out the exact length before it writes
// anything. The views in a numeral point into its buffer, so it has to stay in place until the
// output is delivered. Both earlier steps report a mistake as a message, which `formatNumber`
// turns into an error.
constexpr size_t kMaxPrecision = 1000;

struct Format {
  // Returns what is wrong with the text, or null.
  cstr read(string_view text) {
    // Consumes one character if it is among the choices, or returns 0 and leaves the text alone.
    // Each part is therefore optional, but the order of the calls below fixes the order of the
    // parts.
    auto take = [&](string_view choices) {
      char found = !text.empty() && choices.find(text[0]) != ZRT_NPOS ? text[0] : 0;
      text.remove_prefix(found != 0);
      return found;
    };
    // Without digits std::from_chars changes neither the field nor the position, so a missing
    // width stays 0 and is no mistake.
    auto takeField = [&](size_t* field) {
      auto [end, problem] = std::from_chars(text.begin(), text.end(), *field);
      text = {end, text.end()};
      return problem;
    };
    constexpr cstr kTooLarge = "number format field is too large";

    sign = take("+-");
    alternate = take("#");
    // Has to come before the width, or the zero of "012" would be lost in the number 12.
    zeroPadded = take("0");
    if (takeField(&width) == std::errc::result_out_of_range) return kTooLarge;
    separator = take(",_");
    if ((hasPrecision = take("."))) {
      std::errc problem = takeField(&precision);
      if (problem == std::errc::invalid_argument) return "number format precision requires digits";
      if (problem == std::errc::result_out_of_range) return kTooLarge;
      if (precision > kMaxPrecision) return "number format precision exceeds 1000 digits";
    }
    // What is left may be one type character at most. In ">5" nothing above matches, so two
    // characters remain and the syntax is refused. Whether the type suits the number is for
    // `Numeral` to decide.
    if (!text.empty()) type = text[0];
    return text.size() > 1 ? "invalid number format syntax" : nullptr;
  }

  // The 6 applies when a type such as "f" comes without a precision; `hasPrecision` tells that
  // from a written ".6".
  size_t width = 0, precision = 6;
  char sign = 0, separator = 0, type = 0;
  bool alternate = false, zeroPadded = false, hasPrecision = false;
};

// A number without sign and padding. The `write` functions return what is wrong with the format, or
// null.
class Numeral {
 public:
  // Sets `negative` first because `writeCharacter` looks at it. The magnitude of INT64_MIN is
  // 2^63, which only the unsigned type can hold.
  cstr write(int64 value, const Format& format) {
    negative = value < 0;
    return write(magnitudeOf(value), format);
  }

  cstr write(uint64 magnitude, const Format& format) {
    char type = format.type ? format.type : 'd';
    if (type == 'c') return writeCharacter(magnitude, format);
    if (format.hasPrecision) return "integer format does not accept precision";
    // The position in this string is the index into `kBases`, so the two must change together.
    size_t kind = string_view("dxXobB").find(type);
    if (kind == ZRT_NPOS) return "invalid integer format type";
    constexpr uint32 kBases[] = {10, 16, 16, 8, 2, 2};
    uint32 flags = ascii::isUpper(type) ? ZNUMBER_UPPER : 0;
    if (type != 'd') {
      if (format.separator == ',') return "comma grouping is only valid for decimal integers";
      if (format.alternate) flags |= ZNUMBER_PREFIX;
      // Other bases group by four digits: 0x12345 with "_x" becomes "1_2345".
      groupSize = 4;
    }
    end_ = putMagnitude(text_, magnitude, kBases[kind], flags);
    prefix = {text_, flags & ZNUMBER_PREFIX ? 2u : 0u};
    digits = {prefix.end(), end_};
    return nullptr;
  }

  cstr write(double value, const Format& format) {
    // A precision without a type means 'f'. With neither, the shortest text is written.
    char type = format.type ? format.type : format.hasPrecision ? 'f' : 0;
    if (type && string_view("fFeEgG%").find(type) == ZRT_NPOS) {
      return "invalid floating-point format type";
    }
    negative = std::signbit(value) && !std::isnan(value);
    double magnitude = std::fabs(value);
    if (!type || !std::isfinite(value)) {
      end_ = putShortest(text_, magnitude);
    } else {
      writeRounded(magnitude, ascii::toLower(type), format);
    }
    // Also applies to the shortest text: 1e22 with "#" gives "1.e+22".
    if (format.alternate && std::isfinite(value)) ensurePoint();
    if (type == '%') *end_++ = '%';
    if (ascii::isUpper(type)) std::transform(text_, end_, text_, ascii::toUpper);
    // For "inf" and "nan" this is empty and the whole text is `rest`, which is why they get no
    // zeros or separators.
    digits = {text_, std::find_if_not(text_, end_, ascii::isDigit)};
    rest = {digits.end(), end_};
    return nullptr;
  }

  bool negative = false;
  string_view prefix, digits, rest;  // Only the digits, if there are any, get zeros and groups.
  size_t groupSize = 3;

 private:
  cstr writeCharacter(uint64 value, const Format& format) {
    if (format.separator || format.hasPrecision || format.sign || format.alternate ||
        format.zeroPadded) {
      return "character format only accepts width";
    }
    // -65 arrives here with magnitude 65, so without the test of `negative` it would come out as
    // "A". A value that is no character is not a mistake: `rest` stays empty and only the padding
    // is written.
    if (!negative && value > 0 && value <= UINT32_MAX && isScalar(value)) {
      rest = {text_, encodeScalar(value, text_)};
    }
    negative = false;
    return nullptr;
  }

  void writeRounded(double magnitude, char type, const Format& format) {
    int precision = format.precision;
    if (type == 'f') return print(magnitude, std::chars_format::fixed, precision);
    if (type == 'e') return print(magnitude, std::chars_format::scientific, precision);
    if (type == '%') return writePercentage(magnitude, precision);
    if (!format.alternate) return print(magnitude, std::chars_format::general, precision);

    // The general form with its trailing zeros.
    int fraction = std::max(precision, 1) - 1, exponent = 0;
    // The exponent must be the one after rounding. 9.99 with precision 2 prints as "1.0e+01", so
    // the fixed form gets 1 - 1 = 0 decimals and gives "10". The exponent before rounding, 0,
    // would give "10.0", a digit too many.
    print(magnitude, std::chars_format::scientific, fraction);
    char* sign = std::find(text_, end_, 'e') + 1;
    // std::from_chars takes a minus but no plus, so a plus is stepped over.
    std::from_chars(sign + (*sign == '+'), end_, exponent);
    if (exponent >= -4 && exponent <= fraction) {
      print(magnitude, std::chars_format::fixed, fraction - exponent);
    }
  }

  // Moves the point instead of multiplying, which would round twice.
  void writePercentage(double magnitude, int precision) {
    // 0.125 with precision 0 prints as "0.12", and moving the point two places gives "012.". The
    // leading zero goes, and so does the point, since no decimals follow it.
    print(magnitude, std::chars_format::fixed, precision + 2);
    char* point = end_ - precision - 3;
    std::rotate(point, point + 1, point + 3);
    // The search stops before the last integer digit, so 0.001 with precision 1 turns from "000.1"
    // into "0.1" and not ".1".
    char* first = std::find_if(text_, point + 1, [](char digit) { return digit != '0'; });
    end_ = put(text_, {first, end_ - (precision == 0)});
  }

  void print(double magnitude, std::chars_format style, int precision) {
    end_ = std::to_chars(text_, std::end(text_), magnitude, style, precision).ptr;
  }

  void ensurePoint() {
    char* place = std::find_if_not(text_, end_, ascii::isDigit);
    if (place != end_ && *place == '.') return;
    *end_++ = '.';
    std::rotate(place, end_ - 1, end_);
  }

  // The longest text is the largest double as a percentage: 309 digits, a point, 1002 decimals and
  // the percent sign, 1313 characters.
  char text_[kMaxPrecision + 320];  // A double has up to 309 integer digits.
  char* end_ = text_;
};

char* putGrouped(char* out, size_t zeros, string_view digits, char separator, size_t groupSize) {
  // `left` is the number of digits still to come, so groups are counted from the right end and no
  // separator follows the last digit.
  for (size_t left = zeros + digits.size(); left-- > 0;) {
    *out++ = left < digits.size() ? digits[digits.size() - 1 - left] : '0';
    if (separator && left > 0 && left % groupSize == 0) *out++ = separator;
  }
  return out;
}

template <class Output>
ResultOf<Output> layOut(const Numeral& numeral, const Format& format, cstr operation,
                        const Output& output) {
  // Zero digits are handled apart because `digits - 1` would wrap.
  auto separatorsIn = [&](size_t digits) {
    return format.separator && digits ? (digits - 1) / numeral.groupSize : 0;
  };
  string_view sign = numeral.negative ? "-" : format.sign == '+' ? "+" : "";
  size_t digits = numeral.digits.size();
  size_t bare = sign.size() + numeral.prefix.size() + digits + numeral.rest.size();
  // Counts only the separators among the number's own digits. -1234 with "012," has 5 + 1
  // characters and gets 6 zeros; the ten digits then take 3 separators, 14 characters in all.
  size_t padding = format.width - std::min(format.width, bare + separatorsIn(digits));
  size_t zeros = format.zeroPadded && digits ? padding : 0;

  // Separators among the zeros come on top of the width.
  size_t length;
  // `bare + padding` cannot wrap, as it exceeds neither the width nor `bare`, whichever is larger.
  // Only the separators can push the sum over.
  bool wraps = __builtin_add_overflow(bare + padding, separatorsIn(zeros + digits), &length);
  if (wraps || length == SIZE_MAX) {
    return kNumberErrors.fail(
        ZERR_RANGE, ZNUMBER_ERROR_RANGE, operation,
        wraps ? "formatted number is too large" : "formatted number cannot include a terminator");
  }
  return output.deliver(length, [&](char* out) {
    // Spaces go before the sign, zeros behind the sign and prefix: 255 with "#06x" is "0x00ff".
    // This must write exactly `length` characters.
    out = put(put(std::fill_n(out, padding - zeros, ' '), sign), numeral.prefix);
    put(putGrouped(out, zeros, numeral.digits, format.separator, numeral.groupSize), numeral.rest);
  });
}

constexpr cstr operationFor(int64) { return "int-format"; }
constexpr cstr operationFor(uint64) { return "uint-format"; }
constexpr cstr operationFor(double) { return "num-format"; }

template <class Output>
ResultOf<Output> formatNumber(auto value, zstrview text, Output output) {
  if (!output.accepts() || !requireViews(text)) return fail(ZERR_ARGUMENT);
  Format format;
  Numeral numeral;
  // Both steps that can find a mistake run before anything is delivered.
  cstr mistake = format.read(asText(text));
  if (!mistake) mistake = numeral.write(value, format);
  if (mistake) {
    return kNumberErrors.fail(ZERR_VALUE, ZNUMBER_ERROR_FORMAT, operationFor(value), mistake);
  }
  return layOut(numeral, format, operationFor(value), output);
}

}  // namespace

bool zrtIntFormatTo(int64 value, zstrview format, char* output, size_t capacity, size_t* size) {
  return formatNumber(value, format, CallerBuffer(output, capacity, size));
}

bool zrtUIntFormatTo(uint64 value, zstrview format, char* output, size_t capacity, size_t* size) {
  return formatNumber(value, format, CallerBuffer(output, capacity, size));
}

bool zrtNumFormatTo(double value, zstrview format, char* output, size_t capacity, size_t* size) {
  return formatNumber(value, format, CallerBuffer(output, capacity, size));
}

str zrtIntFormat(int64 value, zstrview format) { return formatNumber(value, format, NewBlock()); }
str zrtUIntFormat(uint64 value, zstrview format) { return formatNumber(value, format, NewBlock()); }
str zrtNumFormat(double value, zstrview format) { return formatNumber(value, format, NewBlock()); }
