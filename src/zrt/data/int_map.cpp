// A tree whose items are a key and, at ValueOffset, its slot. Searches compare the keys inline; the
// tree's own comparator is there for callers who use the tree directly.
#include <algorithm>

#include "zrt/data/array.h"
#include "zrt/data/avl_tree.h"
#include "zrt/map.h"

namespace zrt::data {
namespace {

// The key is the first thing in an item, so this reads a bare key and a whole item alike.
int64 keyOf(const void* item) { return *static_cast<const int64*>(item); }
// Compares instead of subtracting, as INT64_MIN minus 1 would overflow.
int compareKeys(int64 left, int64 right) { return left == right ? 0 : left < right ? -1 : 1; }

int compareItem(const void* key, const void* item, ptr) {
  return compareKeys(keyOf(key), keyOf(item));
}

auto orderOf(const zintmap* map, int64 key) {
  return [=](zavlnode* node) { return compareKeys(key, keyOf(avl::itemOf(&map->Tree, node))); };
}

// Null for null. `key` is optional.
ptr slotOf(const zintmap* map, ptr item, int64* key = nullptr) {
  // A missing item sets `key` to 0, which is also a valid key, so callers must go by the returned
  // slot.
  setOptional(key, item ? keyOf(item) : 0);
  return item ? static_cast<bytes>(item) + map->ValueOffset : nullptr;
}

// Set on the tree of every map, even one without a Drop, so that a drop by the tree finds its way
// to the map's callback with the key and the value apart.
void dropValue(ptr item, ptr owner) {
  auto* map = static_cast<zintmap*>(owner);
  if (map->Drop) map->Drop(keyOf(item), slotOf(map, item), map->UserData);
}

// All but the tree, which its own operations check.
bool checkRecord(const zintmap* map) {
  if (!map) return fail(ZERR_ARGUMENT);
  const zavltree& tree = map->Tree;
  // The tree's user data must be this very map. A record copied to another address fails here,
  // since its tree would still drop values through the old one. The map's own Flags don't change
  // during callbacks; the tree's do, and its checks see to that.
  return (map->Flags == avl::kReady &&
          isPlacedBehind(sizeof(int64), map->ValueSize, map->Alignment, map->ValueOffset) &&
          tree.ItemSize == map->ValueOffset + map->ValueSize && tree.Compare == compareItem &&
          tree.Drop == dropValue && tree.UserData == map) ||
         fail(ZERR_STATE);
}

bool checkReadable(const zintmap* map) {
  return checkRecord(map) && avl::checkReadable(&map->Tree);
}
bool checkWritable(const zintmap* map) {
  return checkRecord(map) && avl::checkWritable(&map->Tree);
}

bool checkPointerValues(const zintmap* map) {
  // Pointers are copied as whole values, so any other size would read or write past one.
  return checkRecord(map) && (map->ValueSize == sizeof(ptr) || fail(ZERR_STATE));
}

bool overlaps(const zintmap* map, const void* data, size_t size) {
  return zrtMemRangesOverlap(data, size, map, sizeof *map) ||
         pool::overlaps(&map->Tree.Pool, data, size);
}

ptr findItem(const zintmap* map, int64 key) {
  return avl::itemOf(&map->Tree, avl::find(map->Tree.Base, orderOf(map, key)));
}

ptr findOrInitItem(zintmap* map, int64 key, zintmapinit init, ptr data, bool* added) {
  auto fill = [&](ptr item) {
    // Clears the value and any gap before it, so a slot added without `init` starts as zeros.
    std::memset(item, 0, map->Tree.ItemSize);
    *static_cast<int64*>(item) = key;
    // A false result frees the slot before it has joined the tree. While `init` runs, the map can
    // be neither read nor changed.
    return !init || init(key, slotOf(map, item), data);
  };
  return avl::itemOf(&map->Tree, avl::findOrAdd(&map->Tree, orderOf(map, key), fill, added));
}

// `value` lies outside the map.
bool store(zintmap* map, int64 key, const void* value, bool keepSamePointer) {
  bool added = false;
  ptr item = findOrInitItem(map, key, nullptr, nullptr, &added), slot = slotOf(map, item);
  if (!item) return false;
  // If key 1 holds p and p is set again, dropping the old value could release what is about to be
  // stored. A null for a new key ends here too, since its slot is already zero.
  if (keepSamePointer && pointerIn(slot) == pointerIn(value)) return true;
  // The old value is dropped while it is still in place. The tree refuses changes during the
  // callback, so the item can't vanish before the copy.
  if (!added) avl::dropItem(&map->Tree, item);
  std::memcpy(slot, value, map->ValueSize);
  return true;
}

bool startIteration(zintmap* map, zintmapiter* iterator, bool reverse, int64 key) {
  if (!resetIterator(iterator) || !checkRecord(map) ||
      !avl::startIteration(&map->Tree, &iterator->Base, reverse, orderOf(map, key))) {
    return false;
  }
  // Set on success alone, so an iterator that failed to start reads as finished.
  iterator->Map = map;
  return true;
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

bool zrtIntMapInit(zintmap* map, size_t valueSize) {
  return zrtIntMapInitAligned(map, valueSize, ZRT_INT_MAP_ALIGNMENT_DEFAULT);
}

bool zrtIntMapInitAligned(zintmap* map, size_t valueSize, size_t alignment) {
  if (!map) return fail(ZERR_ARGUMENT);
  size_t offset;
  if (!placeBehind(sizeof(int64), valueSize, alignment, &offset)) return false;
  *map = {};
  // The key stands at the start of the item, so the item needs at least the key's alignment, even
  // for values of single bytes.
  size_t itemAlignment = std::max(alignment, alignof(int64));
  // The map's address goes into the tree as its user data, so the record must stay where it was
  // initialised.
  if (!zrtAVLTreeInitAligned(&map->Tree, offset + valueSize, itemAlignment, compareItem, map)) {
    return false;
  }
  map->Tree.Drop = dropValue;
  map->ValueSize = valueSize;
  map->ValueOffset = offset;
  map->Alignment = alignment;
  // Set last: until then `checkRecord` rejects the map.
  map->Flags = avl::kReady;
  return true;
}

zintmap* zrtIntMapCreate(size_t valueSize) { return createRecord(zrtIntMapInit)(valueSize); }

zintmap* zrtIntMapCreateAligned(size_t valueSize, size_t alignment) {
  return createRecord(zrtIntMapInitAligned)(valueSize, alignment);
}

bool zrtIntMapSetDrop(zintmap* map, zintmapdrop drop, ptr data) {
  if (!checkWritable(map)) return false;
  // As in the tree, values already stored can't change their drop function or its data.
  if (map->Tree.Base.Count > 0) return fail(ZERR_STATE);
  map->Drop = drop;
  map->UserData = data;
  return true;
}

void zrtIntMapUnit(zintmap* map) {
  if (!map || !checkWritable(map)) return;
  // The drops still read Drop, UserData and ValueOffset, so the map is zeroed after them.
  zrtAVLTreeUnit(&map->Tree);
  *map = {};
}

void zrtIntMapDestroy(zintmap* map) { destroyRecord(zrtIntMapUnit, map); }

void zrtIntMapClear(zintmap* map) {
  if (checkRecord(map)) zrtAVLTreeClear(&map->Tree);
}

size_t zrtIntMapTrim(zintmap* map, size_t retainEmpty) {
  return checkWritable(map) ? zrtPoolTrim(&map->Tree.Pool, retainEmpty) : 0;
}

size_t zrtIntMapCount(const zintmap* map) { return checkReadable(map) ? map->Tree.Base.Count : 0; }

// A new value is all zeros, and `added` tells it from an old one that happens to be zero.
ptr zrtIntMapGetOrAdd(zintmap* map, int64 key, bool* added) {
  setOptional(added, false);
  if (!checkWritable(map)) return nullptr;
  return slotOf(map, findOrInitItem(map, key, nullptr, nullptr, added));
}

ptr zrtIntMapGetOrInit(zintmap* map, int64 key, zintmapinit init, ptr data, bool* added) {
  setOptional(added, false);
  if (!checkWritable(map)) return nullptr;
  if (!init) return fail(ZERR_ARGUMENT);
  return slotOf(map, findOrInitItem(map, key, init, data, added));
}

bool zrtIntMapSet(zintmap* map, int64 key, const void* value) {
  if (!checkWritable(map)) return false;
  if (!value) return fail(ZERR_ARGUMENT);
  // A value inside the map is accepted only if it is the key's own slot, where nothing needs
  // doing. With keys 1 and 2, the slot of 1 can be set for 1 but not for 2.
  if (!overlaps(map, value, map->ValueSize)) return store(map, key, value, false);
  return value == slotOf(map, findItem(map, key)) || fail(ZERR_ARGUMENT);
}

ptr zrtIntMapGet(zintmap* map, int64 key) {
  return checkReadable(map) ? slotOf(map, findItem(map, key)) : nullptr;
}

const void* zrtIntMapConstGet(const zintmap* map, int64 key) {
  return zrtIntMapGet(const_cast<zintmap*>(map), key);
}

bool zrtIntMapHas(const zintmap* map, int64 key) { return zrtIntMapConstGet(map, key); }

bool zrtIntMapRemove(zintmap* map, int64 key) {
  auto drop = [&](ptr item) { avl::dropItem(&map->Tree, item); };
  return checkWritable(map) && avl::extract(&map->Tree, orderOf(map, key), drop);
}

// The value goes to the caller without a drop. If the key is missing, `value` is left alone and
// the result is false.
bool zrtIntMapTake(zintmap* map, int64 key, ptr value) {
  if (!checkWritable(map)) return false;
  if (!value || overlaps(map, value, map->ValueSize)) return fail(ZERR_ARGUMENT);
  auto moveOut = [&](ptr item) { std::memcpy(value, slotOf(map, item), map->ValueSize); };
  return avl::extract(&map->Tree, orderOf(map, key), moveOut);
}

bool zrtIntMapSetPtr(zintmap* map, int64 key, ptr value) {
  // The parameter's own address serves as the source, which lies outside the map as `store`
  // requires.
  return checkPointerValues(map) && avl::checkWritable(&map->Tree) && store(map, key, &value, true);
}

// A stored null looks like a missing key here; `zrtIntMapHas` tells them apart.
ptr zrtIntMapGetPtr(const zintmap* map, int64 key) {
  return checkPointerValues(map) ? pointerIn(zrtIntMapConstGet(map, key)) : nullptr;
}

bool zrtIntMapTakePtr(zintmap* map, int64 key, ptr* value) {
  // Before the output is cleared, which would wipe the very value that it lies in.
  if (!value || (checkRecord(map) && overlaps(map, value, sizeof *value))) {
    return fail(ZERR_ARGUMENT);
  }
  *value = nullptr;
  // The output is null by now, so a missing key or an unusable map leaves null there.
  return checkPointerValues(map) && zrtIntMapTake(map, key, value);
}

// No key is below INT64_MIN, so the lower bound of it is the first item.
ptr zrtIntMapFirst(zintmap* map, int64* key) { return zrtIntMapLowerBound(map, INT64_MIN, key); }

ptr zrtIntMapLast(zintmap* map, int64* key) {
  return slotOf(map, checkRecord(map) ? zrtAVLTreeLast(&map->Tree) : nullptr, key);
}

ptr zrtIntMapLowerBound(zintmap* map, int64 key, int64* found) {
  // The tree's own search is used, which checks the tree and calls `compareItem` with the address
  // of the parameter.
  return slotOf(map, checkRecord(map) ? zrtAVLTreeLowerBound(&map->Tree, &key) : nullptr, found);
}

ptr zrtIntMapUpperBound(zintmap* map, int64 key, int64* found) {
  return slotOf(map, checkRecord(map) ? zrtAVLTreeUpperBound(&map->Tree, &key) : nullptr, found);
}

size_t zrtIntMapVisit(zintmap* map, zintmapvisitor visitor, ptr data) {
  auto step = [&](ptr item) { return visitor(keyOf(item), slotOf(map, item), data); };
  // The map is checked here, the tree and the visitor in `visitItems`, which also freezes the tree
  // against changes.
  return checkRecord(map) ? avl::visitItems(&map->Tree, visitor, step) : 0;
}

bool zrtIntMapIterBegin(zintmap* map, zintmapiter* iterator) {
  // The extreme keys are ordinary limits: all keys are at or above INT64_MIN and, for the reverse,
  // at or below INT64_MAX. Items with those very keys are included.
  return startIteration(map, iterator, false, INT64_MIN);
}

bool zrtIntMapIterRBegin(zintmap* map, zintmapiter* iterator) {
  return startIteration(map, iterator, true, INT64_MAX);
}

bool zrtIntMapIterFrom(zintmap* map, int64 key, zintmapiter* iterator) {
  return startIteration(map, iterator, false, key);
}

bool zrtIntMapIterRFrom(zintmap* map, int64 key, zintmapiter* iterator) {
  return startIteration(map, iterator, true, key);
}

ptr zrtIntMapIterNext(zintmapiter* iterator, int64* key) {
  // Written first, so `key` is 0 even when the iterator is null.
  setOptional(key, 0);
  if (!iterator) return fail(ZERR_ARGUMENT);
  ptr item = iterator->Map ? zrtAVLTreeIterNext(&iterator->Base) : nullptr;
  // Once Map is null, later calls skip the tree. `slotOf` doesn't read the map for a null item, so
  // the null passes through it.
  if (!item) iterator->Map = nullptr;
  return slotOf(iterator->Map, item, key);
}

void zrtIntMapIterEnd(zintmapiter* iterator) { setOptional(iterator, {}); }
