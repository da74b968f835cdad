// Integer maps and objects. They differ only in their keys, so each operation is written once, over
// a key that knows how to find, add and take out its entry.
#include "zrt/value/edit.h"

namespace zrt::value {
namespace {

// Like NameKey, offers check, find, add and erase to the operations below. The slot that find
// returns points into the map's backing, so it is good only until that backing is changed or
// replaced.
struct IntKey {
  bool check(const zvalue* map) const { return checkKind(map, ZVALUE_INT_MAP); }

  zvalue** find(const zvalue* map) const {
    return static_cast<zvalue**>(zrtIntMapGet(intMapOf(map->backing), key));
  }

  bool add(zvalue* map, zvalue* item) const {
    return zrtIntMapSetPtr(intMapOf(map->backing), key, item);
  }

  void erase(zvalue* map, zvalue**) const { zrtIntMapRemove(intMapOf(map->backing), key); }

  int64 key;
};

struct NameKey {
  // The hash is computed once and serves each lookup and a new entry. An invalid name gets 0,
  // which is never looked up, because check has to succeed before find is called.
  NameKey(zstrview name) : name(name), hash(isValid(name) ? hashText(asText(name)) : 0) {}

  bool check(const zvalue* object) const {
    return checkKind(object, ZVALUE_OBJECT) && (isValid(name) || fail(ZERR_ARGUMENT));
  }

  zvalue** find(const zvalue* object) const {
    Member* member = objectOf(object->backing).find(asText(name), hash);
    return member ? &member->value : nullptr;
  }

  bool add(zvalue* object, zvalue* item) const {
    OrderedTable<Member>& members = objectOf(object->backing).members;
    // Room comes first, then the name, so that the append has nothing left to fail on and no name
    // is created without a place to go.
    Name* copy = members.makeRoom() ? Name::create(asText(name), hash) : nullptr;
    if (copy) members.append({item, copy});
    return copy;
  }

  // The slot is the address of the member's value, so the cast needs value to remain the first
  // field of Member. The name is saved before its entry goes and released after. The item isn't
  // released: it belongs to the caller from here on.
  void erase(zvalue* object, zvalue** slot) const {
    auto member = reinterpret_cast<Member*>(slot);
    Name* stored = member->name;
    objectOf(object->backing).members.erase(*member);
    stored->release();
  }

