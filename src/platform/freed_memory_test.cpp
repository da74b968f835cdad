#include "platform/freed_memory.h"

#include <cstdlib>
#include <cstring>

#include "platform/sanitizer.h"
#include "testing/async_testing.h"
#include "testing/test.h"

namespace zrt::platform {
namespace {

TEST(FreedMemory, ComesBackThoughItWasHeldForLong) {
  // With heaps of their own.
  IF_ADDRESS_SANITIZER(GTEST_SKIP();)
  IF_THREAD_SANITIZER(GTEST_SKIP();)
  constexpr size_t kBlock = 64 << 10;
  FreedMemory memory;
  auto look = [&] { return memory.giveBack(), residentMemory(); };
  int64 before = look();
  std::vector<void*> blocks(1500);
  for (void*& block : blocks) block = std::memset(std::malloc(kBlock), 1, kBlock);
  for (int i = 0; i < 40; ++i, zrtSleep(5)) look();
  // What lies below the last comes back only if asked for.
  for (size_t i = 0; i + 1 < blocks.size(); ++i) std::free(blocks[i]);
  EXPECT_TRUE(test::eventually([&] { return look() < before + 300 * int64(kBlock); }));
  std::free(blocks.back());
}

}  // namespace
}  // namespace zrt::platform
