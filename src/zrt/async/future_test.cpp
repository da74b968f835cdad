/*
 * Exercises futures, their watches and the bridge through the public functions, mostly with a Pair
 * that holds both ends of one future. Watches append to a log or bump counters, so that a test can
 * compare the order and number of calls. Many checks run inside the procedures themselves, where
 * the state halfway through a completion can be seen. Tests that need two threads line them up
 * with race, a latch or the bridge's own wait.
 */
#include <latch>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

// Adds itself to the future on construction and counts its calls. The storage holds this as its
// data, so the object must not be moved or copied while it is in use.
struct Watch {
  explicit Watch(
      zfuture* future, Step onNotify = [] {})
      : step(onNotify) {
    zrtFutureWatchInit(
        &storage, [](ptr self) { static_cast<Watch*>(self)->notify(); },
        [](ptr self) { ++static_cast<Watch*>(self)->released; }, this);
    added = zrtFutureWatchAdd(future, &storage);
  }
  void notify() {
    // The step runs before the count goes up, so notified counts only the notifications whose step
    // has returned.
    step();
    ++notified;
  }

  Step step;
  zfuturewatch storage;
  zfuturewatchresult added;
  Counter notified = 0, released = 0;
};

TEST(Future, KeepsItsFirstOutcomeAndForwardsIt) {
  ErrorPtr error(zrtErrorCreate(ZERR_IO, "test", 1, "broken"));
  const struct {
    std::function<void(Pair&)> complete;
    zfuturestate state;
    zerrkind valueError;
    // Whether ending this way also requests the producer's token: cancelling and closing do, a
    // value or an error doesn't.
    bool asksProducer;
  } cases[] = {
      {[](Pair& pair) { zrtPromiseResolve(pair.p(), item(1)); }, ZFUTURE_RESOLVED, ZERR_NONE,
       false},
      {[&](Pair& pair) { zrtPromiseReject(pair.p(), error.get()); }, ZFUTURE_FAILED, ZERR_IO,
       false},
      {[](Pair& pair) { zrtPromiseCancel(pair.p()); }, ZFUTURE_CANCELLED, ZERR_CANCELLED, true},
      {[](Pair& pair) { zrtPromiseClose(pair.p()); }, ZFUTURE_CLOSED, ZERR_CLOSED, true}};
  for (const auto& expected : cases) {
    Pair source, output;
    // While the source is pending, reading and forwarding both fail with ZERR_AGAIN, and the
    // output stays free to be completed later.
    EXPECT_FAILS(zrtFutureValue(source.f()), ZERR_AGAIN);
    EXPECT_FAILS(zrtPromiseForward(output.p(), source.f()), ZERR_AGAIN);
    expected.complete(source);
    EXPECT_FAILS(zrtPromiseReject(source.p(), error.get()), ZERR_STATE);
    EXPECT_FAILS(zrtPromiseClose(source.p()), ZERR_STATE);
    EXPECT_TRUE(zrtPromiseForward(output.p(), source.f()));
    // Forwarding must copy the whole ending, including the request on the output's own token, so
    // both pairs face the same checks.
    for (Pair* pair : {&source, &output}) {
      EXPECT_EQ(zrtFutureWaitFor(pair->f(), 0), ZWAIT_OK);
      EXPECT_EQ(zrtFutureState(pair->f()), expected.state);
      EXPECT_FALSE(zrtFutureCancel(pair->f()));
      EXPECT_EQ(pair->asked(), expected.asksProducer);
      EXPECT_EQ(zrtFutureError(pair->f()),
                expected.state == ZFUTURE_FAILED ? error.get() : nullptr);
      // The condition turns into 1 or 0: item(1) for the resolved case, item(0) for the other
      // three, which is what the failing call must return.
      EXPECT_EQ(zrtFutureValue(pair->f()), item(expected.state == ZFUTURE_RESOLVED));
      // Takes the error that zrtFutureValue has just left, so it has to follow that call directly.
      EXPECT_EQ(zrtErrorKind(ErrorPtr(zrtTakeError()).get()), expected.valueError);
    }
  }
}

TEST(Future, OwnsItsValueAsLongAsAnyoneBorrowsIt) {
  Counter freed = 0;
  Pair source, output;
  zrtPromiseResolveOwned(source.p(), &freed, countData, nullptr);
  // A refused value stays with the caller. Had this call freed it, the count below would already
  // be 1.
  EXPECT_FAILS(zrtPromiseResolveOwned(source.p(), &freed, countData, nullptr), ZERR_STATE);
  zrtPromiseForward(output.p(), source.f());
  // Drops both ends of the source, yet its future lives on, because the output borrows the value
  // and owns a reference to it.
  source = Pair();
  EXPECT_EQ(freed, 0);
  output = Pair();
  EXPECT_EQ(freed, 1);
}

