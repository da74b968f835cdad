/*
 * Answers the public debugging calls from the heap's journal, quarantine and lists of live blocks.
 * The visiting calls first gather everything into a Copies object and only then run the caller's
 * function, so a visitor that allocates or frees does not change what it is being shown. If memory
 * for the copy runs out, nothing is visited and the call fails with ZERR_MEMORY.
 */
#include "zrt/core/heap/debugger.h"

#include <cstdlib>

#include "zrt/core/error.h"
#include "zrt/core/heap/direct.h"
#include "zrt/core/heap/journal.h"
#include "zrt/core/heap/quarantine.h"
#include "zrt/core/heap/slab.h"

namespace zrt::heap {

// On failure the old items stay valid, and `complete_` stays false even if a later call succeeds.
template <class Item>
bool Copies<Item>::grow(size_t capacity) {
  auto* larger = static_cast<Item*>(std::realloc(items_, capacity * sizeof(Item)));
  if (!larger) return complete_ = false;
  items_ = larger;
  capacity_ = capacity;
  return true;
}

// The span has a fixed extent, so room for the full event limit is needed before the journal is
// asked.
template <>
void Copies<zmemdebugevent>::collect() {
  if (!grow(Journal::kEventLimit)) return;
  size_ = Journal::latestEvents(std::span<zmemdebugevent, Journal::kEventLimit>(items_, capacity_));
}

template <>
void Copies<zmemdebugallocation>::collect() {
  if (!Journal::recording()) return;
  auto add = [](const zmemdebugallocation* allocation, ptr data) {
    Copies& copies = *static_cast<Copies*>(data);
    // Capacity goes from 0 to 64, 192, 448 and so on. If growing fails, the item is dropped and
    // the walk goes on; check() reports the gap afterwards.
    if (copies.size_ < copies.capacity_ || copies.grow(2 * copies.size_ + 64)) {
      copies.items_[copies.size_++] = *allocation;
    }
    return true;
  };
  visitLivePooled(add, this);
  direct::visitLive(add, this);
}

template <class Item>
Copies<Item>::Copies() {
  collect();
}

template <class Item>
Copies<Item>::~Copies() {
  std::free(items_);
}

template <class Item>
bool Copies<Item>::check() const {
  return complete_ || fail(ZERR_MEMORY);
}

template class Copies<zmemdebugevent>;
template class Copies<zmemdebugallocation>;

namespace {

template <class Item>
size_t visitCopies(bool (*visit)(const Item*, ptr), ptr data) {
  if (!visit) return fail(ZERR_ARGUMENT).as(0);
  Copies<Item> copies;
  if (!copies.check()) return 0;
  // Counts the call that returned false as well.
  size_t calls = 0;
  for (const Item& item : copies.items()) {
    ++calls;
    if (!visit(&item, data)) break;
  }
  return calls;
}

}  // namespace
}  // namespace zrt::heap

using namespace zrt;
using namespace zrt::heap;

cstr zrtMemDebugEventName(zmemdebugeventkind kind) {
  static constexpr cstr kNames[] = {"unknown",        "alloc",        "free",        "realloc",
                                    "double_free",    "invalid_free", "overflow",    "underflow",
                                    "use_after_free", "temp_alloc",   "temp_rewind", "temp_reset"};
  // The cast turns a negative kind into a large number, so it too gets the name at index 0.
  return kNames[static_cast<unsigned>(kind) < std::size(kNames) ? kind : 0];
}

bool zrtMemDebugEnable(bool enable) {
  // Refused while anything is live, even if the setting would not change.
  if (!Journal::nothingLive()) return fail(ZERR_STATE);
  Journal::setRecording(enable);
  return true;
}

bool zrtMemDebugEnabled() { return Journal::recording(); }

bool zrtMemDebugReset() {
  if (!Journal::nothingLive()) return fail(ZERR_STATE);
  quarantine::clear();
  Journal::clearAll();
  return true;
}

void zrtMemDebugSnapshot(zmemdebugsnapshot* snapshot) {
  if (!snapshot) return zrtSetErrorKind(ZERR_ARGUMENT);
  Journal::summarise(snapshot);
  quarantine::summarise(snapshot);
}

// The visitor's type selects the item type, and with it which `collect` runs.
size_t zrtMemDebugVisit(zmemdebugvisitor visit, ptr data) { return visitCopies(visit, data); }

size_t zrtMemDebugVisitLive(zmemdebugallocationvisitor visit, ptr data) {
  return visitCopies(visit, data);
}
