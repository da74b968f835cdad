/*
 * Exercises arrays, integer maps, sets and objects through their public functions. The central
 * test edits three containers at random, lets them share backings by cloning, and mirrors the
 * edits in plain lists that are compared in both directions. The others pin down single rules: who
 * owns an item, what an edit hides from other holders, which insertions would close a cycle, and
 * what remains after a failure. Two long loops fail by taking far too much time, not by a wrong
 * result.
 */
#include <algorithm>
#include <random>
#include <thread>

#include "testing/memory_testing.h"
#include "zrt/hash.h"
#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

using Entries = std::vector<std::pair<int64, int64>>;  // Key and value, in the container's order.

int64 intOf(const zvalue* value) {
  int64 number = -1;
  zrtValueGetInt(value, &number);
  return number;
}

Entries entriesOf(const zvalue* container, bool backwards) {
  Entries entries;
  zvalueiter iterator;
  EXPECT_TRUE((backwards ? zrtValueIterRBegin : zrtValueIterBegin)(container, &iterator));
  for (zvaluekey key; zvalue* value = zrtValueIterNext(&iterator, &key);) {
    // Names are parsed as decimal numbers, so only objects with such names can be read here. A set
    // gives no key, and its element stands in for it.
    entries.emplace_back(key.Type == ZVALUE_KEY_STRING ? std::stoll(key.String.Data)
                         : key.Type == ZVALUE_KEY_NONE ? intOf(value)
                                                       : key.Integer,
                         intOf(value));
  }
  zrtValueIterEnd(&iterator);
  if (backwards) std::reverse(entries.begin(), entries.end());
  return entries;
}

// A container beside a plain list of what it should hold.
struct Modelled {
  // An ASSERT only leaves the function it stands in, which is why the main loop tests HasFailure
  // as well.
  void check() const {
    ASSERT_EQ(zrtValueCount(value), model.size());
    ASSERT_EQ(entriesOf(value, false), model);
    ASSERT_EQ(entriesOf(value, true), model);
  }

  void editArray(std::mt19937& random, bool add, int64 item) {
    // The index may equal the size. An insertion appends there, and a removal is skipped.
    const size_t index = random() % (model.size() + 1);
    if (add) {
      ASSERT_TRUE(zrtValueArrayInsertNew(value, index, zrtValueInt(item)));
      model.insert(model.begin() + index, {0, item});
    } else if (index < model.size()) {
      ASSERT_EQ(intOf(Value(zrtValueArrayTake(value, index))), model[index].second);
      model.erase(model.begin() + index);
    }
    // The keys of an array are its positions, so an edit in the middle renumbers what follows.
    // This also replaces the 0 put in above.
    for (size_t i = 0; i < model.size(); i++) model[i].first = i;
  }

  void editKeyed(zvaluetype kind, bool add, int64 key, int64 item) {
    const std::string text = std::to_string(key);
    const zstrview name = strView(text);
    auto entry = std::find_if(model.begin(), model.end(), [&](auto e) { return e.first == key; });
    if (kind == ZVALUE_SET) item = key;
    if (!add) {
      ASSERT_EQ(kind == ZVALUE_SET       ? zrtValueSetRemove(value, Value(zrtValueFloat(key)))
                : kind == ZVALUE_INT_MAP ? zrtValueIntMapRemove(value, key)
                                         : zrtValueObjectRemove(value, name),
                entry != model.end());
      if (entry != model.end()) model.erase(entry);
      return;
    }
    ASSERT_TRUE(kind == ZVALUE_SET       ? zrtValueSetAddNew(value, zrtValueInt(item))
                : kind == ZVALUE_INT_MAP ? zrtValueIntMapSetNew(value, key, zrtValueInt(item))
                                         : zrtValueObjectSetNew(value, name, zrtValueInt(item)));
    (entry == model.end() ? model.emplace_back() : *entry) = {key, item};
    // An int map iterates by ascending key, whereas sets and objects keep the order of insertion,
    // and a replaced member keeps its place.
    if (kind == ZVALUE_INT_MAP) std::sort(model.begin(), model.end());
    if (kind == ZVALUE_OBJECT) {
      const size_t index = item % model.size();
      ASSERT_EQ(intOf(zrtValueObjectAt(value, index, nullptr)), model[index].second);
    }
  }

