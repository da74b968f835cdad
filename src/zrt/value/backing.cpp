// Making and copying backings, and the operations that all four containers have.
#include "zrt/value/backing.h"

namespace zrt::value {
namespace {

Backing* newIntMapBacking() {
  Owned<IntMapBacking> backing(new (onHeap()) IntMapBacking);
  // The slots hold pointers to values, which nextInIntMap and findLike rely on when they cast
  // them.
  if (!backing || !zrtIntMapInitAligned(&backing->map, sizeof(zvalue*), alignof(zvalue*))) {
    return nullptr;
  }
  return backing.release();
}

// The kind must be one of the four. newContainer casts to it unchecked, and any other value is
// undefined behavior.
Backing* newBacking(ContainerKind kind) {
  switch (kind) {
    case ContainerKind::kArray:
      return new (onHeap()) ArrayBacking;
    case ContainerKind::kIntMap:
      return newIntMapBacking();
    case ContainerKind::kSet:
      return new (onHeap()) SetBacking;
    case ContainerKind::kObject:
      return new (onHeap()) ObjectBacking;
  }
  __builtin_unreachable();
}

// Covers what belongs to the shell. What an object keeps in its backing is copied by
// newContainerLike.
void inheritBindings(zvalue* copy, const zvalue* model) {
  copy->typeId = model->typeId;
  identityOf(copy) = identityOf(model);
}

// Copies the block as it is, so that entries keep their numbers, and then takes the references.
template <class Entry>
bool copyTable(OrderedTable<Entry>& copy, const OrderedTable<Entry>& source) {
  // At this point the copy has pointers but no references of its own.
  if (!copy.copy(source)) return false;
  bool retained = true;
  for (size_t number = 0; Entry* entry = copy.next(number);) {
    retained = retained && retain(entry->value);
    if (!retained) {
      // After one failure the rest is erased as well, for the copy would otherwise release what it
      // never retained. If the second of three fails, the first stays, with its reference, and the
      // other two go.
      copy.erase(*entry);
    } else if constexpr (std::is_same_v<Entry, Member>) {
      entry->name->retain();
    }
  }
  return retained;
}

bool copyOneByOne(Backing* copy, Backing* source) {
  if (!reserve(copy, countOf(source))) return false;
  for (Position position; zvalue* element = nextElement(source, position);) {
    // Holds the new reference until addLike has taken it, so a failure gives it back.
    ValuePtr shared(retain(element));
    if (!shared || !addLike(copy, source, position, element)) return false;
    shared.release();
  }
  return true;
}

// Sets and objects are copied as a block because a position in them is an entry number, which gaps
// would shift. Arrays and integer maps are found again by index or key.
bool copyElements(Backing* copy, Backing* source) {
  switch (source->kind) {
    case ContainerKind::kSet:
      return copyTable(elementsOf(copy), elementsOf(source));
    case ContainerKind::kObject:
      return copyTable(objectOf(copy).members, objectOf(source).members);
    case ContainerKind::kArray:
    case ContainerKind::kIntMap:
      return copyOneByOne(copy, source);
  }
  __builtin_unreachable();
}

// Fails for an integer map, which has no capacity.
bool checkSized(const zvalue* container) {
  return checkContainer(container) && (container->kind != ZVALUE_INT_MAP || fail(ZERR_UNSUPPORTED));
}

size_t capacityOf(Backing* backing) {
  return withElements(backing, [](auto& elements) { return elements.capacity(); });
}

}  // namespace

zvalue* nextInIntMap(Backing* map, Position& position) {
  int64 key;
  // The index tells only whether the walk has begun, as 0 is a valid key. Each later step looks
  // for the first key above the last one: with keys 2 and 5 it yields 2, then 5, then null.
  ptr slot = position.index == 0 ? zrtIntMapFirst(intMapOf(map), &key)
                                 : zrtIntMapUpperBound(intMapOf(map), position.key, &key);
  // The position stays put at the end, so asking again gives null again.
  if (!slot) return nullptr;
  position = {position.index + 1, key};
  return *static_cast<zvalue**>(slot);
}

// Not for a set, which would be treated as an object here.
bool addLike(Backing* target, Backing* source, Position position, zvalue* value) {
  if (target->kind == ContainerKind::kArray) return itemsOf(target).push(value);
  if (target->kind == ContainerKind::kIntMap) {
    return zrtIntMapSetPtr(intMapOf(target), position.key, value);
  }
  OrderedTable<Member>& members = objectOf(target).members;
  // Room is made before the name is retained, so a failure leaves nothing to undo.
  if (!members.makeRoom()) return false;
  members.append({value, passedMember(source, position).name->retain()});
  return true;
}

// Both backings must be of the same kind, map or object. The result points at the target's slot,
// and is null if the key isn't there.
zvalue** findLike(Backing* target, Backing* source, Position position) {
  if (target->kind == ContainerKind::kIntMap) {
    return static_cast<zvalue**>(zrtIntMapGet(intMapOf(target), position.key));
  }
  const Name* name = passedMember(source, position).name;
  // Searches by the name's text and its stored hash, since the two objects needn't share the Name
  // itself.
  Member* member = objectOf(target).find(name->text(), name->hash());
  return member ? &member->value : nullptr;
}

zvalue* newContainer(zvaluetype kind) {
  Owned<ContainerShell> shell(new (onHeap()) ContainerShell(kind));
  return shell && (shell->backing = newBacking(ContainerKind(kind))) ? shell.release() : nullptr;
}

zvalue* newContainerLike(const zvalue* model) {
  zvalue* container = newContainer(zvaluetype(model->kind));
  if (!container) return nullptr;
  inheritBindings(container, model);
  if (model->kind == ZVALUE_OBJECT) {
    ObjectBacking &object = objectOf(container->backing), &original = objectOf(model->backing);
    object.lifo = original.lifo;
    // A model with a finalizer bound doesn't pass this on, as the new object has no finalizer to
    // hold back.
    object.pending = original.pending && !original.finalizerBound;
    object.lifetime = original.lifetime;
    // Each object backing owns one count of the lifetime it points to.
    if (object.lifetime) object.lifetime->count.retain();
    object.certifiedHash = original.certifiedHash;
    object.certifiedEqual = original.certifiedEqual;
  }
  return container;
}

zvalue* shallowClone(const zvalue* container) {
  Owned<ContainerShell> shell(new (onHeap()) ContainerShell(zvaluetype(container->kind)));
  if (!shell) return nullptr;
  // The shell gets the backing only once it has a count for it, so a failure here can't release a
  // count that belongs to someone else.
  if (!container->backing->count.tryRetain()) return fail(ZERR_STATE);
  shell->backing = container->backing;
  inheritBindings(shell.get(), container);
  return shell.release();
}

bool unshare(zvalue* container) {
  // The finalizer stays with its one backing, so a shared object that has one can't be edited.
  if (container->kind == ZVALUE_OBJECT && objectOf(container->backing).finalizerBound) {
    return fail(ZERR_STATE);
  }
  ValuePtr copy(newContainerLike(container));
  if (!copy || !copyElements(copy->backing, container->backing)) return false;
  // The container keeps its address and gets the new backing. The temporary shell leaves with the
  // old one and drops the container's count on it. Until here a failure changes nothing.
  std::swap(container->backing, copy->backing);
  return true;
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueArray() { return newContainer(ZVALUE_ARRAY); }
zvalue* zrtValueIntMap() { return newContainer(ZVALUE_INT_MAP); }
zvalue* zrtValueSet() { return newContainer(ZVALUE_SET); }
zvalue* zrtValueObject() { return newContainer(ZVALUE_OBJECT); }

zvalue* zrtValueObjectLifo() {
  zvalue* object = zrtValueObject();
  if (object) objectOf(object->backing).lifo = true;
  return object;
}

size_t zrtValueCount(const zvalue* container) {
  // A value that is no container also gives 0, so the result alone doesn't tell it from an empty
  // one.
  return checkContainer(container) ? countOf(container->backing) : 0;
}

size_t zrtValueCapacity(const zvalue* container) {
  return checkSized(container) ? capacityOf(container->backing) : 0;
}

bool zrtValueReserve(zvalue* container, size_t count) {
  MutationScope scope;
  if (!checkSized(container)) return false;
  // Room that is already there is no change, so a shared backing isn't copied for it. Growing is
  // one, and splits first.
  return count <= capacityOf(container->backing) ||
         (split(container) && reserve(container->backing, count));
}

bool zrtValueTrim(zvalue* container) {
  MutationScope scope;
  if (!checkContainer(container) || !split(container)) return false;
  return withElements(container->backing, [](auto& elements) { return elements.trim(); });
}

bool zrtValueClear(zvalue* container) {
  MutationScope scope;
  if (!checkContainer(container)) return false;
  // An empty container is left alone, even if its backing is shared.
  if (countOf(container->backing) == 0) return true;
  // releaseElements needs a backing of its own; the other holders keep their elements.
  if (!split(container)) return false;
  // Releasing elements can run finalizers that come back to this container while it is half empty.
  BusyMark busy(container);
  releaseElements(container->backing);
  return true;
}
