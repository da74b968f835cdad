#include "zrt/core/heap/slab.h"

#include "zrt/core/heap/backing.h"
#include "zrt/core/heap/site.h"
#include "zrt/core/lock.h"

namespace zrt::heap {

constinit AddressMap<uint8, kSlabSize> gSlabClasses;

namespace {

constexpr size_t kFirstSlot = 2 * kAlignment - sizeof(Slot);  // It aligns the blocks.

size_t slotsPerSlab(size_t sizeClass) { return (kSlabSize - kFirstSlot) / Slot::stride(sizeClass); }

Slot* slotAt(uintptr_t slab, size_t sizeClass, size_t index) {
  return reinterpret_cast<Slot*>(slab + kFirstSlot + index * Slot::stride(sizeClass));
}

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
  Chains chains_ GUARDED_BY(mutex_);
};

constinit Depot gDepots[kClassCount];

Slot* chainFromNewSlab(uintptr_t slab, size_t sizeClass) {
  if (!slab) return nullptr;
  Slot* chain = nullptr;
  for (size_t index = slotsPerSlab(sizeClass); index-- > 0;) {
    Slot* slot = new (slotAt(slab, sizeClass, index)) Slot();
    slot->markFreed();
    slot->poison(sizeClass);
    slot->next(sizeClass) = std::exchange(chain, slot);
  }
  gSlabClasses.store(slab, sizeClass + 1);
  return chain;
}

}  // namespace

uintptr_t SlabSource::take() {
  if (next_ == end_ && !grow()) return 0;
  // Makes room in the map now, so that entering the finished slab can't fail.
  if (!gSlabClasses.store(next_, 0)) return 0;
  return std::exchange(next_, next_ + kSlabSize);
}

bool SlabSource::grow() {
  // At least 16 bytes stay before the first slab, where a stray pointer's header would be read.
  auto region = reinterpret_cast<uintptr_t>(backingAllocate(kRegionSize + kSlabSize));
  if (!region) return false;
  next_ = region + kSlabSize - region % kSlabSize;
  end_ = next_ + kRegionSize;
  return true;
}

bool SlotCache::restock(size_t sizeClass) {
  Slot* chain = spares_[sizeClass].pop();
  if (chain) --spareCount_;
  if (!chain) chain = gDepots[sizeClass].pop();
  if (!chain) chain = chainFromNewSlab(slabs_.take(), sizeClass);
  open_[sizeClass] = {chain, 0};
  return chain;
}

void SlotCache::startChain(size_t sizeClass) {
  Slot* whole = std::exchange(open_[sizeClass], {nullptr, slotsPerSlab(sizeClass)}).first;
  if (!whole) return;
  // Every class may keep one, or a thread at a chain's boundary would visit the depot for each
  // slot.
  if (spareCount_ >= kMostSpares && !spares_[sizeClass].empty()) {
    return gDepots[sizeClass].push(whole);
  }
  spares_[sizeClass].push(whole);
  ++spareCount_;
}

void SlotCache::shareSpares() {
  for (size_t sizeClass = 0; sizeClass < kClassCount; ++sizeClass) {
    while (Slot* chain = spares_[sizeClass].pop()) gDepots[sizeClass].push(chain);
  }
  spareCount_ = 0;
}

std::span<uint8> pooledBlockAround(uintptr_t address) {
  size_t sizeClass = gSlabClasses.at(address) - size_t{1}, offset = address % kSlabSize;
  if (sizeClass == kNotPooled) return {};
  size_t index = (offset - kFirstSlot) / Slot::stride(sizeClass);
  if (index >= slotsPerSlab(sizeClass)) return {};
  Slot* slot = slotAt(address - offset, sizeClass, index);
  return blockIfAround(address, slot->block(), slot->inspect(sizeClass));
}

void visitLivePooled(zmemdebugallocationvisitor visit, ptr data) {
  gSlabClasses.forEach([&](uintptr_t slab, size_t entry) {
    size_t sizeClass = entry - 1;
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
