// What pooled and direct blocks have in common: sizes, fill bytes and the canaries at both ends.
#pragma once

#include <atomic>
#include <cstring>
#include <span>

#include "zrt/memory_stats.h"

namespace zrt::heap {

// Under the address sanitizer every block is a bare allocation of the C library, without pool,
// canaries or quarantine, so that the sanitizer sees its exact bounds and lifetime.
#if defined(__SANITIZE_ADDRESS__)
constexpr bool kSanitized = true;
#elif defined(__has_feature)
constexpr bool kSanitized = __has_feature(address_sanitizer);
#else
constexpr bool kSanitized = false;
#endif

constexpr size_t kAlignment = ZRT_MEM_STATS_CLASS_STEP;
constexpr size_t kLargestPooled = ZRT_MEM_STATS_CLASS_CUTOFF;
constexpr size_t kClassCount = ZRT_MEM_STATS_CLASS_COUNT;

constexpr size_t classOf(size_t size) { return (size - (size != 0)) / kAlignment; }
constexpr size_t classSize(size_t sizeClass) { return (sizeClass + 1) * kAlignment; }

enum Fill : uint8 { kZeroFill = 0, kNewFill = 0xCD, kFreedFill = 0xDD };

// What the heap knows about a pointer that it is given.
struct Found {
  enum { kForeign, kFreed, kLive } state = kForeign;
  size_t size = 0;
};

// The block if it is live and the address lies in it, else nothing.
inline std::span<uint8> blockIfAround(uintptr_t address, void* block, Found found) {
  bool inside = address - reinterpret_cast<uintptr_t>(block) < found.size;
  if (found.state != Found::kLive || !inside) return {};
  return {static_cast<uint8*>(block), found.size};
}

// A value that one thread writes and any may read. Unlike a shared counter it needs no locked
// instruction.
template <class T>
class Published {
 public:
  operator T() const { return value_.load(std::memory_order_relaxed); }
  void operator=(T value) { value_.store(value, std::memory_order_relaxed); }
  void operator+=(T change) { *this = *this + change; }

 private:
  std::atomic<T> value_{};
};

// An address that the leak sanitizer does not take for a pointer. The heap's books hold only these.
enum class HiddenAddress : uintptr_t { kNull = 0 };

inline HiddenAddress hide(const void* pointer) {
  return HiddenAddress{-reinterpret_cast<uintptr_t>(pointer)};
}
inline void* reveal(HiddenAddress address) {
  return reinterpret_cast<void*>(-static_cast<uintptr_t>(address));
}

// Marks depend on the block's address, so that a copy of one is not valid elsewhere.
inline uint32 markFor(const void* block, uint32 salt) {
  return static_cast<uint32>(reinterpret_cast<uintptr_t>(block)) ^ salt;
}

// The four bytes before a block and the four after it.
class Canaries {
 public:
  Canaries(void* block, size_t size)
      : front_(static_cast<char*>(block) - 4), back_(static_cast<char*>(block) + size) {}

  void write() const {
    write(front_);
    write(back_);
  }
  bool frontIntact() const { return intact(front_); }
  bool backIntact() const { return intact(back_); }

 private:
  // Every byte has its top bit set, so that no stray terminator or ASCII character goes unseen.
  static uint32 valueAt(const char* place) { return markFor(place, 0x435A1167) | 0x80808080; }

  static void write(char* place) {
    uint32 value = valueAt(place);
    if (!kSanitized) std::memcpy(place, &value, sizeof value);
  }
  static bool intact(const char* place) {
    uint32 value = valueAt(place);
    return kSanitized || std::memcmp(place, &value, sizeof value) == 0;
  }

  char* front_;
  char* back_;
};

}  // namespace zrt::heap
