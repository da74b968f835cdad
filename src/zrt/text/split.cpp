// Three iterators over the pieces of a text, and the list that holds copies of pieces in one block:
// the record, Count + 1 views, then the copies.
#include <cstring>

#include "zrt/core/ascii.h"
#include "zrt/string.h"
#include "zrt/text/strings.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// proceed() refuses an iterator without the guard of its own kind, such as one that was never
// initialised.
constexpr uint32 kSplitGuard = guardOf("SPLT");
constexpr uint32 kLinesGuard = guardOf("LINE");
constexpr uint32 kFieldsGuard = guardOf("FIEL");

template <class Iterator>
bool start(Iterator* iterator, const Iterator& initial) {
  if (!iterator || !requireViews(initial.Text)) return fail(ZERR_ARGUMENT);
  *iterator = initial;
  return true;
}

// Whether the iterator is sound and has text left to look at.
bool proceed(auto* iterator, uint32 guard, zstrview* piece) {
  // Cleared first, so a failure or the end leaves an empty piece. Both return false, but the end
  // raises no error.
  setOptional(piece, {});
  if (!iterator || !piece) return fail(ZERR_ARGUMENT);
  // A Position past the end would make substr() in restOf() throw.
  if (iterator->State != guard || !isValid(iterator->Text) ||
      iterator->Position > iterator->Text.Size) {
    return fail(ZERR_STATE);
  }
  return !iterator->Done;
}

string_view restOf(const auto* iterator) {
  return asText(iterator->Text).substr(iterator->Position);
}

string_view prefixUntil(string_view text, auto ends) {
  return {text.begin(), std::find_if(text.begin(), text.end(), ends)};
}

void advance(auto* iterator, size_t count) {
  iterator->Position += count;
  // Reaching the end finishes the iteration at once, so "a\n" has one line and no empty second.
  // zrtStrSplitNext() sets Done itself, because a trailing separator is followed by one more,
  // empty piece.
  iterator->Done = iterator->Position == iterator->Text.Size;
}

// Walks the text twice from copies of `fresh`: first to count the pieces and their bytes, with 1
// more for each terminator, then to copy them. "a,b" split at "," gives count 2 and dataSize 4.
// Without a list the second walk is skipped.
template <class Iterator>
zstrlist* collect(const Iterator& fresh, bool (*next)(Iterator*, zstrview*)) {
  size_t count = 0, dataSize = 0;
  zstrview piece;
  for (Iterator iterator = fresh; next(&iterator, &piece); count++) {
    if (!addSizes(dataSize, piece.Size + 1, &dataSize)) return nullptr;
  }
  zstrlist* list = zrtStrListAlloc(count, dataSize);
  size_t index = 0, offset = 0;
  for (Iterator iterator = fresh; list && next(&iterator, &piece);) {
    zrtStrListWrite(list, index++, piece, &offset);
  }
  return list;
}

zstrview* itemsOf(zstrlist* list) { return reinterpret_cast<zstrview*>(list + 1); }

}  // namespace

bool zrtStrSplitInit(zstrsplit* split, zstrview text, zstrview separator) {
  // Done starts false even for an empty text, which thus has one empty piece, though it has no
  // lines or fields.
  return requireViews(separator) && start(split, {text, separator, 0, kSplitGuard, false});
}

bool zrtStrSplitNext(zstrsplit* split, zstrview* piece) {
  if (!proceed(split, kSplitGuard, piece)) return false;
  if (!isValid(split->Separator)) return fail(ZERR_STATE);
  *piece = strView(restOf(split));
  // An empty separator could never move Position on, so it makes the whole text one piece. "a,,b"
  // gives "a", "" and "b", with Position at 2, 3 and 4.
  split->Done = !split->Separator.Size || !zrtStrCut(*piece, split->Separator, piece, nullptr);
  split->Position += piece->Size + (split->Done ? 0 : split->Separator.Size);
  return true;
}

