// Finds records by their `id`, chained through their `nextInIndex`. It owns none of them.
#pragma once

#include "zrt/core/vector.h"

namespace zrt::net {

template <class T>
class IdIndex {
 public:
  [[nodiscard]] bool open() { return buckets_.resize(16); }

  size_t size() const { return size_; }

  T* find(uint64 id) { return linkTo(id); }

  // For an identity that is not there. Without memory to grow, the chains just get longer.
  void insert(T* record) {
    if (++size_ > 2 * buckets_.size()) grow();
    link(record);
  }

  void remove(T* record) {
    linkTo(record->id) = record->nextInIndex;
    size_--;
  }

  // Hands every record to `take`, which may free it.
  void clear(auto take) {
    takeAll(buckets_, take);
    size_ = 0;
  }

 private:
  static void takeAll(Vector<T*>& buckets, auto take) {
    for (T*& head : buckets) {
      while (head) take(std::exchange(head, head->nextInIndex));
    }
  }

  T*& bucket(uint64 id) {
    uint64 mixed = (id ^ (id >> 32)) * 0x9e3779b97f4a7c15;
    return buckets_[(mixed >> 32) & (buckets_.size() - 1)];
  }

  T*& linkTo(uint64 id) {
    T** link = &bucket(id);
    while (*link && (*link)->id != id) link = &(*link)->nextInIndex;
    return *link;
  }

  void link(T* record) { record->nextInIndex = std::exchange(bucket(record->id), record); }

  void grow() {
    IsolateError isolated;
    Vector<T*> other;
    if (!other.resize(2 * buckets_.size())) return;
    buckets_.swap(other);
    takeAll(other, [&](T* record) { link(record); });
  }

  Vector<T*> buckets_;
  size_t size_ = 0;
};

}  // namespace zrt::net
