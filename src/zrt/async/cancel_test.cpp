/*
 * Checks which watches a request reaches, in what order and how often, and what may be freed
 * meanwhile. Most tests log or count inside the procedure and compare after the request. Others
 * use threads to make an unwatch or a registration overlap with a request.
 */
#include <latch>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

TEST(Cancel, ReachesDescendantsOnceAndNewestFirst) {
  CancelPtr root(zrtCancelCreate()), child(zrtCancelChild(root.get()));
  CancelPtr grandchild(zrtCancelChild(child.get())), sibling(zrtCancelChild(root.get()));
  std::string log;
  OnCancel a(grandchild.get(), [&] { log += 'a'; });
  OnCancel b(child.get(), [&] { log += 'b'; });
  OnCancel c(sibling.get(), [&] { log += 'c'; });

  EXPECT_TRUE(zrtCancelRequest(child.get()));
  // The child's list holds b in front of a. The sibling's watch has its nodes elsewhere, in its
  // own token and the root.
  EXPECT_EQ(log, "ba");
  EXPECT_TRUE(zrtCancelRequested(grandchild.get()));
  EXPECT_FALSE(zrtCancelRequested(root.get()));
  EXPECT_FALSE(zrtCancelRequest(child.get()));
  // The grandchild wasn't requested itself, so this succeeds, but a has been triggered and stays
  // silent. The root's request then adds only c.
  EXPECT_TRUE(zrtCancelRequest(grandchild.get()) && zrtCancelRequest(root.get()));
  // The root is requested already, so the registration itself calls the procedure.
  OnCancel late(sibling.get(), [&] { log += 'd'; });
  EXPECT_EQ(log, "bacd");
  EXPECT_EQ(zrtGetError(), nullptr);
}

TEST(Cancel, LetsACallbackFreeEverything) {
  zcancel* token = zrtCancelCreate();
  Counter calls = 0;
  zcancelwatch* older = zrtCancelWatch(token, count, &calls);
  // Registered last, so it runs first and can unwatch the older one before its turn. Unwatching
  // itself doesn't wait, as it is on the thread that runs the procedure.
  zcancelwatch* own;
  Step step = [&] {
    EXPECT_TRUE(zrtCancelTriggered(own));
    zrtCancelUnwatch(own);
    zrtCancelUnwatch(older);
    zrtCancelDestroy(token);
  };
  own = zrtCancelWatch(token, runStep, &step);
  EXPECT_TRUE(zrtCancelRequest(token));
  EXPECT_EQ(calls, 0);
}

TEST(Cancel, UnwatchWaitsForTheCallback) {
  CancelPtr token(zrtCancelCreate());
  std::latch entered(1);
  bool returned = false;
  Step step = [&] {
    entered.count_down();
    zrtSleep(10);
    returned = true;
  };
  zcancelwatch* watch = zrtCancelWatch(token.get(), runStep, &step);
  std::jthread requester([&] { zrtCancelRequest(token.get()); });
  // Makes sure that the procedure is running, so the unwatch has something to wait for.
  entered.wait();
  zrtCancelUnwatch(watch);
  EXPECT_TRUE(returned);
}

TEST(Cancel, FiresOnceWhenRegistrationRacesTwoRequests) {
  for (size_t round = rounds(150, 10'000); round > 0; --round) {
    CancelPtr parent(zrtCancelCreate()), child(zrtCancelChild(parent.get()));
    Counter calls = 0;
    CancelWatchPtr watch;
    // The watch may be found through either token's list or fire during its registration. The
    // exchange of `triggered` lets one of these through.
    race({[&] { watch.reset(zrtCancelWatch(child.get(), count, &calls)); },
          [&] { zrtCancelRequest(parent.get()); }, [&] { zrtCancelRequest(child.get()); }});
    ASSERT_EQ(calls, 1);
  }
}

TEST(Cancel, DropsOwnedDataAfterTheUnwatch) {
  auto drop = [](const void* data) {
    count(const_cast<ptr>(data));
    // Sets an error on purpose, which must not replace the caller's.
    fail(ZERR_IO);
  };
  zcancelwatchownershipv1 policy{sizeof policy, [](ptr) {}, drop, &kLeafOps};
  CancelPtr token(zrtCancelCreate());
  Counter drops = 0;
  zcancelwatch* watch = zrtCancelWatchOwnedV1(token.get(), &drops, &policy);
  zrtCancelRequest(token.get());
  // The registration still holds a reference after the call, so the data stays.
  EXPECT_EQ(drops, 0);
  fail(ZERR_VALUE);
  zrtCancelUnwatch(watch);
  EXPECT_ERROR(ZERR_VALUE);
  // A wrong size makes the policy invalid. The refused call must leave the data alone, so the
  // count stays at 1.
  --policy.size;
  EXPECT_FAILS(zrtCancelWatchOwnedV1(token.get(), &drops, &policy), ZERR_ARGUMENT);
  EXPECT_EQ(drops, 1);
}

}  // namespace
}  // namespace zrt::test
