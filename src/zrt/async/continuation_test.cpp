/*
 * Checks which continuations run for a given end of their source, what their outputs become and
 * that owned data is freed once per attachment. The tests attach to a Pair, end it by hand and
 * read the outputs straight away, since procedures run within the call that ends the source.
 * Cancellation is tried with and without passing it on to the source, and the last test runs long
 * chains inside a coroutine.
 */
#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

// A source without a value counts as 0, so the output is then 1.
void addOne(const zfutureresult* input, zpromise* output, ptr) {
  zrtPromiseResolve(output, item(number(input->Value) + 1));
}

TEST(Continuation, RunsInItsStatesAndForwardsTheRest) {
  const struct {
    // The attachment, the source's end, and the expected state and value of the output. The source
    // is always given 5: then makes 6 of it, while a catch that isn't needed passes on 5.
    decltype(&zrtFutureThenOwned) attach;
    zfuturestate source, output;
    uintptr_t value;
  } cases[] = {{zrtFutureThenOwned, ZFUTURE_RESOLVED, ZFUTURE_RESOLVED, 6},
               {zrtFutureThenOwned, ZFUTURE_FAILED, ZFUTURE_FAILED, 0},
               {zrtFutureCatchOwned, ZFUTURE_RESOLVED, ZFUTURE_RESOLVED, 5},
               {zrtFutureCatchOwned, ZFUTURE_FAILED, ZFUTURE_RESOLVED, 1},
               {zrtFutureCatchOwned, ZFUTURE_CANCELLED, ZFUTURE_CANCELLED, 0},
               {zrtFutureContinueOwned, ZFUTURE_CLOSED, ZFUTURE_RESOLVED, 1}};
  for (const auto& expected : cases) {
    Pair source;
    Counter freed = 0;
    // `early` waits for the source and `late` finds it ended; both must give the same result.
    FuturePtr early(expected.attach(source.f(), addOne, &freed, countData, nullptr));
    source.end(expected.source, item(5));
    FuturePtr late(expected.attach(source.f(), addOne, &freed, countData, nullptr));
    // The data is freed even in the cases where the procedure doesn't run.
    EXPECT_EQ(freed, 2);
    for (zfuture* output : {early.get(), late.get()}) {
      zfutureresult result;
      ASSERT_TRUE(zrtFutureResult(output, &result));
      EXPECT_EQ(result.State, expected.output);
      EXPECT_EQ(number(result.Value), expected.value);
    }
  }
}

TEST(Continuation, ClosesAnOutputThatNobodyKeeps) {
  Pair source;
  zpromise* kept;
  // With null data it takes no reference, so the promise goes with the record and the output
  // closes.
  auto keep = [](const zfutureresult*, zpromise* output, ptr out) {
    if (out) *static_cast<zpromise**>(out) = zrtPromiseRef(output);
  };
  FuturePtr dropped(zrtFutureThen(source.f(), keep, nullptr));
  FuturePtr deferred(zrtFutureThen(source.f(), keep, &kept));
  source.end(ZFUTURE_RESOLVED);
  EXPECT_EQ(zrtFutureState(dropped.get()), ZFUTURE_CLOSED);
  // The temporary PromisePtr owns the kept reference and drops it after the call.
  EXPECT_TRUE(zrtPromiseResolve(PromisePtr(kept).get(), item(3)));
  EXPECT_EQ(zrtFutureValue(deferred.get()), item(3));
}

TEST(Continuation, EndsACancelledOutputWithItsSource) {
  Pair source;
  Counter looked = 0, freed = 0;
  auto look = [](const zfutureresult*, ptr data) { count(data); };
  FuturePtr then(zrtFutureThenOwned(source.f(), addOne, &freed, countData, nullptr));
  FuturePtr finally(zrtFutureFinally(source.f(), look, &looked));
  FuturePtr onlooker(zrtFutureFinally(source.f(), look, &looked));
  FuturePtr chained(zrtFutureThenOwnedCancelSource(source.f(), addOne, &freed, countData, nullptr));
  zrtFutureCancel(then.get());
  zrtFutureCancel(finally.get());
  // Without the cancel-source variant a request stays with the output, which remains pending until
  // the source ends.
  EXPECT_FALSE(source.asked() || zrtFutureDone(then.get()));

  // Acts as a producer that answers the request by resolving anyway. The three cancelled outputs
  // must still end cancelled, and only the onlooker sees the 5.
  OnCancel producer(producerToken(source.p()), [&] { source.end(ZFUTURE_RESOLVED, item(5)); });
  zrtFutureCancel(chained.get());
  for (zfuture* output : {then.get(), finally.get(), chained.get()}) {
    EXPECT_EQ(zrtFutureState(output), ZFUTURE_CANCELLED);
  }
  EXPECT_EQ(zrtFutureValue(onlooker.get()), item(5));
  // Both finally procedures have looked, the one with the cancelled output included.
  EXPECT_EQ(looked, 2);
  EXPECT_EQ(freed, 2);
}

TEST(Continuation, RunsAndFreesLongChainsOnASmallStack) {
  Scheduler scheduler;
  scheduler.spawn([] {
    for (auto attach : {zrtFutureThen, zrtFutureCatch}) {
      Pair source;
      FuturePtr last(zrtFutureRef(source.f()));
      for (int i = 0; i < 10'000; ++i) last.reset(attach(last.get(), addOne, nullptr));
      source.end(ZFUTURE_RESOLVED, item(1));
      // Each then adds one, so 1 becomes 10,001. Each catch forwards the resolved source, so the
      // value stays 1.
      EXPECT_EQ(number(zrtFutureValue(last.get())), attach == zrtFutureThen ? 10'001u : 1u);
    }
  });
  scheduler.run();
}

}  // namespace
}  // namespace zrt::test