bool zrtStrLinesInit(zstrlines* lines, zstrview text) {
  return start(lines, {text, 0, kLinesGuard, text.Size == 0});
}

bool zrtStrLinesNext(zstrlines* lines, zstrview* line) {
  if (!proceed(lines, kLinesGuard, line)) return false;
  *line = strView(prefixUntil(restOf(lines), [](char c) { return c == '\r' || c == '\n'; }));
  string_view ending = restOf(lines).substr(line->Size);
  // "\r\n" is one ending, a lone '\r' or '\n' adds 1 and the end of the text 0. In "a\r\nb\n"
  // Position goes to 3 and then 5.
  advance(lines, line->Size + (ending.starts_with("\r\n") ? 2 : !ending.empty()));
  return true;
}

bool zrtStrFieldsInit(zstrfields* fields, zstrview text) {
  return start(fields, {text, 0, kFieldsGuard, text.Size == 0});
}

bool zrtStrFieldsNext(zstrfields* fields, zstrview* field) {
  if (!proceed(fields, kFieldsGuard, field)) return false;
  advance(fields, prefixUntil(restOf(fields), [](char c) { return !ascii::isSpace(c); }).size());
  // Only white space was left, which is the end and not an error.
  if (fields->Done) return false;
  *field = strView(prefixUntil(restOf(fields), ascii::isSpace));
  advance(fields, field->Size);
  return true;
}

zstrlist* zrtStrSplit(zstrview text, zstrview separator) {
  zstrsplit split;
  return zrtStrSplitInit(&split, text, separator) ? collect(split, zrtStrSplitNext) : nullptr;
}

zstrlist* zrtStrSplitLines(zstrview text) {
  zstrlines lines;
  return zrtStrLinesInit(&lines, text) ? collect(lines, zrtStrLinesNext) : nullptr;
}

zstrlist* zrtStrFields(zstrview text) {
  zstrfields fields;
  return zrtStrFieldsInit(&fields, text) ? collect(fields, zrtStrFieldsNext) : nullptr;
}

zstrlist* zrtStrListAlloc(size_t count, size_t dataSize) {
  size_t size;
  if (!multiplySizes(count, sizeof(zstrview), &size) ||
      !addSizes(size, sizeof(zstrlist) + sizeof(zstrview), &size) ||
      !addSizes(size, dataSize, &size)) {
    return nullptr;
  }
  auto* list = static_cast<zstrlist*>(zrtMalloc(size));
  if (!list) return nullptr;
  *list = {count, itemsOf(list), dataSize};
  // An item that hasn't been written yet reads as an empty piece, and the extra view after the
  // last stays empty.
  std::fill_n(list->Items, count + 1, zstrview{});
  return list;
}

bool zrtStrListWrite(zstrlist* list, size_t index, zstrview piece, size_t* offset) {
  if (!list || !offset || !requireViews(piece)) return fail(ZERR_ARGUMENT);
  if (index >= list->Count) return fail(ZERR_RANGE);
  // The place of the copies is worked out from Items, so it must still point into the list's own
  // block.
  if (list->Items != itemsOf(list)) return fail(ZERR_STATE);
  // The first test keeps the subtraction from wrapping. The second is >= because the terminator
  // needs a byte: with DataSize 4 and offset 2, a piece of 1 fits and one of 2 doesn't.
  if (*offset > list->DataSize || piece.Size >= list->DataSize - *offset) return fail(ZERR_RANGE);
  char* copy = reinterpret_cast<char*>(list->Items + list->Count + 1) + *offset;
  // An empty piece may have null Data, which memmove() must not be given.
  if (piece.Size) std::memmove(copy, piece.Data, piece.Size);
  copy[piece.Size] = 0;
  list->Items[index] = {copy, piece.Size};
  *offset += piece.Size + 1;
  return true;
}

// Record, views and copies share one block, so pieces taken from the list end with it.
void zrtStrListFree(zstrlist* list) { zrtFree(list); }
