// Deep equality and deep clones.
#include "testing/memory_testing.h"
#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

// Its resource is a number. The user data is a value that the callbacks must find busy.
constexpr zvaluehandleops kNumberOps = {
    .Clone =
        [](ptr handle, ptr* clone, ptr parent) {
          EXPECT_FAILS(zrtValueCount(static_cast<zvalue*>(parent)), ZERR_STATE);
          // The number is its own copy, so for number 0 this returns false with no error raised,
          // and the deep clone reports STATE in its place.
          return bool(*clone = handle);
        },
    .Drop = [](ptr, ptr) {},
    .Hash = [](ptr handle, ptr) { return uint64(handle); },
    .Equal =
        [](ptr left, ptr right, ptr parent) {
          EXPECT_FAILS(zrtValueCount(static_cast<zvalue*>(parent)), ZERR_STATE);
          return left == right;
        }};

zvalue* numberHandle(uintptr_t number, zvalue* parent) {
  ptr resource = ptr(number);
  return zrtValueHandleTake(&resource, &kNumberOps, parent);
}

TEST(Equal, ComparesByContent) {
  // Both directions are tried below. An integer equals a float of the same value, but 1 doesn't
  // equal true; -1 and 18446744073709551615 have the same 64 bits and still differ.
  const std::tuple<cstr, cstr, bool> cases[] = {
      {R"({"a":[1,{}],"b":"x"})", R"({"b":"x","a":[1.0,{}]})", true},
      {"[1,2]", "[2,1]", false},
      {"[[1],2]", "[[1],3]", false},
      {"[1]", "[1,1]", false},
      {R"({"a":1})", R"({"b":1})", false},
      {"[]", "{}", false},
      {"[-1]", "[18446744073709551615]", false},
      {"[1]", "[true]", false},
  };
  zrtClearError();
  for (auto [left, right, equal] : cases) {
    EXPECT_EQ(zrtValueEqual(json(left), json(right)), equal) << left;
    EXPECT_EQ(zrtValueEqual(json(right), json(left)), equal) << left;
  }
  EXPECT_TRUE(zrtValueEqual(setOf(R"([1,"a"])"), setOf(R"(["a",1.0])")));
  EXPECT_FALSE(zrtValueEqual(setOf("[1]"), setOf("[2]")));
  EXPECT_TRUE(zrtValueEqualNullable(nullptr, nullptr) &&
              !zrtValueEqualNullable(json("1"), nullptr));
  // A difference alone must raise no error. Only a comparison that can't be made does, as with the
  // handles below, which have no Equal.
  EXPECT_EQ(zrtGetError(), nullptr);
  EXPECT_FAILS(zrtValueEqual(Value(onDrop([] {})), Value(onDrop([] {}))), ZERR_TYPE);
}

TEST(Equal, AnIdentityPolicyOverridesTheContent) {
  Value left = json("[1]"), right = json("[2]");
  ASSERT_TRUE(identifyByCount(left));
  EXPECT_FALSE(zrtValueEqual(left, json("[1]")));
  ASSERT_TRUE(identifyByCount(right));
  // [1] and [2] both hold one element. The clone must have kept the policy of `right`, or the
  // answer would be false as it is above.
  EXPECT_TRUE(zrtValueEqual(left, Value(zrtValueDeepClone(right))));
}

TEST(DeepClone, CopiesContainersAndHandles) {
  Value original = json(R"([{"a":"text"}])"), map = zrtValueIntMap(), set = setOf("[2,1]");
  // The user data is the array being cloned, so the callbacks check that the root is busy even
  // from inside the map and the set.
  zrtValueIntMapSetNew(map, -1, numberHandle(5, original));
  zrtValueSetAddNew(set, numberHandle(6, original));
  for (zvalue* item : {map.get(), set.get(), map.get()}) zrtValueArrayAppend(original, item);

  Value copy = zrtValueDeepClone(original);
  EXPECT_TRUE(zrtValueEqual(original, copy));
  EXPECT_EQ(show(copy), R"([{"a":"text"},{"-1":null},[2,1,null],{"-1":null}])");
  EXPECT_NE(zrtValueIntMapGet(zrtValueArrayGet(copy, 1), -1), zrtValueIntMapGet(map, -1));
  // The map stands at 1 and 3 as one shell, so it is copied once and the copy is shared in the
  // same way.
  EXPECT_EQ(zrtValueArrayGet(copy, 1), zrtValueArrayGet(copy, 3));

  zrtValueIntMapSetNew(map, -1, numberHandle(0, original));  // Its clone fails without an error.
  EXPECT_FALSE(zrtValueEqual(original, copy));
  EXPECT_FAILS(zrtValueDeepClone(original), ZERR_STATE);
  zrtValueIntMapSetNew(map, -1, onDrop([] {}));
  EXPECT_FAILS(zrtValueDeepClone(original), ZERR_UNSUPPORTED);
}

