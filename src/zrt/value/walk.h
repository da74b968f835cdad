// What the walks over nested values keep instead of recursing: a coroutine's stack is small.
#pragma once

#include "zrt/value/backing.h"

namespace zrt::value {

// A stack of at most `Max` items of plain data. The first few need no allocation.
template <class T, size_t Max = ZRT_VALUE_DEPTH_MAX>
class Path {
 public:
  Path() {}
  Path(const Path&) = delete;
  ~Path() {
    if (items_ != near_) zrtFree(items_);
  }

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T& back() { return items_[size_ - 1]; }
  std::span<const T> items() const { return {items_, size_}; }

  [[nodiscard]] bool push(const T& item) {
    if (size_ == kNear && items_ == near_ && !moveToHeap()) return false;
    items_[size_++] = item;
    return true;
  }
  void pop() { --size_; }

 private:
  static constexpr size_t kNear = 16;

  [[gnu::noinline]] bool moveToHeap() {
    void* block = zrtMalloc(Max * sizeof(T));
    if (block) items_ = static_cast<T*>(std::memcpy(block, near_, sizeof near_));
    return block;
  }

  union {
    T near_[kNear];  // In a union to stay uninitialised.
  };
  T* items_ = near_;
  size_t size_ = 0;
};

// Whether a walk can come to this container or handle by more than one way. Only those need to be
// remembered, so the walk of a plain tree remembers nothing.
inline bool mayRecur(const zvalue* value) {
  return value->strong.value() > 1 || (value->isContainer() && value->backing->count.value() > 1);
}

// What a walk has finished with, by address or pair of addresses. Without it, values that share
// their parts would take exponential time. A cycle is never finished and ends at the depth limit.
class Memo {
 public:
  Memo() = default;
  Memo(const Memo&) = delete;
  ~Memo() {
    if (notes_.size() == 0) return;
    IsolateError isolated;  // After a failure this may be the end of a cloned handle.
    while (Note* note = notes_.pop()) release(note->value);
  }

  // What was noted, borrowed, or null.
  zvalue* find(const void* first, const void* second = nullptr) const {
    const Note wanted{first, second};
    Note* found = notes_.find(
        wanted.hash(), [&](Note& note) { return note.first == first && note.second == second; });
    return found ? found->value : nullptr;
  }

  // Holds a reference to the result.
  [[nodiscard]] bool add(const void* first, const void* second = nullptr,
                         zvalue* result = &gNullValue) {
    if (!notes_.makeRoom() || !retain(result)) return false;
    notes_.append({first, second, result});
    return true;
  }

 private:
  struct Note {
    uint64 hash() const { return (uintptr_t(first) + 31 * uintptr_t(second)) * kGolden >> 32; }
    const void *first, *second;
    zvalue* value;
  };
  static constexpr uint64 kGolden = 0x9E3779B97F4A7C15;

  OrderedTable<Note> notes_;
};

}  // namespace zrt::value
