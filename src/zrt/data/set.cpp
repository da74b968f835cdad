// Items on the shared hash table. The default callbacks are recognised by their addresses and run
// inline, without the flag that guards callbacks; their user data is the set itself.
#include "zrt/data/set.h"

#include "zrt/core/hash.h"

static_assert(sizeof(zsetentry) == 40);

namespace zrt::data {
namespace {

using table::checkReadable;
using table::checkWritable;

size_t itemSizeOf(const void* set) { return static_cast<const zset*>(set)->ItemSize; }

uint64 defaultHash(const void* item, ptr set) { return keyHash(item, itemSizeOf(set)); }

bool defaultEqual(const void* left, const void* right, ptr set) {
  return equalBytes(static_cast<cbytes>(left), static_cast<cbytes>(right), itemSizeOf(set));
}

bool defaultCopy(ptr target, const void* source, ptr set) {
  std::memcpy(target, source, itemSizeOf(set));
  return true;
}

bool hasOwnPolicy(const zset* set) { return set->Hash != defaultHash; }
bool hasOwnLifecycle(const zset* set) { return set->Copy != defaultCopy; }

uint64 hashItem(const zset* set, const void* item) {
  if (!hasOwnPolicy(set)) return defaultHash(item, set->KeyUserData);
  auto callback = table::enterCallback(set);
  return set->Hash(item, set->KeyUserData);
}

bool holds(const zset* set, zsetentry* entry, const void* item) {
  if (!hasOwnPolicy(set)) return defaultEqual(item, entry->item(set), set->KeyUserData);
  auto callback = table::enterCallback(set);
  return set->Equal(item, entry->item(set), set->KeyUserData);
}

zsetentry* allocateZeroed(const zset* set, uint64 hash) {
  zsetentry* entry = table::allocate(set, hash, set->ItemOffset + set->ItemSize);
  if (entry) std::memset(entry->item(set), 0, set->ItemSize);
  return entry;
}

bool runCopier(zset* set, zsetentry* entry, const void* item) {
  auto callback = table::enterCallback(set);
  return set->Copy(entry->item(set), item, set->LifecycleUserData);
}

bool checkProbe(const zset* set, const void* item) {
  return (item && !table::overlapsTable(set, item, set->ItemSize)) || fail(ZERR_ARGUMENT);
}

zsetentry* findProbe(const zset* set, const void* item) {
  return checkProbe(set, item) ? findItem(set, item, hashItem(set, item)) : nullptr;
}

}  // namespace

zsetentry* findItem(const zset* set, const void* item, uint64 hash) {
  return table::find(set, hash, [&](zsetentry* entry) { return holds(set, entry, item); });
}

zsetentry* copyItem(zset* set, const void* item, uint64 hash) {
  zsetentry* entry = allocateZeroed(set, hash);
  if (!entry) return nullptr;
  if (!hasOwnLifecycle(set)) {
    defaultCopy(entry->item(set), item, set);
  } else if (!runCopier(set, entry, item)) {
    zrtFree(entry->allocation);
    return nullptr;
  } else if (hashItem(set, entry->item(set)) != hash || !holds(set, entry, item)) {
    table::release(set, entry);
    return fail(ZERR_STATE);
  }
  return entry;
}

bool areAlike(const zset* left, const zset* right) {
  return left->ItemSize == right->ItemSize && left->Alignment == right->Alignment &&
         left->Hash == right->Hash && left->Equal == right->Equal && left->Copy == right->Copy &&
         left->Drop == right->Drop &&
         (!hasOwnPolicy(left) || left->KeyUserData == right->KeyUserData) &&
         (!hasOwnLifecycle(left) || left->LifecycleUserData == right->LifecycleUserData);
}

zset* createAlike(const zset* model) {
  zset* set = zrtSetCreateAligned(model->ItemSize, model->Alignment);
  if (set && hasOwnPolicy(model)) {
    zrtSetSetKeyPolicy(set, model->Hash, model->Equal, model->KeyUserData);
  }
  if (set && hasOwnLifecycle(model)) {
    zrtSetSetLifecycle(set, model->Copy, model->Drop, model->LifecycleUserData);
  }
  return set;
}

}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

bool isSound(const zset* set) {
  return (set->Flags & ~0xEu) == zsetentry::kReady &&
         isPlacedBehind(sizeof(zsetentry), set->ItemSize, set->Alignment, set->ItemOffset) &&
         (hasOwnPolicy(set) ? set->Hash && set->Equal && set->Equal != defaultEqual
                            : set->Equal == defaultEqual && set->KeyUserData == set) &&
         (hasOwnLifecycle(set) ? set->Copy && set->Drop
                               : !set->Drop && set->LifecycleUserData == set);
}

bool zrtSetInit(zset* set, size_t itemSize) {
  return zrtSetInitAligned(set, itemSize, ZRT_SET_ALIGNMENT_DEFAULT);
}

