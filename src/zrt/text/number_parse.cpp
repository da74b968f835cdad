// Parsing integers and doubles. The grammar and its messages are ours; the correctly rounded
// conversion is std::from_chars.
#include <charconv>
#include <limits>

#include "zrt/core/ascii.h"
#include "zrt/text/number.h"
#include "zrt/text/strings.h"

using std::string_view;

namespace zrt::text {
namespace {

// Reads integers and doubles by consuming a view from its front. An integer goes through sign,
// prefix and digits, with a limit that depends on the sign. A double is first offered whole to
// `convertPlain`, and only what that refuses goes to `Decimal`, which either names the mistake or
// rebuilds the number in a form `convertPlain` takes. The zrt functions store a result only on
// success. `skip` lowers the letter from the text alone, so the expected one must be given in
// lower case.
bool skip(string_view& text, char expected) {
  if (text.empty() || ascii::toLower(text[0]) != expected) return false;
  text.remove_prefix(1);
  return true;
}

// Skips a sign, if there is one, and returns whether it was a minus.
bool skipSign(string_view& text) { return !skip(text, '+') && skip(text, '-'); }

string_view trimmed(zstrview text, uint32 flags) {
  return flags & ZNUMBER_PARSE_SPACE ? trim(asText(text), kBothSides, ascii::isSpace)
                                     : asText(text);
}

// 36 is no digit in any base up to 36, so a single comparison with the base rejects other
// characters too.
constexpr uint32 digitValue(char c) {
  return ascii::isDigit(c) ? c - '0' : ascii::isAlpha(c) ? ascii::toLower(c) - 'a' + 10 : 36;
}

// An object serves for one parse, because `settleBase` replaces `base_`.
class IntegerParser {
 public:
  IntegerParser(uint32 base, uint32 flags, bool isSigned)
      : base_(base), flags_(flags), signed_(isSigned) {}

  // A negative value is stored in two's complement.
  bool parse(zstrview view, uint64* value) {
    // Qualified because the member `fail` hides the one in the namespace.
    if (!value || !requireViews(view)) return zrt::fail(ZERR_ARGUMENT);
    if (flags_ & ~(ZNUMBER_PARSE_SPACE | ZNUMBER_PARSE_PREFIX | ZNUMBER_PARSE_SEPARATOR)) {
      return misconfigured("invalid integer parse flags");
    }
    string_view text = trimmed(view, flags_);
    if (text.empty()) {
      return malformed(signed_ ? "signed integer text is empty" : "unsigned integer text is empty");
    }
    if (!signed_ && (text[0] == '+' || text[0] == '-')) {
      return malformed("unsigned integer text cannot contain a sign");
    }
    // Takes one sign at most: "+-1" leaves "-1", whose minus then fails as a digit.
    bool negative = skipSign(text);
    // A negative value may reach 2^63, one more than a positive one, so that INT64_MIN can be
    // read.
    uint64 magnitude = 0, limit = signed_ ? uint64{INT64_MAX} + negative : UINT64_MAX;
    if (!settleBase(text) || !readDigits(text, limit, &magnitude)) return false;
    *value = negative ? 0 - magnitude : magnitude;
    return true;
  }

 private:
  bool settleBase(string_view& text) {
    if (base_ == 1 || base_ > 36) {
      return misconfigured("integer parse base must be zero or between 2 and 36");
    }
    // "0x" alone passes here and fails later for want of a digit.
    if ((flags_ & ZNUMBER_PARSE_PREFIX) && text.size() >= 2 && text[0] == '0') {
      for (uint32 named : {2, 8, 16}) {
        if (ascii::toLower(text[1]) != prefixLetter(named)) continue;
        // With the prefix flag "0b1" in base 16 is a mismatch, although b is a hexadecimal digit.
        // Without the flag it is read as 0xb1, 177.
        if (base_ != 0 && base_ != named) {
          return malformed("integer prefix does not match the requested base");
        }
        base_ = named;
        text.remove_prefix(2);
        break;
      }
    }
    // A leading zero does not select base 8: "010" is ten.
    if (base_ == 0) base_ = 10;
    return true;
  }

