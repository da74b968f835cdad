// Quoted strings, parameters, directives and weights.
#include "zrt/http/parameter.h"

namespace zrt::http {
namespace {

// Flags are compared with this as a whole, so ZHTTP_PARAM_QUOTED alone is not a quoted value.
constexpr uint32 kQuotedValue = ZHTTP_PARAM_HAS_VALUE | ZHTTP_PARAM_QUOTED;

// The text must have at least two characters, which hasQuotes ensures.
std::string_view withoutQuotes(std::string_view quoted) {
  return quoted.substr(1, quoted.size() - 2);
}

bool hasQuotes(std::string_view text) {
  if (text.size() < 2 || text.front() != '"' || text.back() != '"') return false;
  // Counts the backslashes right before the last quote; an odd number means that it is escaped.
  // For "a\" the size is 4 and the last other character is at 1, so 4 - 2 - 1 = 1 and the string
  // is not closed. The opening quote always stops the search.
  size_t backslashes = text.size() - 2 - text.find_last_not_of('\\', text.size() - 2);
  return backslashes % 2 == 0;
}

bool isQuotedContent(std::string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    // A backslash at the very end has nothing to escape. It is then tested as ordinary text, which
    // it is not, and fails.
    bool pair = text[i] == '\\' && i + 1 < text.size();
    if (pair ? !is(kFieldValue, text[++i]) : !is(kQuotedText, text[i])) return false;
  }
  return true;
}

// Takes the value by copy, so the caller's Unescaper does not move.
bool putUnescaped(ByteWriter& sink, Unescaper value) {
  while (!value.empty()) sink.put(value.take());
  return true;
}

// Writes first and judges at the end: the text counts only if this returns true. A line feed, for
// instance, is put out with a backslash and then refused.
bool putQuoted(ByteWriter& sink, std::string_view value) {
  sink.put('"');
  for (char c : value) {
    if (!is(kQuotedText, c)) sink.put('\\');
    sink.put(c);
  }
  sink.put('"');
  return isFieldValue(value);
}

// The emitter holds a view and not the characters, so the value must outlive it.
auto quotedEmitter(zstrview value) {
  return [=](ByteWriter& sink) { return putQuoted(sink, asText(value)); };
}

auto parameterEmitter(zstrview name, zstrview value, uint32 flags) {
  return [=](ByteWriter& sink) {
    if (!isToken(asText(name))) return false;
    sink.put(name);
    // Without flags there is no place for a value, so one that is not empty is an error instead of
    // being dropped.
    if (flags == ZHTTP_PARAM_NONE) return value.Size == 0;
    sink.put('=');
    if (flags == kQuotedValue) return putQuoted(sink, asText(value));
    sink.put(value);
    // Unknown flag combinations get this far as well and are refused here.
    return flags == ZHTTP_PARAM_HAS_VALUE && isToken(asText(value));
  };
}

bool readParameter(Scanner& scanner, zhttpparam& parameter) {
  if (!readToken(scanner, parameter.Name)) return false;
  // A name alone is a whole parameter. Its value and flags are left as they came, so the caller
  // must pass a zeroed record.
  if (!scanner.takeSeparator('=')) return true;
  scanner.skipOws();
  std::string_view value = scanner.tokenOrQuoted();
  bool quoted = value.starts_with('"');
  // Only the quotes are removed. Escapes stay in the value, and the flags tell later readers to
  // undo them.
  parameter.Value = strView(quoted ? withoutQuotes(value) : value);
  parameter.Flags = quoted ? kQuotedValue : uint32{ZHTTP_PARAM_HAS_VALUE};
  // Tests the text with its quotes, so a="" is accepted while a= is not.
  return !value.empty();
}

zhttpnext nextParameter(Scanner& scanner, zhttpparam& parameter) {
  scanner.skipOws();
  if (scanner.atEnd()) return ZHTTP_NEXT_END;
  if (!readParameter(scanner, parameter)) return ZHTTP_NEXT_ERROR;
  if (!scanner.takeSeparator(';')) return scanner.atEnd() ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_ERROR;
  // Looks past the semicolon on a copy, so that the real position stays right behind it. Another
  // semicolon or the end makes this item fail, which refuses "a=b;" and "a=b;;c" at a.
  Scanner ahead = scanner;
  ahead.skipOws();
  return ahead.atEnd() || ahead.at(';') ? ZHTTP_NEXT_ERROR : ZHTTP_NEXT_ITEM;
}

constexpr Step<zhttpparam> nextDirective = commaStep<zhttpparam, readParameter>;

zhttpnext findByName(Step<zhttpparam> step, zstrview list, zstrview name, zhttpparam* result) {
  if (!checkArguments({list, name}, {result})) return ZHTTP_NEXT_ERROR;
  storeUnaligned(result, {});
  if (!isToken(asText(name))) return failNext(ZERR_ARGUMENT);
  // An empty name means that nothing has matched yet. This works because readToken refuses empty
  // names.
  zhttpparam first{};
  // The walk goes on after a match, so a syntax error further on still turns the answer into an
  // error.
  bool wellFormed = walk(step, asText(list), [&](const zhttpparam& each) {
    if (!first.Name.Size && ascii::equalFold(asText(each.Name), asText(name))) first = each;
  });
  if (wellFormed) storeUnaligned(result, first);
  return searchResult(wellFormed, first.Name.Size != 0);
}

bool readWeightedToken(Scanner& scanner, zhttpweightedtoken& item) {
  // A token without a weight has the full one.
  item.Quality = ZHTTP_QUALITY_MAX;
  if (!readToken(scanner, item.Token)) return false;
  if (!scanner.takeSeparator(';')) return true;
  scanner.skipOws();
  // The name, "=" and number must touch, since nothing here skips space; readParameter is more
  // lenient.
  return ascii::equalFold(scanner.token(), "q") && scanner.take('=') &&
         parseQuality(scanner.token(), item.Quality);
}

bool checkedValue(const zhttpparam* parameter, Unescaper& value) {
  zerrkind fault = parameterValue(parameter, value);
  return fault == ZERR_NONE || fail(fault);
}

}  // namespace

