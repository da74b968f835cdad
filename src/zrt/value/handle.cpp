// Handles own a foreign resource. A weak reference is a handle whose resource is one weak count on
// another shell.
#include "zrt/value/shell.h"

namespace zrt::value {
namespace {

bool retainWeak(const zvalue* target) {
  // A failed exchange reloads `count`, so the limit is tested afresh on each pass. A count of 5
  // becomes 6, but 0 becomes 2, one more than this reference accounts for. Without the limit,
  // UINT32_MAX would wrap round to 0.
  uint32 count = target->weak.load(std::memory_order_relaxed);
  do {
    if (count == UINT32_MAX) return fail(ZERR_STATE);
  } while (!target->weak.compare_exchange_weak(count, count ? count + 1 : 2));
  return true;
}

constexpr zvaluehandleops kWeakOps = {
    .Clone =
        [](ptr target, ptr* clone, ptr) {
          // The pointer is copied only once its weak count is taken. A weak reference whose target
          // was moved out can't be cloned.
          return target && retainWeak(static_cast<zvalue*>(target)) && (*clone = target);
        },
    .Drop = [](ptr target, ptr) { releaseWeak(static_cast<zvalue*>(target)); }};

bool checkWeak(const zvalue* value) {
  return checkUsable(value) && (isWeak(value) || fail(ZERR_TYPE));
}

zvalue* targetOf(const zvalue* weak) { return static_cast<zvalue*>(weak->pointer); }

bool slotsOverlap(const void* left, const void* right) {
  // A null slot overlaps nothing, because the `ops` and `data` outputs may be left out.
  return left && right && zrtMemRangesOverlap(left, sizeof(ptr), right, sizeof(ptr));
}

}  // namespace

bool isWeak(const zvalue* value) {
  // The address of the table is the mark of a weak reference. A table with the same functions at
  // another address wouldn't count.
  return value->kind == ZVALUE_HANDLE && asHandle(value).ops == &kWeakOps;
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueHandleTake(ptr* handle, const zvaluehandleops* ops, ptr data) {
  // `Drop` is required, while `Hash` and `Equal` must be both present or both absent, which
  // `checkHashable` relies on. A handle that points into its own slot is refused, since the slot
  // is cleared below.
  if (!handle || !ops || !ops->Drop || !ops->Hash != !ops->Equal ||
      zrtMemRangesOverlap(handle, sizeof *handle, *handle, 1)) {
    return fail(ZERR_ARGUMENT);
  }
  zvalue* value = new (onHeap()) HandleShell(*handle, ops, data);
  // Ownership moves only on success. If the allocation fails, the caller still has the handle.
  if (value) *handle = nullptr;
  return value;
}

bool zrtValueGetHandle(const zvalue* value, ptr* handle, const zvaluehandleops** ops, ptr* data) {
  if (!checkKind(value, ZVALUE_HANDLE) || !checkOutput(value, handle) ||
      (ops && !checkOutput(value, ops)) || (data && !checkOutput(value, data))) {
    return false;
  }
  // Overlapping outputs would let a later write spoil an earlier one, so this is settled before
  // the first write.
  if (slotsOverlap(handle, ops) || slotsOverlap(handle, data) || slotsOverlap(ops, data)) {
    return fail(ZERR_ARGUMENT);
  }
  *handle = value->pointer;
  if (ops) *ops = asHandle(value).ops;
  if (data) *data = asHandle(value).data;
  return true;
}

// Moves the resource out without calling `Drop` and leaves null in the shell. A weak reference
// emptied this way counts as expired.
bool zrtValueTakeHandle(zvalue* value, ptr* handle) {
  MutationScope scope;
  if (!checkUsable(value) || !checkOutput(value, handle)) return false;
  if (value->kind != ZVALUE_HANDLE) return fail(ZERR_TYPE);
  *handle = std::exchange(value->pointer, nullptr);
  return true;
}

zvalue* zrtValueWeakRef(const zvalue* target) {
  MutationScope scope;
  if (!checkLive(target)) return nullptr;
  if (target->flags & zvalue::kImmortal) return fail(ZERR_STATE);
  // The count comes before the shell, because the shell's `Drop` gives one back. If the shell
  // can't be allocated, it is given back by hand.
  if (!retainWeak(target)) return nullptr;
  zvalue* weak = new (onHeap()) HandleShell(const_cast<zvalue*>(target), &kWeakOps, nullptr);
  if (!weak) releaseWeak(target);
  return weak;
}

bool zrtValueIsWeakRef(const zvalue* value) { return value && checkUsable(value) && isWeak(value); }

bool zrtValueWeakRefExpired(const zvalue* weak) {
  // True also covers a value that isn't a usable weak reference, so it doesn't prove that a target
  // has died.
  return !checkWeak(weak) || !targetOf(weak) || targetOf(weak)->strong.value() < 1;
}

zvalue* zrtValueWeakRefLock(const zvalue* weak) {
  MutationScope scope;
  if (!checkWeak(weak)) return nullptr;
  zvalue* target = targetOf(weak);
  // A target that is gone gives the null value, while a bad argument gives a null pointer.
  return target && !target->claim() && target->strong.tryRetain() ? target : &gNullValue;
}
