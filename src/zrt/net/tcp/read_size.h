// How much a stream that reads in bulk receives at once.
//
// The reads grow while the peer fills them. But as long as their owner is busy with one, the worker
// serves nobody else. So one that takes long is followed by a smaller one, as a probe. If the owner
// is done with that sooner, it needs time for each line: the reads shrink until one is quick or
// small, and from then on they grow and shrink in turn. If it needs as long, it commits once for
// all that it has got, and would only have to do so more often: it gets large reads until the next
// probe.
#pragma once

#include <algorithm>
#include <utility>

#include "zrt/core.h"

namespace zrt::net {

class ReadSize {
 public:
  static constexpr size_t kLargest = 128 << 10;

  explicit ReadSize(size_t usual) : usual_(usual), size_(usual) {}

  operator size_t() const { return size_; }

  // After a read that has kept the owner busy for so many microseconds.
  void adapt(size_t received, uint64 time) {
    compareWithLast({received, time});
    // No probe follows one that was smaller than usual, since it may have been a single message.
    if (time > kLong && spared_ == 0 && received >= usual_) {
      size_ = std::max<size_t>(received / 4, 1);
    } else if (received >= size_) {
      size_ = std::max(usual_, std::min(size_ * 4, kLargest));
    } else if (received < size_ / 8) {
      size_ = std::max(usual_, size_ / 4);
    }
  }

 private:
  struct Read {
    size_t size;
    uint64 time;
  };

  // A long read and the next, if their sizes differ, tell whether smaller ones are of any use.
  void compareWithLast(Read now) {
    Read last = std::exchange(last_, now);
    auto [less, more] = std::ranges::minmax(last, now, {}, &Read::size);
    if (last.time > kLong && more.size >= 2 * less.size) {
      spared_ = 2 * more.time > 3 * less.time ? 0 : kSpared;
    } else if (spared_) {
      spared_--;
    }
  }

  static constexpr uint64 kLong = 15'000;  // Microseconds.
  static constexpr int kSpared = 16;

  size_t usual_, size_;
  Read last_ = {};
  int spared_ = 0;  // As smaller reads were of no use, so many pass before the next probe.
};

}  // namespace zrt::net
