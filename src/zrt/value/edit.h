// What the edits of the four containers have in common.
#pragma once

#include "zrt/value/backing.h"

namespace zrt::value {

// Fails with VALUE if `target` is somewhere inside `container`, or if that nests too deeply.
bool checkNotInside(const zvalue* target, const zvalue* container);

// Readies a container to receive `item`: splits it and refuses a cycle. After the split the shell
// is the only way to its backing, so looking for the shell is enough.
inline bool prepareInsert(zvalue* container, const zvalue* item) {
  if (item == container) return fail(ZERR_VALUE);
  return split(container) && (!item->isContainer() || checkNotInside(container, item));
}

// Releases an element that `container` has just given up. True, to end an edit with.
inline bool discard(const zvalue* container, zvalue* element) {
  BusyMark busy(container);
  release(element);
  return true;
}

// Gives `container` the elements of `result`, a container of the same kind, and releases its own.
bool install(zvalue* container, ValuePtr result);

// The child in `slot`, replaced by a clone first if anybody else holds it.
zvalue* makeEditable(zvalue*& slot);

// The three forms of an insertion. `Insert(container, key..., item)` takes the reference to a live
// item if it succeeds.
template <auto Insert>
bool insertRetained(zvalue* container, const zvalue* item, auto... key) {
  MutationScope scope;
  if (!checkLive(item)) return false;
  ValuePtr reference(retain(item));
  return reference && Insert(container, key..., reference.get()) && reference.release();
}

template <auto Insert>
bool insertTaken(zvalue* container, zvalue** slot, auto... key) {
  MutationScope scope;
  if (!container || !slot || overlaps(container, slot, sizeof *slot) || !*slot ||
      zrtMemRangesOverlap(*slot, sizeof **slot, slot, sizeof *slot)) {
    return fail(ZERR_ARGUMENT);
  }
  if (!checkLive(*slot) || !Insert(container, key..., *slot)) return false;
  *slot = nullptr;
  return true;
}

template <auto Insert>
bool insertNew(zvalue* container, zvalue* item, auto... key) {
  MutationScope scope;
  if (!item || !checkLive(item)) return false;
  if (Insert(container, key..., item)) return true;
  IsolateError isolated;
  release(item);
  return false;
}

}  // namespace zrt::value
