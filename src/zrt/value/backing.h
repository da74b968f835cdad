// The backing: a container's elements, shared by every shell and iterator that sees them.
//
// A backing changes only while one shell has it to itself. An edit therefore begins with `split`,
// which gives the shell a copy if it has to; whoever else holds the backing can read it from any
// thread. A backing owns one reference to each element.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/map.h"
#include "zrt/value/name.h"
#include "zrt/value/ordered_table.h"
#include "zrt/value/shell.h"

struct zvalueobjectownershipv1;

namespace zrt::value {

// Numbered like their value types.
enum class ContainerKind : uint8 {
  kArray = ZVALUE_ARRAY,
  kIntMap = ZVALUE_INT_MAP,
  kSet = ZVALUE_SET,
  kObject = ZVALUE_OBJECT,
};

}  // namespace zrt::value

struct zvaluebacking {
  explicit zvaluebacking(zrt::value::ContainerKind kind) : kind(kind) {}

  bool isShared() const { return count.value() > holds + 1; }

  zrt::RefCount count;
  int32 holds = 0;  // The part of `count` that a collector added, which is no sharing.
  union {
    const void* claim = nullptr;  // The token of a collector that is deciding about it.
    zvaluebacking* dyingParent;   // Once the count is gone: whose release goes on after this one.
  };
  const zrt::value::ContainerKind kind;
  bool finalizing = false;
  bool cleared = false;  // By a collector.
};

namespace zrt::value {

using Backing = zvaluebacking;

struct ArrayBacking : Backing {
  ArrayBacking() : Backing(ContainerKind::kArray) {}
  Vector<zvalue*> items;
};

// Of zvalue*. It has no capacity, and does nothing to get some.
struct IntMap : zintmap {
  IntMap() : zintmap{} {}
  IntMap(const IntMap&) = delete;
  ~IntMap() { zrtIntMapUnit(this); }

  size_t size() const { return zrtIntMapCount(this); }
  size_t capacity() const { return 0; }
  bool reserve(size_t) { return true; }
  bool trim() {
    zrtIntMapTrim(this, 0);
    return true;
  }
};

struct IntMapBacking : Backing {
  IntMapBacking() : Backing(ContainerKind::kIntMap) {}
  IntMap map;
};

struct Element {
  uint64 hash() const { return valueHash; }
  uint64 valueHash;
  zvalue* value;
};

struct SetBacking : Backing {
  SetBacking() : Backing(ContainerKind::kSet) {}
  OrderedTable<Element> elements;
};

struct Member {
  uint64 hash() const { return name->hash(); }
  zvalue* value;  // First, so that its address is the member's.
  Name* name;
};

// A caller's data. With a `release` it is owned.
struct Context {
  void* data = nullptr;
  zrtownershiptrace trace = nullptr;
  zvalueobjectfinalizerrelease release = nullptr;
};

// Shared by all backings that descend from the object it was bound to.
struct Lifetime {
  RefCount count;
  Context context;
  const zvalueobjectownershipv1* policy = nullptr;  // Certifies all those backings.
  bool cleared = false;                             // This and the claim belong to a collector.
  const void* claim = nullptr;
};

struct ObjectBacking : Backing {
  ObjectBacking() : Backing(ContainerKind::kObject) {}

  Member* find(std::string_view name, uint64 hash) const {
    return members.find(hash, [&](const Member& member) { return member.name->is(name); });
  }

  const zvalueobjectownershipv1* policy() const { return lifetime ? lifetime->policy : nullptr; }

  bool lifo = false;            // Releases its values last to first.
  bool pending = false;         // Its construction isn't committed, so the finalizer won't run.
  bool finalizerBound = false;  // For good: such a backing is never copied.
  OrderedTable<Member> members;
  Lifetime* lifetime = nullptr;
  zvalueobjectfinalizer finalizer = nullptr;  // Cleared before it runs.
  Context finalizerContext;

  // Only under a policy.
  zvalueidentityhash certifiedHash = nullptr;
  zvalueidentityequal certifiedEqual = nullptr;
  zvalue* claimedShell = nullptr;  // The one that a collector will lend to the finalizer.
};

// Disarms an object's finalizer for good, and marks object and shell while it runs.
class Finalizing {
 public:
  Finalizing(ObjectBacking& object, zvalue* shell) : object_(object), shell_(shell) {
    object.finalizer = nullptr;
    object.finalizing = true;
    shell->flags |= zvalue::kFinalizing;
  }
  Finalizing(const Finalizing&) = delete;
  ~Finalizing() {
    object_.finalizing = false;
    shell_->flags &= ~zvalue::kFinalizing;
  }

