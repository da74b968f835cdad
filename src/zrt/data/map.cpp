// Keys and value slots on the shared hash table. The default key policy is recognised by its
// address and runs inline, without the flag that guards callbacks.
#include "zrt/map.h"

#include "zrt/core/hash.h"
#include "zrt/data/array.h"
#include "zrt/data/table.h"

// Followed by the slot at ValueOffset, and the key with a zero byte at KeyOffset.
struct zmapentry : zrt::data::table::EntryHeader<zmapentry> {
  // kReady stays set for the life of the map; the other two bits come and go, and isSound masks
  // them out.
  enum : uint32 { kReady = 1, kInCallback = 2, kFrozen = 4 };

  size_t keySize;

  uint8* slot(const zmap* map) { return reinterpret_cast<uint8*>(this) + map->ValueOffset; }
  zbytesview key(const zmap* map) const {
    return {reinterpret_cast<cbytes>(this) + map->KeyOffset, keySize};
  }

  // The 1 is for the zero byte. With KeyOffset 52, a key of 3 bytes makes an entry of 56.
  friend size_t sizeOf(const zmap* map, const zmapentry* entry) {
    return map->KeyOffset + entry->keySize + 1;
  }
  // Calls Drop without testing it, so callers make sure that one is set. The guard lasts until
  // Drop returns and makes calls back into the map fail.
  friend void dropPayload(zmap* map, zmapentry* entry) {
    auto callback = zrt::data::table::enterCallback(map);
    map->Drop(entry->key(map), entry->slot(map), map->DropUserData);
  }
};
static_assert(sizeof(zmapentry) == 48);

// Beside the record, where the table looks for it.
static inline bool isSound(const zmap* map) {
  // Flags of 1, 3, 5 and 7 pass: 5 & ~6 is 1, for example. A zero-filled map fails.
  return (map->Flags & ~0x6u) == zmapentry::kReady && map->Hash && map->Equal &&
         zrt::isPlacedBehind(sizeof(zmapentry), map->ValueSize, map->Alignment, map->ValueOffset) &&
         map->KeyOffset == map->ValueOffset + map->ValueSize;
}