  bool readDigits(string_view text, uint64 limit, uint64* magnitude) const {
    uint64 sum = 0;
    bool afterDigit = false;
    for (char c : text) {
      uint32 digit = digitValue(c);
      if (digit >= base_) {
        if (c != '_' || !(flags_ & ZNUMBER_PARSE_SEPARATOR)) {
          return malformed("integer text contains a digit outside its base");
        }
        // `afterDigit` is false at the start and after a separator, so "_1" and "1__0" both fail
        // here.
        if (!afterDigit) return malformed("integer separator must appear between digits");
      } else if (__builtin_mul_overflow(sum, base_, &sum) ||
                 __builtin_add_overflow(sum, digit, &sum) || sum > limit) {
        // Covers sums that wrap 64 bits as well as those that only pass the limit, such as
        // 9223372036854775808 for a signed value.
        return fail(ZERR_RANGE, ZNUMBER_ERROR_RANGE,
                    "integer text is outside the destination range");
      }
      afterDigit = digit < base_;
    }
    *magnitude = sum;
    // Catches a trailing separator and also a text with nothing behind its sign or prefix.
    return afterDigit || malformed("integer text does not end with a digit");
  }

  bool fail(zerrkind kind, znumbererror code, cstr message) const {
    return kNumberErrors.fail(kind, code, signed_ ? "int-parse" : "uint-parse", message);
  }
  bool misconfigured(cstr message) const { return fail(ZERR_VALUE, ZNUMBER_ERROR_CONFIG, message); }
  bool malformed(cstr message) const { return fail(ZERR_PROTOCOL, ZNUMBER_ERROR_FORMAT, message); }

  uint32 base_;
  uint32 flags_;
  bool signed_;
};

// The short road for an unsigned decimal that std::from_chars takes as it stands.
bool convertPlain(string_view text, double* value) {
  // std::from_chars would also take a minus, "inf" and "nan". Those are left to the callers, which
  // have their own rules for them.
  if (text.empty() || !ascii::isDigit(text[0])) return false;
  auto [end, error] = std::from_chars(text.begin(), text.end(), *value);
  // A partial match is refused: "1e+" would otherwise pass as 1.
  return error == std::errc() && end == text.end();
}

// The long road, for separators, values out of range and mistakes: an unsigned decimal of any
// length is reduced to its significant digits and a power of ten.
class Decimal {
 public:
  explicit Decimal(bool separators) : separators_(separators) {}

  // Returns what is wrong with the text, or null.
  cstr read(string_view text) {
    if (!readRun(text, [&](char digit) { add(digit); })) {
      return "invalid separator in floating-point integer part";
    }
    // Each digit of the fraction lowers the exponent, so "10.25" becomes the digits 1025 and the
    // exponent -2.
    if (skip(text, '.') && !readRun(text, [&](char digit) { add(digit), exponent_--; })) {
      return "invalid separator in floating-point fraction";
    }
    if (!sawDigit_) return "floating-point text has no decimal digit";
    if (skip(text, 'e') && !readExponent(text)) return "floating-point exponent has no valid digit";
    return text.empty() ? nullptr : "unexpected character after floating-point value";
  }

  // False if the value is too large.
  bool convert(double* value) {
    *value = 0;
    // Zero digits are not stored, so "0e999" is zero whatever its exponent.
    if (count_ == 0) return true;
    char* end = put(text_ + count_, "e");
    end = std::to_chars(end, std::end(text_), exponent_).ptr;
    // The value is 0.ddd times ten to the power `exponent_ + count_`. If the conversion is out of
    // range, a negative power means that it was too small, and the zero stored above stands.
    return convertPlain({text_, end}, value) || exponent_ + count_ < 0;
  }

 private:
  // No value halfway between two doubles has more than 768 digits. Of those beyond, it only matters
  // whether any is not zero.
  static constexpr int kMaxDigits = 769;
  // Beyond what the digits of a text in memory could make up for.
  static constexpr int64 kHugeExponent = int64{1} << 58;

  void add(char digit) {
    sawDigit_ = true;
    if (count_ < kMaxDigits) {
      // Leading zeros are dropped, but in a fraction they still lower the exponent: "0.05" is 5
      // with exponent -2.
      if (count_ > 0 || digit != '0') text_[count_++] = digit;
    } else {
      // Makes up for a dropped integer digit. In a fraction the caller's decrement cancels it.
      exponent_++;
      // Keeps a text slightly above a halfway value from being rounded as if it were the tie.
      if (digit != '0') text_[kMaxDigits - 1] = '1';
    }
  }

