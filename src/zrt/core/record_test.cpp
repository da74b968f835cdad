/*
 * Checks that an address within a heap block leads to that block, at its requested size, and that
 * one just outside it or in a freed block leads to none.
 */
#include "zrt/core/record.h"

#include "testing/memory_testing.h"

namespace zrt {
namespace {

TEST(Record, FindsTheHeapBlockAroundAnAddress) {
  for (size_t size : {1, 48, 1024, 1025, 2048, 5000, 100000}) {
    Owned<uint8> blocks[70];
    for (auto& block : blocks) block.reset(static_cast<bytes>(zrtCalloc(1, size)));
    for (auto& owned : blocks) {
      uint8* block = owned.get();
      for (size_t offset : {size_t{0}, size / 2, size - 1}) {
        std::span<uint8> found = heapBlockAround(block + offset);
        ASSERT_TRUE(found.data() == block && found.size() == size) << size << " " << offset;
      }
      ASSERT_TRUE(heapBlockAround(block - 1).empty() && heapBlockAround(block + size).empty());
      owned.reset();
      ASSERT_TRUE(heapBlockAround(block).empty());
    }
    // The array itself is on the stack, not in a heap block.
    EXPECT_TRUE(heapBlockAround(blocks).empty());
  }
}

}  // namespace
}  // namespace zrt
