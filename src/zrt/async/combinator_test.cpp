/*
 * Drives the all, any and race combinators through hand-ended sources and checks when the output
 * is decided, which source it names and what is cancelled or freed. Each test keeps the producer's
 * side in a Pair, so it chooses the order in which sources end. The mapped variants also count how
 * often the caller's data is released, which has to be once for an accepted call and not at all
 * for a refused one. The last two tests let threads compete for the decision and build chains too
 * deep for recursion on a coroutine's stack.
 */
#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

// `futures` is initialised from `pairs`, so it must stay the later member.
struct Sources {
  Pair pairs[3];
  zfuture* futures[3] = {pairs[0].f(), pairs[1].f(), pairs[2].f()};
};

// SIZE_MAX stands for no winner: either the output has no value or the source it names hasn't
// ended.
size_t winner(const FuturePtr& output) {
  auto* pick = static_cast<zfuturepick*>(zrtFutureValue(output.get()));
  return pick && zrtFutureDone(pick->Future) ? pick->Index : SIZE_MAX;
}

TEST(Combinator, AllWaitsForEverySourceAndKeepsThem) {
  FuturePtr output;
  {
    // Both pairs are gone before the results are read, so the futures in the array are alive only
    // through the combinator.
    Pair good, bad;
    // The same future fills entries 0 and 2, so its one completion has to count twice.
    zfuture* futures[] = {good.f(), bad.f(), good.f()};
    output.reset(zrtFutureAll(futures, 3));
    bad.end(ZFUTURE_FAILED);
    EXPECT_FALSE(zrtFutureDone(output.get()));
    good.end(ZFUTURE_RESOLVED, item(1));
  }
  auto* all = static_cast<zfutureall*>(zrtFutureValue(output.get()));
  ASSERT_TRUE(all && all->Count == 3);
  EXPECT_EQ(zrtFutureState(all->Futures[1]), ZFUTURE_FAILED);
  EXPECT_EQ(zrtFutureValue(all->Futures[2]), item(1));

  // Without sources there is nothing to wait for: the output has its value at once, with a null
  // array.
  output.reset(zrtFutureAll(nullptr, 0));
  all = static_cast<zfutureall*>(zrtFutureValue(output.get()));
  EXPECT_TRUE(all && all->Count == 0 && !all->Futures);
}

TEST(Combinator, AnyAndRacePickTheFirst) {
  for (auto combine : {zrtFutureAny, zrtFutureRace}) {
    Sources sources;
    FuturePtr output(combine(sources.futures, 3));
    // Even a failure decides these two. The later success of source 1 must not replace index 2.
    sources.pairs[2].end(ZFUTURE_FAILED);
    sources.pairs[1].end(ZFUTURE_RESOLVED);
    EXPECT_EQ(winner(output), 2u);
    // Source 0 is still pending here. Race asks it to cancel, any leaves it alone.
    EXPECT_EQ(sources.pairs[0].asked(), combine == zrtFutureRace);
    // Sources 1 and 2 have both ended before this call, so the lower index wins instead of the
    // earlier completion.
    EXPECT_EQ(winner(FuturePtr(combine(sources.futures, 3))), 1u);
    EXPECT_FAILS(combine(sources.futures, 0), ZERR_ARGUMENT);
    // The array has only three entries, so the count must be refused before the sources are read.
    EXPECT_FAILS(combine(sources.futures, 0x7FFFFFFD), ZERR_RANGE, "memory size overflow");
  }
}

TEST(Combinator, CancelsEverySourceWithItsOutput) {
  for (auto combine : {zrtFutureAll, zrtFutureAny, zrtFutureRace}) {
    Sources sources;
    FuturePtr output(combine(sources.futures, 3));
    // The output is cancelled at once, though no source ends in this test; the sources are merely
    // asked.
    zrtFutureCancel(output.get());
    EXPECT_EQ(zrtFutureState(output.get()), ZFUTURE_CANCELLED);
    for (Pair& source : sources.pairs) EXPECT_TRUE(source.asked());
  }
}

