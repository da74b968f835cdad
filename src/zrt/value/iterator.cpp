// Iterators and cursors. Each holds a reference to the backing that it began on, so an edit of the
// container splits away from it.
#include "zrt/value/cursor.h"

namespace zrt::value {
namespace {

// Neither value is 0, so a zeroed iterator has no valid direction.
enum Direction { kBackward = -1, kForward = 1 };

template <class Left, class Right>
bool overlap(const Left* left, const Right* right) {
  return left && right && zrtMemRangesOverlap(left, sizeof *left, right, sizeof *right);
}

// Where a backward walk starts, one past the last position. An array of 3 gives 3, and the first
// step lowers it to 2 before reading.
size_t endIndex(Backing* backing) {
  if (backing->kind == ContainerKind::kObject) return objectOf(backing).members.extent();
  if (backing->kind == ContainerKind::kSet) return elementsOf(backing).extent();
  return countOf(backing);
}

zvalue* previousInIntMap(Backing* map, Position& position) {
  zintmapiter below;
  // The index counts the entries left, and the key of the last step sets the next upper bound.
  // With keys 10, 20 and 30 the bounds are INT64_MAX, 29 and 19. Subtracting 1 can't overflow:
  // INT64_MIN could only be the lowest key, after which the index is 0.
  int64 highest = position.index-- == countOf(map) ? INT64_MAX : position.key - 1;
  zrtIntMapIterRFrom(intMapOf(map), highest, &below);
  // There is no test for the end, as the caller has made sure that the index was above 0 and so an
  // entry is left.
  return *static_cast<zvalue**>(zrtIntMapIterNext(&below, &position.key));
}

// The mirror image of `nextElement`.
zvalue* previousElement(Backing* backing, Position& position, zvaluekey& key) {
  // The index stays 0 at the end, so further steps give null again.
  if (position.index == 0) return nullptr;
  switch (backing->kind) {
    case ContainerKind::kArray:
      key.Type = ZVALUE_KEY_INDEX;
      key.Index = --position.index;
      return itemsOf(backing)[position.index];
    case ContainerKind::kObject: {
      Member* member = objectOf(backing).members.previous(position.index);
      if (!member) return nullptr;
      key.Type = ZVALUE_KEY_STRING;
      key.String = strView(member->name->text());
      return member->value;
    }
    case ContainerKind::kSet: {
      Element* element = elementsOf(backing).previous(position.index);
      // A set element has no key, so `key` keeps the zeros that `step` gave it.
      return element ? element->value : nullptr;
    }
    case ContainerKind::kIntMap: {
      zvalue* value = previousInIntMap(backing, position);
      key.Type = ZVALUE_KEY_INT;
      key.Integer = position.key;
      return value;
    }
  }
  __builtin_unreachable();
}

bool begin(const zvalue* container, zvalueiter* iterator, Direction direction) {
  MutationScope scope;
  // The iterator is overwritten next, which would damage the container if their memory overlapped.
  // An iterator still in use must be ended first, as its references would be lost.
  if (!iterator || (container && overlaps(container, iterator, sizeof *iterator))) {
    return fail(ZERR_ARGUMENT);
  }
  *iterator = {};
  // The iterator is already zeroed, so a failure from here on leaves one that `zrtValueIterEnd`
  // ignores.
  if (!checkContainer(container)) return false;
  Backing* backing = container->backing;
  // A finalizer needs a shell, so one must outlast this reference to the backing.
  ValuePtr owner;
  if (backing->kind == ContainerKind::kObject && objectOf(backing).finalizer) {
    owner.reset(retain(container));
    if (!owner) return false;
  }
  // If this fails, `owner` gives back the shell it retained. Its reference passes to the iterator
  // only after both counts are held.
  if (!backing->count.tryRetain()) return fail(ZERR_STATE);
  *iterator = {backing, owner.release(), zvaluetype(backing->kind), direction,
               direction == kForward ? 0 : endIndex(backing)};
  return true;
}

void end(zvalueiter& iterator) {
  // Cleared before anything is released, so code that runs during a release finds the iterator
  // already ended.
  const zvalueiter ended = std::exchange(iterator, {});
  // The backing goes first, while the owner still keeps a shell alive for its finalizer.
  releaseBacking(ended.Backing);
  if (ended.FinalizerOwner) release(ended.FinalizerOwner);
}

bool checkActive(const zvalueiter* iterator, const zvaluekey* key) {
  // `step` writes the key after the iterator, so a key inside the iterator would corrupt it.
  if (overlap(iterator, key)) return fail(ZERR_ARGUMENT);
  return isActive(*iterator) || fail(ZERR_STATE);
}

zvalue* step(zvalueiter* iterator, zvaluekey* keyOut) {
  Position position{iterator->Index, iterator->State};
  zvaluekey key{};
  zvalue* element = iterator->Direction == kForward
                        ? nextElement(iterator->Backing, position, key)
                        : previousElement(iterator->Backing, position, key);
  iterator->Index = position.index;
  // The state carries the last integer key to the next step, where a backward walk of an int map
  // needs it.
  iterator->State = position.key;
  if (keyOut) *keyOut = key;
  return element;
}

zvalueiter* createIterator(const zvalue* container, Direction direction) {
  Owned<zvalueiter> iterator(new (onHeap()) zvalueiter);
  // A failed `begin` leaves no references behind, so freeing the memory is enough.
  return iterator && begin(container, iterator.get(), direction) ? iterator.release() : nullptr;
}

zvaluecursor* createCursor(const zvalue* container, Direction direction) {
  Owned<zvaluecursor> cursor(new (onHeap()) zvaluecursor);
  return cursor && begin(container, &cursor->iterator, direction) ? cursor.release() : nullptr;
}

}  // namespace

bool isActive(const zvalueiter& iterator) {
  // `Type` repeats the kind of the backing, so an iterator whose fields no longer agree is
  // refused.
  return iterator.Backing && iterator.Type == zvaluetype(iterator.Backing->kind) &&
         (iterator.Direction == kForward || iterator.Direction == kBackward);
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

bool zrtValueIterBegin(const zvalue* container, zvalueiter* iterator) {
  return begin(container, iterator, kForward);
}

bool zrtValueIterRBegin(const zvalue* container, zvalueiter* iterator) {
  return begin(container, iterator, kBackward);
}

zvalue* zrtValueIterNext(zvalueiter* iterator, zvaluekey* key) {
  // An iterator that has ended gives null without an error, and so does one that has run out.
  // `zrtValueIterAdvance` tells the two apart.
  return iterator && iterator->Backing && checkActive(iterator, key) ? step(iterator, key)
                                                                     : nullptr;
}

zvalueiterresult zrtValueIterAdvance(zvalueiter* iterator, zvaluekey* key, zvalue** item) {
  // These overlaps must be ruled out before `item` is cleared, as that write would already damage
  // the iterator or the key.
  if (!iterator || !item || overlap(item, iterator) || overlap(item, key)) {
    return fail(ZERR_ARGUMENT).as(ZVALUE_ITER_ERROR);
  }
  *item = nullptr;
  if (!checkActive(iterator, key)) return ZVALUE_ITER_ERROR;
  *item = step(iterator, key);
  // Reaching the end releases nothing. The references are held until `zrtValueIterEnd`.
  return *item ? ZVALUE_ITER_ITEM : ZVALUE_ITER_END;
}

void zrtValueIterEnd(zvalueiter* iterator) {
  // Ending an iterator twice, or one that is zeroed, does nothing.
  if (!iterator || !iterator->Backing) return;
  MutationScope scope;
  end(*iterator);
}

zvalueiter* zrtValueIterCreate(const zvalue* container) {
  return createIterator(container, kForward);
}

zvalueiter* zrtValueIterRCreate(const zvalue* container) {
  return createIterator(container, kBackward);
}

// For iterators made by the two create functions. One begun in the caller's own memory takes
// `zrtValueIterEnd` instead, as this frees the struct too.
void zrtValueIterDestroy(zvalueiter* iterator) {
  zrtValueIterEnd(iterator);
  zrtFree(iterator);
}

zvaluecursor* zrtValueCursorCreate(const zvalue* container) {
  return createCursor(container, kForward);
}

zvaluecursor* zrtValueCursorRCreate(const zvalue* container) {
  return createCursor(container, kBackward);
}

zvaluecursor* zrtValueCursorRetain(zvaluecursor* cursor) {
  MutationScope scope;
  return cursor && !cursor->cleared && cursor->refs.tryRetain() ? cursor : nullptr;
}

void zrtValueCursorRelease(zvaluecursor* cursor) {
  MutationScope scope;
  // Only the last reference goes on to end the iterator and destroy the cursor.
  if (!cursor || !cursor->refs.release()) return;
  // The backing may be gone already, if a collector's `finish` ended the iterator.
  if (cursor->iterator.Backing) end(cursor->iterator);
  destroy(cursor);
}

zvalueiterresult zrtValueCursorAdvance(zvaluecursor* cursor, zvaluekey* key, zvalue** item) {
  MutationScope scope;
  if (cursor && cursor->cleared) return fail(ZERR_STATE).as(ZVALUE_ITER_ERROR);
  // A null cursor becomes a null iterator, which is reported there as ZERR_ARGUMENT.
  return zrtValueIterAdvance(cursor ? &cursor->iterator : nullptr, key, item);
}
