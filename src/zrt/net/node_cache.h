// Spare blocks of 64 to 1024 bytes, in powers of two, for any thread. A spare block is zeroed but
// for its first word, which chains it to the next.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "zrt/core/lock.h"
#include "zrt/memory.h"

namespace zrt::net {

class NodeCache {
 public:
  // What to allocate for `size` bytes, so that the block can be kept later.
  static size_t blockSize(size_t size) {
    return size > kLargest ? size : std::bit_ceil(std::max(size, kSmallest));
  }

  size_t cachedBytes() const { return cachedBytes_.load(std::memory_order_relaxed); }

  // A zeroed block, or null without an error.
  ptr take(size_t size) {
    if (size > kLargest) return nullptr;
    size = blockSize(size);
    Lock lock(mutex_);
    Spare*& first = list(size);
    Spare* block = first;
    if (!block) return nullptr;
    first = std::exchange(block->next, nullptr);
    cachedBytes_.store(cachedBytes() - size, std::memory_order_relaxed);
    return block;
  }

  void free(ptr block, size_t size) {
    if (size > kLargest || !keep(static_cast<Spare*>(block), blockSize(size))) zrtFree(block);
  }

  // Frees every spare block, and from now on keeps up to `budget` bytes.
  void reset(size_t budget) {
    Lock lock(mutex_);
    for (Spare*& first : lists_) {
      while (first) zrtFree(std::exchange(first, first->next));
    }
    cachedBytes_ = 0;
    budget_ = budget;
  }

 private:
  static constexpr size_t kSmallest = 64, kLargest = 1024;

  struct Spare {
    Spare* next;
  };

  Spare*& list(size_t size) REQUIRES(mutex_) { return lists_[std::countr_zero(size / kSmallest)]; }

  bool keep(Spare* block, size_t size) {
    std::memset(block, 0, size);
    Lock lock(mutex_);
    if (cachedBytes() + size > budget_) return false;
    block->next = std::exchange(list(size), block);
    cachedBytes_.store(cachedBytes() + size, std::memory_order_relaxed);
    return true;
  }

  Mutex mutex_;
  Spare* lists_[std::bit_width(kLargest / kSmallest)] GUARDED_BY(mutex_) = {};
  std::atomic<size_t> cachedBytes_ = 0;
  size_t budget_ GUARDED_BY(mutex_) = 0;
};

}  // namespace zrt::net