TEST(Combinator, MapsTheResultAndOwnsTheData) {
  Sources sources;
  Counter freed = 0;
  auto forward = [](const zfuturepick* pick, zpromise* output, ptr) {
    zrtPromiseForward(output, pick->Future);
  };
  // This mapper leaves its promise alone, which is why `all` ends closed below. Its pick procedure
  // is null, so the policy doesn't suit a race.
  zfuturecombineownershipv1 idle{sizeof idle, [](const zfutureall*, zpromise*, ptr) {}, nullptr,
                                 [](const void* data) { count(const_cast<ptr>(data)); }, &kLeafOps};
  FuturePtr any(zrtFutureAnyMapOwnedTraced(sources.futures, 3, forward, &freed, countData, nullptr,
                                           traceNothing));
  FuturePtr all(zrtFutureAllMapOwnedPolicyV1(sources.futures, 1, &freed, &idle));
  EXPECT_FAILS(zrtFutureRaceMapOwnedPolicyV1(sources.futures, 3, &freed, &idle), ZERR_ARGUMENT);
  sources.futures[2] = nullptr;
  EXPECT_FAILS(zrtFutureAllMapOwnedPolicyV1(sources.futures, 3, &freed, &idle), ZERR_ARGUMENT);
  // The refused calls have not taken the data: it stays the caller's.
  EXPECT_EQ(freed, 0);

  sources.pairs[0].end(ZFUTURE_RESOLVED, item(4));
  EXPECT_EQ(zrtFutureValue(any.get()), item(4));
  EXPECT_EQ(zrtFutureState(all.get()), ZFUTURE_CLOSED);
  // One release for each of the two accepted combinators, although sources 1 and 2 never end.
  EXPECT_EQ(freed, 2);
}

TEST(Combinator, DecidesOnceAmongThreads) {
  for (size_t round = rounds(150, 10'000); round > 0; --round) {
    Sources sources;
    Counter calls = 0, freed = 0;
    FuturePtr output;
    auto map = [](const zfuturepick*, zpromise* promise, ptr data) {
      count(data);
      zrtPromiseResolve(promise, nullptr);
    };
    // The combinator is built while two sources end, so either may finish before, during or after
    // its construction.
    race({[&] { sources.pairs[0].end(ZFUTURE_RESOLVED); },
          [&] { sources.pairs[1].end(ZFUTURE_CLOSED); },
          [&] {
            output.reset(zrtFutureRaceMapOwnedTraced(sources.futures, 3, map, &calls, countContext,
                                                     &freed, traceNothing));
            // In odd rounds a cancellation competes with the sources as well.
            if (round % 2) zrtFutureCancel(output.get());
          }});
    // The mapper always resolves, so one call goes with a resolved output and no call with a
    // cancelled one.
    ASSERT_EQ(calls, endOf(output.get()) == ZFUTURE_RESOLVED);
    ASSERT_EQ(freed, 1);  // Although the third source is still pending.
  }
}

TEST(Combinator, NestsDeeperThanACoroutinesStack) {
  Scheduler scheduler;
  scheduler.spawn([] {
    Pair first;
    FuturePtr outermost(zrtFutureRef(first.f()));
    for (int i = 0; i < 20'000; ++i) {
      zfuture* inner = outermost.get();
      // The new combinator takes its reference before reset() drops the old one, so `inner` stays
      // valid throughout the call.
      outermost.reset(zrtFutureAll(&inner, 1));
    }
    // The request has to pass 20,000 levels down to `first`. A nested call per level would exhaust
    // the stack.
    EXPECT_TRUE(zrtFutureCancel(outermost.get()));
    EXPECT_TRUE(first.asked());

    first.end(ZFUTURE_RESOLVED);
    Counter freed = 0;
    Pair innermost;
    ASSERT_TRUE(zrtPromiseResolveOwned(innermost.p(), &freed, countData, nullptr));
    // With the promise gone, only the chain built below keeps the owned value.
    innermost.promise.reset();
    outermost = std::move(innermost.future);
    for (int i = 0; i < 20'000; ++i) {
      zfuture* inner = outermost.get();
      outermost.reset(zrtFutureAll(&inner, 1));
    }
    // Dropping the outermost future frees the whole chain, and the count shows that the release
    // reached the innermost value.
    outermost.reset();
    EXPECT_EQ(freed, 1);
  });
  scheduler.run();
}

}  // namespace
}  // namespace zrt::test