// Returns the kind of error instead of setting it, so that yes-or-no questions can use it quietly.
// `value` is to be used only after ZERR_NONE.
zerrkind parameterValue(const zhttpparam* record, Unescaper& value) {
  if (!Argument(record).valid()) return ZERR_ARGUMENT;
  zhttpparam parameter = loadUnaligned(record);
  bool quoted = parameter.Flags == kQuotedValue;
  // Flags must say exactly token or quoted. A parameter without a value is a wrong argument, not
  // an empty value.
  if (!isValid(parameter.Value) || (!quoted && parameter.Flags != ZHTTP_PARAM_HAS_VALUE)) {
    return ZERR_ARGUMENT;
  }
  value = {asText(parameter.Value), quoted};
  return (quoted ? isQuotedContent(value.rest) : isToken(value.rest)) ? ZERR_NONE : ZERR_VALUE;
}

bool parseQuality(std::string_view text, uint16& quality) {
  if (text.empty() || text.size() > 5 || (text.size() > 1 && text[1] != '.')) return false;
  unsigned thousandths = 0;
  // Position 1 is the dot, and missing digits count as 0. "0.5" gives 0, 5, 0, 0 and so 500;
  // "1.001" gives 1001, which the limit below refuses.
  for (size_t i : {0, 2, 3, 4}) {
    char digit = i < text.size() ? text[i] : '0';
    if (!ascii::isDigit(digit)) return false;
    thousandths = thousandths * 10 + (digit - '0');
  }
  if (thousandths > ZHTTP_QUALITY_MAX) return false;
  quality = thousandths;
  return true;
}

