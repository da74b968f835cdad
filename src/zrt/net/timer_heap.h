// A worker's waiting timers: a heap by deadline and then identity, and an index to find the one to
// cancel.
#pragma once

#include "zrt/core/indexed_heap.h"
#include "zrt/core/loaded_code.h"
#include "zrt/net/id_index.h"
#include "zrt/net/ownership.h"

namespace zrt::net {

struct Timer {
  uint64 id;
  zdeadline deadline;
  znettimerproc procedure;
  ptr data;
  const znettimerownershipv1* policy;  // If the timer owns its data.
  LoadedCode* code;                    // Where the procedure is, if that can be unloaded.
  size_t position;
  Timer* nextInIndex;
};

class TimerHeap {
 public:
  [[nodiscard]] bool open() { return index_.open(); }

  // Null when there is none.
  Timer* earliest() { return heap_.top(); }
  std::span<Timer* const> all() const { return heap_.items(); }
  Timer* find(uint64 id) { return index_.find(id); }

  [[nodiscard]] bool insert(Timer* timer) {
    if (!heap_.reserve(heap_.size() + 1)) return false;
    heap_.pushReserved(timer);
    index_.insert(timer);
    return true;
  }

  void remove(Timer* timer) {
    index_.remove(timer);
    heap_.remove(timer);
  }

 private:
  static bool precedes(const Timer* left, const Timer* right) {
    return std::pair(left->deadline, left->id) < std::pair(right->deadline, right->id);
  }

  IndexedHeap<Timer, &Timer::position, precedes> heap_;
  IdIndex<Timer> index_;
};

}  // namespace zrt::net
