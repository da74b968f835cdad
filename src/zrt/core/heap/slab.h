// Pooled blocks: those of up to 1024 bytes, in 64 size classes.
//
// A slab is an aligned 8 KiB of equal slots and is never given back. A map from addresses to slabs
// says whether a pointer is pooled, and of which class, before anything near it is read. Free slots
// travel in chains as long as a slab has slots: a thread keeps some, and trades whole ones with the
// shared depot.
#pragma once

#include <algorithm>
#include <span>

#include "zrt/core/heap/address_map.h"
#include "zrt/core/heap/block.h"
#include "zrt/core/owned.h"
#include "zrt/memory_debug.h"

namespace zrt::heap {

// The header before a pooled block. Slack follows the class's size: room for the back canary while
// the block is live, and the chain's link while it is free. So the whole of a free block is poison,
// and writing to it cannot break the heap.
class Slot {
 public:
  // At least 16 bytes, so that one view too many stays out of the next header and the debugger
  // blames the right block; and as many more as align the next block.
  static constexpr size_t kSlack = 24;

  static constexpr size_t stride(size_t sizeClass) {
    return sizeof(Slot) + classSize(sizeClass) + kSlack;
  }

  // For any pointer into a slab.
  static Slot* of(void* block) { return static_cast<Slot*>(block) - 1; }
  Found inspect(size_t sizeClass) {
    if (state_ == markFor(this, kLive)) [[likely]]
      return {Found::kLive, std::min<size_t>(size_, classSize(sizeClass))};
    return state_ == markFor(this, kFreed) ? Found{Found::kFreed, size_} : Found{};
  }

  char* block() { return reinterpret_cast<char*>(this + 1); }
  size_t size() const { return size_; }
  Site site() const { return {static_cast<cstr>(+file_), line_}; }

  void markLive(size_t size, Site site) {
    line_ = site.line;
    size_ = size;
    file_ = site.file;
    state_ = markFor(this, kLive);
  }
  void markFreed() { state_ = markFor(this, kFreed); }

  // Fills the block, and returns whether it held nothing but poison.
  bool refill(size_t sizeClass, Fill fill) {
    Chunk damage = {};
    forEachChunk(sizeClass, [&](Chunk& chunk) {
      damage |= std::exchange(chunk, repeat(fill)) ^ repeat(kFreedFill);
    });
    return (damage[0] | damage[1]) == 0;
  }
  void poison(size_t sizeClass) {
    forEachChunk(sizeClass, [](Chunk& chunk) { chunk = repeat(kFreedFill); });
  }

  Slot*& next(size_t sizeClass) {
    return *reinterpret_cast<Slot**>(block() + classSize(sizeClass));
  }
  // In a stack of chains, the first slot of each leads to the next.
  Slot* nextChain() const { return static_cast<Slot*>(const_cast<void*>(+file_)); }
  void setNextChain(Slot* chain) { file_ = chain; }

 private:
  static constexpr uint32 kLive = 0x5A4D454D, kFreed = 0x46524545;

  using Chunk [[gnu::vector_size(kAlignment)]] = uint64;
  static Chunk repeat(Fill fill) { return Chunk{} + fill * 0x0101010101010101u; }

  // Most blocks are a few chunks long, too short to repay a call of memset.
  void forEachChunk(size_t sizeClass, auto visit) {
    Chunk* chunk = reinterpret_cast<Chunk*>(block());
    Chunk* last = chunk + sizeClass;
    for (; chunk < last; chunk += 2) {
      visit(chunk[0]);
      visit(chunk[1]);
      asm("" : "+r"(chunk));  // Keeps the compiler from making that call.
    }
    if (chunk == last) visit(*chunk);
  }

  Published<uint32> line_;
  Published<uint32> size_;
  Published<const void*> file_;
  Published<uint32> state_;
  [[maybe_unused]] uint32 frontCanary_;
};

constexpr size_t kSlabSize = 8 << 10;
constexpr size_t kNotPooled = SIZE_MAX;

// For each slab, its class plus 1.
extern constinit AddressMap<uint8, kSlabSize> gSlabClasses;

// The class of the slab that a possible block lies in, or kNotPooled.
inline size_t pooledClassAt(const void* block) {
  auto address = reinterpret_cast<uintptr_t>(block);
  return kSanitized || address % kAlignment ? kNotPooled : gSlabClasses.at(address) - size_t{1};
}

// A stack of whole chains.
class Chains {
 public:
  bool empty() const { return !top_; }
  void push(Slot* chain) { chain->setNextChain(std::exchange(top_, chain)); }
  Slot* pop() { return top_ ? std::exchange(top_, top_->nextChain()) : nullptr; }

 private:
  Slot* top_ = nullptr;
};

// Cuts aligned slabs from larger allocations. Each thread has its own: where the slabs of two
// threads alternate, the processor fetches ahead into the other's, and both run at a third of their
// speed.
class SlabSource {
 public:
  // The address of a slab, or 0.
  uintptr_t take();

 private:
  static constexpr size_t kRegionSize = 1 << 20;

  bool grow();

  uintptr_t next_ = 0, end_ = 0;
};

// One thread's free slots.
class SlotCache {
 public:
  // Null when there is no memory.
  Slot* take(size_t sizeClass) {
    OpenChain& open = open_[sizeClass];
    if (!open.first && !restock(sizeClass)) [[unlikely]]
      return nullptr;
    ++open.room;
    Slot* slot = std::exchange(open.first, open.first->next(sizeClass));
    prefetch(open.first, sizeClass);
    return slot;
  }

  void put(Slot* slot, size_t sizeClass) {
    OpenChain& open = open_[sizeClass];
    if (open.room == 0) [[unlikely]]
      startChain(sizeClass);
    --open.room;
    slot->next(sizeClass) = std::exchange(open.first, slot);
  }

  // Gives the spare chains to the depot, for other threads.
  void shareSpares();

 private:
  struct OpenChain {
    Slot* first = nullptr;
    size_t room = 0;  // What it lacks of a whole one.
  };

  // 2 MiB: a thread that builds and drops a large document gets the same, warm, memory again.
  static constexpr size_t kMostSpares = 256;

  // Whoever builds something large takes one cold slot after another, and would wait for the start
  // of each and for the link at its end. Null does no harm. Unless this is inlined early, g++
  // takes it for a function without effect and drops the call.
  [[gnu::always_inline]] static void prefetch(const Slot* slot, size_t sizeClass) {
    const auto start = reinterpret_cast<uintptr_t>(slot);
    __builtin_prefetch(reinterpret_cast<void*>(start));
    __builtin_prefetch(reinterpret_cast<void*>(start + 64));
    __builtin_prefetch(reinterpret_cast<void*>(start + Slot::stride(sizeClass) - 1));
  }

  bool restock(size_t sizeClass);
  void startChain(size_t sizeClass);

  OpenChain open_[kClassCount];
  Chains spares_[kClassCount];
  size_t spareCount_ = 0;
  SlabSource slabs_;
};

// The live pooled block that an address lies in; empty if there is none.
std::span<uint8> pooledBlockAround(uintptr_t address);

// Blocks that are allocated or freed meanwhile may be missed or shown with stale fields.
void visitLivePooled(zmemdebugallocationvisitor visit, ptr data);

}  // namespace zrt::heap