  zstrview name;
  uint64 hash;
};

// Returns the map's own reference, not a new one. Null stands for both a failed check and an
// absent key.
zvalue* get(const zvalue* map, auto key) {
  zvalue** slot = key.check(map) ? key.find(map) : nullptr;
  return slot ? *slot : nullptr;
}

zvalue* edit(zvalue* map, auto key) {
  MutationScope scope;
  zvalue* child = get(map, key);
  // Splitting may give the map a new backing, so the slot is looked up again afterwards. Keys that
  // are absent and items that aren't containers are turned away first, which spares the map a
  // needless split.
  return child && checkContainer(child) && split(map) ? makeEditable(*key.find(map)) : nullptr;
}

// On success the map has taken over the caller's reference to the item.
template <class Key>
bool set(zvalue* map, Key key, zvalue* item) {
  if (!key.check(map)) return false;
  zvalue** present = key.find(map);
  // The item is already there, so the map holds a reference and the extra one is dropped. Nothing
  // is split.
  if (present && *present == item) return discard(map, item);
  if (!prepareInsert(map, item)) return false;
  // prepareInsert may have changed the backing, so present now tells only that the key exists, and
  // the slot is found anew. The old item is discarded after the new one is in place.
  return present ? discard(map, std::exchange(*key.find(map), item)) : key.add(map, item);
}

// Moves the map's reference to the caller without releasing it. It opens no MutationScope, so its
// callers must.
zvalue* takeOut(zvalue* map, auto key) {
  zvalue* item = get(map, key);
  if (!item || !split(map)) return nullptr;
  key.erase(map, key.find(map));
  return item;
}

zvalue* take(zvalue* map, auto key) {
  MutationScope scope;
  return takeOut(map, key);
}

// False for an absent key too. The scope also covers the discard of the item.
bool remove(zvalue* map, auto key) {
  MutationScope scope;
  zvalue* item = takeOut(map, key);
  return item && discard(map, item);
}

// `target` with the entries of `source` that it lacks and, on request, those that it has.
ValuePtr merged(const zvalue* target, Backing* source, size_t missing, bool replace) {
  ValuePtr result(shallowClone(target));
  // The clone needs a backing of its own before it is changed, and the target stays as it was if a
  // later step fails.
  if (!result || !split(result.get())) return nullptr;
  Backing* backing = result->backing;
  if (!reserve(backing, countOf(backing) + missing)) return nullptr;
  for (Position position; zvalue* item = nextElement(source, position);) {
    zvalue** slot = findLike(backing, source, position);
    if (slot && !replace) continue;
    // The reference is held here until the entry is stored, so that a failed addLike gives it
    // back.
    ValuePtr reference(retain(item));
    if (!reference || (!slot && !addLike(backing, source, position, item))) return nullptr;
    if (slot) release(std::exchange(*slot, item));
    reference.release();
  }
  return result;
}

// Goes over the source twice: once to count and detect conflicts, then in merged to build the
// result, which is installed as a whole. With {1:a, 2:b} and {2:c, 3:d} one key is missing and one
// differs. Replacing gives {1:a, 2:c, 3:d}, while keeping gives {1:a, 2:b, 3:d}.
bool merge(zvalue* target, const zvalue* source, zvaluetype kind, zvaluemergepolicy policy) {
  MutationScope scope;
  if (!checkKinds(target, source, kind)) return false;
  // The cast turns negative values into large ones, so one comparison covers both ends.
  if (uint32(policy) > ZVALUE_MERGE_ERROR) return fail(ZERR_ARGUMENT);
  if (countOf(source->backing) == 0) return true;
  // An object's backing carries more than its members, so only a map can adopt the source's.
  if (kind == ZVALUE_INT_MAP && countOf(target->backing) == 0) {
    return install(target, ValuePtr(shallowClone(source)));
  }

  const bool replace = policy == ZVALUE_MERGE_REPLACE;
  size_t missing = 0;
  bool differs = false;
  for (Position position; zvalue* item = nextElement(source->backing, position);) {
    zvalue** slot = findLike(target->backing, source->backing, position);
    // Any shared key fails under this policy, even with the same item, and before the target is
    // touched.
    if (slot && policy == ZVALUE_MERGE_ERROR) return fail(ZERR_EXISTS);
    missing += !slot;
    differs |= slot && *slot != item;
  }
  // Nothing would change, so no copy is made. This also covers merging a map with itself, unless
  // the policy makes shared keys an error.
  if (missing == 0 && !(replace && differs)) return true;
  return install(target, merged(target, source->backing, missing, replace));
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueIntMapGet(const zvalue* map, int64 key) { return get(map, IntKey{key}); }
bool zrtValueIntMapHas(const zvalue* map, int64 key) { return get(map, IntKey{key}); }
zvalue* zrtValueIntMapEdit(zvalue* map, int64 key) { return edit(map, IntKey{key}); }
bool zrtValueIntMapRemove(zvalue* map, int64 key) { return remove(map, IntKey{key}); }
zvalue* zrtValueIntMapTake(zvalue* map, int64 key) { return take(map, IntKey{key}); }

bool zrtValueIntMapSet(zvalue* map, int64 key, const zvalue* item) {
  return insertRetained<set<IntKey>>(map, item, IntKey{key});
}
bool zrtValueIntMapSetTake(zvalue* map, int64 key, zvalue** item) {
  return insertTaken<set<IntKey>>(map, item, IntKey{key});
}
bool zrtValueIntMapSetNew(zvalue* map, int64 key, zvalue* item) {
  return insertNew<set<IntKey>>(map, item, IntKey{key});
}

bool zrtValueIntMapMerge(zvalue* target, const zvalue* source, zvaluemergepolicy policy) {
  return merge(target, source, ZVALUE_INT_MAP, policy);
}

size_t zrtValueIntMapTrim(zvalue* map, size_t keptPages) {
  MutationScope scope;
  // Trimming changes the backing, so it is split first. A result of 0 may also mean failure.
  if (!checkKind(map, ZVALUE_INT_MAP) || !split(map)) return 0;
  return zrtIntMapTrim(intMapOf(map->backing), keptPages);
}

zvalue* zrtValueObjectGet(const zvalue* object, zstrview key) { return get(object, NameKey(key)); }
bool zrtValueObjectHas(const zvalue* object, zstrview key) { return get(object, NameKey(key)); }
zvalue* zrtValueObjectEdit(zvalue* object, zstrview key) { return edit(object, NameKey(key)); }
bool zrtValueObjectRemove(zvalue* object, zstrview key) { return remove(object, NameKey(key)); }
zvalue* zrtValueObjectTake(zvalue* object, zstrview key) { return take(object, NameKey(key)); }

bool zrtValueObjectSet(zvalue* object, zstrview key, const zvalue* item) {
  return insertRetained<set<NameKey>>(object, item, NameKey(key));
}
bool zrtValueObjectSetTake(zvalue* object, zstrview key, zvalue** item) {
  return insertTaken<set<NameKey>>(object, item, NameKey(key));
}
bool zrtValueObjectSetNew(zvalue* object, zstrview key, zvalue* item) {
  return insertNew<set<NameKey>>(object, item, NameKey(key));
}

bool zrtValueObjectMerge(zvalue* target, const zvalue* source, zvaluemergepolicy policy) {
  return merge(target, source, ZVALUE_OBJECT, policy);
}

// The item and the key's text both remain the object's. The key is optional, and the view given
// for it points into the member's name.
zvalue* zrtValueObjectAt(const zvalue* object, size_t index, zstrview* key) {
  if (!checkKind(object, ZVALUE_OBJECT) || (key && !checkOutput(object, key))) return nullptr;
  const OrderedTable<Member>& members = objectOf(object->backing).members;
  if (index >= members.size()) return fail(ZERR_RANGE);
  const Member& member = members.at(index);
  if (key) *key = strView(member.name->text());
  return member.value;
}