TEST(DeepClone, AFailureOutlastsTheClonesThatItDrops) {
  static constexpr zvaluehandleops kOps = {
      .Clone = [](ptr handle, ptr* clone, ptr) { return bool(*clone = handle); },
      .Drop = [](ptr, ptr) { zrtClearError(); }};
  ptr resource = &resource + 1;
  Value handle = zrtValueHandleTake(&resource, &kOps, nullptr), list = zrtValueArray();
  for (zvalue* item : {handle.get(), handle.get()}) zrtValueArrayAppend(list, item);
  // Cloning fails here, after the first handle was cloned. Releasing the partial copy runs Drop,
  // which clears the error, so UNSUPPORTED survives only because it is isolated from that.
  zrtValueArrayAppendNew(list, onDrop([] {}));
  EXPECT_FAILS(zrtValueDeepClone(list), ZERR_UNSUPPORTED);
}

TEST(DeepClone, TheDeepestValueMayLie255LevelsDown) {
  Value fits = nested(255, zrtValueInt(1)), tooDeep = nested(256, zrtValueInt(1));
  EXPECT_TRUE(zrtValueEqual(Value(zrtValueDeepClone(fits)), fits));
  EXPECT_FAILS(zrtValueDeepClone(tooDeep), ZERR_VALUE);
  EXPECT_FAILS(zrtValueEqual(tooDeep, nested(256, zrtValueInt(1))), ZERR_VALUE);
  // At level 256 the two nulls are one pointer, and pointers are compared before the depth is
  // checked.
  EXPECT_TRUE(zrtValueEqual(nested(256, zrtValueNull()), nested(256, zrtValueNull())));
}

TEST(DeepClone, SurvivesEveryFailedAllocation) {
  Value shared = json(R"({"a":[1]})"), map = zrtValueIntMap(), list = zrtValueArray();
  zrtValueIntMapSet(map, 1, shared);
  for (zvalue* item : {shared.get(), map.get()}) zrtValueArrayAppend(list, item);
  zrtValueArrayAppend(list, setOf("[1,2]"));
  Value original = nested(20, list.release());
  failEachAllocation([&] {
    Value copy = zrtValueDeepClone(original);
    return copy && zrtValueEqual(original, copy);
  });
}

TEST(DeepClone, SharedPartsAreVisitedOnce) {
  // 2^100 ways lead to the bottom, through shared shells or through shared backings.
  for (auto share : {zrtValueRetain, zrtValueClone}) {
    Value level = json("[]");
    for (int i = 0; i < 100; i++) {
      Value above = zrtValueArray();
      // The level goes in twice, as one shell or as two shells with one backing. In the second
      // case a deep clone enters both shells, but finds their common elements in its memo the
      // second time: two visits a level, with no doubling. The append looks for cycles and relies
      // on remembered backings in the same way.
      ASSERT_TRUE(zrtValueArrayAppendNew(above, share(level)) && zrtValueArrayAppend(above, level));
      level = std::move(above);
    }
    EXPECT_TRUE(zrtValueEqual(level, Value(zrtValueDeepClone(level))));
  }
}

TEST(DeepClone, ACycleThroughASetEndsEveryWalk) {
  Value array = json("[]"), set = zrtValueSet();
  ASSERT_TRUE(identifyByCount(array) && zrtValueArrayAppend(array, set));
  ASSERT_TRUE(zrtValueSetAdd(set, array));
  // Nothing on the cycle is ever finished, so the memo doesn't find it and the depth limit ends
  // the walk.
  EXPECT_FAILS(zrtValueDeepClone(array), ZERR_VALUE);
  EXPECT_FAILS(zrtValueArrayAppend(json("[]"), array), ZERR_VALUE);
  EXPECT_EQ(show(array), "cyclic Value graph cannot be written as JSON");
  // Breaks the cycle, which would otherwise keep both containers alive.
  zrtValueClear(set);
}

}  // namespace
}  // namespace zrt::test
