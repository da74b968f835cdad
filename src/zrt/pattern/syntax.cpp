/*
 * Turns a public configuration into checked Settings and cuts a pattern into separators and
 * fields, with at most one capture in a field. Parser::next hands out elements from left to right
 * as views into the pattern and shortens the unread rest as it goes. It returns false both at the
 * end and on an error, so a caller has to ask failed() afterwards. analyse drives one Parser over
 * the whole pattern, and hasCapture runs another over the part already accepted to find duplicate
 * names.
 */
#include "zrt/pattern/syntax.h"

#include "zrt/core/ascii.h"
#include "zrt/core/reserved.h"
#include "zrt/core/view.h"

namespace zrt::pattern {
namespace {

using std::string_view;

// The empty check must come before name[0] is read. Both "{}" and "{*}" arrive here with an empty
// name and are refused.
bool isIdentifier(string_view name) {
  auto fits = [](char byte) { return ascii::isAlnum(byte) || byte == '_'; };
  return !name.empty() && !ascii::isDigit(name[0]) && std::ranges::all_of(name, fits);
}

bool hasCapture(string_view pattern, const Separators& separators, string_view name) {
  // A cheap way out before parsing. A hit proves nothing yet, since "id" also occurs in the
  // literal "idle", so the elements decide.
  if (pattern.find(name) == pattern.npos) return false;
  Parser parser(pattern, separators);
  for (Element element; parser.next(element);) {
    if (element.name == name) return true;
  }
  return false;
}

}  // namespace

bool Settings::read(const zpatternconfig* config, Work work) {
  if (!config || !isValid(config->Separators)) return refuse();
  auto within = [](size_t limit, size_t most) { return limit >= 1 && limit <= most; };
  if (config->Flags || config->Separators.Size > 256 ||
      !within(config->MaxPatternBytes, UINT32_MAX - 1) ||
      !within(config->MaxPatterns, UINT32_MAX - 1) || !within(config->MaxCaptures, UINT32_MAX) ||
      !within(config->MaxStates, UINT32_MAX - 1) ||
      config->MaxCompiledBytes < kProgramHeaderBytes) {
    return work.fail(ZPATTERN_ERROR_CONFIG, "invalid pattern configuration");
  }
  if (!reservedAreZero(config->Reserved)) {
    return work.fail(ZPATTERN_ERROR_CONFIG, "reserved pattern configuration fields must be zero");
  }
  // Parser::next looks for separators before anything looks for braces. With '{' as a separator,
  // "{id}" would be cut apart before readCapture saw it.
  if (std::ranges::any_of(asText(config->Separators), isBrace)) {
    return work.fail(ZPATTERN_ERROR_CONFIG, "brace bytes cannot be configured as separators");
  }
  *this = {{},
           config->MaxPatternBytes,
           config->MaxPatterns,
           config->MaxCaptures,
           config->MaxStates,
           config->MaxCompiledBytes};
  // The assignment above emptied the table, so reading a second configuration keeps no separator
  // of the first. Until all checks have passed, the Settings stay as they were.
  for (char byte : asText(config->Separators)) separators.add(byte);
  return true;
}

bool Parser::next(Element& element) {
  if (rest_.empty()) return false;
  // takeField has already moved rest_ past the field when readField runs, and the tail check there
  // depends on it. Each separator byte is an element of its own, so with '/' the pattern "a//b"
  // gives four elements and no empty field.
  if (!separators_.has(rest_[0])) return readField(separators_.takeField(rest_), element);
  element = {Kind::kSeparator, rest_.substr(0, 1)};
  rest_.remove_prefix(1);
  return true;
}

// Reads prefix, capture and suffix in that order. "v{id}.json" gives prefix "v", name "id" and
// suffix ".json", and ends as kAffix.
bool Parser::readField(string_view field, Element& element) {
  element = {Kind::kLiteral};
  if (!takeText(field, element.prefix)) return false;
  if (field.empty()) return true;
  const char* opening = field.data();
  if (!readCapture(field, element) || !takeText(field, element.suffix)) return false;
  // What is left can only start with '{', because takeText has refused a lone '}'. Both "{a}{b}"
  // and "{a}x{b}" end here.
  if (!field.empty())
    return failAt(field.data(), "a pattern field cannot contain multiple captures");

  const bool alone = element.prefix.empty() && element.suffix.empty();
  // This has to precede the change to kAffix, which would hide that a capture with text beside it
  // was written as a tail.
  if (element.kind == Kind::kTail && !(alone && rest_.empty())) {
    return failAt(opening, "tail capture must occupy the final pattern field");
  }
  if (!alone) element.kind = Kind::kAffix;
  return true;
}

// Takes literal text, up to the brace that opens a capture.
bool Parser::takeText(string_view& field, string_view& text) {
  size_t size = 0;
  for (; size < field.size(); ++size) {
    if (!isBrace(field[size])) continue;
    // A doubled brace is stepped over as a pair and stays doubled in the text. "a{{b{id}" passes
    // the pair, stops at the brace before "id" and yields "a{{b".
    if (size + 1 == field.size() || field[size + 1] != field[size]) break;
    ++size;
  }
  text = field.substr(0, size);
  field.remove_prefix(size);
  return !field.starts_with('}') ||
         failAt(field.data(), "literal brace must be escaped by doubling it");
}

bool Parser::readCapture(string_view& field, Element& element) {
  // The field starts with '{' here, so the search begins behind it. Finding a brace at 1 or later
  // also proves that field[1] exists.
  const size_t end = field.find_first_of("{}", 1);
  if (end == field.npos) return failAt(field.data(), "capture is missing its closing brace");
  if (field[end] == '{') return failAt(&field[end], "capture contains an unexpected brace");
  const bool isTail = field[1] == '*';
  element.kind = isTail ? Kind::kTail : Kind::kWhole;
  // For "{*path}" the closing brace is at 6, so "{*path" remains and dropping two bytes gives
  // "path".
  element.name = field.substr(0, end).substr(1 + isTail);
  field.remove_prefix(end + 1);
  return isIdentifier(element.name) ||
         failAt(element.name.data(), "capture name is not a valid ASCII identifier");
}

Failed Parser::failAt(const char* place, cstr message) {
  failed_ = true;
  // The position is an offset into the whole pattern, so `place` must point into it, not into a
  // copy.
  return work_.fail(ZPATTERN_ERROR_PATTERN, message, place - pattern_.data());
}

bool analyse(string_view pattern, const Settings& settings, Work work, size_t* captureCount) {
  if (pattern.size() > settings.maxPatternBytes) {
    return work.fail(ZPATTERN_ERROR_LIMIT, "pattern exceeds its byte limit");
  }
  Parser parser(pattern, settings.separators, work);
  Element element;
  size_t count = 0;
  // `start` is where the current element begins, since offset() has moved behind it once next
  // returns.
  for (size_t start = 0; parser.next(element); start = parser.offset()) {
    if (!element.captures()) continue;
    // With a limit of 2, the third capture finds the count at 2 and fails.
    if (count++ == settings.maxCaptures) {
      return work.fail(ZPATTERN_ERROR_LIMIT, "pattern exceeds its capture limit", start);
    }
    // Only the text before this element is searched, or the capture would find itself.
    if (hasCapture(pattern.substr(0, start), settings.separators, element.name)) {
      return work.fail(ZPATTERN_ERROR_PATTERN, "capture name is duplicated in the pattern",
                       element.name.data() - pattern.data());
    }
  }
  // On failure the caller's count is left untouched.
  if (!parser.failed()) *captureCount = count;
  return !parser.failed();
}

}  // namespace zrt::pattern

void zrtPatternConfigInit(zpatternconfig* config) {
  if (!config) return void(zrt::pattern::refuse());
  *config = zrt::pattern::kDefaults;
}
