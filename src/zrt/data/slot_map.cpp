// A slot is live (it has a value), free (on the stack that starts at FreeSlot), or retired: its
// generation has wrapped to 0, and using it again would bring old handles back to life.
#include "zrt/slot_map.h"

#include "zrt/data/array.h"

namespace zrt::data {
namespace {

constexpr uint32 kNone = ZRT_SLOT_INDEX_INVALID;

// A null value marks a slot that is not live. The generation then tells a free slot from a retired
// one, whose generation is 0.
struct Slot {
  ptr value;
  uint32 generation;
  uint32 nextFree;
};

Slot& slotAt(const zslotmap* map, size_t index) {
  return reinterpret_cast<Slot*>(map->Storage.Data)[index];
}

// The generation is the upper half and the index plus one the lower, so neither half of a valid
// handle is 0. Index 2 in generation 5 gives 5 << 32 | 3.
zslot handleOf(const zslotmap* map, uint32 index) {
  return zslot{slotAt(map, index).generation} << 32 | (index + 1);
}

bool isFreeOrNone(const zslotmap* map, uint32 index) {
  return index == kNone ||
         (index < map->Storage.Count && !slotAt(map, index).value && slotAt(map, index).generation);
}

// The array is checked before the free slot is looked up in it. The bound on Count keeps kNone
// from being the index of a slot.
bool check(const zslotmap* map) {
  if (!map) return fail(ZERR_ARGUMENT);
  const zarray& slots = map->Storage;
  return (isArray(slots) && slots.ItemSize == sizeof(Slot) && slots.Count <= kNone &&
          map->Count <= slots.Count && map->Version != 0 && map->Reserved == 0 &&
          isFreeOrNone(map, map->FreeSlot)) ||
         fail(ZERR_STATE);
}

// Comparing the whole handle rejects one from an earlier generation of the same slot.
bool isLive(const zslotmap* map, zslot handle) {
  uint32 index = zrtSlotIndex(handle);
  return index < map->Storage.Count && slotAt(map, index).value && handleOf(map, index) == handle;
}

Slot* find(const zslotmap* map, zslot handle) {
  if (!isLive(map, handle)) return fail(ZERR_RANGE);
  return &slotAt(map, zrtSlotIndex(handle));
}

bool reserve(zslotmap* map, size_t count) {
  return count <= kNone ? reserveArray(&map->Storage, count) : failSizeOverflow();
}

// For a slot that is not on the free stack.
void vacate(zslotmap* map, uint32 index) {
  Slot& slot = slotAt(map, index);
  // Only a live slot changes its generation, since no handle to a free one is outstanding. From
  // UINT32_MAX it wraps to 0, and the next line then leaves the slot off the free stack for good.
  if (std::exchange(slot.value, nullptr)) slot.generation++;
  if (slot.generation != 0) slot.nextFree = std::exchange(map->FreeSlot, index);
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

// Without a generation there is no index. A lower half of 0 wraps round to kNone.
uint32 zrtSlotIndex(zslot handle) { return handle >> 32 ? static_cast<uint32>(handle) - 1 : kNone; }
uint32 zrtSlotGeneration(zslot handle) { return zrtSlotIndex(handle) == kNone ? 0 : handle >> 32; }

bool zrtSlotMapInit(zslotmap* map) {
  if (!map) return fail(ZERR_ARGUMENT);
  *map = {.Version = 1, .FreeSlot = kNone};
  return zrtArrayInit(&map->Storage, sizeof(Slot));
}

zslotmap* zrtSlotMapCreate() { return createRecord(zrtSlotMapInit)(); }

void zrtSlotMapUnit(zslotmap* map) {
  if (!map) return;
  zrtArrayUnit(&map->Storage);
  *map = {};
}

void zrtSlotMapDestroy(zslotmap* map) {
  zrtSlotMapUnit(map);
  zrtFree(map);
}

void zrtSlotMapClear(zslotmap* map) {
  if (!check(map)) return;
  // The stack is emptied first because the loop pushes the free slots again along with the live
  // ones. Going downwards leaves the lowest usable index on top, to be handed out first.
  map->FreeSlot = kNone;
  for (size_t index = map->Storage.Count; index-- > 0;) vacate(map, index);
  if (std::exchange(map->Count, 0) > 0) advanceVersion(map->Version);
}

bool zrtSlotMapReserve(zslotmap* map, size_t capacity) {
  return check(map) && reserve(map, capacity);
}

zslot zrtSlotMapInsert(zslotmap* map, ptr value) {
  if (!check(map)) return ZRT_SLOT_INVALID;
  if (!value) return fail(ZERR_ARGUMENT).as(ZRT_SLOT_INVALID);
  if (map->FreeSlot == kNone) {
    if (!reserve(map, map->Storage.Count + 1)) return ZRT_SLOT_INVALID;
    map->FreeSlot = map->Storage.Count++;
    // Generations start at 1, as 0 would mean retired. The new slot is the whole free stack for a
    // moment, so the steps below serve new and reused slots alike.
    slotAt(map, map->FreeSlot) = {nullptr, 1, kNone};
  }
  Slot& slot = slotAt(map, map->FreeSlot);
  // The link is about to become FreeSlot, so it is checked before anything is changed.
  if (!isFreeOrNone(map, slot.nextFree)) return fail(ZERR_STATE).as(ZRT_SLOT_INVALID);
  slot.value = value;
  map->Count++;
  advanceVersion(map->Version);
  // The inner exchange unlinks the slot, the outer one makes its successor the new top and yields
  // the old top for the handle.
  return handleOf(map, std::exchange(map->FreeSlot, std::exchange(slot.nextFree, kNone)));
}

ptr zrtSlotMapGet(const zslotmap* map, zslot handle) {
  Slot* slot = check(map) ? find(map, handle) : nullptr;
  return slot ? slot->value : nullptr;
}

bool zrtSlotMapContains(const zslotmap* map, zslot handle) {
  return check(map) && isLive(map, handle);
}

// Null is refused because it would make the slot look vacant. Version stays as it is, so running
// iterators remain valid.
bool zrtSlotMapSet(zslotmap* map, zslot handle, ptr value) {
  Slot* slot = check(map) && (value || fail(ZERR_ARGUMENT)) ? find(map, handle) : nullptr;
  if (slot) slot->value = value;
  return slot;
}

bool zrtSlotMapRemove(zslotmap* map, zslot handle, ptr* value) {
  if (!check(map)) return false;
  if (value && overlapsBlock(&map->Storage, value, sizeof *value)) return fail(ZERR_ARGUMENT);
  Slot* slot = find(map, handle);
  if (!slot) return false;
  // A live slot with a Count of 0 means a damaged record, and the decrement below would wrap.
  if (map->Count == 0) return fail(ZERR_STATE);
  // The value has to be read before vacate() clears it.
  setOptional(value, slot->value);
  vacate(map, zrtSlotIndex(handle));
  map->Count--;
  advanceVersion(map->Version);
  return true;
}

bool zrtSlotMapIterBegin(const zslotmap* map, zslotmapiter* iterator) {
  if (!resetIterator(iterator) || !check(map)) return false;
  *iterator = {map, 0, map->Version};
  return true;
}

ptr zrtSlotMapIterNext(zslotmapiter* iterator, zslot* handle) {
  setOptional(handle, ZRT_SLOT_INVALID);
  if (!iterator) return fail(ZERR_ARGUMENT);
  const zslotmap* map = iterator->Map;
  // A finished or ended iterator has no map and returns null without an error. A changed Version
  // is an error, and it also ends the iterator.
  if (map && check(map) && (map->Version == iterator->Version || fail(ZERR_STATE))) {
    while (iterator->Next < map->Storage.Count) {
      size_t index = iterator->Next++;
      if (!slotAt(map, index).value) continue;
      setOptional(handle, handleOf(map, index));
      return slotAt(map, index).value;
    }
  }
  *iterator = {};
  return nullptr;
}

void zrtSlotMapIterEnd(zslotmapiter* iterator) { setOptional(iterator, {}); }
