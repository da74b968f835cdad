// Copies of values.
//
// A deep clone fills each container completely before it puts it into its parent, because a set
// hashes what it receives. Whenever a callback may run, the originals on the path are marked busy,
// which keeps their backings as they are without a reference.
#include "zrt/value/set.h"
#include "zrt/value/walk.h"

namespace zrt::value {
namespace {

class DeepClone {
 public:
  zvalue* run(const zvalue* root) {
    bool sound = visit(root);
    while (sound && !frames_.empty()) sound = advance();
    if (sound) return result_;

    IsolateError isolated;
    BusyMark path(originals_.items());
    for (; !frames_.empty(); frames_.pop()) release(frames_.back().copy);
    return nullptr;
  }

 private:
  struct Frame {
    zvalue* copy;
    Position position;  // In the original.
  };

  bool advance() {
    const zvalue* original = originals_.back();
    Frame& frame = frames_.back();
    if (const zvalue* element = nextElement(original->backing, frame.position)) {
      return visit(element);
    }
    frames_.pop();
    originals_.pop();
    return finish(original, ValuePtr(frame.copy));
  }

  bool visit(const zvalue* value) {
    if (!checkUsable(value)) return false;
    if (frames_.size() == ZRT_VALUE_DEPTH_MAX) return fail(ZERR_VALUE);
    if (!value->isContainer() && value->kind != ZVALUE_HANDLE) {
      return deliver(ValuePtr(retain(value)));
    }
    if (zvalue* known = copies_.find(value)) return deliver(ValuePtr(retain(known)));
    if (value->kind == ZVALUE_HANDLE) return finish(value, cloneHandle(asHandle(value)));

    ValuePtr copy(newContainerLike(value));
    if (!copy || !reserve(copy->backing, countOf(value->backing))) return false;
    if (!originals_.push(value) || !frames_.push({copy.get()})) return false;
    return copy.release();
  }

  ValuePtr cloneHandle(const HandleShell& handle) {
    if (!handle.ops->Clone) return fail(ZERR_UNSUPPORTED);
    ValuePtr copy(new (onHeap()) HandleShell(nullptr, handle.ops, handle.data));
    if (!copy) return nullptr;
    BusyMark path(originals_.items()), self(&handle);
    FreshError error;
    void* resource = nullptr;
    if (!handle.ops->Clone(handle.pointer, &resource, handle.data)) {
      return error.raised() ? Failed() : fail(ZERR_STATE);
    }
    copy->pointer = resource;
    copy->typeId = handle.typeId;
    static_cast<HandleShell&>(*copy).trace = handle.trace;
    copy->flags |= handle.flags & zvalue::kPhasedDrop;
    return copy;
  }

  bool finish(const zvalue* original, ValuePtr copy) {
    if (!copy) return false;
    // Copies are noted by shell, and a shell in a shared backing is met once for each way there.
    bool mayMeetAgain = !frames_.empty() && (original->strong.value() > 1 ||
                                             originals_.back()->backing->count.value() > 1);
    if (mayMeetAgain && !copies_.add(original, nullptr, copy.get())) return false;
    return deliver(std::move(copy));
  }

  // Puts a finished copy where its original stands.
  bool deliver(ValuePtr copy) {
    if (!copy) return false;
    if (frames_.empty()) return (result_ = copy.release());
    const Frame& frame = frames_.back();
    if (frame.copy->kind == ZVALUE_SET) {
      BusyMark path(originals_.items());
      return addElement(frame.copy->backing, copy.get()) && copy.release();
    }
    return addLike(frame.copy->backing, originals_.back()->backing, frame.position, copy.get()) &&
           copy.release();
  }

  Path<const zvalue*> originals_;
  Path<Frame> frames_;
  Memo copies_;
  zvalue* result_ = nullptr;
};

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueClone(const zvalue* value) {
  MutationScope scope;
  if (!checkLive(value)) return nullptr;
  return value->isContainer() ? shallowClone(value) : retain(value);
}

zvalue* zrtValueDeepClone(const zvalue* value) {
  MutationScope scope;
  return DeepClone().run(value);
}