namespace zrt::data {
namespace {

using table::checkReadable;
using table::checkWritable;

uint64 defaultHash(zbytesview key, ptr) { return keyHash(key.Data, key.Size); }

// The sizes are compared first, so equalBytes never reads past the shorter key.
inline bool defaultEqual(zbytesview left, zbytesview right, ptr) {
  return left.Size == right.Size && equalBytes(left.Data, right.Data, left.Size);
}

// The hash is kept beside the result, so that adding a missing key needs no second call of the
// hash.
struct Lookup {
  zmapentry* entry;
  uint64 hash;
};

// One guard covers the hash and all the comparisons, as either callback might call back into the
// map.
[[gnu::noinline]] Lookup lookUpWithCallbacks(const zmap* map, zbytesview key) {
  auto callback = table::enterCallback(map);
  uint64 hash = map->Hash(key, map->KeyUserData);
  auto matches = [&](zmapentry* entry) {
    return map->Equal(key, entry->key(map), map->KeyUserData);
  };
  return {table::find(map, hash, matches), hash};
}

inline Lookup lookUp(const zmap* map, zbytesview key) {
  // One custom function is enough to take the guarded path.
  if (map->Hash != defaultHash || map->Equal != defaultEqual) return lookUpWithCallbacks(map, key);
  uint64 hash = keyHash(key.Data, key.Size);
  auto matches = [&](zmapentry* entry) { return defaultEqual(key, entry->key(map), nullptr); };
  return {table::find(map, hash, matches), hash};
}

// Builds a complete entry but does not link it; that is left to table::insert. Null means that the
// size overflowed, memory ran out or init refused.
zmapentry* makeEntry(zmap* map, zbytesview key, uint64 hash, zmapinit init = nullptr,
                     ptr data = nullptr) {
  size_t size;
  // Adds up the same sum as sizeOf, but checks each step, since a huge key.Size could wrap round
  // to a small allocation.
  if (!addSizes(map->KeyOffset, key.Size, &size) || !addSizes(size, 1, &size)) return nullptr;
  zmapentry* entry = table::allocate(map, hash, size);
  if (!entry) return nullptr;
  entry->keySize = key.Size;
  // fill_n returns the end of the slot, which is where the key begins because KeyOffset is
  // ValueOffset + ValueSize. copy_n then returns the end of the key, where the zero byte goes.
  uint8* keyCopy = std::fill_n(entry->slot(map), map->ValueSize, 0);
  *std::copy_n(key.Data, key.Size, keyCopy) = 0;
  if (!init) return entry;

  // init sees the map's own copy of the key and a zeroed slot, with the guard up.
  auto callback = table::enterCallback(map);
  if (init(entry->key(map), entry->slot(map), data)) return entry;
  // Frees through the pointer that the entry holds to its allocation, not through the entry's own
  // address. Drop is not called, as init never accepted the value.
  zrtFree(entry->allocation);
  return nullptr;
}

zmapentry* findOrInit(zmap* map, zbytesview key, zmapinit init, ptr data, bool* added) {
  Lookup found = lookUp(map, key);
  zmapentry* entry = found.entry;
  if (!entry) {
    entry = table::insert(map, [&] { return makeEntry(map, key, found.hash, init, data); });
  }
  // True just for an entry that the lookup missed and that was then made; a failed insertion
  // reports false.
  setOptional(added, entry && !found.entry);
  return entry;
}

// An empty key is valid, even with null Data.
bool checkKey(zbytesview key) { return key.Data || key.Size == 0 || fail(ZERR_ARGUMENT); }

bool checkPointerValues(const zmap* map) {
  return map->ValueSize == sizeof(ptr) || fail(ZERR_STATE);
}

inline zmapentry* findToRead(const zmap* map, zbytesview key) {
  return checkReadable(map) && checkKey(key) ? lookUp(map, key).entry : nullptr;
}

zmapentry* findToChange(const zmap* map, zbytesview key) {
  return checkWritable(map) && checkKey(key) ? lookUp(map, key).entry : nullptr;
}

ptr slotOf(const zmap* map, zmapentry* entry) { return entry ? entry->slot(map) : nullptr; }

// Storing a value over itself returns early. Otherwise Drop would release the very value that is
// to stay. keepSamePointer extends this to an equal pointer held elsewhere, for zrtMapSetPtr.
bool store(zmap* map, zbytesview key, const void* value, bool keepSamePointer) {
  size_t size = map->ValueSize;
  auto [entry, hash] = lookUp(map, key);
  if (entry && (value == entry->slot(map) ||
                (keepSamePointer && pointerIn(value) == pointerIn(entry->slot(map))))) {
    return true;
  }
  // Tested before Drop or an insertion runs, so a refusal leaves the old value in place. memcpy
  // also needs ranges that do not overlap.
  if (table::overlapsTable(map, value, size) ||
      (entry && table::overlapsEntry(map, entry, value, size))) {
    return fail(ZERR_ARGUMENT);
  }
  if (!entry) {
    entry = table::insert(map, [&, hash = hash] { return makeEntry(map, key, hash); });
    if (!entry) return false;
  } else if (map->Drop) {
    dropPayload(map, entry);
  }
  // A replaced value keeps the key bytes that it was first added with, even if a custom Equal
  // matched a different spelling.
  std::memcpy(entry->slot(map), value, size);
  return true;
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

bool zrtMapInit(zmap* map, size_t valueSize) {
  return zrtMapInitAligned(map, valueSize, ZRT_MAP_ALIGNMENT_DEFAULT);
}

bool zrtMapInitAligned(zmap* map, size_t valueSize, size_t alignment) {
  if (!map) return fail(ZERR_ARGUMENT);
  size_t offset;
  // The map is written only after this succeeds. The fields not named in the initializer become
  // zero, so there is no Drop at first.
  if (!placeBehind(sizeof(zmapentry), valueSize, alignment, &offset)) return false;
  *map = {.ValueSize = valueSize,
          .ValueOffset = offset,
          .KeyOffset = offset + valueSize,
          .Alignment = alignment,
          .Version = 1,
          .Hash = defaultHash,
          .Equal = defaultEqual,
          .Flags = zmapentry::kReady};
  return true;
}

zmap* zrtMapCreate(size_t valueSize) { return createRecord(zrtMapInit)(valueSize); }

zmap* zrtMapCreateAligned(size_t valueSize, size_t alignment) {
  return createRecord(zrtMapInitAligned)(valueSize, alignment);
}

void zrtMapUnit(zmap* map) {
  if (map && checkWritable(map)) table::unit(map);
}

void zrtMapDestroy(zmap* map) { destroyRecord(zrtMapUnit, map); }

bool zrtMapSetKeyPolicy(zmap* map, zmaphash hash, zmapequal equal, ptr data) {
  // Entries are found by the hash they were stored under, so a new policy would lose those already
  // present.
  if (!table::checkEmpty(map)) return false;
  // Both functions or neither: a hash and an equality that disagree would miss keys. Two nulls
  // bring back the default policy and forget data.
  if (!hash != !equal) return fail(ZERR_ARGUMENT);
  map->Hash = hash ? hash : defaultHash;
  map->Equal = hash ? equal : defaultEqual;
  map->KeyUserData = hash ? data : nullptr;
  return true;
}

bool zrtMapSetDrop(zmap* map, zmapdrop drop, ptr data) {
  if (!table::checkEmpty(map)) return false;
  map->Drop = drop;
  map->DropUserData = data;
  return true;
}

void zrtMapClear(zmap* map) {
  if (checkWritable(map)) table::clear(map);
}

bool zrtMapReserve(zmap* map, size_t capacity) {
  return checkWritable(map) && table::reserve(map, capacity);
}

bool zrtMapTrim(zmap* map) { return checkWritable(map) && table::trim(map); }
size_t zrtMapCount(const zmap* map) { return checkReadable(map) ? map->Count : 0; }
size_t zrtMapCapacity(const zmap* map) { return checkReadable(map) ? map->Threshold : 0; }

ptr zrtMapGetOrAdd(zmap* map, zbytesview key, bool* added) {
  // Set first, so that added is false on the early returns as well.
  setOptional(added, false);
  if (!checkWritable(map) || !checkKey(key)) return nullptr;
  return slotOf(map, findOrInit(map, key, nullptr, nullptr, added));
}

ptr zrtMapGetOrInit(zmap* map, zbytesview key, zmapinit init, ptr data, bool* added) {
  setOptional(added, false);
  if (!checkWritable(map) || !checkKey(key)) return nullptr;
  if (!init) return fail(ZERR_ARGUMENT);
  return slotOf(map, findOrInit(map, key, init, data, added));
}

bool zrtMapSet(zmap* map, zbytesview key, const void* value) {
  if (!checkWritable(map) || !checkKey(key)) return false;
  return value ? store(map, key, value, false) : fail(ZERR_ARGUMENT);
}

ptr zrtMapGet(zmap* map, zbytesview key) { return slotOf(map, findToRead(map, key)); }

const void* zrtMapConstGet(const zmap* map, zbytesview key) {
  // The cast is sound because zrtMapGet just reads the map; it takes a mutable one for the sake of
  // the slot it returns.
  return zrtMapGet(const_cast<zmap*>(map), key);
}

bool zrtMapHas(const zmap* map, zbytesview key) { return zrtMapConstGet(map, key); }

bool zrtMapStoredKey(const zmap* map, zbytesview key, zbytesview* stored) {
  if (!stored) return fail(ZERR_ARGUMENT);
  // The view handed out lies in the entry itself, not in the caller's key, and is empty when the
  // key is missing.
  zmapentry* entry = findToRead(map, key);
  *stored = entry ? entry->key(map) : zbytesview{};
  return entry;
}

bool zrtMapRemove(zmap* map, zbytesview key) {
  zmapentry* entry = findToChange(map, key);
  if (entry) table::remove(map, entry);
  return entry;
}

bool zrtMapTake(zmap* map, zbytesview key, ptr value) {
  if (!value) return fail(ZERR_ARGUMENT);
  zmapentry* entry = findToChange(map, key);
  if (!entry) return false;
  // The output may not lie in any entry or in the table, since the copy would overwrite data that
  // the map still uses. A missing key returns before this and leaves the output untouched.
  if (table::overlapsAnything(map, value, map->ValueSize)) return fail(ZERR_ARGUMENT);
  std::memcpy(value, entry->slot(map), map->ValueSize);
  // erase does not call Drop: the value now belongs to the caller.
  table::erase(map, entry);
  return true;
}

bool zrtMapSetPtr(zmap* map, zbytesview key, ptr value) {
  return checkWritable(map) && checkPointerValues(map) && checkKey(key) &&
         store(map, key, &value, true);
}

ptr zrtMapGetPtr(const zmap* map, zbytesview key) {
  // A null map skips this test, which would read from it, and is left to the checks of the lookup.
  if (map && !checkPointerValues(map)) return nullptr;
  return pointerIn(zrtMapConstGet(map, key));
}

bool zrtMapTakePtr(zmap* map, zbytesview key, ptr* value) {
  if (!value) return fail(ZERR_ARGUMENT);
  bool readable = checkReadable(map);
  // Before the output is cleared, which would wipe the very value that it lies in.
  if (readable && table::overlapsAnything(map, value, sizeof *value)) return fail(ZERR_ARGUMENT);
  // From here on the output is written in every case, so a failed lookup does not leave an old
  // pointer in it.
  zmapentry* entry = readable && checkPointerValues(map) ? findToChange(map, key) : nullptr;
  *value = pointerIn(slotOf(map, entry));
  if (entry) table::erase(map, entry);
  return entry;
}

// The result counts the visit that stopped the walk: a visitor that returns false at the third
// entry gives 3.
size_t zrtMapVisit(zmap* map, zmapvisitor visitor, ptr data) {
  return table::visit(map, visitor, [&](zmapentry* entry) {
    return visitor(entry->key(map), entry->slot(map), data);
  });
}

bool zrtMapIterBegin(zmap* map, zmapiter* iterator) {
  return table::beginIteration(map, iterator, +1);
}

bool zrtMapIterRBegin(zmap* map, zmapiter* iterator) {
  return table::beginIteration(map, iterator, -1);
}

ptr zrtMapIterNext(zmapiter* iterator, zbytesview* key) {
  zmapentry* entry = table::nextEntry(iterator);
  // The iterator's Map is read only when there is an entry. At the end the key becomes an empty
  // view and the slot null.
  if (key) *key = entry ? entry->key(iterator->Map) : zbytesview{};
  return entry ? entry->slot(iterator->Map) : nullptr;
}

void zrtMapIterEnd(zmapiter* iterator) { setOptional(iterator, {}); }
