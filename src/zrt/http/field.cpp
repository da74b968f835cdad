/*
 * Parses, finds and writes header fields, both for the exported functions and for other HTTP code.
 * Iterating over a block and counting its fields share one step, nextField, so they agree on what
 * a good block is. Parsed fields are views into the text they came from, which therefore has to
 * outlive them. Writing shares putField, which checks nothing; the exported writers pair it with
 * isWritable.
 */
#include "zrt/http/field.h"

namespace zrt::http {
namespace {

void putField(ByteWriter& sink, const zhttpfield& field) {
  sink.put(field.Name);
  sink.put(": ");
  sink.put(field.Value);
  sink.put("\r\n");
}

// Rules out a CR or LF in the value, which would otherwise start a line of its own in the output.
bool isWritable(const zhttpfield& field) {
  return isToken(asText(field.Name)) && isFieldValue(asText(field.Value));
}

// Checking the text first is what makes the line's `hasControl` of false true. No CR needs to
// follow, since nothing past the end is read.
bool parseLine(std::string_view text, zhttpfield& field) {
  const char* end = text.data() + text.size();
  return isFieldValue(text) && splitField({text.data(), end, false}, end, field);
}

// The last line may lack its CRLF. An empty line has no name and is an error, so the block has to
// come without the empty line that closes a head.
zhttpnext nextField(Scanner& scanner, zhttpfield& field) {
  if (scanner.atEnd()) return ZHTTP_NEXT_END;
  std::string_view line = scanner.takeWhile([](char c) { return c != '\r'; });
  // A bare LF doesn't end the line: it stays inside and then fails as a control byte.
  bool ended = scanner.atEnd() || (scanner.take('\r') && scanner.take('\n'));
  return ended && parseLine(line, field) ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_ERROR;
}

}  // namespace

// The result of splitField goes unchecked because the lines passed it once before. `count` must
// not exceed the number of lines there are.
void splitFields(const char* begin, const char* end, zhttpfield* fields, size_t count) {
  for (zhttpfield& field : std::span(fields, count)) {
    Line line = findLine(begin, end);
    splitField(line, end, field);
    // Steps over the CRLF.
    begin = line.end + 2;
  }
}

void putFieldBlock(ByteWriter& sink, Fields fields) {
  for (const zhttpfield& field : fields) putField(sink, field);
  sink.put("\r\n");
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

bool zrtHttpFieldNameEqual(zstrview left, zstrview right) { return zrtHttpTokenEqual(left, right); }

bool zrtHttpFieldValueValid(zstrview value) {
  return checkArguments({value}) && isFieldValue(asText(value));
}

bool zrtHttpFieldParse(zstrview line, zhttpfield* result) {
  if (!checkArguments({line}, {result})) return false;
  zhttpfield field{};
  bool parsed = parseLine(asText(line), field);
  // Stored on failure too, as an empty field.
  storeUnaligned(result, field);
  return parsed;
}

zhttpnext zrtHttpFieldNext(zstrview block, size_t* offset, zhttpfield* field) {
  return nextAtOffset(nextField, block, offset, field);
}

bool zrtHttpFieldBlockCount(zstrview block, size_t* count) {
  return countItems(nextField, block, count);
}

bool zrtHttpFieldWrite(const zhttpfield* field, void* output, size_t capacity, size_t* size) {
  return writeText({Argument::views(field, 1)}, output, capacity, size, [&](ByteWriter& sink) {
    putField(sink, *field);
    return isWritable(*field);
  });
}

bool zrtHttpFieldBlockWrite(const zhttpfield* fields, size_t count, void* output, size_t capacity,
                            size_t* size) {
  return writeText({Argument::views(fields, count)}, output, capacity, size, [&](ByteWriter& sink) {
    putFieldBlock(sink, {fields, count});
    // True for no fields at all, which writes just the empty line.
    return std::all_of(fields, fields + count, isWritable);
  });
}

// To go on after a match, pass its index plus one as `start`. A start at or past `count` finds
// nothing.
size_t zrtHttpFieldFind(const zhttpfield* fields, size_t count, zstrview name, size_t start) {
  if (!checkArguments({Argument::views(fields, count), name})) return ZRT_NPOS;
  for (size_t i = start; i < count; ++i) {
    if (hasName(fields[i], asText(name))) return i;
  }
  return ZRT_NPOS;
}

const zhttpfield* zrtHttpFieldGet(const zhttpfield* fields, size_t count, zstrview name) {
  size_t index = zrtHttpFieldFind(fields, count, name, 0);
  return index == ZRT_NPOS ? nullptr : fields + index;
}

size_t zrtHttpFieldCount(const zhttpfield* fields, size_t count, zstrview name) {
  if (!checkArguments({Argument::views(fields, count), name})) return 0;
  return std::count_if(fields, fields + count,
                       [&](const zhttpfield& field) { return hasName(field, asText(name)); });
}

zhttpnext zrtHttpFieldGetUnique(const zhttpfield* fields, size_t count, zstrview name,
                                const zhttpfield** result) {
  if (!checkArguments({Argument::views(fields, count), name}, {result})) return ZHTTP_NEXT_ERROR;
  // Cleared first, so the caller reads null if findUnique refuses the fields.
  storeUnaligned(result, nullptr);
  const zhttpfield* found;
  if (!findUnique({fields, count}, asText(name), found)) return failNext(ZERR_VALUE);
  storeUnaligned(result, found);
  return searchResult(true, found);
}
