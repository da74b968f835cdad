/*
 * Turns JSON or ZSON text into tokens by moving `at_` forward through the input. The header's
 * inline functions settle the common cases and come here for the rest: comments, strings with
 * escapes or non-ASCII text, and numbers. Strings alternate between skipPlainRun and readEscape.
 * Numbers are checked and added up in one pass by readNumber, which passes on those too long or
 * too awkward for 64-bit arithmetic. Errors end in failAt, which has `locate` work out the line
 * and column.
 */
#include "zrt/value/lexer.h"

#include <array>
#include <bit>
#include <charconv>

#include "zrt/text/number.h"

namespace zrt::value {
namespace {

bool isLineBreak(char byte) { return byte == '\n' || byte == '\r'; }
bool isBlank(char byte) { return byte == ' ' || isLineBreak(byte) || byte == '\t'; }

// So many digits fit 64 bits whatever they are.
constexpr ptrdiff_t kSafeDigits = 19;

// The last entry, 10^19, still fits, as a uint64 reaches about 1.8 * 10^19.
constexpr auto kPowersOfTen = [] {
  std::array<uint64, kSafeDigits + 1> powers{1};
  for (size_t i = 1; i < powers.size(); i++) powers[i] = powers[i - 1] * 10;
  return powers;
}();

// The double nearest to `digits` divided by a power of ten.
double divide(uint64 digits, uint64 power) {
  // Both are doubles exactly, so the division rounds only once.
  if (digits >> 53 == 0) return double(digits) / double(power);
  // A quotient of 62 bits or more rounds like the true one if its last bit tells of a remainder.
  const int up = std::countl_zero(digits) + 62, down = std::countl_zero(power);
  // Shifting sets the top bit of both numbers and moves the dividend 62 bits further. It is then
  // at least 2^125 and below 2^126, the divisor at least 2^63 and below 2^64. So the quotient lies
  // between 2^61 and 2^63, which is enough bits and still fits an int64.
  const __uint128_t dividend = __uint128_t{digits} << up;
  const uint64 divisor = power << down, quotient = dividend / divisor;
  // The remainder is smaller than the divisor and fits 64 bits, so comparing the low halves is
  // enough.
  const bool inexact = uint64(dividend) != quotient * divisor;
  // The factor is 2^(down - up), built from its exponent bits, and undoes the shifts. Multiplying
  // by a power of two in this range is exact, so the conversion from int64 is the one place that
  // rounds.
  return int64(quotient | inexact) * std::bit_cast<double>(uint64(1023 + down - up) << 52);
}

// The value of a word of eight digits from 0 to 9, the first in the lowest byte.
uint64 joinDigits(uint64 word) {
  // Neighbours are joined in three rounds, with no lane overflowing. For 12345678 this gives 12,
  // 34, 56, 78, then 1234 and 5678, then the whole number.
  word = (word * 10 + (word >> 8)) & 0x00FF00FF00FF00FF;
  word = (word * 100 + (word >> 16)) & 0x0000FFFF0000FFFF;
  return uint32(word * 10000 + (word >> 32));
}

}  // namespace

zjsonlocation Lexer::locate(const char* place) {
  for (; counted_ < place; ++counted_) {
    if (!isLineBreak(*counted_)) continue;
    bool endsCrLf = *counted_ == '\n' && counted_ != begin_ && counted_[-1] == '\r';
    line_ += !endsCrLf;
    lineStart_ = counted_ + 1;
  }
  return {size_t(place - begin_), line_, size_t(place - lineStart_) + 1};
}

Failed Lexer::failAt(const char* place, zerrkind kind, int32 code, cstr message) {
  auto [offset, line, column] = locate(place);
  return config.format.errors.failLocated(kind, code, "read", message, offset, line, column);
}

Failed Lexer::failSyntax(cstr message) {
  // The place reported is `at_`, so callers must leave it at the offending byte or use failAt
  // instead.
  return failAt(at_, ZERR_PROTOCOL, config.format.syntax, message);
}

Failed Lexer::failLimit(cstr message) {
  return failAt(at_, ZERR_RANGE, config.format.limit, message);
}

bool Lexer::skipSomeBlanks() {
  for (;;) {
    const char* next = at_;
    while (next != end_ && isBlank(*next)) ++next;
    at_ = next;
    // True means no error, not that a token follows. A slash that opens no comment is left
    // standing for the caller to deal with.
    if (!config.comments || peek() != '/') return true;
    if (peek(at_ + 1) == '/') {
      // This stops before the line break, which the next round takes as a blank.
      at_ = std::find_if(at_, end_, isLineBreak);
    } else if (peek(at_ + 1) != '*') {
      return true;
    } else if (!skipBlockComment()) {
      return false;
    }
  }
}

bool Lexer::skipBlockComment() {
  for (at_ += 2; end_ - at_ >= 2; ++at_) {
    if (at_[0] == '*' && at_[1] == '/') {
      at_ += 2;
      return true;
    }
  }
  return failSyntax("unterminated JSON comment");
}

// A string is runs of plain text with escapes between them. Its first run is plain up to `special`.
bool Lexer::readSpecialString(const char* special, Vector<char>* scratch, std::string_view& text) {
  const char *start = at_ + 1, *run = start;
  size_t length = 0;
  auto count = [&](size_t size) {
    length += size;
    return length <= config.maxStringBytes || failLimit("JSON string exceeds configured limit");
  };
  if (scratch) scratch->clear();

  for (at_ = special;; run = at_) {
    if (!skipPlainRun() || !count(at_ - run)) return false;
    // The closing quote came before any escape, so the text can be a view of the input. Strings
    // with non-ASCII letters get here, since the inline path stops at them.
    if (run == start && peek() == '"') {
      text = {start, at_++};
      return true;
    }
    if (atEnd()) return failSyntax("unterminated JSON string");
    if (*at_ != '"' && *at_ != '\\') return failSyntax("unescaped control byte in JSON string");
    if (scratch && !scratch->append({run, at_})) return false;
    if (*at_++ == '"') break;

    uint32 scalar;
    if (!readEscape(scalar)) return false;
    char encoded[4];
    const size_t size = text::encodeScalar(scalar, encoded);
    if (!count(size) || (scratch && !scratch->append({encoded, size}))) return false;
  }
  // The view points into `scratch`, so it holds only until that is next changed.
  text = scratch ? std::string_view(scratch->data(), scratch->size()) : "";
  return true;
}

// Moves to the next quote, backslash or control byte.
bool Lexer::skipPlainRun() {
  const char* next = text::findJsonSpecial(at_, end_);
  while (peek(next) & 0x80) {
    text::Decoded decoded = text::decodeScalar(next, end_ - next);
    if (decoded.status != ZUTF_OK) {
      return failAt(next, ZERR_VALUE, config.format.syntax, "string contains invalid UTF-8");
    }
    next += decoded.length;
    // While non-ASCII characters follow one another they are decoded directly, and the search
    // resumes at the next ASCII byte.
    if (!(peek(next) & 0x80)) next = text::findJsonSpecial(next, end_);
  }
  at_ = next;
  return true;
}

// Reads what follows a backslash.
bool Lexer::readEscape(uint32& scalar) {
  // The two strings are matched by position: "n" is at index 1 in the first, the line feed at
  // index 1 in the second.
  constexpr std::string_view kLetters = "\"n\\t/rbf", kMeanings = "\"\n\\\t/\r\b\f";
  if (atEnd()) return failSyntax("incomplete JSON escape");
  if (*at_ != 'u') {
    auto letter = std::find(kLetters.begin(), kLetters.end(), *at_);
    if (letter == kLetters.end()) return failSyntax("invalid JSON escape");
    scalar = kMeanings[letter - kLetters.begin()];
    ++at_;
    return true;
  }

  ++at_;
  if (!readHexUnit(scalar)) return false;
  if (text::isLowSurrogate(scalar)) return failSyntax("JSON low surrogate has no high surrogate");
  if (!text::isHighSurrogate(scalar)) return true;
  if (end_ - at_ < 6 || at_[0] != '\\' || at_[1] != 'u') {
    return failSyntax("JSON high surrogate requires a low surrogate");
  }
  at_ += 2;
  uint32 low;
  if (!readHexUnit(low)) return false;
  if (!text::isLowSurrogate(low)) return failSyntax("invalid JSON low surrogate");
  scalar = text::joinSurrogates(scalar, low);
  return true;
}

bool Lexer::readHexUnit(uint32& unit) {
  if (end_ - at_ < 4) return failSyntax("incomplete JSON Unicode escape");
  unit = 0;
  for (char digit : std::string_view(at_, 4)) {
    if (ascii::hexValue(digit) < 0) return failSyntax("invalid JSON Unicode escape");
    unit = unit << 4 | ascii::hexValue(digit);
  }
  // `at_` moves only after four good digits, so an error points at the first of them.
  at_ += 4;
  return true;
}

// Appends a run of digits to `number`, which wraps if they are too many, and returns their end.
inline const char* Lexer::readDigits(const char* from, uint64& number) const {
  while (size_t(end_ - from) >= text::words::kSize) {
    const uint64 word = loadLittle<uint64>(from) ^ text::words::repeated('0');
    // After the XOR digits are 0 to 9, and adding 0x76 sets the top bit of a byte from 10 up. A
    // carry can only spoil later bytes, so the first mark is right.
    const uint64 others =
        text::words::markNonAscii((word + text::words::repeated(0x80 - 10)) | word);
    const size_t count = std::countr_zero(others) / 8;
    // Besides saving work, this avoids a shift by 64 bits below, which is undefined.
    if (count == 0) return from;
    // Shifting puts zeros before the digits found: with "12," the count is 2 and the word reads
    // 00000012.
    number = number * kPowersOfTen[count] + joinDigits(word << (64 - 8 * count));
    from += count;
    if (others) return from;
  }
  for (; ascii::isDigit(peek(from)); ++from) number = number * 10 + (*from - '0');
  return from;
}

bool Lexer::readNumber(Token& token) {
  auto malformed = [&](const char* place) {
    return failAt(place, ZERR_PROTOCOL, config.format.syntax, "invalid JSON number");
  };
  const bool negative = peek() == '-';
  const char* first = at_ + negative;
  uint64 digits = 0;
  const char *point = readDigits(first, digits), *end = point;
  if (end == first) return malformed(first);
  // A leading zero must stand alone, so "01" fails at the "1".
  if (*first == '0' && end - first > 1) return malformed(first + 1);
  // The fraction's digits are appended to the same number: "1.25" gives 125, divided by 10^2
  // further down.
  if (peek(point) == '.' && (end = readDigits(point + 1, digits)) == point + 1) {
    return malformed(end);
  }
  const bool hasExponent = (peek(end) | 0x20) == 'e';
  if (hasExponent) {
    const char* exponent = end + 1 + (peek(end + 1) == '+' || peek(end + 1) == '-');
    // Exponent digits spoil `digits`, which doesn't matter because a number with an exponent is
    // read again from its text.
    if ((end = readDigits(exponent, digits)) == exponent) return malformed(end);
  }
  token.text = {std::exchange(at_, end), end};

  if (end == point) {
    // Up to 18 digits fit an int64. With 19 the number may be too large, so the text is parsed
    // again with a range check.
    if (end - first >= kSafeDigits) return readLongInteger(token);
    token.kind = ZVALUE_INT;
    // Unsigned negation wraps to the bit pattern of the negative int64.
    token.bits = negative ? -digits : digits;
    return true;
  }
  // `end - first` includes the point, hence the extra one: 19 digits are still added up exactly.
  if (hasExponent || end - first > kSafeDigits + 1) return readFloat(token);
  const double magnitude = divide(digits, kPowersOfTen[end - point - 1]);
  token.kind = ZVALUE_FLOAT;
  // The sign is set as a bit, which keeps the minus of -0.0.
  token.bits = std::bit_cast<uint64>(magnitude) | uint64{negative} << 63;
  return true;
}

bool Lexer::readLongInteger(Token& token) {
  auto fits = [&](auto number, zvaluetype kind) {
    auto [end, error] = std::from_chars(token.text.begin(), token.text.end(), number);
    token.kind = kind;
    token.bits = number;
    return error == std::errc();
  };
  // int64 is tried first, so the unsigned kind is left for numbers from 9223372036854775808 up. A
  // negative number below the int64 range fails both, as from_chars takes no minus for an unsigned
  // type.
  if (fits(int64(), ZVALUE_INT) || fits(uint64(), ZVALUE_UINT)) return true;
  if (config.bigIntegerAsFloat) return readFloat(token);
  return failAt(token.text.data(), ZERR_RANGE, config.format.number,
                "integer does not fit int64 or uint64");
}

bool Lexer::readFloat(Token& token) {
  double real;
  // The grammar was checked by readNumber, so a refusal here is reported as a matter of range.
  if (!text::parseDouble(token.text, &real)) {
    return failAt(token.text.data(), ZERR_RANGE, config.format.number,
                  "number does not fit double");
  }
  token.kind = ZVALUE_FLOAT;
  token.bits = std::bit_cast<uint64>(real);
  return true;
}

}  // namespace zrt::value
