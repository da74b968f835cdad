/*
 * Compares the count of live heap blocks before and after some code, and reruns an operation under
 * that check with the injected failure one allocation later each time.
 */
#include "testing/memory_testing.h"

#include <map>

namespace zrt::test {
namespace {

size_t liveBlocks() {
  zrtClearError();
  return heapSnapshot().LiveCount;
}

std::string liveSites() {
  using Counts = std::map<std::string, size_t>;
  Counts counts;
  zrtMemDebugVisitLive(
      [](const zmemdebugallocation* block, ptr data) {
        std::string file = block->File ? block->File : "unknown";
        return ++(*static_cast<Counts*>(data))[file + ":" + std::to_string(block->Line)] > 0;
      },
      &counts);
  std::string sites;
  for (const auto& [site, count] : counts) {
    sites += "\n  " + std::to_string(count) + " from " + site;
  }
  return sites;
}

}  // namespace

zmemdebugsnapshot heapSnapshot() {
  zmemdebugsnapshot snapshot;
  zrtMemDebugSnapshot(&snapshot);
  return snapshot;
}

ExpectNoLeaks::ExpectNoLeaks() : before_(liveBlocks()) {}

ExpectNoLeaks::~ExpectNoLeaks() {
  EXPECT_LE(liveBlocks(), before_) << "live blocks:" << liveSites();
}

size_t failEachAllocation(const std::function<bool()>& operation) {
  for (size_t successes = 0;; ++successes) {
    SCOPED_TRACE("with a failure after " + std::to_string(successes) + " allocations");
    // Counts the blocks before the failure is armed and again after it is disarmed, when the pass
    // ends.
    ExpectNoLeaks noLeaks;
    zrtMemDebugFailAfter(successes);
    // The initializers run in order, so the flag is read after the operation.
    bool succeeded = operation(), injected = zrtMemDebugFailTriggered();
    zrtMemDebugFailClear();
    EXPECT_TRUE(succeeded || (injected && zrtErrorIs(zrtGetError(), ZERR_MEMORY)))
        << "the current error is: " << zrtErrorMessage(zrtGetError());
    // An operation with two allocations meets a failure at 0 and at 1 but none at 2, and gives 2.
    if (!injected) return successes;
  }
}

}  // namespace zrt::test
