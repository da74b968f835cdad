/*
 * Runs random operations from a fixed seed on the node tree and the integer map, and compares the
 * answers with those of a standard container that gets the same changes. The item tree goes
 * through a fixed sequence instead, in which its callbacks try to use it while it is busy. Further
 * tests misuse the trees and the map, then check the error code and that the contents have
 * survived. Drop callbacks count or record what they are given, so a value dropped twice, or not
 * at all, shows up as a difference.
 */
#include "zrt/avl.h"

#include <map>
#include <random>
#include <set>

#include "testing/memory_testing.h"
#include "zrt/core/record.h"
#include "zrt/map.h"

namespace zrt::data {
namespace {

int& number(const void* item) { return *static_cast<int*>(const_cast<ptr>(item)); }

// Checks the heights and the balance of a whole subtree.
int checkedHeight(const zavlnode* node) {
  if (!node) return 0;
  // Heights are worked out from the leaves up, so a stale Height shows at the lowest node that has
  // it.
  int left = checkedHeight(node->Left), right = checkedHeight(node->Right);
  EXPECT_TRUE(std::abs(left - right) <= 1 && node->Height == 1 + std::max(left, right));
  return node->Height;
}

// A node's key is its place in the array that is the user data.
int comparePlace(const void* key, const zavlnode* node, ptr nodes) {
  // A lower place is also a lower address, so a set of node pointers has the same order as the
  // tree.
  return number(key) - (node - static_cast<zavlnode*>(nodes));
}

TEST(Avl, StaysBalancedAndAgreesWithASet) {
  zavlnode nodes[200] = {};
  zavl tree = {};
  std::set<zavlnode*> model;
  auto at = [&](auto position) { return position == model.end() ? nullptr : *position; };
  std::mt19937 random(1);
  // A failed check in `checkedHeight` doesn't leave the test by itself, so the loop looks for one.
  for (size_t round = test::rounds(10'000, 1'000'000); round-- > 0 && !HasFailure();) {
    int key = random() % 200;
    zavlnode* node = &nodes[key];
    ASSERT_EQ(zrtAVLFind(&tree, &key, comparePlace, nodes), at(model.find(node)));
    ASSERT_EQ(zrtAVLLowerBound(&tree, &key, comparePlace, nodes), at(model.lower_bound(node)));
    ASSERT_EQ(zrtAVLUpperBound(&tree, &key, comparePlace, nodes), at(model.upper_bound(node)));

    zavliter up, down;
    zrtAVLIterFrom(&tree, &key, comparePlace, nodes, &up);
    zrtAVLIterRFrom(&tree, &key, comparePlace, nodes, &down);
    // `up` starts at the key or after it and `down` at the key or before it, so a key that is
    // present comes first from both.
    for (auto i = model.lower_bound(node); i != model.end(); ++i) {
      ASSERT_EQ(zrtAVLIterNext(&up), *i);
    }
    for (auto i = model.upper_bound(node); i != model.begin();) {
      ASSERT_EQ(zrtAVLIterNext(&down), *--i);
    }
    ASSERT_TRUE(!zrtAVLIterNext(&up) && !zrtAVLIterNext(&down));

    // Phases last 1000 rounds. Rounds 9999 to 9000 insert 7 times in 8, and rounds 8999 to 8000
    // once in 8.
    if (bool added; random() % 8 < (round / 1000 % 2 ? 7 : 1)) {  // The tree swells and shrinks.
      // Each key has its own node, so the result is `node` whether it was new or not, and `added`
      // alone tells the two apart.
      ASSERT_EQ(zrtAVLInsert(&tree, node, &key, comparePlace, nodes, &added), node);
      ASSERT_EQ(added, model.insert(node).second);
    } else {
      ASSERT_EQ(zrtAVLRemove(&tree, &key, comparePlace, nodes), model.erase(node) ? node : nullptr);
    }
    checkedHeight(tree.Root);
    ASSERT_EQ(tree.Count, model.size());
  }
}

TEST(Avl, RefusesMisuse) {
  // Node 0 has the height of a leaf, as if it were in a tree already, so its insertion is refused.
  zavlnode nodes[100] = {{.Height = 1}};
  zavl tree = {};
  int key = 0;
  auto insert = [&] {
    return zrtAVLInsert(&tree, &nodes[key], &key, comparePlace, nodes, nullptr);
  };
  EXPECT_FAILS(insert(), ZERR_STATE);
  zavliter iterator;
  // Starting on an empty tree succeeds with nothing stacked. The insertion then makes the next
  // step an error, not a plain end.
  zrtAVLIterBegin(&tree, &iterator);
  key = 1;
  EXPECT_TRUE(insert());
  EXPECT_FAILS(zrtAVLIterNext(&iterator), ZERR_STATE);

  // A tree that was corrupted into a chain must not overrun a path.
  for (int i = 1; i < 100; i++) nodes[i].Left = &nodes[i - 1];
  // Count is still 1, so the tree passes `isSound` and the depth limit has to stop the search. Key
  // 1 lies 98 links below the root.
  tree.Root = &nodes[99];
  EXPECT_FAILS(zrtAVLRemove(&tree, &key, comparePlace, nodes), ZERR_STATE);
  EXPECT_FAILS(zrtAVLIterBegin(&tree, &iterator), ZERR_STATE);
}

TEST(AvlTree, StoresItemsAndGuardsThemFromItsCallbacks) {
  test::ExpectNoLeaks noLeaks;
  // Static, so that the callbacks, which capture nothing, can reach it.
  static zavltree tree;
  int drops = 0;
  zavltreecompare compare = [](const void* a, const void* b, ptr) { return number(a) - number(b); };
  ASSERT_TRUE(zrtAVLTreeInitAligned(&tree, sizeof(int), 64, compare, &drops));
  zrtAVLTreeSetDrop(&tree, [](ptr item, ptr drops) {
    // Even reading is refused while an item is being dropped.
    EXPECT_FAILS(zrtAVLTreeFind(&tree, item), ZERR_STATE);
    number(drops)++;
  });
  for (int i = 0; i < 2000; i += 2) {
    ASSERT_TRUE(isAligned(zrtAVLTreeAdd(&tree, &i, &i, nullptr), 64));
  }

  int even = 10, odd = 11, taken;
  bool added;
  EXPECT_TRUE(zrtAVLTreeAdd(&tree, &even, &even, &added) == zrtAVLTreeFind(&tree, &even) && !added);
  // The key 11 doesn't match the item 10, which would be stored out of order.
  EXPECT_FAILS(zrtAVLTreeAdd(&tree, &odd, &even, nullptr), ZERR_ARGUMENT);
  for (ptr inside : {zrtAVLTreeFirst(&tree), zrtAVLTreeLast(&tree), ptr{tree.Pool.Pages},
                     ptr{tree.Pool.Index}, ptr{&tree.Flags}}) {
    EXPECT_FAILS(zrtAVLTreeTake(&tree, &even, inside), ZERR_ARGUMENT);
  }
  EXPECT_TRUE(zrtAVLTreeTake(&tree, &even, &taken) && taken == 10 && drops == 0);
  zavltreeiter iterator;
  // 10 was just taken, so the first item at or below 11 is 8.
  zrtAVLTreeIterRFrom(&tree, &odd, &iterator);
  EXPECT_EQ(number(zrtAVLTreeIterNext(&iterator)), 8);

  zavltreevisitor visitor = [](ptr item, ptr) {
    EXPECT_FAILS(zrtAVLTreeRemove(&tree, item), ZERR_STATE);
    return zrtAVLTreeHas(&tree, item) && number(item) < 4;
  };
  // Called for 0, 2 and 4, and the last call returns false. Within a visit lookups work, but
  // removal doesn't.
  EXPECT_EQ(zrtAVLTreeVisit(&tree, visitor, nullptr), 3u);
  zrtAVLTreeClear(&tree);
  // 1000 items were added and one was taken without a drop.
  EXPECT_TRUE(drops == 999 && tree.Pool.PageCount == 1);
  zrtAVLTreeUnit(&tree);
}

using IntMapPtr = Handle<zintmap, zrtIntMapDestroy>;
using Values = std::map<int64, int>;

bool noteValue(int64 key, ptr slot, ptr values) {
  // False for a key seen before, which would cut a visit short and spoil its count.
  return static_cast<Values*>(values)->emplace(key, number(slot)).second;
}

TEST(IntMap, AgreesWithAnOrderedMap) {
  test::ExpectNoLeaks noLeaks;
  Values model, dropped;
  IntMapPtr owner(zrtIntMapCreateAligned(sizeof(int), 4));
  zintmap* map = owner.get();
  zrtIntMapSetDrop(
      map, [](int64 key, ptr slot, ptr data) { noteValue(key, slot, data); }, &dropped);
  std::mt19937 random(1);
  for (size_t round = test::rounds(30'000, 1'000'000); round-- > 0;) {
    // Both ends of the key range and the middle around 0, where a comparison by subtraction would
    // overflow.
    const int64 bases[] = {INT64_MIN, -300, INT64_MAX - 599};
    int64 key = bases[round % 3] + int64(random() % 600), found;
    auto above = model.upper_bound(key);
    ptr slot = zrtIntMapUpperBound(map, key, &found);
    ASSERT_TRUE(above == model.end() ? !slot
                                     : found == above->first && number(slot) == above->second);

    // Holds the key's old value, or nothing. That is just what setting or removing the key must
    // drop.
    Values before(model.lower_bound(key), above);
    int value = round;
    if (int choice = random() % 4; choice < 2) {
      ASSERT_TRUE(zrtIntMapSet(map, key, &value));
      model[key] = value;
    } else {
      bool removed = choice == 2 ? zrtIntMapRemove(map, key) : zrtIntMapTake(map, key, &value);
      ASSERT_EQ(removed, model.erase(key));
      // Taking a value doesn't drop it, so it is noted by hand to satisfy the check below.
      if (removed && choice == 3) dropped[key] = value;
    }
    ASSERT_EQ(std::exchange(dropped, {}), before);
  }

  zintmapiter iterator;
  zrtIntMapIterRBegin(map, &iterator);
  int64 key;
  for (auto i = model.rbegin(); zrtIntMapIterNext(&iterator, &key); ++i) ASSERT_EQ(key, i->first);
  Values visited;
  EXPECT_TRUE(zrtIntMapVisit(map, noteValue, &visited) == model.size() && visited == model);
  zrtIntMapClear(map);
  EXPECT_TRUE(dropped == model && zrtIntMapTrim(map, 0) == 1);
}

TEST(IntMap, FailuresLeaveItAsItWas) {
  test::failEachAllocation([] {
    int drops = 0;
    IntMapPtr owner(zrtIntMapCreate(sizeof(ptr)));
    zintmap* map = owner.get();
    if (!map) return false;
    zrtIntMapSetDrop(
        map, [](int64, ptr, ptr drops) { number(drops)++; }, &drops);
    if (!zrtIntMapSetPtr(map, 1, map) || !zrtIntMapSetPtr(map, 2, map)) return false;

    zintmapinit meddle = [](int64, ptr, ptr map) {
      // Refused while the map is in a callback. The false result calls the new item off, so key 3
      // is never added.
      return zrtIntMapRemove(static_cast<zintmap*>(map), 1);
    };
    EXPECT_FAILS(zrtIntMapGetOrInit(map, 3, meddle, map, nullptr), ZERR_STATE);
    auto* slot = static_cast<ptr*>(zrtIntMapGet(map, 1));
    // Storing a slot's own content, or the pointer it already has, succeeds without a drop.
    EXPECT_TRUE(zrtIntMapSet(map, 1, slot) && zrtIntMapSetPtr(map, 1, map));
    EXPECT_FAILS(zrtIntMapSet(map, 2, slot), ZERR_ARGUMENT);
    EXPECT_FAILS(zrtIntMapTakePtr(map, 2, slot), ZERR_ARGUMENT);
    EXPECT_TRUE(drops == 0 && zrtIntMapCount(map) == 2 && zrtIntMapGetPtr(map, 1) == map);
    return true;
  });
}

}  // namespace
}  // namespace zrt::data