  // Passes on a run of digits, which may be empty. False if it has a separator out of place.
  bool readRun(string_view& text, auto take) const {
    // Takes at most one separator before each digit. One before the first digit, or one with no
    // digit behind it, is out of place.
    for (bool first = true;; first = false) {
      bool separated = separators_ && skip(text, '_');
      if (text.empty() || !ascii::isDigit(text[0])) return !separated;
      if (separated && first) return false;
      take(text[0]);
      text.remove_prefix(1);
    }
  }

  bool readExponent(string_view& text) {
    bool negative = skipSign(text);
    size_t before = text.size();
    int64 power = 0;
    // The cap leaves room for the next step: ten times 2^58 plus 9 still fits an int64.
    auto take = [&](char digit) { power = std::min(power * 10 + (digit - '0'), kHugeExponent); };
    if (!readRun(text, take) || text.size() == before) return false;
    // Adds to what the fraction has already counted: "1.25e3" ends with -2 + 3 = 1.
    exponent_ += negative ? -power : power;
    return true;
  }

  bool separators_;
  bool sawDigit_ = false;
  int count_ = 0;
  int64 exponent_ = 0;
  char text_[kMaxDigits + 24];
};

// Stores infinity even when it returns false, so `value` must not be used then.
bool readSpecial(string_view text, double* value) {
  bool isNan = ascii::equalFold(text, "nan");
  *value =
      isNan ? std::numeric_limits<double>::quiet_NaN() : std::numeric_limits<double>::infinity();
  return isNan || ascii::equalFold(text, "inf") || ascii::equalFold(text, "infinity");
}

bool failDouble(cstr message, znumbererror code = ZNUMBER_ERROR_FORMAT) {
  return kNumberErrors.fail(code == ZNUMBER_ERROR_RANGE ? ZERR_RANGE : ZERR_VALUE, code,
                            "num-parse", message);
}

bool readMagnitude(string_view text, uint32 flags, double* value) {
  if (convertPlain(text, value)) return true;
  // The text was not empty before its sign was skipped, so only a lone sign gets here.
  if (text.empty()) return failDouble("floating-point sign is not followed by a value");
  if ((flags & ZNUMBER_PARSE_SPECIAL) && readSpecial(text, value)) return true;
  Decimal decimal(flags & ZNUMBER_PARSE_SEPARATOR);
  if (cstr mistake = decimal.read(text)) return failDouble(mistake);
  return decimal.convert(value) ||
         failDouble("floating-point value overflows double", ZNUMBER_ERROR_RANGE);
}

}  // namespace

// On failure `*value` may have been set to 0.
bool parseDouble(string_view text, double* value) {
  bool negative = skip(text, '-');
  if (!convertPlain(text, value)) {
    Decimal decimal(false);
    if (decimal.read(text) || !decimal.convert(value)) return false;
  }
  // Negating last turns "-0" into -0.0.
  if (negative) *value = -*value;
  return true;
}

}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

bool zrtUIntParse(zstrview text, uint32 base, uint32 flags, uint64* value) {
  return IntegerParser(base, flags, false).parse(text, value);
}

bool zrtIntParse(zstrview text, uint32 base, uint32 flags, int64* value) {
  // The signed type may be accessed as its unsigned counterpart, and the parser stores two's
  // complement bits. A null pointer passes through and is refused by `parse`.
  return IntegerParser(base, flags, true).parse(text, reinterpret_cast<uint64*>(value));
}

bool zrtNumParse(zstrview view, uint32 flags, double* value) {
  if (!value || !requireViews(view)) return fail(ZERR_ARGUMENT);
  if (flags & ~(ZNUMBER_PARSE_SPACE | ZNUMBER_PARSE_SEPARATOR | ZNUMBER_PARSE_SPECIAL)) {
    return failDouble("invalid floating-point parse flags", ZNUMBER_ERROR_CONFIG);
  }
  string_view text = trimmed(view, flags);
  if (text.empty()) return failDouble("floating-point text is empty");
  bool negative = skipSign(text);
  double magnitude;
  // Goes to a local so that a failure leaves the caller's value alone.
  if (!readMagnitude(text, flags, &magnitude)) return false;
  *value = negative ? -magnitude : magnitude;
  return true;
}