TEST(Future, ClosesInOrderWithItsLastPromise) {
  Pair pair;
  std::string log;
  Step dropProducer = [&] {
    log += zrtFutureDone(pair.f()) ? " producer" : " early";
    // Both this step and the watch leave an error behind. Neither may reach the code that drops
    // the promise, whose own ZERR_VALUE must survive.
    fail(ZERR_IO);
  };
  zfutureproducerownershipv1 policy{sizeof policy,
                                    [](const void* step) { runStep(const_cast<ptr>(step)); }};
  EXPECT_TRUE(zrtPromiseProducerBindTakeV1(pair.p(), {&dropProducer, &kLeafOps}, &policy));
  // The refused bind must not take its reference: releasing it through this policy would pass a
  // string to runStep.
  EXPECT_FAILS(zrtPromiseProducerBindTakeV1(pair.p(), {&log, &kLeafOps}, &policy), ZERR_STATE);
  // The token is requested before the state is published, so this hook must still find the future
  // pending.
  OnCancel hook(producerToken(pair.p()),
                [&] { log += zrtFutureDone(pair.f()) ? "late" : "token"; });
  Watch watch(pair.f(), [&] {
    log += " watch";
    fail(ZERR_IO);
  });
  // Takes and drops a second reference to the promise. As it isn't the last, nothing may happen
  // yet.
  zrtPromiseDestroy(zrtPromiseRef(pair.p()));
  EXPECT_EQ(log, "");
  fail(ZERR_VALUE);
  pair.promise.reset();
  EXPECT_ERROR(ZERR_VALUE);
  EXPECT_EQ(log, "token producer watch");
  EXPECT_EQ(zrtFutureState(pair.f()), ZFUTURE_CLOSED);
}

TEST(Future, LeavesCancellationToTheProducer) {
  CancelPtr parent(zrtCancelCreate());
  Pair asked, child(parent.get()), cancelled;
  EXPECT_TRUE(zrtFutureCancel(asked.f()));
  EXPECT_FALSE(zrtFutureCancel(asked.f()));
  // A cancelled future still accepts a value: the cancellation is only a request, and the producer
  // decides how it ends.
  EXPECT_TRUE(zrtPromiseResolve(asked.p(), nullptr));
  zrtCancelRequest(parent.get());
  EXPECT_TRUE(child.asked() && !zrtPromiseDone(child.p()));

  // The hook runs after zrtPromiseCancel has claimed the completion but before it publishes, so a
  // rival must already be refused.
  OnCancel hook(producerToken(cancelled.p()),
                [&] { EXPECT_FAILS(zrtPromiseResolve(cancelled.p(), nullptr), ZERR_STATE); });
  EXPECT_TRUE(zrtPromiseCancel(cancelled.p()));
  EXPECT_EQ(zrtFutureState(cancelled.f()), ZFUTURE_CANCELLED);
}

TEST(Future, EndsAWaitByResultDeadlineOrToken) {
  Pair pair;
  CancelPtr token(zrtCancelCreate());
  auto wait = [&] {
    return zrtFutureWaitUntilCancel(pair.f(), zrtDeadlineAfter(kPatience), token.get());
  };
  EXPECT_EQ(zrtFutureWaitFor(pair.f(), 100), ZWAIT_TIMEOUT);
  race({[&] { EXPECT_EQ(wait(), ZWAIT_CANCELLED); }, [&] { zrtCancelRequest(token.get()); }});
  // The token only ended the caller's wait. The future wasn't cancelled by it.
  EXPECT_FALSE(pair.asked());
  Step waitForResult = [&] { EXPECT_EQ(zrtFutureWaitFor(pair.f(), kPatience), ZWAIT_OK); };
  // Two waiters share one future, so a single completion has to wake both.
  race({waitForResult, waitForResult, [&] { zrtPromiseResolve(pair.p(), nullptr); }});
  // The token is still requested, but the result was there first and wins.
  EXPECT_EQ(wait(), ZWAIT_OK);
}

