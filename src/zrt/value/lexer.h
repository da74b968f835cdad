// The tokens of a JSON or ZSON text: blanks and comments, strings, numbers and keywords.
//
// The lexer keeps nothing but a pointer into the text. Lines and columns are counted afterwards,
// for the errors and events that need them. Only what nearly every token needs is inline.
#pragma once

#include "zrt/core/ascii.h"
#include "zrt/core/vector.h"
#include "zrt/text/json_quote.h"
#include "zrt/value/text_format.h"

namespace zrt::value {

struct ScanConfig {
  const TextFormat& format;
  RecordStream& stream;
  bool comments;
  bool trailingComma;
  bool bigIntegerAsFloat;
  size_t maxDepth;
  size_t maxInputBytes;
  size_t maxStringBytes;
  size_t maxValues;
  size_t maxItems;
};

struct Token {
  zvaluetype kind;
  uint64 bits;            // Of a boolean or a number, as a shell holds them.
  std::string_view text;  // A string without its escapes, or a number as it was written.
};

class Lexer {
 public:
  Lexer(std::string_view text, const ScanConfig& config)
      : config(config), begin_(text.begin()), at_(begin_), end_(text.end()) {}

  size_t size() const { return end_ - begin_; }
  const char* position() const { return at_; }
  bool atEnd() const { return at_ == end_; }
  // A zero byte at the end, which like a real one begins no token.
  char peek() const { return peek(at_); }
  void advance() { ++at_; }

  bool skipBlanks() { return (peek() > ' ' && *at_ != '/') || skipSomeBlanks(); }

  // The text is a view of the input unless it has escapes. Then it is decoded into `scratch`, or
  // only checked if there is none.
  bool readString(Vector<char>* scratch, std::string_view& text) {
    const char *start = at_ + 1, *stop = text::findJsonSpecial(start, end_);
    if (peek(stop) != '"' || size_t(stop - start) > config.maxStringBytes) {
      return readSpecialString(stop, scratch, text);
    }
    text = {start, stop};
    at_ = stop + 1;
    return true;
  }

  bool readNumber(Token& token);

  // False, without an error, if something else stands here.
  bool skipKeyword(std::string_view keyword) {
    if (!std::string_view(at_, end_).starts_with(keyword)) return false;
    if (continuesName(peek(at_ + keyword.size()))) return false;
    at_ += keyword.size();
    return true;
  }

  std::string_view readName() {
    const char* start = std::exchange(at_, std::find_if_not(at_, end_, continuesName));
    return {start, at_};
  }

  // Places must be asked for in ascending order, which makes all the answers one pass.
  zjsonlocation locate(const char* place);

  [[gnu::cold]] Failed failAt(const char* place, zerrkind kind, int32 code, cstr message);
  [[gnu::cold]] Failed failSyntax(cstr message);
  [[gnu::cold]] Failed failLimit(cstr message);

  const ScanConfig config;

 private:
  char peek(const char* place) const { return place == end_ ? '\0' : *place; }

  bool skipSomeBlanks();
  bool skipBlockComment();
  bool readSpecialString(const char* special, Vector<char>* scratch, std::string_view& text);
  bool skipPlainRun();
  bool readEscape(uint32& scalar);
  bool readHexUnit(uint32& unit);
  const char* readDigits(const char* from, uint64& number) const;
  bool readLongInteger(Token& token);
  bool readFloat(Token& token);

  const char* const begin_;
  const char* at_;
  const char* const end_;

  // How far `locate` has counted.
  const char* counted_ = begin_;
  const char* lineStart_ = begin_;
  size_t line_ = 1;
};

}  // namespace zrt::value
