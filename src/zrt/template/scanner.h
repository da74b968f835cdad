// Cutting a source into texts and tags, and a tag into its parts. All of it honours backslashes;
// only argument lists also know quotes and parentheses.
#pragma once

#include "zrt/core/ascii.h"
#include "zrt/template/source.h"

namespace zrt::templates {

constexpr bool isBlank(char byte) {
  return byte == ' ' || byte == '\t' || byte == '\n' || byte == '\r';
}
constexpr bool isQuote(char byte) { return byte == '"' || byte == '\''; }
constexpr bool isNameByte(char byte) { return ascii::isAlnum(byte) || byte == '_'; }

string_view trim(string_view text);
// The identifier that the text begins with, which may be empty.
string_view leadingName(string_view text);
inline bool isName(string_view text) { return !text.empty() && leadingName(text) == text; }

// The first place where `wanted` stands without a backslash before it, or npos.
size_t findUnescaped(string_view text, string_view wanted);

// A piece and what follows its first colon, both trimmed.
struct Halves {
  Halves(string_view text, size_t colon);

  string_view head, tail;
  bool hasColon;
};

struct Tag {
  string_view whole;
  string_view inner;  // Trimmed.
};

class Scanner {
 public:
  Scanner(const Source& source, string_view open, string_view close)
      : source_(source), open_(open), close_(close), rest_(source.text) {}

  string_view rest() const { return rest_; }

  // Up to the next marker; or one marker, where it is doubled. Empty before a tag and at the end.
  string_view takeText();
  [[nodiscard]] bool takeTag(Tag& tag);
  // All up to the next #end tag, which `block` is then made to reach.
  [[nodiscard]] bool takeRawBody(string_view& block, string_view& body);

 private:
  bool findTag(Tag& tag);

  const Source& source_;
  const string_view open_, close_;
  string_view rest_;
};

// The parts between the colons that no quote or parenthesis protects.
class ArgumentList {
 public:
  ArgumentList(const Source& source, string_view list) : source_(source), rest_(list) {}

  bool done() const { return done_; }
  [[nodiscard]] bool take(string_view& part);
  // Takes them all, and returns their number; 0 after an error, which a fourth part is too.
  size_t takeUpToThree(string_view (&parts)[3]);

 private:
  const Source& source_;
  string_view rest_;
  bool done_ = false;
};

// The name in "name=value", which then leaves the argument; else empty.
string_view takeArgumentName(string_view& argument);

}  // namespace zrt::templates