 private:
  ObjectBacking& object_;
  zvalue* shell_;
};

inline Vector<zvalue*>& itemsOf(Backing* array) { return static_cast<ArrayBacking*>(array)->items; }
inline IntMap* intMapOf(Backing* map) { return &static_cast<IntMapBacking*>(map)->map; }
inline OrderedTable<Element>& elementsOf(Backing* set) {
  return static_cast<SetBacking*>(set)->elements;
}
inline ObjectBacking& objectOf(Backing* object) { return *static_cast<ObjectBacking*>(object); }

// Calls `use` with what holds the elements. All four have size, capacity, reserve and trim.
template <class Use>
auto withElements(Backing* backing, Use use) {
  switch (backing->kind) {
    case ContainerKind::kArray:
      return use(itemsOf(backing));
    case ContainerKind::kIntMap:
      return use(*intMapOf(backing));
    case ContainerKind::kSet:
      return use(elementsOf(backing));
    case ContainerKind::kObject:
      return use(objectOf(backing).members);
  }
  __builtin_unreachable();
}

inline size_t countOf(Backing* backing) {
  return withElements(backing, [](auto& elements) -> size_t { return elements.size(); });
}
inline bool reserve(Backing* backing, size_t count) {
  return withElements(backing, [&](auto& elements) { return elements.reserve(count); });
}

// A place between two elements. A new one stands before the first.
struct Position {
  size_t index = 0;
  int64 key = 0;  // In an integer map, that of the element passed last.
};

// A long array's items are fetched into the cache so many steps before a walk comes to them.
inline constexpr size_t kLookAhead = 16;

zvalue* nextInIntMap(Backing* map, Position& position);

// The element after `position`, which moves past it, and its key. Null at the end.
inline zvalue* nextElement(Backing* backing, Position& position, zvaluekey& key) {
  switch (backing->kind) {
    case ContainerKind::kArray:
      if (position.index >= itemsOf(backing).size()) return nullptr;
      if (position.index + kLookAhead < itemsOf(backing).size()) {
        __builtin_prefetch(itemsOf(backing)[position.index + kLookAhead]);
      }
      key.Type = ZVALUE_KEY_INDEX;
      key.Index = position.index;
      return itemsOf(backing)[position.index++];
    case ContainerKind::kObject: {
      Member* member = objectOf(backing).members.next(position.index);
      if (!member) return nullptr;
      key.Type = ZVALUE_KEY_STRING;
      key.String = strView(member->name->text());
      return member->value;
    }
    case ContainerKind::kSet: {
      Element* element = elementsOf(backing).next(position.index);
      key.Type = ZVALUE_KEY_NONE;
      return element ? element->value : nullptr;
    }
    case ContainerKind::kIntMap: {
      zvalue* value = nextInIntMap(backing, position);
      if (!value) return nullptr;
      key.Type = ZVALUE_KEY_INT;
      key.Integer = position.key;
      return value;
    }
  }
  __builtin_unreachable();
}

inline zvalue* nextElement(Backing* backing, Position& position) {
  zvaluekey ignored;
  return nextElement(backing, position, ignored);
}

// The member of an object that `nextElement` returned last.
inline Member& passedMember(Backing* object, Position position) {
  return objectOf(object).members[position.index - 1];
}

// Adds `value` to an array, a map or an object under the key of `source`'s element just before
// `position`, which must be new there. Takes the reference on success.
bool addLike(Backing* target, Backing* source, Position position, zvalue* value);

// The value that a map or object has under the key of `source`'s element just before `position`.
zvalue** findLike(Backing* target, Backing* source, Position position);

zvalue* newContainer(zvaluetype kind);
// An empty container with the bindings of `model`, but never its finalizer.
zvalue* newContainerLike(const zvalue* model);
// A second shell on the same backing.
zvalue* shallowClone(const zvalue* container);

bool unshare(zvalue* container);
// Makes the container's backing its own. Elements keep their indices and entry numbers.
inline bool split(zvalue* container) {
  return !container->backing->isShared() || unshare(container);
}

// For a reference that no shell holds.
void releaseBacking(Backing* backing);
// The same for a collector's, which may outlast every shell of an object that has a finalizer.
void releaseHold(Backing* backing);
// Takes the finalizer's context and the lifetime from an object, and releases them.
void releaseContexts(ObjectBacking& object);
void releaseLifetime(Lifetime* lifetime);
// Empties a backing that isn't shared, and keeps its memory.
void releaseElements(Backing* backing);

}  // namespace zrt::value
