// A worker's waiting timers: a binary min-heap by deadline and then identity, in which each timer
// knows its position, and an index to find the one to cancel.
#pragma once

#include "zrt/net/id_index.h"
#include "zrt/net_engine.h"

namespace zrt {

struct Timer {
  uint64 id;
  zdeadline deadline;
  znettimerproc procedure;
  ptr data;
  size_t position;
  Timer* nextInIndex;
};

class TimerHeap {
 public:
  [[nodiscard]] bool open() { return index_.open(); }

  // Null when there is none.
  Timer* earliest() { return heap_.empty() ? nullptr : heap_[0]; }
  Timer* find(uint64 id) { return index_.find(id); }

  [[nodiscard]] bool insert(Timer* timer) {
    if (!heap_.push(timer)) return false;
    index_.insert(timer);
    settle(timer, heap_.size() - 1);
    return true;
  }

  void remove(Timer* timer) {
    index_.remove(timer);
    Timer* last = heap_.back();
    heap_.pop();
    if (last != timer) settle(last, timer->position);
  }

 private:
  static bool precedes(const Timer* left, const Timer* right) {
    return std::pair(left->deadline, left->id) < std::pair(right->deadline, right->id);
  }

  // Moves the hole up or down to where `timer` belongs, and fills it.
  void settle(Timer* timer, size_t hole) {
    auto moveHoleTo = [&](size_t position) {
      place(heap_[position], std::exchange(hole, position));
    };
    while (hole > 0 && precedes(timer, heap_[(hole - 1) / 2])) moveHoleTo((hole - 1) / 2);
    for (size_t child; (child = 2 * hole + 1) < heap_.size(); moveHoleTo(child)) {
      if (child + 1 < heap_.size() && precedes(heap_[child + 1], heap_[child])) child++;
      if (!precedes(heap_[child], timer)) break;
    }
    place(timer, hole);
  }

  void place(Timer* timer, size_t position) {
    heap_[position] = timer;
    timer->position = position;
  }

  Vector<Timer*> heap_;
  IdIndex<Timer> index_;
};

}  // namespace zrt
