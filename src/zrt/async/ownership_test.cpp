/*
 * Builds reference cycles that run through futures, promises, cancel tokens, watches, combinators,
 * tasks and task pools, and checks how a collector takes them apart. A Box is the owner
 * throughout: it owns an async object which, directly or through others, holds a reference back to
 * the box. The policy tables describe such references, and query offers them to the adapter
 * lookups for whatever node the collector meets. Callbacks count into gCalls, which the two expect
 * helpers read and clear. The later tests call the adapters by hand, with Claim before Prepare or
 * Restore.
 */
#include "testing/collector_testing.h"
#include "zrt/future_ownership.h"
#include "zrt/task_ownership.h"

namespace zrt::test {
namespace {

// Notifications, mapper calls and job runs all add to this one count, so a test that mixed them
// could not tell them apart.
Counter gCalls;
void noteCall(ptr) { ++gCalls; }
// The exchange also resets the count, so that the next check starts from zero.
void expectOneCall() { EXPECT_EQ(gCalls.exchange(0), 1); }
void expectNoCall() { EXPECT_EQ(gCalls.exchange(0), 0); }

// The data, or the value, under each of these is a box.
constexpr zfuturepayloadownershipv1 kPayload{
    sizeof kPayload, [](ptr box, ptr) { Box::release(box); },
    [](const void* box, const void*, zrtownershipvisitor visit, ptr context) {
      return Box::trace(box, visit, context);
    }};
// Notification and release are separate procedures here: the first counts, the second gives back
// the reference to the box.
constexpr zfuturewatchownershipv1 kWatch{sizeof kWatch, noteCall,
                                         [](ptr box) { Box::release(box); }, &Box::kOps};
constexpr zcancelwatchownershipv1 kCancelWatch{sizeof kCancelWatch, noteCall, Box::release,
                                               &Box::kOps};
// The mapper only counts its call and leaves the promise it is given unsettled.
constexpr zfuturecombineownershipv1 kMapper{sizeof kMapper, nullptr,
                                            [](const zfuturepick*, zpromise*, ptr) { ++gCalls; },
                                            Box::release, &Box::kOps};
constexpr ztaskdataownershipv1 kJob{sizeof kJob,
                                    [](zcancel*, ptr box, ztaskvalue* result) {
                                      // The result gets a reference of its own, because the job's
                                      // reference is dropped separately through the last Drop of
                                      // this policy.
                                      ++gCalls;
                                      *result = {Box::of(box).retain(), kPayload.Drop};
                                      return ZTASK_SUCCESS;
                                    },
                                    kPayload.Drop, &Box::kOps};

// Finds the adapter for a node of unknown kind by asking every lookup in turn. Null means that
// none of them admits the node.
const zrtownershipadapterv1* query(zrtownershipref node, Collector::Preparation* preparation) {
  const std::array payloads{&kPayload, zrtFutureCombineAllPayloadPolicyV1Get(),
                            zrtFutureCombinePickPayloadPolicyV1Get()};
  const std::array producers{zrtTaskProducerPolicyV1Get(), zrtFutureCombineProducerPolicyV1Get()};
  const std::array cancels{&kCancelWatch, zrtFutureCombineCancelPolicyV1Get()};
  // The lookups take arrays of policy pointers, so the address of one pointer serves as a list of
  // one.
  auto* watch = &kWatch;
  auto* slot = zrtFutureCombineWatchPolicyV2Get();
  auto* mapper = &kMapper;
  auto* job = &kJob;
  // The counts are written by hand and must follow the lists: three payloads, two producers, one
  // watch, one slot and two cancel policies.
  const zfutureownershipadmissionv1 admission{sizeof admission,
                                              payloads.data(),
                                              3,
                                              producers.data(),
                                              2,
                                              &watch,
                                              1,
                                              &slot,
                                              1,
                                              cancels.data(),
                                              2};
  // The braced list makes all six calls before the loop tests the first result. A lookup that
  // refuses must therefore leave alone the preparation that another has filled in.
  for (auto* adapter : {zrtFutureOwnershipAdapterV4(node, &admission, preparation),
                        zrtCancelOwnershipAdapterV2(node, cancels.data(), 2, preparation),
                        zrtCancelWatchOwnershipAdapterV1(node, cancels.data(), 2, preparation),
                        zrtFutureCombineOwnershipAdapterV1(node, &mapper, 1, preparation),
                        zrtTaskOwnershipAdapterV1(node, &job, 1, preparation),
                        zrtTaskPoolOwnershipAdapterV1(node, preparation)}) {
    if (adapter) return adapter;
  }
  return nullptr;
}

zfuture* own(Box* box, zfuture* future) {
  return box->own(future, zrtFutureOwnership, zrtFutureDestroy);
}

// A pending future, whose promise only the box has.
zfuture* ownPair(Box* box, zcancel* parent = nullptr) {
  Pair pair(parent);
  // release() takes each half out of the pair, which would otherwise destroy what the box now
  // owns.
  box->own(pair.promise.release(), zrtPromiseOwnership, zrtPromiseDestroy);
  return own(box, pair.future.release());
}

// The watch holds a reference to the box and the box owns the watch, so the two form a cycle
// whoever owns the token.
void watchToken(Box* box, zcancel* token) {
  box->own(zrtCancelWatchOwnedV1(token, box->retain(), &kCancelWatch), zrtCancelWatchOwnership,
           zrtCancelUnwatch, true);
}

// The value takes a fresh reference under kPayload, which is on the list that query admits.
void resolveWithBox(const Pair& pair, Box* box) {
  EXPECT_TRUE(zrtPromiseResolveOwnedPolicyV1(pair.p(), box->retain(), &kPayload));
}

TEST(AsyncOwnership, ACycleThroughAValueAndAContinuationThatPassedItOn) {
  expectCollected(query, [](Box* box, Collector&) {
    Pair source, failed;
    zfuture* output = zrtFutureFinally(
        source.f(), [](const zfutureresult*, ptr) {}, nullptr);
    // While the continuation still waits on it, the source can't be inspected.
    EXPECT_FALSE(canInspect(zrtFutureOwnership(source.f())));
    resolveWithBox(source, box);
    // The box owns the output but not the source, which ends with this lambda. The cycle thus
    // depends on the value that was passed on.
    own(box, output);
    ErrorDomain{"test"}.fail(ZERR_IO, 1, "fail", "failed");
    zrtPromiseReject(failed.p(), ErrorPtr(zrtTakeError()).get());
    // A rejected future holds an error instead of a box, and has to be collected along with the
    // rest.
    own(box, failed.future.release());
  });
}

TEST(AsyncOwnership, ACycleThroughAWatchIsNotifiedOfItsEnd) {
  // Declared outside the lambda because the future refers to the watch until the collection has
  // ended it.
  zfuturewatch watch;
  auto tie = [&](Box* box, Collector&) {
    zrtFutureWatchInitOwnershipV1(&watch, box->retain(), &kWatch);
    EXPECT_EQ(zrtFutureWatchAdd(ownPair(box), &watch), ZFUTURE_WATCH_PENDING);
  };
  expectCollected(query, tie, expectOneCall);
}

TEST(AsyncOwnership, ACycleThroughATokenCancelsNothing) {
  async::CancelPtr root(zrtCancelCreate());
  auto tie = [&](Box* box, Collector&) {
    // The child belongs to the box and its parent to the test, so the parent lies outside the
    // cycle.
    zcancel* token = box->own(zrtCancelChild(root.get()), zrtCancelOwnership, zrtCancelDestroy);
    watchToken(box, token);
    ownPair(box, token);
  };
  // Being collected is not a cancellation: the watch stays silent and the root is not requested.
  expectCollected(query, tie, expectNoCall);
  EXPECT_FALSE(zrtCancelRequested(root.get()));
}

TEST(AsyncOwnership, WhoeverWatchesTheTokenOfACollectedFutureHearsOfItsEnd) {
  Box* box = Box::create();
  async::CancelPtr token(zrtFutureCancelToken(ownPair(box)));
  Box* outsider = Box::create();
  // The token outlives the future because the test holds it, and the outsider is not part of what
  // is collected.
  watchToken(outsider, token.get());
  EXPECT_EQ(Collector(query).collect(box), Phase::kFreed);
  expectOneCall();
  Box::release(box);
  // The outsider and its watch hold each other, so giving up the test's reference would not be
  // enough by itself.
  Box::kAdapter.Finish(outsider, nullptr);
  Box::release(outsider);
}

TEST(AsyncOwnership, CyclesThroughCombinators) {
  auto waiting = [](Box* box, Collector&) {
    zfuture* sources[] = {ownPair(box), ownPair(box)};
    own(box, zrtFutureRaceMapOwnedPolicyV1(sources, 2, box->retain(), &kMapper));
  };
  // Two sources end, yet the mapper of the race is called once.
  expectCollected(query, waiting, expectOneCall);
  expectCollected(query, [](Box* box, Collector&) {
    Pair source;
    resolveWithBox(source, box);
    // The same resolved source fills both places, which covers a combined result with a duplicate.
    zfuture* sources[] = {source.f(), source.f()};
    own(box, zrtFutureAll(sources, 2));
  });
}

TEST(AsyncOwnership, AClaimedCombinatorTellsWhatItWaitsFor) {
  Pair first, second;
  zfuture* sources[] = {first.f(), second.f()};
  async::FuturePtr output(zrtFutureAll(sources, 2));
  first.end(ZFUTURE_RESOLVED);
  zrtownershipref combinator;
  auto firstEdge = [](zrtownershipref edge, ptr out) {
    return *static_cast<zrtownershipref*>(out) = edge, false;
  };
  // The test has no handle to the combinator and gets at it as an edge of the pending output.
  zrtFutureOwnership(output.get()).Ops->Trace(output.get(), firstEdge, &combinator);
  Collector::Preparation preparation;
  const zrtownershipadapterv1* adapter = query(combinator, &preparation);
  zfuturecombinewaitv1 wait;
  EXPECT_FALSE(zrtFutureCombineWaitV1(combinator, &wait, &wait));
  // The address of wait names the claimant. The wait can be read only with a claim, and the later
  // calls must give the same address.
  ASSERT_TRUE(adapter->Claim(combinator.Data, &wait));
  ASSERT_TRUE(zrtFutureCombineWaitV1(combinator, &wait, &wait));
  // The count is still 2 although the first source has ended: the wait lists the sources, not
  // those left over.
  EXPECT_EQ(std::tuple(wait.Count, wait.Sources[1], wait.Rule, wait.CancelRemaining),
            std::tuple(2, second.f(), ZFUTURE_WAIT_ALL_TERMINAL, false));
  EXPECT_EQ(preparation->Prepare(combinator.Data, &wait), ZRT_OWNERSHIP_PREPARE_BUSY);
  // A failure is an end too, so nothing is left to wait for and Prepare turns from busy to ready.
  second.end(ZFUTURE_FAILED);
  EXPECT_FALSE(zrtFutureCombineWaitV1(combinator, &wait, &wait));
  EXPECT_EQ(preparation->Prepare(combinator.Data, &wait), ZRT_OWNERSHIP_PREPARE_READY);
}

TEST(AsyncOwnership, OnlyListedPoliciesAreAdmitted) {
  Box* box = Box::create();
  Pair owned, unlisted, listed, watched;
  zrtPromiseResolveOwnedTraced(owned.p(), box->retain(), kPayload.Drop, nullptr, kPayload.Trace);
  // Equal to kPayload in every field but at another address, which is enough to be refused: a
  // policy is recognised by its identity.
  static constexpr zfuturepayloadownershipv1 kLookAlike = kPayload;
  zrtPromiseResolveOwnedPolicyV1(unlisted.p(), box->retain(), &kLookAlike);
  resolveWithBox(listed, box);
  // The watch takes over the reference from create, so no release follows at the end.
  async::CancelWatchPtr watch(
      zrtCancelWatchOwnedV1(async::producerToken(watched.p()), box, &kCancelWatch));

  auto* payload = &kPayload;
  for (const Pair* pair : {&owned, &unlisted, &listed, &watched}) {
    zrtownershipref node = zrtFutureOwnership(pair->f());
    Collector::Preparation preparation = nullptr;
    EXPECT_TRUE(canInspect(node));
    // This lookup is given payload policies alone, so it refuses the watched future that query
    // admits through its cancel list.
    EXPECT_EQ(!!zrtFutureOwnershipAdapterV1(node, &payload, 1), pair == &listed);
    EXPECT_EQ(!!query(node, &preparation), pair == &listed || pair == &watched);
    EXPECT_EQ(!!preparation, pair == &listed || pair == &watched);
  }
}

TEST(AsyncOwnership, AQueuedTaskInACycleRunsBeforeItsPoolGoes) {
  auto tie = [](Box* box, Collector& collector) {
    ztaskpool* pool = box->own(makePool(2).release(), zrtTaskPoolOwnership,
                               [](ztaskpool* pool) { EXPECT_TRUE(zrtTaskPoolDestroy(pool)); });
    // Submitted during the freeze, so that the job is still queued when the cycle is examined. The
    // lambda copies its pointers because it runs after tie has returned.
    collector.whileFrozen = [=] {
      own(box, zrtTaskSubmitOwnedJobV1(pool, box->retain(), nullptr, &kJob, &kPayload));
    };
  };
  expectCollected(query, tie, expectOneCall);
}

TEST(AsyncOwnership, APoolIsNotInspectedWhileItWorksNorDestroyedWhileClaimed) {
  PoolPtr pool = makePool(1);
  const zrtownershipref node = zrtTaskPoolOwnership(pool.get());
  async::FuturePtr task(zrtTaskSubmit(pool.get(), blockUntilCancelled, nullptr, nullptr));
  EXPECT_FALSE(canInspect(node));
  zrtFutureCancel(task.get());
  // The worker leaves the cancelled task on its own thread, so the pool becomes idle some time
  // after the request.
  ASSERT_TRUE(eventually([&] { return canInspect(node); }));

  Freeze freeze;
  Collector::Preparation preparation;
  const zrtownershipadapterv1* adapter = query(node, &preparation);
  ASSERT_TRUE(adapter->Claim(node.Data, &node));
  EXPECT_FAILS(zrtTaskPoolDestroy(pool.get()), ZERR_STATE);
  // The claim must be given back before PoolPtr destroys the pool, as a claimed pool refuses.
  adapter->Restore(node.Data, &node);
}

}  // namespace
}  // namespace zrt::test
