/*
 * Turns the text of expressions and value paths into flat lists in the template, where expressions
 * refer to one another by index. Parsing descends from `or` through `and`, comparison and negation
 * to literals, paths and parentheses, and each level eats its part of the shared `rest_`. An
 * operand is stored before the operator that uses it, so the root comes last. kNone stands for a
 * failure whose error is already set, and each level passes it up without going on.
 */
#include "zrt/template/expression.h"

#include <bit>
#include <charconv>

#include "zrt/number.h"
#include "zrt/template/scanner.h"
#include "zrt/value/name.h"

namespace zrt::templates {
namespace {

constexpr cstr kOperation = "compile-expression";

// Where one begins another, the longer stands first.
constexpr std::pair<string_view, Expression::Kind> kComparisons[] = {
    {">=", Expression::kAtLeast}, {"<=", Expression::kAtMost}, {"!=", Expression::kUnequal},
    {"~=", Expression::kNear},    {"==", Expression::kEqual},  {"=", Expression::kEqual},
    {">", Expression::kGreater},  {"<", Expression::kLess}};

// These words are special only at the start of a path. In "a.this" the second segment is an
// ordinary member.
constexpr std::pair<string_view, Segment::Kind> kStarts[] = {{"this", Segment::kThis},
                                                             {"root", Segment::kRoot},
                                                             {"global", Segment::kGlobal},
                                                             {"loop", Segment::kLoop}};

// Looks at the form alone; whether the number fits is for the conversion to find out.
bool isInteger(string_view token) {
  if (token.starts_with('+') || token.starts_with('-')) token.remove_prefix(1);
  return !token.empty() && std::ranges::all_of(token, ascii::isDigit);
}

// A name such as e1 does not, though all its bytes could stand in a number.
bool looksLikeFloat(string_view token) {
  return leadingName(token).empty() && token.find_first_not_of("0123456789+-.Ee") == token.npos &&
         std::ranges::any_of(token, ascii::isDigit);
}

// Cuts one segment off the front of `path`. "a.b[2]" gives the members "a" and "b" and then the
// index 2. The first has to be a name, so a path can't begin with a bracket.
bool takeSegment(string_view& path, bool isFirst, Segment& segment) {
  if (isFirst || path.starts_with('.')) {
    // Every member but the first has a dot to step over.
    const string_view name = leadingName(path.substr(!isFirst));
    segment = {Segment::kMember, name, value::hashText(name)};
    for (auto [word, kind] : kStarts) {
      if (isFirst && name == word) segment.kind = kind;
    }
    path = {name.end(), path.end()};
    // Catches a dot with no name behind it, as in "a..b" or "a.".
    return !name.empty();
  }
  const size_t end = path.find(']');
  if (!path.starts_with('[') || end == path.npos) return false;
  const string_view digits = path.substr(1, end - 1);
  int64 index = 0;
  // from_chars takes a minus but no plus, so a plus is stepped over. An index beyond 64 bits fails
  // here too.
  const bool fits =
      isInteger(digits) &&
      std::from_chars(digits.begin() + digits.starts_with('+'), digits.end(), index).ec ==
          std::errc();
  // A negative index is kept as its two's complement, so -1 becomes the largest uint64.
  segment = {Segment::kIndex, digits, uint64(index)};
  path.remove_prefix(end + 1);
  return fits;
}

}  // namespace

bool ExpressionParser::parsePath(string_view text, Range& path) {
  // Segments of one path stand side by side, from the present end on. An empty text gives a path
  // of none and succeeds.
  path = {uint32(target_.segments.size())};
  for (string_view rest = text; !rest.empty(); ++path.count) {
    Segment segment;
    if (!takeSegment(rest, path.count == 0, segment)) {
      return source_.failSyntax("compile-path", "invalid template value path", text);
    }
    if (path.count == config_.MaxPathDepth || target_.segments.size() == config_.MaxPathSegments) {
      return source_.failLimit("compile-path", "template path segment limit exceeded", text);
    }
    if (!target_.segments.push(segment)) return false;
  }
  return true;
}

bool ExpressionParser::parse(string_view text, uint32& root) {
  rest_ = trim(text);
  root =
      rest_.empty() ? failSyntax("template expression is empty", text) : readChain(Expression::kOr);
  // Whatever the grammar couldn't use is an error, such as the "b" in "a b".
  if (root != kNone && skipBlanks()) {
    root = failSyntax("template expression contains trailing syntax", rest_);
  }
  return root != kNone;
}

// Terms joined by `or`, or by the stronger `and`.
uint32 ExpressionParser::readChain(Expression::Kind kind) {
  // `and` binds tighter, so "a or b and c" becomes a or (b and c). Equal operators group from the
  // left.
  const bool isOr = kind == Expression::kOr;
  auto readTerm = [&] { return isOr ? readChain(Expression::kAnd) : readComparison(); };
  uint32 left = readTerm();
  while (left != kNone && (skipKeyword(isOr ? "or" : "and") || skip(isOr ? "||" : "&&"))) {
    // If the right term fails, addOperator returns kNone and the loop ends.
    left = addOperator(kind, left, readTerm());
  }
  return left;
}

uint32 ExpressionParser::readComparison() {
  const uint32 left = readUnary();
  // At most one comparison is read. In "a < b < c" the second one is left over and parse reports
  // it as trailing. Negation binds tighter, so "!a == b" compares the negated a.
  for (const auto& [token, kind] : kComparisons) {
    if (left != kNone && skip(token)) return addOperator(kind, left, readUnary());
  }
  return left;
}

uint32 ExpressionParser::readUnary() {
  // Counted in a loop, so that a long row of negations doesn't deepen the recursion.
  size_t negations = 0;
  while (skipKeyword("not") || skip("!")) ++negations;
  uint32 operand = readPrimary();
  while (operand != kNone && negations--) operand = addOperator(Expression::kNot, operand, operand);
  return operand;
}

uint32 ExpressionParser::readPrimary() {
  if (!skipBlanks()) return failSyntax("template expression is incomplete", rest_);
  if (rest_[0] != '(') return isQuote(rest_[0]) ? readString() : readToken();
  // Only parentheses lead back into readChain, so counting them bounds the recursion. The
  // configured limit can lower the built-in one but not raise it.
  if (depth_ == std::min(config_.MaxExpressionDepth, kDeepestExpression)) {
    return source_
        .failLimit(kOperation, "template expression depth limit exceeded", rest_.substr(0, 1))
        .as(kNone);
  }
  rest_.remove_prefix(1);
  ++depth_;
  const uint32 inner = readChain(Expression::kOr);
  --depth_;
  if (inner == kNone || skip(")")) return inner;
  // An empty piece marks the place where the parenthesis was expected.
  return failSyntax("template expression has no closing parenthesis", rest_.substr(0, 0));
}

// These have large frames, which are kept out of the recursion.
[[gnu::noinline]] uint32 ExpressionParser::readString() {
  // The length between the quotes. With 2 bytes inside, the literal takes 4, quotes included.
  const size_t size = findUnescaped(rest_.substr(1), rest_.substr(0, 1));
  if (size == rest_.npos) return failSyntax("template string literal has no closing quote", rest_);
  Expression string{Expression::kLiteral, rest_.substr(0, size + 2)};
  string.literal.type = ZVALUE_STRING;
  rest_.remove_prefix(size + 2);
  return target_.unescape(string.source.substr(1, size), string.literal.text) ? add(string) : kNone;
}

[[gnu::noinline]] uint32 ExpressionParser::readToken() {
  // Plus and minus don't end a token, so "a-b" is read as one and there is no arithmetic.
  const string_view token = rest_.substr(0, rest_.find_first_of(" \t\n\r!&()<=>|~"));
  if (token.empty()) return failSyntax("invalid template expression token", rest_.substr(0, 1));
  rest_.remove_prefix(token.size());
  auto wrapNumber = [&](cstr message) {
    return source_.wrap(ZTEMPLATE_ERROR_SYNTAX, kOperation, message, token).as(kNone);
  };
  Expression expression{Expression::kLiteral, token};
  if (token == "true" || token == "false") {
    expression.literal = Operand::ofBool(token == "true");
  } else if (int64 integer; isInteger(token)) {
    if (!zrtIntParse(strView(token), 10, 0, &integer))
      return wrapNumber("invalid template integer literal");
    expression.literal = Operand::ofInteger(integer);
  } else if (double real; looksLikeFloat(token)) {
    if (!zrtNumParse(strView(token), 0, &real))
      return wrapNumber("invalid template floating-point literal");
    expression.literal = {ZVALUE_FLOAT, std::bit_cast<uint64>(real)};
  } else if (token != "null") {
    expression.kind = Expression::kPath;
    if (!parsePath(token, expression.path)) return kNone;
  }
  return add(expression);
}

// The left operand must be valid, as only the right one is checked. A negation passes its operand
// as both.
[[gnu::noinline]] uint32 ExpressionParser::addOperator(Expression::Kind kind, uint32 left,
                                                       uint32 right) {
  if (right == kNone) return kNone;
  return add({kind, spanning(target_.expressions[left].source, target_.expressions[right].source),
              left, right});
}

// Returns the index of the new node, by which operators refer to it.
uint32 ExpressionParser::add(const Expression& expression) {
  const size_t index = target_.expressions.size();
  if (index == config_.MaxExpressions) {
    return source_
        .failLimit(kOperation, "template expression node limit exceeded", expression.source)
        .as(kNone);
  }
  return target_.expressions.push(expression) ? index : kNone;
}

// Returns whether anything is left.
bool ExpressionParser::skipBlanks() {
  rest_ = trim(rest_);
  return !rest_.empty();
}

bool ExpressionParser::skip(string_view token) {
  if (!skipBlanks() || !rest_.starts_with(token)) return false;
  rest_.remove_prefix(token.size());
  return true;
}

bool ExpressionParser::skipKeyword(string_view keyword) {
  skipBlanks();
  // Looks one byte past the keyword, so that "order" isn't taken for `or`: the name read there is
  // "ord".
  return leadingName(rest_.substr(0, keyword.size() + 1)) == keyword && skip(keyword);
}

uint32 ExpressionParser::failSyntax(cstr message, string_view piece) const {
  return source_.failSyntax(kOperation, message, piece).as(kNone);
}

}  // namespace zrt::templates
