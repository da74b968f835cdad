/*
 * Checks when and in which order callbacks run as values die. Handles, finalizers and context
 * releasers each append a letter to the fixture's `log`, so comparing one string proves both the
 * order and that nothing ran twice or not at all. Further tests cover what is still allowed during
 * a callback, weak references to dead targets, and how finalizers and lifetimes are bound,
 * committed and shared between copies.
 */
#include <thread>

#include "testing/memory_testing.h"
#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

class Release : public testing::Test {
 protected:
  // The callback writes to the fixture's `log`, so the handle must be dropped before the fixture
  // goes.
  zvalue* noting(char mark) {
    return onDrop([=, this] { log += mark; });
  }
  static void finalizer(zvalue*, ptr log) { *static_cast<std::string*>(log) += 'F'; }
  static void releaser(ptr log) { *static_cast<std::string*>(log) += 'R'; }
  // Reports success without visiting an edge. The binds below that pass a releaser need a trace
  // beside it.
  static bool trace(const void*, zrtownershipvisitor, ptr) { return true; }

  // Declared before `log` and therefore destroyed after it.
  ExpectNoLeaks noLeaks;
  std::string log;
};

// The letters spell the expected order. The plain object releases b and c as inserted, the lifo
// object got e before d and releases d first, and the map got g before f but goes by key.
TEST_F(Release, GoesDepthFirstInEachContainersOrder) {
  Value root = zrtValueArray();
  zvalue *object = zrtValueObject(), *lifo = zrtValueObjectLifo(), *map = zrtValueIntMap();
  for (cstr name : {"b", "c"}) zrtValueObjectSetNew(object, {name, 1}, noting(*name));
  for (cstr name : {"e", "d"}) zrtValueObjectSetNew(lifo, {name, 1}, noting(*name));
  for (char key : {'g', 'f'}) zrtValueIntMapSetNew(map, key, noting(key));
  Value sharer = zrtValueClone(lifo);
  // The clone shares the storage, so this edit has to give `lifo` a copy of its own. The null it
  // adds leaves no mark in the log.
  zrtValueObjectSet(lifo, {}, zrtValueNull());  // The order survives the split.
  sharer.reset();
  for (zvalue* item : {noting('a'), object, lifo, map, noting('h')}) {
    zrtValueArrayAppendNew(root, item);
  }
  root.reset();
  EXPECT_EQ(log, "abcdefgh");
}

// The temporary dies at the end of the statement. `destroyBacking` links the dead backings through
// `dyingParent`, so depth costs neither stack nor allocation.
TEST_F(Release, NeedsNoStackForAMillionLevels) {
  nested(1'000'000, noting('x'));
  EXPECT_EQ(log, "x");
}

// The handle is dropped in the middle of `Remove`, when the editing thread can neither change nor
// retain the array. Another thread can still read its type. The temporary `jthread` joins at the
// end of its statement, so "array" is in the log before the callback returns.
TEST_F(Release, AContainerIsBusyForTheCallbacksOfItsEditAndNobodyElse) {
  Value array = zrtValueArray();
  zrtValueArrayAppendNew(array, onDrop([&] {
                           EXPECT_FAILS(zrtValueArrayAppend(array, zrtValueNull()), ZERR_STATE);
                           EXPECT_FAILS(zrtValueRetain(array), ZERR_STATE);
                           std::jthread([&] { log += zrtValueTypeName(zrtValueType(array)); });
                         }));
  EXPECT_TRUE(zrtValueArrayRemove(array, 0, 1));
  EXPECT_EQ(log + show(array), "array[]");
}

TEST_F(Release, ATakenHandleIsNotDropped) {
  static constexpr zvaluehandleops kOps = {.Drop = [](ptr log, ptr) { releaser(log); }};
  static constexpr zvaluehandleops kHalf = {.Drop = kOps.Drop,
                                            .Hash = [](ptr, ptr) { return 0ul; }};
  ptr resource = &log, seen;
  // The refusal leaves `resource` in place, which is why the next line can pass it again.
  EXPECT_FAILS(zrtValueHandleTake(&resource, &kHalf, nullptr), ZERR_ARGUMENT);
  Value handle = zrtValueHandleTake(&resource, &kOps, nullptr);
  EXPECT_FAILS(zrtValueGetHandle(handle, &seen, nullptr, &seen), ZERR_ARGUMENT);
  // Taking the resource out leaves a handle with a null pointer, and `releaseShell` skips the drop
  // for that.
  EXPECT_TRUE(!resource && zrtValueTakeHandle(handle, &resource) && resource == &log);
  EXPECT_TRUE(zrtValueGetHandle(handle, &seen, nullptr, nullptr) && !seen);
  handle.reset();
  EXPECT_EQ(log, "");
}

TEST_F(Release, WeakReferencesOutliveTheirTarget) {
  zvalue* target = noting('x');
  Value weak = zrtValueWeakRef(target), copy = zrtValueDeepClone(weak);
  EXPECT_TRUE(zrtValueIsWeakRef(copy) && !zrtValueWeakRefExpired(copy));
  EXPECT_EQ(Value(zrtValueWeakRefLock(weak)).get(), target);
  zrtValueRelease(target);
  weak.reset();
  EXPECT_TRUE(log == "x" && zrtValueWeakRefExpired(copy));
  EXPECT_EQ(zrtValueWeakRefLock(copy), zrtValueNull());
  // The target is dead, but `copy` still holds a weak reference that keeps its memory, so the
  // attempt fails in an orderly way.
  EXPECT_FAILS(zrtValueRetain(target), ZERR_STATE);
  EXPECT_FAILS(zrtValueWeakRef(zrtValueNull()), ZERR_STATE);
  EXPECT_FAILS(zrtValueWeakRefLock(zrtValueNull()), ZERR_TYPE);
}

