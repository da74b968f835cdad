#include "zrt/core/heap/slab.h"

#include <cstdlib>

#include "zrt/core/heap/backing.h"
#include "zrt/core/heap/site.h"
#include "zrt/core/lock.h"

namespace zrt::heap {

constinit std::atomic<SlabMap::Entry*> SlabMap::leaves_[];

bool SlabMap::reserve(const char* slab) {
  size_t index = reinterpret_cast<uintptr_t>(slab) / kSlabSize / kLeafSize;
  if (index >= kLeafCount) return false;
  if (!leaves_[index]) leaves_[index] = static_cast<Entry*>(std::calloc(kLeafSize, sizeof(Entry)));
  return leaves_[index];
}

void SlabMap::enter(const char* slab, size_t sizeClass) {
  size_t index = reinterpret_cast<uintptr_t>(slab) / kSlabSize;
  leaves_[index / kLeafSize].load()[index % kLeafSize].store(sizeClass + 1,
                                                             std::memory_order_release);
}

void SlabMap::forEach(auto visit) {
  for (size_t high = 0; high < kLeafCount; ++high) {
    Entry* leaf = leaves_[high];
    for (size_t low = 0; leaf && low < kLeafSize; ++low) {
      if (uint8 entry = leaf[low]) {
        visit(reinterpret_cast<char*>((high * kLeafSize + low) * kSlabSize), entry - 1);
      }
    }
  }
}

namespace {

constexpr size_t kSlabSize = SlabMap::kSlabSize;
constexpr size_t kFirstSlot = 2 * kAlignment - sizeof(Slot);  // It aligns the blocks.

size_t slotsPerSlab(size_t sizeClass) { return (kSlabSize - kFirstSlot) / Slot::stride(sizeClass); }

Slot* slotAt(char* slab, size_t sizeClass, size_t index) {
  return reinterpret_cast<Slot*>(slab + kFirstSlot + index * Slot::stride(sizeClass));
}

// Cuts aligned slabs from larger allocations.
class SlabSource {
 public:
  char* take() {
    Lock lock(mutex_);
    if ((next_ == end_ && !grow()) || !SlabMap::reserve(next_)) return nullptr;
    return std::exchange(next_, next_ + kSlabSize);
  }

 private:
  static constexpr size_t kRegionSize = 1 << 20;

  bool grow() {
    // At least 16 bytes stay before the first slab, where a stray pointer's header would be read.
    auto* region = static_cast<char*>(backingAllocate(kRegionSize + kSlabSize));
    if (!region) return false;
    next_ = region + kSlabSize - reinterpret_cast<uintptr_t>(region) % kSlabSize;
    end_ = next_ + kRegionSize;
    return true;
  }

  Mutex mutex_;
  char* next_ = nullptr;
  char* end_ = nullptr;
};

// The whole chains of one class that no thread holds.
class alignas(64) Depot {
 public:
  void push(Slot* chain) {
    Lock lock(mutex_);
    chains_.push(chain);
  }

  Slot* pop() {
    Lock lock(mutex_);
    return chains_.pop();
  }

 private:
  Mutex mutex_;
  Chains chains_;
};

constinit SlabSource gSlabs;
constinit Depot gDepots[kClassCount];

Slot* chainFromNewSlab(size_t sizeClass) {
  char* slab = gSlabs.take();
  if (!slab) return nullptr;
  Slot* chain = nullptr;
  for (size_t index = slotsPerSlab(sizeClass); index-- > 0;) {
    Slot* slot = new (slotAt(slab, sizeClass, index)) Slot();
    slot->markFreed();
    slot->poison(sizeClass);
    slot->next(sizeClass) = std::exchange(chain, slot);
  }
  SlabMap::enter(slab, sizeClass);
  return chain;
}

}  // namespace

bool SlotCache::restock(size_t sizeClass) {
  Slot* chain = spares_[sizeClass].pop();
  if (chain) --spareCount_;
  if (!chain) chain = gDepots[sizeClass].pop();
  if (!chain) chain = chainFromNewSlab(sizeClass);
  open_[sizeClass] = {chain, 0};
  return chain;
}

void SlotCache::startChain(size_t sizeClass) {
  Slot* whole = std::exchange(open_[sizeClass], {nullptr, slotsPerSlab(sizeClass)}).first;
  if (!whole) return;
  // Every class may keep one, or a thread at a chain's boundary would visit the depot for each
  // slot.
  if (spareCount_ >= kMostSpares && !spares_[sizeClass].empty())
    return gDepots[sizeClass].push(whole);
  spares_[sizeClass].push(whole);
  ++spareCount_;
}

void visitLivePooled(zmemdebugallocationvisitor visit, ptr data) {
  SlabMap::forEach([&](char* slab, size_t sizeClass) {
    for (size_t index = 0; index < slotsPerSlab(sizeClass); ++index) {
      Slot* slot = slotAt(slab, sizeClass, index);
      Found found = slot->inspect(sizeClass);
      if (found.state != Found::kLive) continue;
      // The slot may head a chain by now, or a neighbour may have overflowed into it.
      Site site = slot->site();
      if (!isLastingFileName(site.file)) site.file = nullptr;
      zmemdebugallocation allocation{slot->block(), found.size, site.file, site.line};
      visit(&allocation, data);
    }
  });
}

}  // namespace zrt::heap
