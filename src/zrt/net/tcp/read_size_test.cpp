/*
 * Feeds ReadSize simulated owners, each a function from read size to microseconds, and checks
 * where the size settles. The peer fills each read, so only the owner's time can make the reads
 * shrink. One ReadSize serves the whole test, so it must also recover from what the previous owner
 * taught it.
 */
#include "zrt/net/tcp/read_size.h"

#include <gtest/gtest.h>

namespace zrt::test {
namespace {

using net::ReadSize;

// The largest read that an owner still gets after a while, from a peer who fills them all.
size_t largestFor(uint64 (*timeFor)(size_t), ReadSize& size) {
  size_t largest = 0;
  for (int read = 0; read < 40; read++) {
    // The first 20 reads only let the size settle.
    if (read >= 20) largest = std::max<size_t>(largest, size);
    size.adapt(size, timeFor(size));
  }
  return largest;
}

TEST(ReadSize, ShrinksOnlyForAnOwnerWhoThenNeedsLessTime) {
  auto isQuick = [](size_t size) -> uint64 { return size / 1000; };
  auto needsTimeForEachLine = [](size_t size) -> uint64 { return size / 20 * 50; };
  auto needsLongForEachLine = [](size_t size) -> uint64 { return size / 20 * 3000; };
  auto commitsOnce = [](size_t size) -> uint64 { return 30'000 + size / 100; };
  ReadSize size(2048);
  EXPECT_EQ(largestFor(isQuick, size), ReadSize::kLargest);
  // 8192 bytes take 409 * 50 = 20450 microseconds, over kLong, so 2048 follow in 5100 and the size
  // grows again.
  EXPECT_EQ(largestFor(needsTimeForEachLine, size), 8192u);
  EXPECT_EQ(largestFor(commitsOnce, size), ReadSize::kLargest);
  EXPECT_EQ(largestFor(needsLongForEachLine, size), 2048u);
  EXPECT_EQ(largestFor(commitsOnce, size), ReadSize::kLargest);
}

}  // namespace
}  // namespace zrt::test
