// A hash table that remembers the order of insertion, in one block: the entries side by side in
// that order and, behind them, an open-addressed index of their numbers. A small table has no index
// and is searched from end to end.
//
// Erasing leaves a hole among the entries, which the next rebuild closes, but no trace in the
// index. Between rebuilds an entry keeps its number, and a copy of the table numbers its entries
// alike.
//
// An Entry is plain data with a `hash()` and a pointer `value` that is null only in a hole. The
// table owns nothing that its entries point at.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "zrt/core/error.h"

namespace zrt::value {

template <class Entry>
class OrderedTable {
 public:
  OrderedTable() = default;
  OrderedTable(const OrderedTable&) = delete;
  ~OrderedTable() {
    if (entries_) zrtFree(entries_);
  }

  size_t size() const { return size_; }
  size_t capacity() const { return capacity_ - holes(); }
  // One more than the highest entry number.
  size_t extent() const { return extent_; }
  Entry& operator[](size_t number) const { return entries_[number]; }
  size_t numberOf(const Entry* entry) const { return entry - entries_; }

  // The entry with this hash that `matches`, or null.
  Entry* find(uint64 hash, auto matches) const {
    auto fits = [&](Entry& entry) { return entry.value && entry.hash() == hash && matches(entry); };
    if (capacity_ <= kUnindexed) {
      for (Entry* entry = entries_; entry != entries_ + extent_; ++entry) {
        if (fits(*entry)) return entry;
      }
      return nullptr;
    }
    const size_t mask = slotCount(capacity_) - 1;
    for (size_t slot = hash & mask; uint32 mark = index()[slot]; slot = (slot + 1) & mask) {
      if (fits(entries_[mark - 1])) return &entries_[mark - 1];
    }
    return nullptr;
  }

  // The first entry at or after `number`, which moves past it. Null at the end.
  Entry* next(size_t& number) const {
    for (number = std::max<size_t>(number, first_); number < extent_;) {
      if (Entry* entry = &entries_[number++]; entry->value) return entry;
    }
    return nullptr;
  }

  // The last entry before `number`, which moves onto it. Null at the start.
  Entry* previous(size_t& number) const {
    while (number > first_) {
      if (Entry* entry = &entries_[--number]; entry->value) return entry;
    }
    return nullptr;
  }

  // The entry that has `position` others before it, which must exist.
  Entry& at(size_t position) const {
    if (holes() == first_) return entries_[first_ + position];
    size_t number = 0;
    while (position--) next(number);
    return *next(number);
  }

  [[nodiscard]] bool reserve(size_t count) { return count <= capacity() || rebuild(count); }
  [[nodiscard]] bool trim() { return size_ == capacity_ || rebuild(size_); }

  // Makes room for one `append`.
  [[nodiscard]] bool makeRoom() {
    return extent_ < capacity_ || rebuild(std::max(size() * 2, size_t{4}));
  }

  void append(Entry entry) {
    entries_[extent_] = entry;
    if (capacity_ > kUnindexed) addToIndex(entry.hash(), extent_);
    ++extent_;
    ++size_;
  }

  // The entry must still be able to tell its hash.
  void erase(Entry& entry) {
    if (capacity_ > kUnindexed) removeFromIndex(entry.hash(), numberOf(&entry));
    entry.value = nullptr;
    --size_;
    while (extent_ > 0 && !entries_[extent_ - 1].value) --extent_;
    first_ = std::min(first_, extent_);
    while (first_ < extent_ && !entries_[first_].value) ++first_;
  }

  // This table must be new.
  [[nodiscard]] bool copy(const OrderedTable& source) {
    if (source.size_ == 0) return true;
    entries_ = static_cast<Entry*>(zrtMemDup(source.entries_, blockSize(source.capacity_)));
    if (!entries_) return false;
    capacity_ = source.capacity_;
    extent_ = source.extent_;
    size_ = source.size_;
    first_ = source.first_;
    return true;
  }

  // To take a table apart: `reverse` it or not, `pop` until null and, to use it again, `clear` it.
  // Nothing else works in between.
  void reverse() { std::reverse(entries_, entries_ + extent_); }
  Entry* pop() {
    while (extent_ > 0) {
      if (Entry* entry = &entries_[--extent_]; entry->value) return entry;
    }
    return nullptr;
  }
  void clear() {
    extent_ = size_ = first_ = 0;
    std::fill_n(index(), slotCount(capacity_), 0);
  }

 private:
  static constexpr size_t kUnindexed = 16;
  static constexpr size_t kMaxCapacity = size_t{1} << 31;

  // The index is at most half full.
  static size_t slotCount(size_t capacity) {
    return capacity <= kUnindexed ? 0 : std::bit_ceil(capacity * 2);
  }
  static size_t blockSize(size_t capacity) {
    return capacity * sizeof(Entry) + slotCount(capacity) * sizeof(uint32);
  }

  size_t holes() const { return extent_ - size_; }
  // A slot holds an entry's number plus one, or 0.
  uint32* index() const { return reinterpret_cast<uint32*>(entries_ + capacity_); }

  void addToIndex(uint64 hash, uint32 number) {
    const size_t mask = slotCount(capacity_) - 1;
    size_t slot = hash & mask;
    while (index()[slot]) slot = (slot + 1) & mask;
    index()[slot] = number + 1;
  }

  void removeFromIndex(uint64 hash, uint32 number) {
    const size_t mask = slotCount(capacity_) - 1;
    size_t gap = hash & mask;
    while (index()[gap] != number + 1) gap = (gap + 1) & mask;
    // Each mark that probed past the gap moves back into it, and leaves the next gap.
    for (size_t slot = (gap + 1) & mask; uint32 mark = index()[slot]; slot = (slot + 1) & mask) {
      const size_t probed = (slot - entries_[mark - 1].hash()) & mask;
      if (probed >= ((slot - gap) & mask)) index()[std::exchange(gap, slot)] = mark;
    }
    index()[gap] = 0;
  }

  [[gnu::noinline]] bool rebuild(size_t capacity) {
    if (capacity > kMaxCapacity) return failSizeOverflow();
    Entry* block = nullptr;
    if (capacity && !(block = static_cast<Entry*>(zrtMalloc(blockSize(capacity))))) return false;
    Owned<Entry> older(std::exchange(entries_, block));
    const size_t olderExtent = extent_;
    capacity_ = capacity;
    clear();
    for (const Entry* entry = older.get(); entry != older.get() + olderExtent; ++entry) {
      if (entry->value) append(*entry);
    }
    return true;
  }

  Entry* entries_ = nullptr;
  uint32 capacity_ = 0;
  uint32 extent_ = 0;
  uint32 size_ = 0;
  uint32 first_ = 0;  // All entries before it are holes.
};

}  // namespace zrt::value
