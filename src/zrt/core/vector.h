// A growing array on the runtime's heap. Unlike std::vector it reports a failed allocation, with
// the current error set and the contents unchanged.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "zrt/core/checked.h"

namespace zrt {

template <class T>
class Vector {
 public:
  constexpr Vector() = default;
  // Swaps with an empty vector, so `other` ends up empty and still usable.
  Vector(Vector&& other) { swap(other); }
  // The argument is a vector of its own, made by a move, and it destroys the old contents when it
  // goes out of scope.
  Vector& operator=(Vector other) {
    swap(other);
    return *this;
  }
  ~Vector() {
    clear();
    if (data_) zrtFree(data_);
  }

  size_t size() const { return size_; }
  size_t capacity() const { return capacity_; }
  bool empty() const { return size_ == 0; }
  T* data() { return data_; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  const T* data() const { return data_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + size_; }
  T& operator[](size_t index) { return data_[index]; }
  const T& operator[](size_t index) const { return data_[index]; }
  T& back() { return data_[size_ - 1]; }

  [[nodiscard]] bool reserve(size_t count) { return count <= capacity_ || grow(count); }
  // Gives back the unused capacity.
  [[nodiscard]] bool trim() { return size_ == capacity_ || reallocate(size_); }

  // `item` is separate from the array, so it stays intact when growing moves the elements.
  [[nodiscard]] bool push(T item) {
    if (!reserve(size_ + 1)) return false;
    pushReserved(std::move(item));
    return true;
  }
  // The caller must have reserved the room, as nothing is checked here.
  void pushReserved(T item) { new (data_ + size_++) T(std::move(item)); }

  // `items` must lie outside this vector.
  [[nodiscard]] bool append(std::span<const T> items) {
    if (!reserve(size_ + items.size())) return false;
    std::uninitialized_copy(items.begin(), items.end(), end());
    size_ += items.size();
    return true;
  }

  // New items are value-initialised.
  [[nodiscard]] bool resize(size_t count) {
    if (!reserve(count)) return false;
    if (count > size_) std::uninitialized_value_construct(end(), data_ + count);
    // Does nothing when growing, because `size_` still has the old value.
    truncate(count);
    size_ = count;
    return true;
  }

  void truncate(size_t count) {
    while (size_ > count) pop();
  }
  void pop() { std::destroy_at(data_ + --size_); }
  void clear() { truncate(0); }
  // Later items move down one place in order, and the leftover last one is destroyed.
  void erase(T* item) {
    std::move(item + 1, end(), item);
    pop();
  }

  void swap(Vector& other) {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(capacity_, other.capacity_);
  }

 private:
  // Doubling keeps the average cost of a push constant. A first push makes room for four.
  bool grow(size_t count) { return reallocate(std::max({count, capacity_ * 2, size_t{4}})); }

  // `capacity` must not be below `size_`. Both steps that can fail come before the first item
  // moves, which is what keeps the contents unchanged on failure.
  [[gnu::noinline]] bool reallocate(size_t capacity) {
    size_t byteCount;
    if (!multiplySizes(capacity, sizeof(T), &byteCount)) return false;
    T* block = nullptr;
    if (capacity && !(block = static_cast<T*>(zrtMalloc(byteCount)))) return false;
    if (block) std::uninitialized_move(begin(), end(), block);
    std::destroy(begin(), end());
    if (data_) zrtFree(data_);
    data_ = block;
    capacity_ = capacity;
    return true;
  }

  // Null exactly when `capacity_` is 0. Only the first `size_` slots hold live objects.
  T* data_ = nullptr;
  size_t size_ = 0;
  size_t capacity_ = 0;
};

}  // namespace zrt
