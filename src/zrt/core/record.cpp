#include "zrt/core/record.h"

#include "zrt/core/heap/direct.h"
#include "zrt/core/heap/slab.h"

namespace zrt {

std::span<uint8> heapBlockAround(const void* address) {
  auto at = reinterpret_cast<uintptr_t>(address);
  std::span<uint8> pooled = heap::pooledBlockAround(at);
  return pooled.empty() ? heap::direct::blockAround(at) : pooled;
}

// The block's owner may be writing that word on another thread.
[[gnu::no_sanitize_thread]] uint64 peekWord(std::span<const uint8> block, const void* place) {
  size_t offset = static_cast<cbytes>(place) - block.data();
  bool inside = offset < block.size() && block.size() - offset >= sizeof(uint64);
  return inside ? *static_cast<const volatile uint64*>(place) : 0;
}

}  // namespace zrt
