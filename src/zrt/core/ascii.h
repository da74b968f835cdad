// ASCII character classes that know no locale.
#pragma once

#include <algorithm>
#include <string_view>

namespace zrt::ascii {

constexpr bool isDigit(int c) { return c >= '0' && c <= '9'; }
constexpr bool isUpper(int c) { return c >= 'A' && c <= 'Z'; }
constexpr bool isLower(int c) { return c >= 'a' && c <= 'z'; }
constexpr bool isAlpha(int c) { return isUpper(c) || isLower(c); }
constexpr bool isAlnum(int c) { return isAlpha(c) || isDigit(c); }
// '\t' to '\r' is 9 to 13: tab, line feed, vertical tab, form feed and carriage return.
constexpr bool isSpace(int c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool isVisible(int c) { return c >= '!' && c <= '~'; }

// The distance is 32: 'G' is 71 and becomes 103, which is 'g'. Bytes outside A to Z pass
// unchanged.
constexpr char toLower(char c) { return isUpper(c) ? c + ('a' - 'A') : c; }
constexpr char toUpper(char c) { return isLower(c) ? c - ('a' - 'A') : c; }

inline constexpr char kLowerHexDigits[] = "0123456789abcdef";
inline constexpr char kUpperHexDigits[] = "0123456789ABCDEF";

// 0 to 15, or -1 for anything but a hexadecimal digit.
constexpr int hexValue(char c) {
  if (isDigit(c)) return c - '0';
  // Folding first leaves one range to test: 'C' becomes 'c', and 99 - 97 + 10 = 12.
  char lower = toLower(c);
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

// Giving both ends makes texts of different lengths unequal, without reading past the shorter one.
constexpr bool equalFold(std::string_view left, std::string_view right) {
  return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                    [](char a, char b) { return toLower(a) == toLower(b); });
}

}  // namespace zrt::ascii
