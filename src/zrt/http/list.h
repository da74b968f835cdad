// Lists inside field values.
//
// A kind of list is one Step function that reads the next item. Counting, searching, and the three
// sorts of iterator that the public interface has are written here, once, over any Step.
#pragma once

#include "zrt/core/arguments.h"
#include "zrt/http.h"
#include "zrt/http/grammar.h"

namespace zrt::http {

using Fields = std::span<const zhttpfield>;

// Sets no error, and may leave the scanner anywhere when it fails.
template <class Item>
using Step = zhttpnext (*)(Scanner&, Item&);

inline bool hasName(const zhttpfield& field, std::string_view name) {
  return ascii::equalFold(asText(field.Name), name);
}

// Null when there is none. False when there are several.
inline bool findUnique(Fields fields, std::string_view name, const zhttpfield*& found) {
  found = nullptr;
  for (const zhttpfield& field : fields) {
    if (hasName(field, name) && std::exchange(found, &field)) return false;
  }
  return true;
}

// The Step of a list separated by commas, in which empty elements are skipped.
template <class Item, bool (*readElement)(Scanner&, Item&)>
zhttpnext commaStep(Scanner& scanner, Item& item) {
  while (scanner.takeSeparator(',')) continue;
  if (scanner.atEnd()) return ZHTTP_NEXT_END;
  bool whole = readElement(scanner, item) && (scanner.takeSeparator(',') || scanner.atEnd());
  return whole ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_ERROR;
}

inline bool readToken(Scanner& scanner, zstrview& token) {
  token = strView(scanner.token());
  return token.Size != 0;
}

inline constexpr Step<zstrview> nextToken = commaStep<zstrview, readToken>;

// Shows every item to `visit`. False, without an error, for bad syntax.
template <class Item, class Visit>
bool walk(Step<Item> step, std::string_view list, Visit&& visit) {
  for (Scanner scanner(list);;) {
    Item item{};
    zhttpnext next = step(scanner, item);
    if (next != ZHTTP_NEXT_ITEM) return next == ZHTTP_NEXT_END;
    visit(item);
  }
}

// The same over all fields of a name.
template <class Item, class Visit>
bool walk(Step<Item> step, Fields fields, std::string_view name, Visit&& visit) {
  return std::all_of(fields.begin(), fields.end(), [&](const zhttpfield& field) {
    return !hasName(field, name) || walk(step, asText(field.Value), visit);
  });
}

inline constexpr auto ignoreItem = [](const auto&) {};

inline zhttpnext failNext(zerrkind kind) { return fail(kind).as(ZHTTP_NEXT_ERROR); }

// The answer to "is it in the list?".
inline zhttpnext searchResult(bool wellFormed, bool found) {
  if (!wellFormed) return failNext(ZERR_VALUE);
  return found ? ZHTTP_NEXT_ITEM : ZHTTP_NEXT_END;
}

// ---- The bodies of exported functions. They check their arguments and set errors. ----

template <class Item>
bool parseElement(bool (*readElement)(Scanner&, Item&), zstrview text, Item* result) {
  if (!checkArguments({text}, {result})) return false;
  Scanner scanner(trimOws(asText(text)));
  Item item{};
  bool whole = readElement(scanner, item) && scanner.atEnd();
  storeUnaligned(result, whole ? item : Item{});
  return whole || fail(ZERR_VALUE);
}

template <class Item>
bool countItems(Step<Item> step, zstrview list, size_t* result) {
  if (!checkArguments({list}, {result})) return false;
  size_t count = 0;
  bool wellFormed = walk(step, asText(list), [&](const Item&) { ++count; });
  storeUnaligned(result, wellFormed ? count : 0);
  return wellFormed || fail(ZERR_VALUE);
}

template <class Item>
bool checkList(Step<Item> step, zstrview list) {
  size_t count;
  return countItems(step, list, &count);
}

// One step from `offset`, which moves unless the step fails.
template <class Item>
zhttpnext advance(Step<Item> step, zstrview list, size_t& offset, Item* result) {
  storeUnaligned(result, {});
  if (offset > list.Size) return failNext(ZERR_ARGUMENT);
  Scanner scanner(asText(list), offset);
  Item item{};
  zhttpnext next = step(scanner, item);
  if (next == ZHTTP_NEXT_ERROR) return failNext(ZERR_VALUE);
  offset = scanner.offset();
  storeUnaligned(result, item);
  return next;
}

// One step through all fields of a name, from the cursor's Field and Offset.
template <class Item, class Cursor>
zhttpnext advance(Step<Item> step, Fields fields, std::string_view name, Cursor& cursor,
                  Item* result) {
  storeUnaligned(result, {});
  bool inList = cursor.Field < fields.size() && hasName(fields[cursor.Field], name);
  if (cursor.Field > fields.size() || (cursor.Offset && !inList)) return failNext(ZERR_ARGUMENT);
  for (; cursor.Field < fields.size(); ++cursor.Field, cursor.Offset = 0) {
    if (!hasName(fields[cursor.Field], name)) continue;
    zhttpnext next = advance(step, fields[cursor.Field].Value, cursor.Offset, result);
    if (next != ZHTTP_NEXT_END) return next;
  }
  return ZHTTP_NEXT_END;
}

// Runs `move` on a copy of the caller's position and keeps the copy unless that fails.
template <class Position, class Item, class Move>
zhttpnext iterate(Arguments inputs, Position* position, Item* result, Move move) {
  if (!checkArguments(inputs, {position, result})) return ZHTTP_NEXT_ERROR;
  storeUnaligned(result, {});
  Position moved = loadUnaligned(position);
  zhttpnext next = move(moved);
  if (next != ZHTTP_NEXT_ERROR) storeUnaligned(position, moved);
  return next;
}

template <class Item>
zhttpnext nextAtOffset(Step<Item> step, zstrview list, size_t* offset, Item* result) {
  return iterate({list}, offset, result,
                 [&](size_t& at) { return advance(step, list, at, result); });
}

// A cursor's first step checks all that it will walk.
template <class Cursor, class Check>
bool validateOnce(Cursor& cursor, bool atStart, Check wellFormed) {
  if (cursor.Validated == 1) return true;
  if (cursor.Validated != 0 || !atStart) return fail(ZERR_ARGUMENT);
  cursor.Validated = 1;
  return wellFormed() || fail(ZERR_VALUE);
}

template <class Item, class Cursor>
zhttpnext nextInValue(Step<Item> step, zstrview list, Cursor* position, Item* result) {
  return iterate({list}, position, result, [&](Cursor& cursor) {
    auto wellFormed = [&] { return walk(step, asText(list), ignoreItem); };
    if (!validateOnce(cursor, cursor.Offset == 0, wellFormed)) return ZHTTP_NEXT_ERROR;
    return advance(step, list, cursor.Offset, result);
  });
}

template <class Item, class Cursor>
zhttpnext advanceValidated(Step<Item> step, Fields fields, std::string_view name, Cursor& cursor,
                           Item* result) {
  auto wellFormed = [&] { return walk(step, fields, name, ignoreItem); };
  if (!validateOnce(cursor, !cursor.Field && !cursor.Offset, wellFormed)) return ZHTTP_NEXT_ERROR;
  return advance(step, fields, name, cursor, result);
}

template <class Item, class Cursor>
zhttpnext nextInFields(Step<Item> step, const zhttpfield* fields, size_t count,
                       std::string_view name, Cursor* position, Item* result) {
  return iterate({Argument::views(fields, count)}, position, result, [&](Cursor& cursor) {
    return advanceValidated(step, {fields, count}, name, cursor, result);
  });
}

}  // namespace zrt::http