TEST(FutureWatch, NotifiesBreadthFirst) {
  Pair outer, inner;
  std::string log;
  Watch a(outer.f(), [&] {
    // Resolves the inner future in the middle of a notification. Its watch c must queue behind b,
    // which gives "abc"; notifying at once would give "cab".
    zrtPromiseResolve(inner.p(), nullptr);
    log += 'a';
  });
  Watch detached(outer.f()), b(outer.f(), [&] { log += 'b'; }), c(inner.f(), [&] { log += 'c'; });
  EXPECT_EQ(zrtFutureWatchAdd(outer.f(), &a.storage), ZFUTURE_WATCH_ERROR);
  EXPECT_ERROR(ZERR_STATE);
  EXPECT_FALSE(zrtFutureWatchDetach(inner.f(), &detached.storage));
  EXPECT_TRUE(zrtFutureWatchDetach(outer.f(), &detached.storage));
  zrtPromiseResolve(outer.p(), nullptr);
  EXPECT_EQ(log, "abc");
  EXPECT_FALSE(zrtFutureWatchDetach(outer.f(), &a.storage));
  // Adding to a future that is done links nothing and calls nothing. The one release that detached
  // counts comes from the detach above.
  EXPECT_EQ(zrtFutureWatchAdd(outer.f(), &detached.storage), ZFUTURE_WATCH_READY);
  EXPECT_EQ(detached.notified, 0);
  for (Watch* watch : {&a, &b, &c, &detached}) EXPECT_EQ(watch->released, 1);
}

TEST(FutureWatch, CanBeRemovedWhileQueuedBehindTheRemover) {
  for (bool inCoroutine : {false, true}) {
    Scheduler scheduler;
    Pair first, second;
    Watch queued(second.f());
    Step remove = [&] { zrtFutureWatchRemove(second.f(), &queued.storage); };
    // The coroutine is spawned early but runs only inside the remover's procedure, so the batch it
    // has to search belongs to its resumer.
    if (inCoroutine) scheduler.spawn(remove);
    Watch remover(first.f(), [&] {
      // Puts the queued watch into the batch that is notifying the remover. Waiting for its turn
      // would never end, so the removal must release it without notifying it.
      zrtPromiseResolve(second.p(), nullptr);
      inCoroutine ? scheduler.run() : remove();
      EXPECT_EQ(queued.released, 1);
    });
    zrtPromiseResolve(first.p(), nullptr);
    EXPECT_EQ(queued.notified, 0);
    EXPECT_EQ(queued.released, 1);
  }
}

TEST(FutureWatch, RemoveWaitsForARunningNotification) {
  Pair pair;
  std::latch entered(1);
  Watch watch(pair.f(), [&] {
    entered.count_down();
    zrtSleep(10);
  });
  std::jthread completer([&] { zrtPromiseResolve(pair.p(), nullptr); });
  // Makes sure that the notification has begun, so the removal can't simply detach the watch.
  entered.wait();
  zrtFutureWatchRemove(pair.f(), &watch.storage);
  // The count of releases isn't checked, because finish wakes the remover before it calls the
  // release procedure.
  EXPECT_EQ(watch.notified, 1);
}

TEST(FutureBridge, HoldsAnEarlyCallbackUntilTheStarterHasSpoken) {
  for (bool ready : {true, false}) {
    auto* bridge = new zfuturebridge;
    FuturePtr future(zrtFutureBridgeCreate(bridge, nullptr));
    std::jthread callback([=] {
      bool deliver = zrtFutureBridgeWait(bridge);
      zrtFutureBridgeUnwatch(bridge);
      // The starter has spoken by now, so the outcome can't be published again.
      EXPECT_FAILS(zrtFutureBridgeReady(bridge), ZERR_STATE);
      // The promise must be read before the storage is deleted. If nothing is delivered, dropping
      // it closes the future.
      PromisePtr promise(zrtFutureBridgePromise(bridge));
      delete bridge;
      if (deliver) zrtPromiseResolve(promise.get(), nullptr);
    });
    Counter cancels = 0;
    EXPECT_TRUE(zrtFutureBridgeWatch(bridge, count, &cancels));
    EXPECT_FAILS(zrtFutureBridgeWatch(bridge, count, &cancels), ZERR_STATE);
    zrtFutureCancel(future.get());
    // The procedure has run by the time zrtFutureCancel returns, while the callback is still being
    // held.
    EXPECT_EQ(cancels, 1);
    EXPECT_EQ(zrtFutureWaitFor(future.get(), 1000), ZWAIT_TIMEOUT);
    // The callback may delete the bridge as soon as this is published, so only the future is used
    // from here on.
    EXPECT_TRUE(ready ? zrtFutureBridgeReady(bridge) : zrtFutureBridgeFail(bridge));
    EXPECT_EQ(endOf(future.get()), ready ? ZFUTURE_RESOLVED : ZFUTURE_CLOSED);
  }
  zfuturebridge blank = {};
  EXPECT_FAILS(zrtFutureBridgeWait(&blank), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::test