// The weak reference rules out the shortcut in `releaseShell` that stores 0 without an atomic
// release. Each lock must therefore see the whole array or the null value. The thread joins at the
// end of every round.
TEST_F(Release, LockingRacesWithTheLastRelease) {
  for (int round = 0; round < 300; round++) {
    Value target = json("[1]");
    std::jthread locker([weak = Value(zrtValueWeakRef(target))] {
      for (int i = 0; i < 100; i++) {
        std::string seen = show(Value(zrtValueWeakRefLock(weak)));
        ASSERT_TRUE(seen == "[1]" || seen == "null");
      }
    });
    std::this_thread::yield();
    target.reset();
  }
}

// The iterator keeps the storage alive after both shells are gone, so nothing runs until it is
// destroyed. Then come the finalizer (F), the field (x), the finalizer's context (R) and the
// lifetime (L).
TEST_F(Release, AFinalizerRunsOnceBeforeFieldsContextAndLifetime) {
  Value object = zrtValueObject();
  zrtValueObjectSetNew(object, {}, noting('x'));
  EXPECT_FAILS(zrtValueObjectFinalizerBindOwned(object, finalizer, &log, nullptr, releaser),
               ZERR_ARGUMENT);
  ASSERT_TRUE(zrtValueObjectFinalizerBindOwned(object, finalizer, &log, trace, releaser));
  ASSERT_TRUE(zrtValueObjectLifetimeBindOwned(object, &log, trace,
                                              [](ptr log) { *(std::string*)log += 'L'; }));
  EXPECT_FAILS(zrtValueObjectFinalizerBind(object, finalizer, &log), ZERR_STATE);

  Value clone = zrtValueClone(object);
  zvalueiter* iterator = zrtValueIterCreate(clone);
  EXPECT_FAILS(zrtValueObjectRemove(object, {}), ZERR_STATE);
  object.reset();
  clone.reset();
  EXPECT_EQ(log, "");
  zrtValueIterDestroy(iterator);
  EXPECT_EQ(log, "FxRL");
}

// The iterator begun by the finalizer adds a reference to the storage, so `finalize` finds that
// its own was not the last. The field survives until the iterator ends.
TEST_F(Release, AFinalizerCanUseItsObjectAndKeepItsFields) {
  zvalue* object = zrtValueObject();
  zrtValueObjectSetNew(object, {}, noting('x'));
  zvalueiter kept{};
  auto keep = [](zvalue* dying, ptr iterator) {
    EXPECT_FAILS(zrtValueRetain(dying), ZERR_STATE);
    EXPECT_TRUE(zrtValueObjectSet(dying, {"a", 1}, zrtValueNull()));
    EXPECT_TRUE(zrtValueIterBegin(dying, static_cast<zvalueiter*>(iterator)));
  };
  zrtValueRelease(zrtValueObjectFinalizerBindTake(object, keep, &kept));
  EXPECT_TRUE(zrtValueIterNext(&kept, nullptr) && log == "");
  zrtValueIterEnd(&kept);
  EXPECT_EQ(log, "x");
}

// A handle is no object, so both binds fail, yet each still releases what it was given. The second
// leaves the ZERR_IO that was set before it in place.
TEST_F(Release, AFailedBindTakeConsumesTheObjectAndPrefersAnOlderError) {
  EXPECT_FAILS(zrtValueObjectFinalizerBindTake(noting('x'), finalizer, &log), ZERR_TYPE);
  zrtSetErrorKind(ZERR_IO);
  EXPECT_FALSE(zrtValueObjectFinalizerBindTake(noting('y'), finalizer, &log));
  EXPECT_ERROR(ZERR_IO);
  EXPECT_EQ(log, "xy");
}

TEST_F(Release, APreparedFinalizerRunsOnlyAfterTheCommit) {
  for (bool commit : {false, true}) {
    Value object = zrtValueObject();
    ASSERT_TRUE(zrtValueObjectFinalizerPrepareOwned(object, finalizer, &log, trace, releaser));
    // Committing through a clone counts for the object, as both share one storage. The round
    // without a commit logs only R, the other F and R.
    EXPECT_TRUE(!commit || zrtValueObjectFinalizerCommit(Value(zrtValueClone(object))));
  }
  EXPECT_EQ(log, "RFR");

  Value plain = zrtValueObject();
  EXPECT_FAILS(zrtValueObjectConstructionCommit(plain), ZERR_STATE);
  EXPECT_TRUE(zrtValueObjectConstructionPrepare(plain));
  EXPECT_FAILS(zrtValueObjectFinalizerCommit(plain), ZERR_STATE);
  EXPECT_TRUE(zrtValueObjectConstructionCommit(Value(zrtValueDeepClone(plain))));
}

// The merge gives `edited` storage apart from the others, yet all three copies share one lifetime,
// which is released with the last of them.
TEST_F(Release, ALifetimeEndsWithTheLastCopy) {
  Value object = zrtValueObject();
  ASSERT_TRUE(zrtValueObjectLifetimeBindOwned(object, &log, trace, releaser));
  Value edited = zrtValueClone(object), deep = zrtValueDeepClone(object);
  EXPECT_TRUE(zrtValueObjectMerge(edited, json(R"({"a":1})"), ZVALUE_MERGE_KEEP));
  object.reset();
  deep.reset();
  EXPECT_EQ(log, "");
  edited.reset();
  EXPECT_EQ(log, "R");
}

}  // namespace
}  // namespace zrt::test
