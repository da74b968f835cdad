// For a step that leads to itself again through callers' procedures, as deep as their data goes:
// freeing a future that holds a future, or a cancellation whose watch asks for the next.
//
// Shallow nesting is plain recursion, so a step has normally finished when its call returns. Past
// a fixed depth it waits for the outermost one instead, which keeps the stack small.
#pragma once

#include <utility>

#include "zrt/core.h"

namespace zrt {

// One for each fiber and kind of step. An Item has a member `nextPostponed`.
template <class Item>
class Nesting {
 public:
  void run(Item* item, void (*step)(Item*)) {
    if (depth_ == kDeepest) {
      item->nextPostponed = std::exchange(postponed_, item);
      return;
    }
    ++depth_;
    step(item);
    while (depth_ == 1 && postponed_) step(std::exchange(postponed_, postponed_->nextPostponed));
    --depth_;
  }

 private:
  static constexpr uint32 kDeepest = 32;

  Item* postponed_ = nullptr;
  uint32 depth_ = 0;
};

}  // namespace zrt
