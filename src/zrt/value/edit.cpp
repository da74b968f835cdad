/*
 * Keeps a container from ending up inside itself, swaps finished results into place and gives an
 * editor a child of its own.
 */
#include "zrt/value/edit.h"

#include "zrt/value/walk.h"

namespace zrt::value {

bool checkNotInside(const zvalue* target, const zvalue* container) {
  struct Frame {
    const zvalue* container;
    Position position;
  };
  Path<Frame> path;
  Memo searched;
  if (!path.push({container})) return false;
  for (;;) {
    Frame& frame = path.back();
    const zvalue* element = nextElement(frame.container->backing, frame.position);
    if (!element) {
      path.pop();
      if (path.empty()) return true;
      // A backing is noted only once everything below it has been searched. Met again, it is
      // skipped, which keeps graphs with many shared parts affordable.
      if (mayRecur(frame.container) && !searched.add(frame.container->backing)) return false;
    } else if (element->isContainer()) {
      if (element == target || path.size() == ZRT_VALUE_DEPTH_MAX) return fail(ZERR_VALUE);
      if (!checkUsable(element)) return false;
      if (!searched.find(element->backing) && !path.push({element})) return false;
    }
  }
}

bool install(zvalue* container, ValuePtr result) {
  if (!result || !checkNotInside(container, result.get())) return false;
  if (container->flags & zvalue::kFinalizing) return fail(ZERR_STATE);
  // The old elements leave with `result` and are released only after the container holds the new
  // ones.
  std::swap(container->backing, result->backing);
  return discard(container, result.release());
}

zvalue* makeEditable(zvalue*& slot) {
  if (slot->strong.value() == 1) return slot;
  zvalue* clone = shallowClone(slot);
  if (clone) release(std::exchange(slot, clone));
  return clone;
}

}  // namespace zrt::value
