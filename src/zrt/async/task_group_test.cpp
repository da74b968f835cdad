/*
 * Checks how a task group counts, limits, cancels and outlives its items. Futures that a test ends
 * by hand give exact figures for each step, while a scheduler and pools supply real tasks for a
 * released creator, a full queue and cancellation from another thread. Waiting on a group also
 * closes it, so a wait of zero both closes the group and shows whether an item is still active.
 */
#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

using GroupPtr = Handle<ztaskgroup, zrtTaskGroupDestroy>;

GroupPtr makeGroup(ztaskgroupconfig config = {}) { return GroupPtr(zrtTaskGroupCreate(&config)); }

ztaskgroupstats statsOf(const GroupPtr& group) {
  ztaskgroupstats stats;
  EXPECT_TRUE(zrtTaskGroupGet(group.get(), &stats));
  return stats;
}

TEST(TaskGroup, EndsWhenClosedAndEmpty) {
  GroupPtr group = makeGroup({.Limit = 2});
  FuturePtr done(zrtTaskGroupFuture(group.get()));
  Pair first, second, third;
  EXPECT_FAILS(zrtTaskGroupAdd(group.get(), done.get()), ZERR_STATE);
  // The start procedure returns null without raising an error, so the group supplies ZERR_INTERNAL
  // itself.
  EXPECT_FAILS(zrtTaskGroupStart(
                   group.get(), [](ptr) -> zfuture* { return nullptr; }, nullptr),
               ZERR_INTERNAL);
  EXPECT_TRUE(zrtTaskGroupAdd(group.get(), first.f()) && zrtTaskGroupAdd(group.get(), second.f()));
  EXPECT_FAILS(zrtTaskGroupAdd(group.get(), third.f()), ZERR_AGAIN);
  second.end(ZFUTURE_CLOSED);
  third.end(ZFUTURE_FAILED);
  // Only the end of `second` made room here. This future has ended already, so it is booked at
  // once and leaves one active item.
  EXPECT_TRUE(zrtTaskGroupAdd(group.get(), third.f()));
  EXPECT_EQ(zrtTaskGroupWaitFor(group.get(), 0), ZWAIT_TIMEOUT);
  EXPECT_FALSE(zrtTaskGroupClose(group.get()));
  EXPECT_FAILS(zrtTaskGroupAdd(group.get(), third.f()), ZERR_CLOSED);

  first.end(ZFUTURE_RESOLVED);
  EXPECT_EQ(zrtFutureState(done.get()), ZFUTURE_RESOLVED);
  // `second` ended first but brought no error, so the first error is that of `third`, although
  // FirstIndex is 1.
  EXPECT_EQ(zrtTaskGroupError(group.get()), zrtFutureError(third.f()));
  ztaskgroupstats stats = statsOf(group);
  // The four rejections are the group's own future, the start that gave nothing, the add over the
  // limit and the add after closing.
  EXPECT_EQ(std::tuple(stats.Added, stats.Succeeded, stats.Failed, stats.Closed, stats.Rejected),
            std::tuple(3, 1, 1, 1, 4));
  EXPECT_EQ(std::tuple(stats.FirstIndex, stats.FirstState), std::tuple(1, ZFUTURE_CLOSED));
}

TEST(TaskGroup, CancelsOnTheEndsThatItWasToldOf) {
  const std::pair<zfuturestate, uint32> ends[] = {
      {ZFUTURE_RESOLVED, 0},
      {ZFUTURE_FAILED, ZRT_TASK_GROUP_CANCEL_ON_FAILED},
      {ZFUTURE_CANCELLED, ZRT_TASK_GROUP_CANCEL_ON_CANCELLED},
      {ZFUTURE_CLOSED, ZRT_TASK_GROUP_CANCEL_ON_CLOSED}};
  for (uint32 cancelOn = 0; cancelOn <= ZRT_TASK_GROUP_CANCEL_ON_STOPPED; ++cancelOn) {
    for (auto [state, bit] : ends) {
      // The end reaches the parent through a child, and the cancellation goes down through another.
      GroupPtr parent = makeGroup({.CancelOn = cancelOn});
      GroupPtr left(zrtTaskGroupChild(parent.get(), nullptr));
      GroupPtr right(zrtTaskGroupChild(parent.get(), nullptr));
      Pair ending, other;
      zrtTaskGroupAdd(left.get(), ending.f());
      zrtTaskGroupAdd(right.get(), other.f());
      // Closing the parent closes both children. Without that, `left` would not be over when
      // `ending` ends, and the parent would hear of nothing.
      EXPECT_TRUE(zrtTaskGroupClose(parent.get()));
      ending.end(state);
      EXPECT_EQ(other.asked(), (cancelOn & bit) != 0);
      EXPECT_EQ(statsOf(parent).FirstState, bit ? state : ZFUTURE_PENDING);
      EXPECT_EQ(zrtTaskGroupError(parent.get()), zrtFutureError(ending.f()));
    }
  }
  EXPECT_FAILS(makeGroup({.CancelOn = 8}), ZERR_ARGUMENT);
}

