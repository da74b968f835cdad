// Copies of what the memory debugger knows, so that visitors and writers are free to allocate.
#pragma once

#include <span>

#include "zrt/memory_debug.h"

namespace zrt::heap {

// Kept outside the heap, which they would otherwise change.
template <class Item>
class Copies {
 public:
  // Takes the copies: of the latest events, or of the live blocks.
  Copies();
  Copies(const Copies&) = delete;
  ~Copies();

  // False, with the MEMORY error set, when there was no memory for them.
  bool check() const;
  std::span<const Item> items() const { return {items_, size_}; }

 private:
  bool grow(size_t capacity);
  void collect();

  Item* items_ = nullptr;
  size_t size_ = 0, capacity_ = 0;
  bool complete_ = true;
};

}  // namespace zrt::heap
