// The registry keeps its records apart from the blocks, where no stray write reaches them, and is
// split into stripes so that threads seldom meet.
#include "zrt/core/heap/direct.h"

#include <cstdlib>
#include <span>

#include "zrt/core/heap/address_map.h"
#include "zrt/core/heap/backing.h"
#include "zrt/core/lock.h"

namespace zrt::heap::direct {
namespace {

// The bytes around a block: its canaries, and some distance from the backing allocator's own data.
constexpr size_t kMargin = kSanitized ? 0 : 32;

struct Record {
  HiddenAddress address;  // Null in an empty place.
  size_t size;
  cstr file;
  uint32 line;
  bool live;

  bool empty() const { return address == HiddenAddress::kNull; }
};

uint64 hashOf(HiddenAddress address) {
  return static_cast<uint64>(address) * 0x9E3779B97F4A7C15 >> 20;
}

// A hash table with linear probing, at most half full.
class alignas(64) Stripe {
 public:
  bool insert(const Record& record) {
    Lock lock(mutex_);
    if (2 * count_ >= table_.size() && !grow()) return false;
    table_[placeOf(record.address)] = record;
    ++count_;
    return true;
  }

  Found find(HiddenAddress address, bool markFreed) {
    Lock lock(mutex_);
    if (count_ == 0) return {};
    Record& record = table_[placeOf(address)];
    if (record.empty()) return {};
    Found found{record.live ? Found::kLive : Found::kFreed, record.size};
    if (markFreed) record.live = false;
    return found;
  }

  void erase(HiddenAddress address) {
    Lock lock(mutex_);
    size_t place = placeOf(address);
    table_[place] = {};
    --count_;
    // The records behind it may have probed past it.
    while (!table_[place = wrap(place + 1)].empty()) {
      Record record = std::exchange(table_[place], {});
      table_[placeOf(record.address)] = record;
    }
  }

  void visitLive(zmemdebugallocationvisitor visit, ptr data) {
    Lock lock(mutex_);
    for (const Record& record : table_) {
      zmemdebugallocation allocation{reveal(record.address), record.size, record.file, record.line};
      if (record.live) visit(&allocation, data);
    }
  }

 private:
  size_t wrap(size_t place) const REQUIRES(mutex_) { return place & (table_.size() - 1); }

  // Where the address is, or would go.
  size_t placeOf(HiddenAddress address) const REQUIRES(mutex_) {
    size_t place = wrap(hashOf(address));
    while (!table_[place].empty() && table_[place].address != address) place = wrap(place + 1);
    return place;
  }

  bool grow() REQUIRES(mutex_) {
    size_t size = table_.empty() ? 16 : 2 * table_.size();
    auto* larger = static_cast<Record*>(std::calloc(size, sizeof(Record)));
    if (!larger) return false;
    std::span<Record> old = std::exchange(table_, {larger, size});
    for (const Record& record : old) {
      if (!record.empty()) table_[placeOf(record.address)] = record;
    }
    std::free(old.data());
    return true;
  }

  Mutex mutex_;
  std::span<Record> table_ GUARDED_BY(mutex_);
  size_t count_ GUARDED_BY(mutex_) = 0;
};

constinit Stripe gStripes[64];

// The C library gives each thread a 64 MiB area to allocate from; this gives each area a stripe.
Stripe& stripeOf(const void* block) {
  return gStripes[(reinterpret_cast<uintptr_t>(block) >> 26) % std::size(gStripes)];
}

// At each multiple of the granule, the block that covered it last. A direct block is too long to
// fit between two of them, so one of the two around an address names the block that it lies in.
// Nothing is ever removed: the registry says whether that block is still there.
constexpr size_t kGranule = kLargestPooled;
constinit AddressMap<HiddenAddress, kGranule> gCovers;

bool markCovered(const void* block, size_t size) {
  auto start = reinterpret_cast<uintptr_t>(block);
  for (uintptr_t at = start + -start % kGranule; at < start + size; at += kGranule) {
    if (!gCovers.store(at, hide(block))) return false;
  }
  return true;
}

}  // namespace

void* allocate(size_t size, bool zeroed, Site site) {
  auto* memory = static_cast<char*>(backingAllocate(size + 2 * kMargin, zeroed));
  if (!memory) return nullptr;
  void* block = memory + kMargin;
  Record record{hide(block), size, site.file, site.line, true};
  if (markCovered(block, size) && stripeOf(block).insert(record)) return block;
  backingFree(memory);
  return nullptr;
}

Found inspect(const void* block) { return stripeOf(block).find(hide(block), false); }

Found claim(const void* block) { return stripeOf(block).find(hide(block), true); }

void release(void* block) {
  stripeOf(block).erase(hide(block));
  backingFree(static_cast<char*>(block) - kMargin);
}

std::span<uint8> blockAround(uintptr_t address) {
  std::span<uint8> found;
  auto consider = [&](void* block) {
    if (block && found.empty()) found = blockIfAround(address, block, inspect(block));
  };
  consider(reveal(gCovers.at(address)));
  consider(reveal(gCovers.at(address + kGranule)));
  // Under the sanitizer short blocks are direct too, and may cover no multiple.
  for (size_t back = address % kAlignment; kSanitized && back < kGranule; back += kAlignment) {
    consider(reinterpret_cast<void*>(address - back));
  }
  return found;
}

void visitLive(zmemdebugallocationvisitor visit, ptr data) {
  for (Stripe& stripe : gStripes) stripe.visitLive(visit, data);
}

}  // namespace zrt::heap::direct
