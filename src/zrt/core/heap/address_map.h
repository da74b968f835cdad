// A value for each granule of the 47-bit address space, in two levels: reading takes two loads and
// no lock. Leaves are made when they are first needed, and stay.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>

namespace zrt::heap {

template <class Value, size_t kGranule>
class AddressMap {
 public:
  using Entry = std::atomic<Value>;

  // Zero where nothing was stored.
  Value at(uintptr_t address) const {
    if (address >= kEnd) return {};
    Entry* leaf = linkOf(address).load(std::memory_order_acquire);
    return leaf ? leaf[address / kGranule % kLeafSize].load(std::memory_order_acquire) : Value{};
  }

  // False when there is no memory for the leaf.
  bool store(uintptr_t address, Value value) {
    Entry* leaf = address < kEnd ? leafOf(address) : nullptr;
    if (leaf) leaf[address / kGranule % kLeafSize].store(value, std::memory_order_release);
    return leaf;
  }

  // Calls `visit(address, value)` for the values that are not zero.
  void forEach(auto visit) const {
    for (uintptr_t start = 0; start < kEnd; start += kLeafSpan) {
      Entry* leaf = linkOf(start);
      for (size_t i = 0; leaf && i < kLeafSize; ++i) {
        if (Value value = leaf[i]) visit(start + i * kGranule, value);
      }
    }
  }

 private:
  static constexpr size_t kLeafSize = 1 << 18, kLeafSpan = kLeafSize * kGranule;
  static constexpr uintptr_t kEnd = uintptr_t{1} << 47;

  std::atomic_ref<Entry*> linkOf(uintptr_t address) const {
    return std::atomic_ref<Entry*>(leaves_[address / kLeafSpan]);
  }

  Entry* leafOf(uintptr_t address) {
    std::atomic_ref<Entry*> link = linkOf(address);
    Entry* leaf = link;
    if (leaf) return leaf;
    auto* made = static_cast<Entry*>(std::calloc(kLeafSize, sizeof(Entry)));
    if (link.compare_exchange_strong(leaf, made)) return made;
    std::free(made);
    return leaf;
  }

  // Plain pointers: so many atomics are more than a compiler will initialise as a constant.
  mutable Entry* leaves_[kEnd / kLeafSpan] = {};
};

}  // namespace zrt::heap
