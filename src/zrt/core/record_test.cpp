#include "zrt/core/record.h"

#include <thread>

#include "testing/async.h"

namespace zrt {
namespace {

TEST(Record, TellsTheCallersVariablesFromTheHeapOnEveryKindOfStack) {
  auto check = [] {
    Owned<int> onHeap(new (Heap()) int);
    EXPECT_TRUE(isOnCallersStack(static_cast<char*>(__builtin_frame_address(0)) - 1));
    EXPECT_FALSE(isOnCallersStack(onHeap.get()));
  };
  check();
  std::thread(check).join();
  test::Scheduler scheduler;
  scheduler.spawn(check);
  scheduler.run();
}

}  // namespace
}  // namespace zrt