TEST(TaskGroup, CancelsAnItemThatWasOnlyReserved) {
  struct Start {
    GroupPtr group = makeGroup();
    Pair pair;
  } start;
  auto cancelMeanwhile = [](ptr data) {
    auto* start = static_cast<Start*>(data);
    zrtTaskGroupCancel(start->group.get());
    // The reservation counts as active, so the group can't be over although nothing is on its list
    // yet.
    EXPECT_EQ(zrtTaskGroupWaitFor(start->group.get(), 0), ZWAIT_TIMEOUT);
    return zrtFutureRef(start->pair.f());
  };
  EXPECT_TRUE(FuturePtr(zrtTaskGroupStart(start.group.get(), cancelMeanwhile, &start)));
  EXPECT_TRUE(start.pair.asked());
}

TEST(TaskGroup, OutlivesItsCreatorUntilTheItemsEnd) {
  Scheduler scheduler;
  GroupPtr group = makeGroup();
  Counter ran = 0;
  FuturePtr done(zrtTaskGroupFuture(group.get()));
  FuturePtr task(zrtTaskGroupCo(group.get(), scheduler, countTask, &ran, nullptr, 0));
  // Destroying the group while an item is active cancels it. The item's reference keeps the group
  // alive until the scheduler has run.
  group.reset();
  EXPECT_FALSE(zrtFutureDone(done.get()));
  scheduler.run();
  EXPECT_EQ(zrtFutureState(task.get()), ZFUTURE_CANCELLED);
  EXPECT_EQ(zrtFutureState(done.get()), ZFUTURE_RESOLVED);
}

TEST(TaskGroup, GivesUpOnAFullPool) {
  PoolPtr pool = makePool(1, 1);
  // Destroyed before the pool, which ends the blockers that would otherwise keep its worker.
  GroupPtr blockers = makeGroup(), group = makeGroup();
  auto submit = [&](GroupPtr& to) {
    return FuturePtr(zrtTaskGroupSubmitFor(to.get(), pool.get(), blockUntilCancelled, nullptr,
                                           nullptr, kPatience));
  };
  EXPECT_TRUE(submit(blockers) && submit(blockers));
  EXPECT_FAILS(zrtTaskGroupSubmit(group.get(), pool.get(), countTask, nullptr, nullptr),
               ZERR_AGAIN);
  race({[&] { EXPECT_FAILS(submit(group), ZERR_CANCELLED); },
        [&] {
          // Cancelling before the reservation would give ZERR_CLOSED instead of ZERR_CANCELLED.
          eventually([&] { return statsOf(group).Active == 1; });
          zrtTaskGroupCancel(group.get());
        }});
  EXPECT_EQ(zrtTaskGroupWaitFor(group.get(), 0), ZWAIT_OK);
  EXPECT_EQ(statsOf(group).Rejected, 2u);
}

TEST(TaskGroup, MissesNoItemWhenCancelledFromAnotherThread) {
  PoolPtr pool = makePool(2);
  for (size_t round = rounds(100, 5000); round > 0; --round) {
    CancelPtr parent(zrtCancelCreate());
    GroupPtr group = makeGroup({parent.get()});
    Step fill = [&] {
      GroupPtr child(zrtTaskGroupChild(group.get(), nullptr));
      for (int i = 0; child && i < 20; ++i) {
        zrtFutureDestroy(zrtTaskGroupSubmit(child.get(), pool.get(), blockUntilCancelled, 0, 0));
      }
      // These tasks wait for a cancellation, so one that it missed would make this wait time out.
      // The child is null if the cancellation came first.
      ASSERT_TRUE(!child || zrtTaskGroupWaitFor(child.get(), kPatience) == ZWAIT_OK);
    };
    race({fill, fill, [&] { zrtCancelRequest(parent.get()); }});
    ASSERT_EQ(zrtTaskGroupWaitFor(group.get(), kPatience), ZWAIT_OK);
  }
}

}  // namespace
}  // namespace zrt::test
