/*
 * Checks how a network engine and a resolver behave under ownership inspection, claiming and
 * collection. In the cycle tests a box owns the engine or resolver, whose timer, task, lookup or
 * callback holds a retained reference back to the box. The constant tables pair those callbacks
 * with a release function and ownership operations, while work given with a plain callback makes
 * the same objects refuse inspection. Callbacks count into one shared counter, which a cycle test
 * compares with two and clears.
 */
#include "zrt/net/ownership.h"

#include "testing/collector_testing.h"
#include "zrt/future_ownership.h"

namespace zrt::test {
namespace {

Counter gCalls;
// The exchange clears the counter as well, so the next cycle test starts from zero.
void expectTwoCalls() { EXPECT_EQ(gCalls.exchange(0), 2); }

// The host asked for is ignored, so made-up names such as "cached" and "new" get an answer too.
znetaddrlist* lookUp(cstr, znetfamily family, ptr) { return zrtNetLookup("127.0.0.1", family); }
void ignoreTimer(znetworker*, uint64, znetresult, ptr) {}

// The data under each of these is a box.
constexpr znettaskownershipv1 kTask{sizeof kTask, [](znetworker*, ptr) { ++gCalls; }, Box::release,
                                    &Box::kOps};
// Adds one when the timer is closed and nothing when it expires, so an expiry shows up as a
// missing call.
constexpr znettimerownershipv1 kTimer{
    sizeof kTimer,
    [](znetworker*, uint64, znetresult result, ptr) { gCalls += result == ZNET_RESULT_CLOSED; },
    Box::release, &Box::kOps};
constexpr znetresolverlookupownershipv1 kLookup{sizeof kLookup, lookUp, Box::release, &Box::kOps};
constexpr znetresolveownershipv1 kDone{sizeof kDone, [](znetresolveop*, ptr) { ++gCalls; },
                                       Box::release, &Box::kOps};

// Gives back the first adapter that is not null. The braced list is built before the loop starts,
// so each adapter function is called even when the first one matches.
const zrtownershipadapterv1* query(zrtownershipref node, Collector::Preparation* preparation) {
  auto [task, timer, lookup, done, payload] =
      std::tuple(&kTask, &kTimer, &kLookup, &kDone, &net::kAddressListPayload);
  for (auto* adapter :
       {zrtNetEngineOwnershipAdapterV1(node, &task, 1, &timer, 1, preparation),
        zrtNetResolverOwnershipAdapterV1(node, &lookup, 1, preparation),
        zrtNetResolveOpOwnershipAdapterV1(node, &done, 1, preparation),
        zrtNetAddrListOwnershipAdapterV1(node), zrtFutureOwnershipAdapterV1(node, &payload, 1),
        zrtCancelOwnershipAdapterV1(node)}) {
    if (adapter) return adapter;
  }
  return nullptr;
}

void destroyEngine(znetengine* engine) { EXPECT_TRUE(zrtNetEngineDestroy(engine)); }
using EnginePtr = Handle<znetengine, destroyEngine>;

EnginePtr startEngine() {
  znetengineconfig config;
  zrtNetEngineConfigInit(&config);
  config.Workers = 2;
  EnginePtr engine(zrtNetEngineCreate(&config));
  EXPECT_TRUE(zrtNetEngineStart(engine.get()));
  // A successful start is not enough: the tests need an engine that can already be inspected.
  EXPECT_TRUE(eventually([&] { return canInspect(zrtNetEngineOwnership(engine.get())); }));
  return engine;
}

zdeadline muchLater() { return zrtDeadlineAfter(100 * kPatience); }

TEST(NetOwnership, AnEngineInACycleRunsItsTasksAndClosesItsTimers) {
  auto tie = [](Box* box, Collector& collector) {
    znetengine* engine = box->own(startEngine().release(), zrtNetEngineOwnership, destroyEngine);
    // The two expected calls are this timer, whose deadline is too far off to pass and which
    // counts by being closed, and the task posted below.
    EXPECT_TRUE(zrtNetEngineScheduleOwnedV1(engine, 0, muchLater(), box->retain(), &kTimer));
    collector.whileFrozen = [=] {
      EXPECT_TRUE(zrtNetEnginePostOwnedV1(engine, 1, box->retain(), &kTask));
    };
  };
  expectCollected(query, tie, expectTwoCalls);
}

TEST(NetOwnership, AnEngineWithWorkThatItCannotDescribeIsNotInspected) {
  // Static, so that the captureless lambdas can use these two names and still convert to plain
  // function pointers.
  static znetpost post;
  static constexpr znettaskproc kIgnore = [](znetworker*, ptr) {};
  zrtNetPostInit(&post);
  for (auto use : std::initializer_list<bool (*)(znetengine*)>{
           [](znetengine* engine) { return zrtNetEnginePost(engine, 0, kIgnore, nullptr); },
           [](znetengine* engine) {
             return zrtNetPost(zrtNetEngineWorker(engine, 1), &post, kIgnore, nullptr);
           },
           [](znetengine* engine) {
             return !!zrtNetEngineSchedule(engine, 0, muchLater(), ignoreTimer, nullptr);
           },
           [](znetengine* engine) { return !!zrtNetWorkerPort(zrtNetEngineWorker(engine, 0)); }}) {
    EnginePtr engine = startEngine();
    const zrtownershipref node = zrtNetEngineOwnership(engine.get());
    EXPECT_TRUE(eventually([&] {
      Freeze freeze;
      size_t count;
      // A failed count is a reason to try again. Once it has succeeded, the lambda returns true
      // whatever follows, so each engine is given its work once.
      if (!node.Ops->Count(node.Data, &count)) return false;
      EXPECT_TRUE(use(engine.get()));
      EXPECT_FALSE(node.Ops->Count(node.Data, &count));
      return true;
    }));
  }
}

TEST(NetOwnership, AClaimKeepsWorkOutAndAPinKeepsTheEngineRunning) {
  EnginePtr owner = startEngine();
  znetengine* engine = owner.get();
  ASSERT_TRUE(zrtNetEnginePin(engine));
  Collector::Preparation preparation;
  ASSERT_TRUE(eventually([&] {
    Freeze freeze;
    auto* adapter = query(zrtNetEngineOwnership(engine), &preparation);
    return adapter && adapter->Claim(engine, &owner);
  }));
  // The pin taken before the claim makes this busy. The engine has to keep running meanwhile, and
  // unpinning has to work on a claimed engine.
  EXPECT_EQ(preparation->Prepare(engine, &owner), ZRT_OWNERSHIP_PREPARE_BUSY);
  EXPECT_EQ(zrtNetEngineState(engine), ZNET_ENGINE_RUNNING);
  ASSERT_TRUE(zrtNetEngineUnpin(engine));

  EXPECT_FAILS(zrtNetEngineAfter(engine, 0, 1, ignoreTimer, nullptr), ZERR_CLOSED);
  EXPECT_FAILS(zrtNetEnginePin(engine), ZERR_CLOSED);
  EXPECT_FAILS(zrtNetEngineStart(engine), ZERR_STATE);
  EXPECT_FAILS(zrtNetEngineStop(engine), ZERR_STATE);
  EXPECT_FAILS(zrtNetEngineDestroy(engine), ZERR_STATE,
               "network engine is claimed by an ownership plan");
  // Claim, Prepare and Restore are given the same owner pointer. Without the restore,
  // destroyEngine would fail at the end of the test, because a claimed engine refuses to be
  // destroyed.
  preparation->Adapter->Restore(engine, &owner);
  EXPECT_TRUE(zrtNetEngineAfter(engine, 0, 1, ignoreTimer, nullptr));
}

TEST(NetOwnership, AResolverInACycleAnswersWhatItHasAccepted) {
  auto tie = [](Box* box, Collector& collector) {
    znetresolver* resolver = box->own(
        zrtNetResolverCreateOwnedV1(nullptr, box->retain(), &kLookup), zrtNetResolverOwnership,
        [](znetresolver* resolver) { EXPECT_TRUE(zrtNetResolverDestroy(resolver)); });
    // Finished before the freeze, so that one of the two names asked for below has been resolved
    // before and the other has not.
    zfuture* future = zrtNetResolveAsync(resolver, "cached", ZNET_FAMILY_UNSPEC);
    EXPECT_EQ(endOf(future), ZFUTURE_RESOLVED);
    box->own(future, zrtFutureOwnership, zrtFutureDestroy);
    collector.whileFrozen = [=] {
      for (cstr host : {"cached", "new"}) {
        box->own(
            zrtNetResolverResolveOwnedV1(resolver, host, ZNET_FAMILY_UNSPEC, box->retain(), &kDone),
            zrtNetResolveOpOwnership, zrtNetResolveOpDestroy);
      }
    };
  };
  expectCollected(query, tie, expectTwoCalls);
}

TEST(NetOwnership, AResolverWithAPlainLookupOrCallbackIsNotInspected) {
  using ResolverPtr = Handle<znetresolver, zrtNetResolverDestroy>;
  znetresolverconfig config;
  zrtNetResolverConfigInit(&config);
  ResolverPtr plain(zrtNetResolverCreate(&config));
  // Set after the first resolver was created, so that one has no plain lookup and can pass its
  // first inspection.
  config.Lookup = lookUp;
  EXPECT_FALSE(
      canInspect(zrtNetResolverOwnership(ResolverPtr(zrtNetResolverCreate(&config)).get())));

  const zrtownershipref node = zrtNetResolverOwnership(plain.get());
  zrtownershipresult result;
  Freeze freeze;
  EXPECT_TRUE(zrtOwnershipInspect(&node, 1, nullptr, 0, &result));
  // Destroying the operation at once does not make the resolver inspectable again, since it has
  // already accepted the plain callback.
  zrtNetResolveOpDestroy(zrtNetResolverResolve(
      plain.get(), "127.0.0.1", ZNET_FAMILY_UNSPEC, [](znetresolveop*, ptr) {}, nullptr));
  EXPECT_FAILS(zrtOwnershipInspect(&node, 1, nullptr, 0, &result), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::test
