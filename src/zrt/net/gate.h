// Counts the threads that are handing work to a worker, so that a stop can shut it and know when
// the last of them has gone.
#pragma once

#include <atomic>

#include "platform/thread.h"

namespace zrt::net {

class Gate {
 public:
  // True if the thread got in; it stays inside for the scope.
  class Pass {
   public:
    explicit Pass(Gate& gate, bool wanted = true) : gate_(gate), inside_(wanted && gate.enter()) {}
    Pass(const Pass&) = delete;
    ~Pass() {
      if (inside_) gate_.word_.fetch_sub(1);
    }
    explicit operator bool() const { return inside_; }

   private:
    Gate& gate_;
    bool inside_;
  };

  void open() { word_.fetch_and(~kSealed); }
  void seal() { word_.fetch_or(kSealed); }
  bool isEmpty() const { return (word_.load() & ~kSealed) == 0; }
  // For a sealed gate. Nobody waits for anything inside, so this is brief.
  void awaitEmpty() const {
    while (word_.load() != kSealed) platform::yieldThread();
  }

 private:
  static constexpr uint32_t kSealed = 1u << 31;

  bool enter() {
    uint32_t word = word_.load(std::memory_order_relaxed);
    while (!(word & kSealed)) {
      if (word_.compare_exchange_weak(word, word + 1)) return true;
    }
    return false;
  }

  std::atomic<uint32_t> word_ = kSealed;
};

}  // namespace zrt::net
