// A binary heap of items by their deadline. Each item knows its place in it, so that any of them
// can be removed in logarithmic time. It owns nothing and locks nothing.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/wait.h"

namespace zrt {

struct HeapEntry {
  zdeadline deadline = ZRT_DEADLINE_NEVER;
  size_t index = ZRT_NPOS;
};

// `DeadlineHeap<Timer, &Timer::entry> timers;`
template <class T, HeapEntry T::*kEntry>
class DeadlineHeap {
 public:
  bool empty() const { return items_.empty(); }
  size_t size() const { return items_.size(); }
  T* top() const { return items_[0]; }
  zdeadline earliest() const { return empty() ? ZRT_DEADLINE_NEVER : deadlineAt(0); }
  // For an item that is in this heap or in none.
  static bool contains(const T* item) { return (item->*kEntry).index != ZRT_NPOS; }

  [[nodiscard]] bool reserve(size_t count) { return items_.reserve(count); }

  void pushReserved(T* item, zdeadline deadline) {
    (item->*kEntry).deadline = deadline;
    items_.pushReserved(item);
    settle(item, size() - 1);
  }

  void remove(T* item) {
    size_t index = std::exchange((item->*kEntry).index, ZRT_NPOS);
    T* last = items_.back();
    items_.pop();
    if (last != item) settle(last, index);
  }

 private:
  zdeadline deadlineAt(size_t index) const { return (items_[index]->*kEntry).deadline; }

  void put(T* item, size_t index) {
    items_[index] = item;
    (item->*kEntry).index = index;
  }

  // Moves the hole up or down to where the item belongs, and fills it.
  void settle(T* item, size_t hole) {
    zdeadline deadline = (item->*kEntry).deadline;
    for (size_t parent; hole > 0 && deadlineAt(parent = (hole - 1) / 2) > deadline; hole = parent) {
      put(items_[parent], hole);
    }
    for (size_t child; (child = 2 * hole + 1) < size(); hole = child) {
      if (child + 1 < size() && deadlineAt(child + 1) < deadlineAt(child)) ++child;
      if (deadlineAt(child) >= deadline) break;
      put(items_[child], hole);
    }
    put(item, hole);
  }

  Vector<T*> items_;
};

}  // namespace zrt
