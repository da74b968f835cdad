// Numbers sets of numbers in the order in which they are first seen: the heart of making an
// automaton deterministic.
#pragma once

#include "zrt/core/hash.h"
#include "zrt/core/vector.h"

namespace zrt::pattern {

using Set = Vector<uint32>;

class SetTable {
 public:
  size_t size() const { return ends_.size(); }
  size_t memberCount() const { return members_.size(); }

  // Good until the next `add`.
  std::span<const uint32> operator[](size_t number) const {
    return {members_.data() + (number ? ends_[number - 1] : 0), members_.data() + ends_[number]};
  }

  // Puts the set in order, and gives its number, which is the last one if the set is new.
  [[nodiscard]] bool add(Set& set, uint32* number) {
    std::ranges::sort(set);
    set.truncate(std::unique(set.begin(), set.end()) - set.begin());
    if (2 * size() >= index_.size() && !growIndex()) return false;
    uint32& mark = slotOf(set);
    if (!mark) {
      if (!members_.append(set) || !ends_.push(members_.size())) return false;
      mark = size();
    }
    *number = mark - 1;
    return true;
  }

 private:
  uint32& slotOf(std::span<const uint32> set) {
    for (size_t slot = keyHash(set.data(), set.size_bytes());; ++slot) {
      uint32& mark = index_[slot & (index_.size() - 1)];
      if (!mark || std::ranges::equal((*this)[mark - 1], set)) return mark;
    }
  }

  bool growIndex() {
    Vector<uint32> larger;
    if (!larger.resize(std::max<size_t>(16, 2 * index_.size()))) return false;
    index_.swap(larger);
    for (size_t i = 0; i < size(); ++i) slotOf((*this)[i]) = i + 1;
    return true;
  }

  Vector<uint32> members_;
  Vector<size_t> ends_;
  Vector<uint32> index_;  // Open addressing: a set's number plus 1, or 0.
};

}  // namespace zrt::pattern