bool zrtSetInitAligned(zset* set, size_t itemSize, size_t alignment) {
  if (!set) return fail(ZERR_ARGUMENT);
  size_t offset;
  if (!placeBehind(sizeof(zsetentry), itemSize, alignment, &offset)) return false;
  *set = {.ItemSize = itemSize,
          .ItemOffset = offset,
          .Alignment = alignment,
          .Version = 1,
          .Hash = defaultHash,
          .Equal = defaultEqual,
          .Copy = defaultCopy,
          .KeyUserData = set,
          .LifecycleUserData = set,
          .Flags = zsetentry::kReady};
  return true;
}

zset* zrtSetCreate(size_t itemSize) {
  return zrtSetCreateAligned(itemSize, ZRT_SET_ALIGNMENT_DEFAULT);
}

zset* zrtSetCreateAligned(size_t itemSize, size_t alignment) {
  zset* set = createRecord(zrtSetInitAligned)(itemSize, alignment);
  if (set) set->Flags |= zsetentry::kCreated;
  return set;
}

void zrtSetUnit(zset* set) {
  if (set && checkWritable(set)) table::unit(set);
}

void zrtSetDestroy(zset* set) {
  if (set && set->Flags & zsetentry::kCreated) return destroyRecord(zrtSetUnit, set);
  zrtSetUnit(set);
}

bool zrtSetSetKeyPolicy(zset* set, zsethash hash, zsetequal equal, ptr data) {
  if (!table::checkEmpty(set)) return false;
  if (!hash != !equal) return fail(ZERR_ARGUMENT);
  set->Hash = hash ? hash : defaultHash;
  set->Equal = hash ? equal : defaultEqual;
  set->KeyUserData = hash ? data : set;
  return true;
}

bool zrtSetSetLifecycle(zset* set, zsetcopy copy, zsetdrop drop, ptr data) {
  if (!table::checkEmpty(set)) return false;
  if (!copy != !drop) return fail(ZERR_ARGUMENT);
  set->Copy = copy ? copy : defaultCopy;
  set->Drop = drop;
  set->LifecycleUserData = copy ? data : set;
  return true;
}

void zrtSetClear(zset* set) {
  if (checkWritable(set)) table::clear(set);
}

bool zrtSetReserve(zset* set, size_t capacity) {
  return checkWritable(set) && table::reserve(set, capacity);
}

bool zrtSetTrim(zset* set) { return checkWritable(set) && table::trim(set); }
size_t zrtSetCount(const zset* set) { return checkReadable(set) ? set->Count : 0; }
size_t zrtSetCapacity(const zset* set) { return checkReadable(set) ? set->Threshold : 0; }

const void* zrtSetGetOrAdd(zset* set, const void* item, bool* added) {
  setOptional(added, false);
  if (!checkWritable(set) || !checkProbe(set, item)) return nullptr;
  uint64 hash = hashItem(set, item);
  zsetentry* entry = findItem(set, item, hash);
  if (!entry) {
    if (!(entry = table::insert(set, [&] { return copyItem(set, item, hash); }))) return nullptr;
    setOptional(added, true);
  }
  return entry->item(set);
}

bool zrtSetAdd(zset* set, const void* item) { return zrtSetGetOrAdd(set, item, nullptr); }

const void* zrtSetGet(const zset* set, const void* item) {
  zsetentry* entry = checkReadable(set) ? findProbe(set, item) : nullptr;
  return entry ? entry->item(set) : nullptr;
}

bool zrtSetHas(const zset* set, const void* item) { return zrtSetGet(set, item); }

bool zrtSetRemove(zset* set, const void* item) {
  zsetentry* entry = checkWritable(set) ? findProbe(set, item) : nullptr;
  if (entry) table::remove(set, entry);
  return entry;
}

bool zrtSetTake(zset* set, const void* item, ptr value) {
  if (!checkWritable(set)) return false;
  if (!value) return fail(ZERR_ARGUMENT);
  zsetentry* entry = findProbe(set, item);
  if (!entry) return false;
  if (table::overlapsAnything(set, value, set->ItemSize)) return fail(ZERR_ARGUMENT);
  std::memcpy(value, entry->item(set), set->ItemSize);
  table::erase(set, entry);
  return true;
}

size_t zrtSetVisit(zset* set, zsetvisitor visitor, ptr data) {
  return table::visit(set, visitor,
                      [&](zsetentry* entry) { return visitor(entry->item(set), data); });
}

bool zrtSetIterBegin(const zset* set, zsetiter* iterator) {
  return table::beginIteration(set, iterator, +1);
}

bool zrtSetIterRBegin(const zset* set, zsetiter* iterator) {
  return table::beginIteration(set, iterator, -1);
}

const void* zrtSetIterNext(zsetiter* iterator) {
  zsetentry* entry = table::nextEntry(iterator);
  return entry ? entry->item(iterator->Set) : nullptr;
}

void zrtSetIterEnd(zsetiter* iterator) { setOptional(iterator, {}); }