  Value value;
  Entries model;
};

TEST(Container, ClonesEditedAtRandomFollowTheirModels) {
  std::mt19937 random(1);
  for (auto create : {zrtValueArray, zrtValueIntMap, zrtValueSet, zrtValueObject}) {
    Modelled all[] = {{create()}, {create()}, {create()}};
    const zvaluetype kind = zrtValueType(all[0].value);
    for (size_t round = 0; round < rounds(20'000, 1'000'000) && !HasFailure(); round++) {
      Modelled &one = all[random() % 3], &other = all[random() % 3];
      // Growth and shrinking alternate every 1000 rounds: seven in ten edits add in round 500, two
      // in ten in round 1500.
      const bool add = random() % 10 < (round / 1000 % 2 ? 2u : 7u);
      if (const int rare = random() % 500; rare < 10) {
        // The clone shares the backing of `other`, so a later edit of either has to split it. The
        // right side is built in full first, so both names may mean the same container.
        one = {zrtValueClone(other.value), other.model};
      } else if (rare < 13) {
        ASSERT_TRUE(zrtValueTrim(one.value));
      } else if (rare == 13) {
        ASSERT_TRUE(zrtValueClear(one.value));
        one.model.clear();
      } else if (kind == ZVALUE_ARRAY) {
        one.editArray(random, add, round);
      } else {
        one.editKeyed(kind, add, int64(random() % 80) - 40, round);
      }
      // `other` is checked, not `one`, because an edit that leaked through a shared backing would
      // show there. If both are the same, this checks the edit itself.
      other.check();
    }
  }
}

TEST(Container, ArrayBounds) {
  Value array = json("[0,1,2,3]");
  size_t position = 9;
  // Negative indexes count from the end: with four elements, -4 is index 0 and -5 lies outside.
  EXPECT_EQ(intOf(zrtValueArrayAt(array, -4)), 0);
  EXPECT_FAILS(zrtValueArrayAt(array, -5), ZERR_RANGE);
  EXPECT_FAILS(zrtValueArrayResolve(array, INT64_MIN, &position), ZERR_RANGE);
  EXPECT_TRUE(zrtValueArrayResolve(array, -1, &position) && position == 3);
  EXPECT_FAILS(zrtValueArrayInsert(array, 5, zrtValueNull()), ZERR_RANGE);
  EXPECT_FAILS(zrtValueArraySet(array, 4, zrtValueNull()), ZERR_RANGE);
  // 1 + SIZE_MAX wraps to 0, so a check of the sum alone would let this through.
  EXPECT_FAILS(zrtValueArrayRemove(array, 1, SIZE_MAX), ZERR_RANGE);
  EXPECT_TRUE(zrtValueArrayRemove(array, 4, 0) && zrtValueArraySwap(array, 3, 0) &&
              zrtValueArrayRemove(array, 1, 2));
  EXPECT_EQ(show(array), "[3,0]");
  EXPECT_EQ(intOf(Value(zrtValueArrayPop(array))), 0);
  EXPECT_FAILS(zrtValueArrayPop(json("[]")), ZERR_RANGE);
  EXPECT_FAILS(zrtValueArrayGet(json("{}"), 0), ZERR_TYPE);
}

TEST(Container, Capacity) {
  for (Value container : {zrtValueArray(), zrtValueSet(), zrtValueObject()}) {
    EXPECT_TRUE(zrtValueReserve(container, 100) && zrtValueCapacity(container) >= 100);
    EXPECT_FAILS(zrtValueReserve(container, SIZE_MAX), ZERR_RANGE, "memory size overflow");
    EXPECT_TRUE(zrtValueTrim(container) && zrtValueCapacity(container) == 0);
  }
  EXPECT_FAILS(zrtValueReserve(Value(zrtValueIntMap()), 1), ZERR_UNSUPPORTED);
}

TEST(Container, TheThreeFormsOfInsertionDifferInWhoKeepsTheItem) {
  int dropped = 0;
  Value array = zrtValueArray();
  zvalue* item = onDrop([&] { dropped++; });
  EXPECT_TRUE(zrtValueArrayAppend(array, item) && zrtValueArraySet(array, 0, item));
  EXPECT_FAILS(zrtValueArraySetTake(array, 1, &item), ZERR_RANGE);
  // The slot's reference moves into the array and the replaced one is released. That leaves a
  // single reference, so clearing the array drops the item.
  EXPECT_TRUE(zrtValueArraySetTake(array, 0, &item) && !item && dropped == 0);
  EXPECT_TRUE(zrtValueClear(array) && dropped == 1);
  // The New form consumes the item even when it fails. The drop clears the error, and RANGE has to
  // outlast that.
  EXPECT_FAILS(zrtValueArraySetNew(array, 0, onDrop([&] { dropped++, zrtClearError(); })),
               ZERR_RANGE);
  EXPECT_EQ(dropped, 2);
  // A failed parse gives null, which the New form passes on with the parser's error still in
  // place, so creation and insertion need only one check.
  EXPECT_FAILS(zrtValueArrayAppendNew(array, zrtJsonParse({"?", 1})), ZERR_PROTOCOL);
}

TEST(Container, KeysAreAnyBytesAndStayWhereTheyAre) {
  Value object = json(R"({"":0,"a\u0000b":1})");
  EXPECT_TRUE(zrtValueObjectHas(object, {}) && zrtValueObjectHas(object, {"a\0b", 3}));
  EXPECT_FAILS(zrtValueObjectGet(object, {nullptr, 1}), ZERR_ARGUMENT);
  EXPECT_FALSE(zrtValueObjectGet(object, {"a", 1}) || zrtGetError());

  zstrview key;
  // The view points to the key's bytes in the object. They must stay put while a hundred
  // insertions make the object grow, since the take below still uses the view.
  zrtValueObjectAt(object, 1, &key);
  for (int i = 0; i < 100; i++) {
    zrtValueObjectSet(object, strView(std::to_string(i)), zrtValueNull());
  }
  EXPECT_EQ(intOf(Value(zrtValueObjectTake(object, key))), 1);
}

TEST(Container, EditingAChildHidesTheChangeFromAllOtherHolders) {
  Value parent = json(R"({"list":[[1]],"n":1})"), clone = zrtValueClone(parent);
  Value child = zrtValueRetain(zrtValueObjectGet(parent, strView("list")));
  // `clone` shares the parent's backing and `child` holds the list, so this splits the parent and
  // puts a clone of the list in its slot. The inner array is then shared in turn, and the next
  // line treats it the same way.
  zvalue* list = zrtValueObjectEdit(parent, strView("list"));
  ASSERT_TRUE(zrtValueArrayAppend(zrtValueArrayEdit(list, 0), zrtValueNull()));
  EXPECT_EQ(show(parent), R"({"list":[[1,null]],"n":1})");
  EXPECT_EQ(show(clone), R"({"list":[[1]],"n":1})");
  EXPECT_EQ(show(child), "[[1]]");
  EXPECT_EQ(zrtValueObjectEdit(parent, strView("list")), list);
  EXPECT_FAILS(zrtValueObjectEdit(parent, strView("n")), ZERR_TYPE);
}

TEST(Container, CyclesAreRefused) {
  Value outer = json(R"([{"inner":[]}])");
  zvalue* inner = zrtValueObjectGet(zrtValueArrayGet(outer, 0), strView("inner"));
  EXPECT_FAILS(zrtValueArrayAppend(outer, outer), ZERR_VALUE);
  EXPECT_FAILS(zrtValueArrayAppend(inner, outer), ZERR_VALUE);
  // The clone is another shell, but its backing is the same and leads to `inner`. Comparing the
  // item with the container alone wouldn't notice.
  EXPECT_FAILS(zrtValueArrayAppendNew(inner, zrtValueClone(outer)), ZERR_VALUE);
  EXPECT_FAILS(zrtValueArrayExtend(inner, outer), ZERR_VALUE);
  // This is allowed because the split gives `outer` a backing of its own, while the clone keeps
  // the old one.
  EXPECT_TRUE(zrtValueArrayAppendNew(outer, zrtValueClone(outer)));
  EXPECT_EQ(show(outer), R"([{"inner":[]},[{"inner":[]}]])");
  EXPECT_TRUE(zrtValueArrayAppend(json("[]"), nested(256, zrtValueNull())));
  EXPECT_FAILS(zrtValueArrayAppend(json("[]"), nested(257, zrtValueNull())), ZERR_VALUE);
}

TEST(Container, IteratorsAndCursorsKeepTheirSnapshot) {
  Value array = json("[1,2]");
  zvaluecursor* cursor = zrtValueCursorRCreate(array);
  zvalueiter* iterator = zrtValueIterCreate(array);
  zrtValueArraySetNew(array, 1, zrtValueInt(3));
  array.reset();

  zvalue* item;
  zvaluekey key;
  zrtValueCursorRelease(zrtValueCursorRetain(cursor));
  EXPECT_EQ(zrtValueCursorAdvance(cursor, &key, &item), ZVALUE_ITER_ITEM);
  // The reverse cursor starts with the last element as it was at creation: 2, not the 3 set since.
  EXPECT_TRUE(intOf(item) == 2 && key.Index == 1);
  zrtValueCursorRelease(cursor);

  EXPECT_TRUE(zrtValueIterNext(iterator, nullptr) && zrtValueIterNext(iterator, nullptr));
  EXPECT_EQ(zrtValueIterAdvance(iterator, &key, &item), ZVALUE_ITER_END);
  zrtValueIterEnd(iterator);
  EXPECT_EQ(zrtValueIterAdvance(iterator, &key, &item), ZVALUE_ITER_ERROR);
  EXPECT_ERROR(ZERR_STATE);
  zrtValueIterDestroy(iterator);
  EXPECT_FAILS(zrtValueIterCreate(zrtValueNull()), ZERR_TYPE);
}

TEST(Container, IntMapsIterateAcrossTheWholeKeyRange) {
  // The extremes show that no key is reserved as a mark for the end, in either direction.
  Modelled map{zrtValueIntMap(), {{INT64_MIN, 1}, {0, 1}, {INT64_MAX, 1}}};
  for (auto [key, item] : map.model) zrtValueIntMapSetNew(map.value, key, zrtValueInt(item));
  map.check();
}

TEST(Container, ExtendAndConcat) {
  Value array = json("[]"), source = json("[1,2]");
  // The second call extends the array by itself and must add only the two elements it had at the
  // start.
  EXPECT_TRUE(zrtValueArrayExtend(array, source) && zrtValueArrayExtend(array, array));
  EXPECT_EQ(show(Value(zrtValueArrayConcat(source, json("[3]")))), "[1,2,3]");
  EXPECT_EQ(show(array), "[1,2,1,2]");
  EXPECT_EQ(show(source), "[1,2]");
}

TEST(Container, MergePolicies) {
  auto merge = [](int policy) {
    Value target = json(R"({"b":1,"a":1})");
    bool done = zrtValueObjectMerge(target, json(R"({"c":2,"b":2})"), zvaluemergepolicy(policy));
    return show(target) + (done ? "" : zrtErrorMessage(zrtGetError()));
  };
  EXPECT_EQ(merge(ZVALUE_MERGE_KEEP), R"({"b":1,"a":1,"c":2})");
  EXPECT_EQ(merge(ZVALUE_MERGE_REPLACE), R"({"b":2,"a":1,"c":2})");
  // In the source, c comes before b and has no conflict, yet it must be absent after the failure.
  EXPECT_EQ(merge(ZVALUE_MERGE_ERROR), R"({"b":1,"a":1}value already exists)");
  EXPECT_EQ(merge(3), R"({"b":1,"a":1}invalid argument)");

  Value target = zrtValueIntMap(), source = zrtValueIntMap();
  for (int key : {2, 1}) {
    zrtValueIntMapSetNew(source, key, zrtValueInt(key));
    EXPECT_TRUE(zrtValueIntMapMerge(target, source, ZVALUE_MERGE_KEEP));
  }
  zrtValueIntMapSet(source, 3, target);
  EXPECT_FAILS(zrtValueIntMapMerge(target, source, ZVALUE_MERGE_KEEP), ZERR_VALUE);
  EXPECT_EQ(show(target), R"({"1":1,"2":2})");
}

TEST(Container, AnEditThatRunsOutOfMemoryChangesNothing) {
  Value array = json("[[1],2,3,4]"), object = json(R"({"a":[1],"b":2,"c":3,"d":4})");
  Value other = json(R"({"b":0,"e":5})"), set = setOf("[1,2,3,4]"), more = setOf("[4,5]");
  Value map = zrtValueIntMap(), deep = nested(20, zrtValueNull());
  zrtValueIntMapSet(map, 1, array);
  const std::pair<zvalue*, std::function<bool(zvalue*)>> edits[] = {
      {array, [&](zvalue* v) { return zrtValueArrayInsert(v, 1, deep); }},
      {array, [&](zvalue* v) { return zrtValueArrayExtend(v, v); }},
      {array, [&](zvalue* v) { return zrtValueArrayEdit(v, 0) != nullptr; }},
      {object,
       [&](zvalue* v) {
         return zrtValueObjectSetNew(v, {"e", 1}, zrtValueInt(5));
       }},
      {object,
       [&](zvalue* v) {
         return zrtValueObjectRemove(v, {"a", 1});
       }},
      {object, [&](zvalue* v) { return zrtValueObjectMerge(v, other, ZVALUE_MERGE_REPLACE); }},
      {map, [&](zvalue* v) { return zrtValueIntMapSet(v, 2, object); }},
      {set, [&](zvalue* v) { return zrtValueSetAddNew(v, zrtValueInt(5)); }},
      {set, [&](zvalue* v) { return zrtValueSetMerge(v, more); }},
  };
  for (auto& edit : edits) {
    const std::string before = show(edit.first);
    EXPECT_GT(failEachAllocation([&] {
                // The clone shares its backing with the original, so an edit has to split before
                // it changes anything, and the allocations for that are made to fail as well.
                Value clone = zrtValueClone(edit.first);
                const bool done = clone && edit.second(clone);
                EXPECT_TRUE(done || !clone || show(clone) == before);
                return done;
              }),
              1u);
    EXPECT_EQ(show(edit.first), before);
  }
}

// If they collided here too, this would take many minutes.
TEST(Container, KeysThatCollideUnderThePublicHashInsertQuickly) {
  Value object = zrtValueObject(), set = zrtValueSet();
  const uint64 first[] = {0x8BB84B93962EACC9, 0};
  for (uint64 i = 0; i < 300'000; i++) {
    // These keys have one public hash, as the first ASSERT confirms. If the containers used that
    // hash, an insertion would step over the keys before it, some 45 billion steps in total.
    const uint64 words[] = {first[0], i};
    const zstrview key{reinterpret_cast<cstr>(words), sizeof words};
    ASSERT_EQ(zrtHash64(words, sizeof words), zrtHash64(first, sizeof first));
    ASSERT_TRUE(zrtValueObjectSet(object, key, zrtValueNull()));
    ASSERT_TRUE(zrtValueSetAddNew(set, zrtValueString(key)));
  }
}

// Either loop takes many minutes if a search has to step over all that was removed before.
TEST(Container, RemovedMembersDontSlowAnObjectDown) {
  constexpr int kCount = 500'000;
  Value object = zrtValueObject();
  // A round inserts two members, so there is room for all of them, and growth gives no occasion to
  // clear away what was removed.
  ASSERT_TRUE(zrtValueReserve(object, 2 * kCount));
  for (int i = 0; i < kCount; i++) {
    ASSERT_TRUE(zrtValueObjectSet(object, strView(std::to_string(i)), zrtValueNull()));
    // In round 0 the empty key isn't there yet. Later rounds remove it and add it again at the
    // end, which leaves a removed place between the members.
    ASSERT_TRUE(zrtValueObjectRemove(object, {}) == (i > 0));
    ASSERT_TRUE(zrtValueObjectSet(object, {}, zrtValueNull()));
  }
  for (zvalueiter last; zrtValueCount(object) > 0;) {
    zvaluekey key;
    ASSERT_TRUE(zrtValueIterRBegin(object, &last) && zrtValueIterNext(&last, &key));
    // An iterator keeps its snapshot, so ending it first spares the removal a copy of the whole
    // backing. The key stays readable because the object still holds the member.
    zrtValueIterEnd(&last);
    ASSERT_TRUE(zrtValueObjectRemove(object, key.String));
  }
}

TEST(Set, Algebra) {
  const struct {
    cstr left, right, results;  // Union, intersection, difference, symmetric difference.
    bool subset, proper, disjoint;
  } cases[] = {
      {"[2,1]", "[3,2.0]", "[2,1,3][2][1][1,3]", false, false, false},
      {"[1]", "[2,1]", "[1,2][1][][2]", true, true, false},
      {"[1,2]", "[2,1]", "[1,2][1,2][][]", true, false, false},
      {"[1]", "[2]", "[1,2][][1][1,2]", false, false, true},
      {"[]", "[1]", "[1][][][1]", true, true, true},
      {"[1]", "[]", "[1][][1][1]", false, false, true},
      {"[1]", nullptr, "[1][1][][]", true, false, false},
  };
  for (auto& test : cases) {
    SCOPED_TRACE(test.results);
    // A null `right` stands for a clone of `left`, which tests two sets with one backing.
    Value left = setOf(test.left),
          right = test.right ? setOf(test.right).release() : zrtValueClone(left);
    std::string results;
    for (auto combine : {zrtValueSetUnion, zrtValueSetIntersection, zrtValueSetDifference,
                         zrtValueSetSymmetricDifference}) {
      results += show(Value(combine(left, right)));
    }
    EXPECT_EQ(results, test.results);
    EXPECT_EQ(zrtValueSetIsSubset(left, right, false), test.subset);
    EXPECT_EQ(zrtValueSetIsSuperset(right, left, true), test.proper);
    EXPECT_EQ(zrtValueSetEqual(left, right), test.subset && !test.proper);
    EXPECT_EQ(zrtValueSetIsDisjoint(left, right), test.disjoint);
    // Merging turns `left` into the union, which was printed first. It comes last because it
    // changes `left`.
    EXPECT_TRUE(zrtValueSetMerge(left, right) && results.starts_with(show(left)));
  }
}

TEST(Set, HoldsOnlyWhatHasAHashAndKeepsTheFirstOfEquals) {
  Value set = setOf("[1,1.0]"), first = json("[1]"), second = json("[2]");
  EXPECT_FAILS(zrtValueSetAdd(set, first), ZERR_TYPE);
  EXPECT_FAILS(zrtValueSetAddNew(set, zrtValueWeakRef(first)), ZERR_TYPE);
  ASSERT_TRUE(identifyByCount(first) && identifyByCount(second));
  // The policy makes [1] and [2] equal, as both hold one element. The second add succeeds but
  // leaves the first in place.
  EXPECT_TRUE(zrtValueSetAdd(set, first) && zrtValueSetAdd(set, second));
  EXPECT_EQ(show(set), "[1,[1]]");
  // What comes back is the member, not the probe: 1, although 1.0 was asked for.
  EXPECT_EQ(show(Value(zrtValueSetTake(set, json("1.0")))), "1");
}

TEST(Set, ThreadsThatReadOneSetDontDisturbEachOther) {
  // One hash and an Equal that is always true make `probe` match the handle in the set, so looking
  // for it runs the callbacks.
  static constexpr zvaluehandleops kOps = {.Drop = [](ptr, ptr) {},
                                           .Hash = [](ptr, ptr) { return uint64{1}; },
                                           .Equal = [](ptr, ptr, ptr) { return true; }};
  auto handle = [](ptr resource = nullptr) {
    return zrtValueHandleTake(&resource, &kOps, nullptr);
  };
  Value set = setOf(R"(["text"])"), weak = zrtValueWeakRef(set), probe = handle();
  zrtValueSetAddNew(set, handle());
  auto read = [&] {
    for (int i = 0; i < 20'000; i++) {
      // The clone shares the backing that the other thread is reading, so the removal must split
      // it and not change it in place.
      Value own = zrtValueRetain(set), clone = zrtValueClone(own);
      ASSERT_TRUE(zrtValueSetHas(own, probe) && zrtValueSetRemove(clone, probe));
      ASSERT_EQ(zrtGetError(), nullptr);
    }
  };
  { std::jthread first(read), second(read); }
  // The threads were joined at the end of their block, so this should be the last reference. One
  // too many left by them would keep the set alive.
  set.reset();
  EXPECT_TRUE(zrtValueWeakRefExpired(weak));
}

}  // namespace
}  // namespace zrt::test
