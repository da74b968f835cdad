/*
 * Builds reference cycles between boxes and values and checks what a collector frees, finalizes or
 * refuses. A box owns values, and a handle or an object's contexts lead from those values back to
 * the box. `query` finds the adapter for each node the collector meets, whatever kind of node it
 * is. `certified` makes the objects with finalizers and resets `gFinalized`, which `finalize` then
 * raises, so a count covers the time since the latest `certified`. Other tests call the adapters
 * directly, without a collector.
 */
#include "testing/collector_testing.h"
#include "zrt/value/value_testing.h"
#include "zrt/value_ownership.h"

namespace zrt::test {
namespace {

void releaseBox(ptr box) { Box::release(box); }

constexpr zvaluehandleops kBoxOps = {.Drop = [](ptr box, ptr) { Box::release(box); }};

// Passes the visitor on to the box behind the handle, so what the box reports counts as reported
// by the handle. A value that yields no handle makes the trace fail.
bool traceHandle(const void* value, zrtownershipvisitor visit, ptr context) {
  ptr box;
  return zrtValueGetHandle(static_cast<const zvalue*>(value), &box, nullptr, nullptr) &&
         Box::trace(box, visit, context);
}

// The handle gets a reference to the box of its own, which `kBoxOps` gives back on the drop. The
// caller keeps its reference.
zvalue* handleTo(Box* box) {
  ptr resource = box->retain();
  zvalue* handle = zrtValueHandleTake(&resource, &kBoxOps, nullptr);
  EXPECT_TRUE(zrtValueHandleOwnershipBind(handle, traceHandle));
  return handle;
}

int gFinalized;
// Works for one finalization: `finalize` empties it before the call, so a later run only counts
// and succeeds. A test sets it after building its object and before collecting.
std::function<bool(zvalue*)> gOnFinalize;

// Runs before anything is taken from the object, hence the check that its member still shows, and
// outside any mutation scope. Without a hook it reports success.
bool finalize(zvalue* object, ptr) {
  EXPECT_FALSE(MutationScope::active());
  EXPECT_EQ(show(object), R"({"intact":1})");
  ++gFinalized;
  return !gOnFinalize || std::exchange(gOnFinalize, nullptr)(object);
}

// The lambda drops the result of `finalize` to fit a signature without one, while the last entry
// passes `finalize` itself. The two pairs of trace and release repeat what `certified` binds for
// the lifetime and for the finalizer.
constexpr zvalueobjectownershipv1 kPolicy{
    sizeof kPolicy, [](zvalue* object, ptr data) { finalize(object, data); },
    Box::trace,     releaseBox,
    Box::trace,     releaseBox,
    finalize};

// Both of its contexts are the box.
zvalue* certified(Box* box) {
  gFinalized = 0;
  zvalue* object = json(R"({"intact":1})").release();
  EXPECT_TRUE(zrtValueObjectLifetimeBindOwned(object, box->retain(), Box::trace, releaseBox));
  // With only the lifetime bound, the policy is refused. It is accepted once the finalizer has
  // been prepared too, and the commit comes last.
  EXPECT_FAILS(zrtValueObjectOwnershipBindV1(object, &kPolicy), ZERR_STATE);
  EXPECT_TRUE(zrtValueObjectFinalizerPrepareOwned(object, kPolicy.Finalize, box->retain(),
                                                  Box::trace, releaseBox));
  EXPECT_TRUE(zrtValueObjectOwnershipBindV1(object, &kPolicy));
  EXPECT_TRUE(zrtValueObjectFinalizerCommit(object));
  return object;
}

// The braced list asks all four sources before the loop starts, and the first adapter in list
// order wins. Null means that no source admits the node. The unused second parameter has a
// default, so tests can call this with a node alone.
const zrtownershipadapterv1* query(zrtownershipref node, Collector::Preparation* = nullptr) {
  for (auto* adapter : {zrtValueOwnershipAdapterV1(node), zrtValueCursorOwnershipAdapterV1(node),
                        zrtValueHandleOwnershipAdapterV1(node, &kBoxOps, traceHandle),
                        zrtValueObjectOwnershipAdapterV1(node, &kPolicy)}) {
    if (adapter) return adapter;
  }
  return nullptr;
}

zvalue* own(Box* box, zvalue* value) { return box->own(value, zrtValueOwnership, zrtValueRelease); }

// The cycle runs from the box through the object, the map and two levels of nesting to the handle,
// and back to the box. `shared` is also held by the test, so it must come through the collection
// unchanged.
TEST(ValueOwnership, ACycleThroughEveryContainerGoesAndWhatIsSharedStays) {
  Value shared = json(R"([1,"two"])");
  auto tie = [&](Box* box, Collector&) {
    zvalue* object = json(R"({"a":[null,2.5,"text"]})").release();
    Value map = zrtValueIntMap();
    zrtValueIntMapSetNew(map, 7, nested(2, handleTo(box)).release());
    // `ObjectSet` leaves the local `map` its own reference, which is still needed for the weak
    // reference below and goes when the lambda ends.
    zrtValueObjectSet(object, strView("map"), map);
    zrtValueObjectSetNew(object, strView("set"), setOf("[1,2]").release());
    zrtValueObjectSetNew(object, strView("weak"), zrtValueWeakRef(map));
    zrtValueObjectSetNew(object, strView("sameStorage"), zrtValueClone(shared));
    zrtValueObjectSet(object, strView("same"), shared);
    // The box owns both the object and a clone of it, so two shells lead into the same cycle.
    own(box, zrtValueClone(own(box, object)));
  };
  expectCollected(query, tie, [&] { EXPECT_EQ(show(shared), R"([1,"two"])"); });
}

TEST(ValueOwnership, AFinalizerInACycleRunsOnceAlsoBehindACursor) {
  auto once = [] { EXPECT_EQ(gFinalized, 1); };
  auto direct = [](Box* box, Collector&) { own(box, certified(box)); };
  auto byCursor = [](Box* box, Collector&) {
    box->own(zrtValueCursorCreate(Value(certified(box))), zrtValueCursorOwnership,
             zrtValueCursorRelease);
  };
  expectCollected(query, direct, once);
  expectCollected(query, byCursor, once);
}

// In both rounds the hook takes an extra reference to the box, which keeps the cycle alive past
// the first `collect`. The first release gives that reference back and the second `collect` frees
// everything without finalizing again, so the count stays 1. The last release is for the reference
// from `create`.
TEST(ValueOwnership, AFinalizerThatFailsOrRevivesEndsTheCollectionAndIsNotRepeated) {
  ExpectNoLeaks noLeaks;
  for (bool fails : {true, false}) {
    Box* box = Box::create();
    own(box, certified(box));
    // The commas make the hook return true in either round, so a failure shows only through the
    // error that `fail` sets.
    gOnFinalize = [&](zvalue*) { return box->retain(), fails && fail(ZERR_IO), true; };
    EXPECT_EQ(Collector(query).collect(box), fails ? Phase::kPrepared : Phase::kFinalized);
    if (fails) {
      EXPECT_ERROR(ZERR_IO);
    }
    Box::release(box);
    EXPECT_EQ(Collector(query).collect(box), Phase::kFreed);
    Box::release(box);
    EXPECT_EQ(gFinalized, 1);
  }
}

// The traced edge leads from the shell to its storage. Holding that storage keeps it alive when
// the shell goes, so the finalizer has to run from `Drop`, with the original shell already
// released.
TEST(ValueOwnership, AFinalizerRunsWhenACollectorDropsTheLastReferenceToTheStorage) {
  ExpectNoLeaks noLeaks;
  Box* box = Box::create();
  Value object = certified(box);
  zrtownershipref storage;
  auto note = [](zrtownershipref edge, ptr out) {
    return *static_cast<zrtownershipref*>(out) = edge, true;
  };
  ASSERT_TRUE(zrtValueOwnership(object).Ops->Trace(object, note, &storage));
  const zrtownershipadapterv1* adapter = query(storage);
  ASSERT_TRUE(adapter->Hold(storage.Data));
  object.reset();
  adapter->Drop(storage.Data);
  EXPECT_EQ(gFinalized, 1);
  Box::release(box);
}

TEST(ValueOwnership, AClaimKeepsOthersAwayAndAClearedValueIsDead) {
  Value value = zrtValueInt(1), weak = zrtValueWeakRef(value);
  const zrtownershipadapterv1* adapter = query(zrtValueOwnership(value));
  const void *mine = item(0x7F0100000010), *other = item(0x7F0200000010);
  // A claim can be repeated with the same token, but a different token is refused until `Restore`.
  ASSERT_TRUE(adapter->Claim(value, mine) && adapter->Claim(value, mine));
  EXPECT_FALSE(adapter->Claim(value, other));
  EXPECT_FALSE(adapter->Claim(zrtValueNull(), mine));
  // A claimed value cannot be reached through its weak references: the lock yields the null value,
  // as if the target had died.
  EXPECT_EQ(zrtValueWeakRefLock(weak), zrtValueNull());
  // This style runs the death test in a fresh process, which does not inherit the state of threads
  // in this one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(adapter->Restore(value, other), "without the claim");
  adapter->Restore(value, mine);
  EXPECT_EQ(Value(zrtValueWeakRefLock(weak)), value);

  ASSERT_TRUE(adapter->Claim(value, other));
  // Unlike `Restore`, this is final: the test still has its reference, yet both reading and
  // retaining fail.
  adapter->Clear(value, other);
  EXPECT_FAILS(zrtValueIsNumber(value), ZERR_STATE);
  EXPECT_FAILS(zrtValueRetain(value), ZERR_STATE);
}

// Each value has something that was bound without a description: the handle its resource, the
// array its identity and the object its finalizer.
TEST(ValueOwnership, WhatIsNotDescribedIsRefused) {
  Value handle = onDrop([] {}), identified = zrtValueArray(), finalized = zrtValueObject();
  ASSERT_TRUE(identifyByCount(identified));
  ASSERT_TRUE(zrtValueObjectFinalizerBind(
      finalized, [](zvalue*, ptr) {}, item(1)));
  EXPECT_FALSE(canInspect(zrtValueOwnership(handle)));
  EXPECT_FALSE(canInspect(zrtValueOwnership(finalized)));
  EXPECT_FALSE(query(zrtValueOwnership(handle)));
  EXPECT_FALSE(query(zrtValueOwnership(identified)));
}

TEST(ValueOwnership, OnlyACertifiedIdentityKeepsAnObjectAdmitted) {
  auto hash = [](const zvalue*, ptr) { return uint64{1}; };
  auto equal = [](const zvalue*, const zvalue*, ptr) { return true; };
  Box* box = Box::create();
  Value object = certified(box);
  // The object keeps the box alive by the two references that its contexts took.
  Box::release(box);
  // The plain bind costs the object its admission. Binding the same functions again under
  // `kPolicy` restores it, and a deep clone is admitted as well.
  ASSERT_TRUE(zrtValueTypeIdBind(object, 1) && zrtValueIdentityBind(object, hash, equal, nullptr));
  EXPECT_FALSE(query(zrtValueOwnership(object)));
  ASSERT_TRUE(zrtValueObjectIdentityBindV1(object, hash, equal, &kPolicy));
  EXPECT_TRUE(query(zrtValueOwnership(object)));
  EXPECT_TRUE(query(zrtValueOwnership(Value(zrtValueDeepClone(object)))));
}

TEST(ValueOwnership, TheContainerOfAPhasedHandleCanBeInspectedWhileThatIsDropped) {
  Value array = json(R"([["gone"]])");
  Counter inspected = 0;
  auto addHandle = [&] {
    zvalue* handle = onDrop([&] { inspected += canInspect(zrtValueOwnership(array)); });
    auto nothing = [](const void*, zrtownershipvisitor, ptr) { return true; };
    EXPECT_TRUE(zrtValueHandleOwnershipBindPhased(handle, nothing));
    zrtValueArrayAppendNew(array, handle);
  };
  addHandle(), addHandle();
  // The array holds three elements by now. `Remove` takes the nested array and the first handle,
  // and `Clear` drops the second, so the callback inspects twice.
  EXPECT_TRUE(zrtValueArrayRemove(array, 0, 2) && zrtValueClear(array));
  EXPECT_EQ(inspected, 2);
}

TEST(ValueOwnership, CyclesGoWhileOtherThreadsRetainAndRelease) {
  ExpectNoLeaks noLeaks;
  Value shared = json("[[1],[2]]");
  for (size_t round = 0; round < rounds(20, 2000); ++round) {
    Box* box = Box::create();
    own(box, zrtValueClone(shared));
    Value weak = zrtValueWeakRef(own(box, certified(box)));
    std::atomic<bool> freed = false;
    Step meddle = [&] {
      for (; !freed; zrtSleepUs(50)) {
        Value copy = zrtValueDeepClone(shared), locked = zrtValueWeakRefLock(weak);
        // A lock gives the null value or an object that still has its one member, but nothing half
        // taken apart.
        EXPECT_TRUE(locked.get() == zrtValueNull() || zrtValueCount(locked) == 1);
      }
    };
    race({meddle, meddle, [&] {
            // One attempt may not be enough, because a meddling thread can hold a locked reference
            // at that moment.
            EXPECT_TRUE(eventually([&] { return Collector(query).collect(box) == Phase::kFreed; }));
            Box::release(box);
            freed = true;
          }});
    EXPECT_EQ(gFinalized, 1);
  }
}

TEST(ValueOwnership, AChainOfAMillionIsInspectedOnACoroutinesStack) {
  Value chain = nested(500'000, zrtValueInt(1));
  zrtownershipresult result = {};
  Scheduler scheduler;
  scheduler.spawn([&] {
    Freeze freeze;
    zrtownershipref anchor = zrtValueOwnership(chain);
    EXPECT_TRUE(zrtOwnershipInspect(&anchor, 1, nullptr, 0, &result));
  });
  scheduler.run();
  // Each of the 500,000 levels counts as two nodes, a shell and its backing, and the number inside
  // has a shell alone: 2 * 500,000 + 1.
  EXPECT_EQ(result.NodeCount, 1'000'001);
  EXPECT_EQ(result.ExternalRootCount, 1);
}

}  // namespace
}  // namespace zrt::test
