// How much of something is in use, and the most that ever was. For any thread.
#pragma once

#include <atomic>
#include <cstdint>

namespace zrt::net {

class Budget {
 public:
  size_t used() const { return used_; }
  size_t peak() const { return peak_; }

  bool fits(size_t amount, size_t limit) const { return within(used_, amount, limit); }

  // False, with nothing changed, when the amount does not fit.
  [[nodiscard]] bool tryCharge(size_t amount, size_t limit) {
    size_t before = used_;
    do {
      if (!within(before, amount, limit)) return false;
    } while (!used_.compare_exchange_weak(before, before + amount));
    raisePeak(before + amount);
    return true;
  }
  void charge(size_t amount) { raisePeak(used_ += amount); }
  void refund(size_t amount) { used_ -= amount; }

 private:
  static bool within(size_t used, size_t amount, size_t limit) {
    return amount <= limit && used <= limit - amount;
  }

  void raisePeak(size_t used) {
    size_t peak = peak_;
    while (peak < used && !peak_.compare_exchange_weak(peak, used)) {
    }
  }

  std::atomic<size_t> used_ = 0, peak_ = 0;
};

}  // namespace zrt::net
