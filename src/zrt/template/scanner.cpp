/*
 * Cuts template source into literal text, tags and colon-separated arguments. Scanner keeps the
 * unread part in rest_: takeText reads up to the next opening marker, and an empty result with
 * source remaining means that a tag comes next. ArgumentList moves through a list in the same way.
 * The pieces are views into the source, which must outlive them.
 */
#include "zrt/template/scanner.h"

#include <algorithm>

namespace zrt::templates {
namespace {

// The first colon outside quotes and parentheses, or the text's size. Npos where
// those don't pair up.
size_t findColon(string_view text) {
  // In f(a:b):'x:y' the result is 6, as the other colons are in parentheses or quotes. A backslash
  // hides the next byte everywhere.
  size_t depth = 0;
  char quote = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    const char byte = text[at];
    if (byte == '\\') {
      ++at;
    } else if (quote) {
      if (byte == quote) quote = 0;
    } else if (isQuote(byte)) {
      quote = byte;
    } else if (byte == '(') {
      ++depth;
    } else if (byte == ')') {
      if (depth-- == 0) return text.npos;
    } else if (depth == 0 && byte == ':') {
      return at;
    }
  }
  return quote || depth ? text.npos : text.size();
}

Failed failList(const Source& source, string_view list) {
  return source.failSyntax("compile-control", "invalid template control argument list", list);
}

}  // namespace

string_view trim(string_view text) {
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

string_view leadingName(string_view text) {
  if (!text.empty() && ascii::isDigit(text[0])) return text.substr(0, 0);
  return {text.begin(), std::ranges::find_if_not(text, isNameByte)};
}

// An escaped byte can't begin a match: in a\}}} the marker }} is found at 3. Quotes have no effect
// here, so a closing marker inside them still ends a tag.
size_t findUnescaped(string_view text, string_view wanted) {
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\\') {
      ++at;
    } else if (text.substr(at).starts_with(wanted)) {
      return at;
    }
  }
  return text.npos;
}

// The colon must be a real index or npos; text.size() would start the tail past the end.
Halves::Halves(string_view text, size_t colon)
    : head(trim(text.substr(0, colon))),
      tail(trim(text.substr(colon == text.npos ? text.size() : colon + 1))),
      hasColon(colon != text.npos) {}

string_view Scanner::takeText() {
  // A doubled opening marker stands for one literal marker: one is returned and both are removed.
  const bool doubled = rest_.starts_with(open_) && rest_.substr(open_.size()).starts_with(open_);
  const string_view text = rest_.substr(0, doubled ? open_.size() : rest_.find(open_));
  rest_.remove_prefix(text.size() * (1 + doubled));
  return text;
}

bool Scanner::findTag(Tag& tag) {
  // The unread part must start with the opening marker. It stays unmoved if no closing marker
  // follows.
  const size_t size = findUnescaped(rest_.substr(open_.size()), close_);
  if (size == rest_.npos) return false;
  tag = {rest_.substr(0, open_.size() + size + close_.size()),
         trim(rest_.substr(open_.size(), size))};
  rest_.remove_prefix(tag.whole.size());
  return true;
}

bool Scanner::takeTag(Tag& tag) {
  if (!findTag(tag))
    return source_.failSyntax("compile", "template tag has no closing marker", rest_);
  return !tag.inner.empty() || source_.failSyntax("compile", "template tag is empty", tag.whole);
}

bool Scanner::takeRawBody(string_view& block, string_view& body) {
  for (Tag tag; !rest_.empty();) {
    if (!takeText().empty()) continue;
    if (!findTag(tag)) break;
    if (tag.inner != "#end") continue;
    // Block is still the opening tag here, so the body must be taken before block grows. The first
    // #end closes it, so raw blocks don't nest.
    body = {block.end(), tag.whole.begin()};
    block = spanning(block, tag.whole);
    return true;
  }
  return source_.failSyntax("compile-raw", "template raw block has no end tag",
                            spanning(block, rest_));
}

bool ArgumentList::take(string_view& part) {
  const size_t end = findColon(rest_);
  if (end == rest_.npos) return failList(source_, rest_);
  part = trim(rest_.substr(0, end));
  done_ = end == rest_.size();
  // The colon is passed only if there is one. Thus "a:" yields "a" and then an empty last part.
  rest_.remove_prefix(end + !done_);
  return true;
}

size_t ArgumentList::takeUpToThree(string_view (&parts)[3]) {
  const string_view list = rest_;
  size_t count = 0;
  while (!done_) {
    // Checked before taking, so a fourth part is never stored. The error quotes the whole list.
    if (count == std::size(parts)) return failList(source_, list).as(0);
    if (!take(parts[count++])) return 0;
  }
  return count;
}

string_view takeArgumentName(string_view& argument) {
  const string_view name = leadingName(argument);
  const string_view rest = trim(argument.substr(name.size()));
  // A comparison such as a == b is no name, and the argument stays unchanged.
  if (name.empty() || !rest.starts_with('=') || rest.starts_with("==")) return {};
  argument = trim(rest.substr(1));
  return name;
}

}  // namespace zrt::templates