zhttpnext nextWeightedToken(Scanner& scanner, zhttpweightedtoken& item) {
  return commaStep<zhttpweightedtoken, readWeightedToken>(scanner, item);
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

bool zrtHttpQuotedValid(zstrview quoted) {
  if (!checkArguments({quoted}) || !hasQuotes(asText(quoted))) return false;
  return isQuotedContent(withoutQuotes(asText(quoted))) || fail(ZERR_VALUE);
}

bool zrtHttpQuotedRead(zstrview quoted, void* output, size_t capacity, size_t* size) {
  return writeText({quoted}, output, capacity, size, [text = asText(quoted)](ByteWriter& sink) {
    // The order matters: the quotes may be cut off only once they are known to be there.
    return hasQuotes(text) && isQuotedContent(withoutQuotes(text)) &&
           putUnescaped(sink, {withoutQuotes(text), true});
  });
}

bool zrtHttpQuotedWrite(zstrview value, void* output, size_t capacity, size_t* size) {
  return writeText({value}, output, capacity, size, quotedEmitter(value));
}

str zrtHttpQuotedBuild(zstrview value, size_t* size) {
  return buildText({value}, size, quotedEmitter(value));
}

zhttpnext zrtHttpParamNext(zstrview list, size_t* offset, zhttpparam* parameter) {
  return nextAtOffset(nextParameter, list, offset, parameter);
}

bool zrtHttpParamCount(zstrview list, size_t* count) {
  return countItems(nextParameter, list, count);
}

zhttpnext zrtHttpParamFind(zstrview list, zstrview name, zhttpparam* parameter) {
  return findByName(nextParameter, list, name, parameter);
}

zhttpnext zrtHttpDirectiveNext(zstrview list, size_t* offset, zhttpparam* directive) {
  return nextAtOffset(nextDirective, list, offset, directive);
}

bool zrtHttpDirectiveCount(zstrview list, size_t* count) {
  return countItems(nextDirective, list, count);
}

zhttpnext zrtHttpDirectiveFind(zstrview list, zstrview name, zhttpparam* directive) {
  return findByName(nextDirective, list, name, directive);
}

// Judges the unescaped text, so a quoted value passes if it would also be a token without its
// quotes. An empty one does not.
bool zrtHttpParamTokenValid(const zhttpparam* parameter) {
  Unescaper value;
  if (parameterValue(parameter, value) != ZERR_NONE || value.empty()) return false;
  while (!value.empty() && is(kToken, value.peek())) value.take();
  return value.empty();
}

bool zrtHttpParamTokenEqual(const zhttpparam* parameter, zstrview token) {
  Unescaper value;
  if (parameterValue(parameter, value) != ZERR_NONE || !isValid(token) || !isToken(asText(token))) {
    return false;
  }
  for (char c : asText(token)) {
    // Runs out early when the value is shorter than the token. A longer value is caught by the
    // last line.
    if (value.empty() || ascii::toLower(value.take()) != ascii::toLower(c)) return false;
  }
  return value.empty();
}

void zrtHttpParamValueCursorInit(zhttpparamvaluecursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpParamValueNext(const zhttpparam* record, zhttpparamvaluecursor* position,
                                uint8* byte) {
  if (!checkArguments({record})) return ZHTTP_NEXT_ERROR;
  // The fields are read once, so the checks and the step below use the same values.
  const zhttpparam parameter = loadUnaligned(record);
  return iterate({record, parameter.Value}, position, byte, [&](zhttpparamvaluecursor& cursor) {
    Unescaper value;
    // Only a cursor that is still zeroed may start. The value is checked in full now and not again
    // on later steps. If it is bad, `iterate` keeps the caller's cursor as it was.
    if (!cursor.Validated && !cursor.Source && !cursor.Offset) {
      if (!checkedValue(record, value)) return ZHTTP_NEXT_ERROR;
      cursor = {record, parameter.Value.Data, parameter.Value.Size, 0, parameter.Flags, 1};
    }
    // A started cursor belongs to this record at this address. Copying the record elsewhere or
    // changing its value, size or flags ends the walk with an error.
    if (cursor.Validated != 1 || cursor.Source != record || cursor.Value != parameter.Value.Data ||
        cursor.ValueSize != parameter.Value.Size || cursor.Flags != parameter.Flags ||
        cursor.Offset > cursor.ValueSize) {
      return failNext(ZERR_ARGUMENT);
    }
    value = {asText(parameter.Value).substr(cursor.Offset), cursor.Flags == kQuotedValue};
    if (value.empty()) return ZHTTP_NEXT_END;
    *byte = value.take();
    // The offset counts raw bytes, escapes included. For \x\y it goes from 0 to 2 to 4, so a step
    // never begins between a backslash and its character.
    cursor.Offset = cursor.ValueSize - value.rest.size();
    return ZHTTP_NEXT_ITEM;
  });
}

bool zrtHttpParamValueWrite(const zhttpparam* parameter, void* output, size_t capacity,
                            size_t* size) {
  Unescaper value;
  // The emitter works on a copy of `value`, so running it leaves the start of the text in place.
  return checkedValue(parameter, value) &&
         writeText({parameter, strView(value.rest)}, output, capacity, size,
                   [&](ByteWriter& sink) { return putUnescaped(sink, value); });
}

bool zrtHttpParamWrite(zstrview name, zstrview value, uint32 flags, void* output, size_t capacity,
                       size_t* size) {
  return writeText({name, value}, output, capacity, size, parameterEmitter(name, value, flags));
}

str zrtHttpParamBuild(zstrview name, zstrview value, uint32 flags, size_t* size) {
  return buildText({name, value}, size, parameterEmitter(name, value, flags));
}

bool zrtHttpQualityParse(zstrview text, uint16* result) {
  auto read = [](Scanner& scanner, uint16& quality) {
    return parseQuality(scanner.token(), quality);
  };
  // Space around the number is trimmed, but anything else left over is an error, and the result is
  // then 0.
  return parseElement<uint16>(read, text, result);
}

zhttpnext zrtHttpWeightedTokenNext(zstrview list, size_t* offset, zhttpweightedtoken* item) {
  return nextAtOffset(nextWeightedToken, list, offset, item);
}
