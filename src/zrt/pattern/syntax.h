// The language: a configuration in the form that the code uses, and a pattern as a row of elements.
// Nothing here allocates.
#pragma once

#include <string_view>

#include "zrt/pattern/error.h"

namespace zrt::pattern {

// What a program counts as before its first table.
inline constexpr size_t kProgramHeaderBytes = 152;

inline constexpr zpatternconfig kDefaults = {.Separators = {"/", 1},
                                             .MaxPatternBytes = ZPATTERN_PATTERN_DEFAULT,
                                             .MaxPatterns = ZPATTERN_PATTERNS_DEFAULT,
                                             .MaxCaptures = ZPATTERN_CAPTURES_DEFAULT,
                                             .MaxStates = ZPATTERN_STATES_DEFAULT,
                                             .MaxCompiledBytes = ZPATTERN_COMPILED_DEFAULT};

class Separators {
 public:
  void add(char byte) { table_[uint8(byte)] = true; }
  bool has(char byte) const { return table_[uint8(byte)]; }

  // Removes the bytes up to the next separator, and returns them.
  std::string_view takeField(std::string_view& text) const {
    size_t size = 0;
    while (size < text.size() && !has(text[size])) ++size;
    text.remove_prefix(size);
    return {text.data() - size, size};
  }

 private:
  bool table_[256] = {};
};

struct Settings {
  [[nodiscard]] bool read(const zpatternconfig* config, Work work);

  Separators separators;
  size_t maxPatternBytes, maxPatterns, maxCaptures, maxStates, maxCompiledBytes;
};

// From the most specific to the least.
enum class Kind : uint8 { kSeparator, kLiteral, kAffix, kWhole, kTail };

// A separator's byte and a literal's text are its prefix. As it is parsed, braces are still
// doubled.
struct Element {
  bool captures() const { return kind >= Kind::kAffix; }

  Kind kind;
  std::string_view prefix, name, suffix;
};

class Parser {
 public:
  Parser(std::string_view pattern, const Separators& separators, Work work = {})
      : pattern_(pattern), rest_(pattern), separators_(separators), work_(work) {}

  // False at the end, and with an error for what is no element.
  bool next(Element& element);
  bool failed() const { return failed_; }
  size_t offset() const { return pattern_.size() - rest_.size(); }

 private:
  bool readField(std::string_view field, Element& element);
  bool readCapture(std::string_view& field, Element& element);
  bool takeText(std::string_view& field, std::string_view& text);
  Failed failAt(const char* place, cstr message);

  const std::string_view pattern_;
  std::string_view rest_;
  const Separators& separators_;
  const Work work_;
  bool failed_ = false;
};

// Checks all that can be wrong with one pattern. After it, a Parser can't fail.
[[nodiscard]] bool analyse(std::string_view pattern, const Settings& settings, Work work,
                           size_t* captureCount);

inline bool isBrace(char byte) { return byte == '{' || byte == '}'; }

}  // namespace zrt::pattern
