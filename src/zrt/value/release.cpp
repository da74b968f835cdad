// The end of a value.
//
// Containers may nest without bound, so their release can neither recurse nor allocate. The dead
// backings form the stack themselves, each pointing at the one it was found in. Elements go depth
// first and in their container's order, as they would by recursion.
#include "zrt/value/backing.h"

namespace zrt::value {
namespace {

// Runs the finalizer of an object whose last reference `shell` held. Returns whether the backing is
// dead afterwards: an iterator that the finalizer began keeps it alive.
bool finalize(ObjectBacking& object, zvalue* shell) {
  zvalueobjectfinalizer finalizer = object.finalizer;
  object.count.set(1);
  {
    Finalizing lent(object, shell);
    OutsideScope outside(object.policy());
    finalizer(shell, object.finalizerContext.data);
  }
  if (!object.finalizerContext.release) object.finalizerContext = {};
  return object.count.release();
}

// Drops a retired container's reference to its backing. True if that was the last.
bool leaveBacking(zvalue* shell) {
  Backing* backing = shell->backing;
  if (backing->count.value() != 1 && !backing->count.release()) return false;
  if (backing->kind != ContainerKind::kObject) return true;
  ObjectBacking& object = objectOf(backing);
  return !object.finalizer || object.pending || finalize(object, shell);
}

void dropResource(const HandleShell& handle) {
  OutsideScope outside(handle.flags & zvalue::kPhasedDrop);
  handle.ops->Drop(handle.pointer, handle.data);
}

// Drops a reference to a shell, and returns its backing if that died with it.
inline Backing* releaseShell(zvalue* value) {
  if (value->flags & zvalue::kImmortal) return nullptr;
  // Nobody can add to a count of 1 but through a weak reference, and having ever had one shows.
  if (value->strong.value() == 1 && value->weak.load(std::memory_order_relaxed) == 0) {
    value->strong.set(0);
  } else if (!value->strong.release()) {
    return nullptr;
  }

  Backing* dead = nullptr;
  if (value->isContainer()) {
    if (leaveBacking(value)) dead = value->backing;
  } else if (value->kind == ZVALUE_HANDLE) {
    if (value->pointer) dropResource(asHandle(value));
  } else if (value->flags & zvalue::kOwnsPayload) {
    zrtFree(static_cast<TakenText*>(value)->block);
  }
  releaseWeak(value);
  return dead;
}

// Orders the elements for `popElement`.
void beginEmptying(Backing* backing) {
  if (backing->kind == ContainerKind::kArray) {
    std::reverse(itemsOf(backing).begin(), itemsOf(backing).end());
  }
  if (backing->kind == ContainerKind::kSet) elementsOf(backing).reverse();
  if (backing->kind == ContainerKind::kObject && !objectOf(backing).lifo) {
    objectOf(backing).members.reverse();
  }
}

// Takes out the element whose turn it is to be released. Null when none is left.
inline zvalue* popElement(Backing* backing) {
  switch (backing->kind) {
    case ContainerKind::kArray: {
      Vector<zvalue*>& items = itemsOf(backing);
      if (items.empty()) return nullptr;
      if (items.size() > kLookAhead) __builtin_prefetch(*(items.end() - kLookAhead));
      zvalue* item = items.back();
      items.pop();
      return item;
    }
    case ContainerKind::kObject: {
      Member* member = objectOf(backing).members.pop();
      if (!member) return nullptr;
      member->name->release();
      return member->value;
    }
    case ContainerKind::kSet: {
      Element* element = elementsOf(backing).pop();
      return element ? element->value : nullptr;
    }
    case ContainerKind::kIntMap: {
      int64 key;
      ptr value = nullptr;
      if (zrtIntMapFirst(intMapOf(backing), &key)) zrtIntMapTakePtr(intMapOf(backing), key, &value);
      return static_cast<zvalue*>(value);
    }
  }
  __builtin_unreachable();
}

void releaseContext(Context context, bool certified) {
  if (!context.release) return;
  OutsideScope outside(certified);
  context.release(context.data);
}

void freeEmptied(Backing* backing) {
  switch (backing->kind) {
    case ContainerKind::kArray:
      return destroy(static_cast<ArrayBacking*>(backing));
    case ContainerKind::kIntMap:
      return destroy(static_cast<IntMapBacking*>(backing));
    case ContainerKind::kSet:
      return destroy(static_cast<SetBacking*>(backing));
    case ContainerKind::kObject:
      Owned<ObjectBacking> object(&objectOf(backing));
      if (object->finalizerBound || object->lifetime) releaseContexts(*object);
  }
}

void destroyBacking(Backing* outermost) {
  Backing* innermost = nullptr;
  auto enter = [&](Backing* dead) {
    beginEmptying(dead);
    dead->dyingParent = std::exchange(innermost, dead);
  };
  enter(outermost);
  while (innermost) {
    if (zvalue* element = popElement(innermost)) {
      if (Backing* dead = releaseShell(element)) enter(dead);
    } else {
      freeEmptied(std::exchange(innermost, innermost->dyingParent));
    }
  }
}

}  // namespace

void release(zvalue* value) {
  if (Backing* dead = releaseShell(value)) destroyBacking(dead);
}

void releaseWeak(const zvalue* value) {
  if (value->weak.load(std::memory_order_relaxed) == 0 || value->weak.fetch_sub(1) == 1) {
    zrtFree(const_cast<zvalue*>(value));
  }
}

void releaseBacking(Backing* backing) {
  if (backing->count.release()) destroyBacking(backing);
}

void releaseHold(Backing* backing) {
  ContainerShell standIn(zvaluetype(backing->kind));
  standIn.strong.set(0);
  standIn.backing = backing;
  if (leaveBacking(&standIn)) destroyBacking(backing);
}

void releaseContexts(ObjectBacking& object) {
  releaseContext(std::exchange(object.finalizerContext, {}), object.policy());
  if (object.lifetime) releaseLifetime(std::exchange(object.lifetime, nullptr));
}

void releaseLifetime(Lifetime* lifetime) {
  if (!lifetime->count.release()) return;
  Context context = lifetime->context;
  bool certified = lifetime->policy;
  destroy(lifetime);
  releaseContext(context, certified);
}

void releaseElements(Backing* backing) {
  beginEmptying(backing);
  while (zvalue* element = popElement(backing)) release(element);
  if (backing->kind == ContainerKind::kSet) elementsOf(backing).clear();
  if (backing->kind == ContainerKind::kObject) objectOf(backing).members.clear();
}

}  // namespace zrt::value
