// A binary heap in which each item knows its position, so that any of them can be removed in
// logarithmic time. It owns nothing and locks nothing.
#pragma once

#include "zrt/core/vector.h"

namespace zrt {

// `IndexedHeap<Timer, &Timer::position, firesFirst> timers;`
template <class T, size_t T::*kPosition, bool (*kPrecedes)(const T*, const T*)>
class IndexedHeap {
 public:
  size_t size() const { return items_.size(); }
  // The item that no other precedes; null when the heap is empty.
  T* top() const { return items_.empty() ? nullptr : items_[0]; }
  // In no useful order.
  std::span<T* const> items() const { return items_; }

  [[nodiscard]] bool reserve(size_t count) { return items_.reserve(count); }

  void pushReserved(T* item) {
    items_.pushReserved(item);
    settle(item, size() - 1);
  }

  void remove(T* item) {
    T* last = items_.back();
    items_.pop();
    if (last != item) settle(last, item->*kPosition);
  }

 private:
  void place(T* item, size_t position) {
    items_[position] = item;
    item->*kPosition = position;
  }

  // Moves the hole up or down to where the item belongs, and fills it.
  void settle(T* item, size_t hole) {
    auto moveHoleTo = [&](size_t position) {
      place(items_[position], std::exchange(hole, position));
    };
    while (hole > 0 && kPrecedes(item, items_[(hole - 1) / 2])) moveHoleTo((hole - 1) / 2);
    for (size_t child; (child = 2 * hole + 1) < size(); moveHoleTo(child)) {
      if (child + 1 < size() && kPrecedes(items_[child + 1], items_[child])) ++child;
      if (!kPrecedes(items_[child], item)) break;
    }
    place(item, hole);
  }

  Vector<T*> items_;
};

}  // namespace zrt
