// Tokens and token lists, in one value or spread over repeated fields.
#include "zrt/http/list.h"

using namespace zrt;
using namespace zrt::http;

namespace {

// Shared by the Write and Build functions. The lambda copies the pointer and not the array, so the
// tokens must stay in place until it has run. It returns false at the first entry that isn't a
// token, by which time earlier ones are already in the sink.
auto tokenListEmitter(const zstrview* tokens, size_t count) {
  return [=](ByteWriter& sink) {
    for (size_t i = 0; i < count; ++i) {
      zstrview token = loadUnaligned(tokens + i);
      if (!isToken(asText(token))) return false;
      if (i) sink.put(", ");
      sink.put(token);
    }
    return true;
  };
}

bool checkToken(zstrview text) { return isToken(asText(text)) || fail(ZERR_ARGUMENT); }

// Ties a fresh cursor to its arguments, and holds a used one to them.
bool bind(zhttpfieldtokencursor& cursor, const zhttpfield* fields, size_t count, zstrview name) {
  // A cursor with Required set is refused here, whether fresh or used.
  if (cursor.Required) return false;
  if (cursor.Validated) {
    // A used cursor must come back with the same array, the same count and the same name, though
    // the name may differ in case. Otherwise its position would be applied to other fields.
    return cursor.Source == fields && cursor.Count == count && zrtHttpTokenEqual(cursor.Name, name);
  }
  // A cursor that isn't validated yet has to be blank, so leftover values are refused and not
  // overwritten.
  if (cursor.Source || cursor.Count || cursor.Name.Data || cursor.Name.Size) return false;
  cursor.Source = fields;
  cursor.Count = count;
  cursor.Name = name;
  return true;
}

}  // namespace

bool zrtHttpTokenValid(zstrview text) { return checkArguments({text}) && isToken(asText(text)); }

// Neither side has to be a token, which lets zrtHttpHostEqual use this for text with colons and
// brackets. Two empty views are equal.
bool zrtHttpTokenEqual(zstrview left, zstrview right) {
  return checkArguments({left, right}) && ascii::equalFold(asText(left), asText(right));
}

zstrview zrtHttpOwsTrim(zstrview text) {
  return checkArguments({text}) ? strView(trimOws(asText(text))) : zstrview{};
}

zhttpnext zrtHttpTokenNext(zstrview list, size_t* offset, zstrview* token) {
  return nextAtOffset(nextToken, list, offset, token);
}

// The walk goes on after a match, so a list that is malformed further along gives false even if
// the token came before the fault.
bool zrtHttpTokenListHas(zstrview list, zstrview token) {
  if (!checkArguments({list, token}) || !isToken(asText(token))) return false;
  bool found = false;
  bool wellFormed = walk(nextToken, asText(list), [&](zstrview each) {
    found |= ascii::equalFold(asText(each), asText(token));
  });
  return searchResult(wellFormed, found) == ZHTTP_NEXT_ITEM;
}

bool zrtHttpTokenListCount(zstrview list, size_t* count) {
  return countItems(nextToken, list, count);
}

bool zrtHttpTokenListWrite(const zstrview* tokens, size_t count, void* output, size_t capacity,
                           size_t* size) {
  return writeText({Argument::views(tokens, count)}, output, capacity, size,
                   tokenListEmitter(tokens, count));
}

str zrtHttpTokenListBuild(const zstrview* tokens, size_t count, size_t* size) {
  return buildText({Argument::views(tokens, count)}, size, tokenListEmitter(tokens, count));
}

void zrtHttpFieldTokenCursorInit(zhttpfieldtokencursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpFieldTokenNext(const zhttpfield* fields, size_t count, zstrview name,
                                zhttpfieldtokencursor* position, zstrview* token) {
  return iterate({Argument::views(fields, count), name}, position, token, [&](auto& cursor) {
    // The name is checked before bind() can store it in the cursor.
    if (!isToken(asText(name)) || !bind(cursor, fields, count, name)) {
      return failNext(ZERR_ARGUMENT);
    }
    return advanceValidated(nextToken, {fields, count}, asText(name), cursor, token);
  });
}

// Adds up the tokens of every field called `name`, repeats included. A malformed list stores 0 and
// not the count reached so far.
bool zrtHttpFieldTokenCount(const zhttpfield* fields, size_t count, zstrview name, size_t* result) {
  if (!checkArguments({Argument::views(fields, count), name}, {result}) || !checkToken(name)) {
    return false;
  }
  size_t tokens = 0;
  bool wellFormed = walk(nextToken, {fields, count}, asText(name), [&](zstrview) { ++tokens; });
  storeUnaligned(result, wellFormed ? tokens : 0);
  return wellFormed || fail(ZERR_VALUE);
}

zhttpnext zrtHttpFieldTokenFind(const zhttpfield* fields, size_t count, zstrview name,
                                zstrview token) {
  // The views are checked first, because checkToken reads their text.
  if (!checkArguments({Argument::views(fields, count), name, token}) || !checkToken(name) ||
      !checkToken(token)) {
    return ZHTTP_NEXT_ERROR;
  }
  bool found = false;
  bool wellFormed = walk(nextToken, {fields, count}, asText(name), [&](zstrview each) {
    found |= ascii::equalFold(asText(each), asText(token));
  });
  // Keeps three outcomes apart: found, not found and malformed. As the whole list is read, a fault
  // after the match still counts as malformed.
  return searchResult(wellFormed, found);
}
