/*
 * Compares the list with a std::list over many random operations, then damages lists by hand to
 * see which error each kind of damage brings. The random test applies each step to both sides,
 * walks the list in one direction, sometimes removing nodes as it goes, and compares what it saw
 * with the model. The second test builds on its own earlier steps, so the order of its statements
 * matters.
 */
#include "zrt/list.h"

#include <algorithm>
#include <list>
#include <random>
#include <utility>

#include "testing/test.h"

namespace zrt::data {
namespace {

TEST(List, AgreesWithAStandardList) {
  zlistnode nodes[12] = {};
  zlist list = ZRT_LIST_INIT;
  std::list<zlistnode*> model;
  std::mt19937 random(1);
  for (size_t round = test::rounds(10'000, 1'000'000); round-- > 0;) {
    zlistnode *node = &nodes[random() % 12], *other = &nodes[random() % 12];
    auto position = std::find(model.begin(), model.end(), other);
    bool front = random() % 2;
    auto end = [&] { return front ? model.begin() : model.end(); };
    // With other in the list, node goes beside it; without, an unlinked node goes to an end. A
    // linked node is moved or popped.
    if (!zrtListLinked(node) && position != model.end()) {
      ASSERT_TRUE((front ? zrtListInsertBefore : zrtListInsertAfter)(&list, other, node));
      // front means before other: std::next by 0 keeps the position, by 1 passes it.
      model.insert(std::next(position, !front), node);
    } else if (!zrtListLinked(node)) {
      ASSERT_TRUE((front ? zrtListPushFront : zrtListPushBack)(&list, node));
      model.insert(end(), node);
    } else if (random() % 2) {
      ASSERT_TRUE((front ? zrtListMoveFront : zrtListMoveBack)(&list, node));
      model.remove(node);
      model.insert(end(), node);
    } else {
      // The list holds at least one node here, as the chosen node is linked, so front and back
      // exist.
      node = front ? model.front() : model.back();
      ASSERT_EQ((front ? zrtListPopFront : zrtListPopBack)(&list), node);
      model.remove(node);
    }

    zlistiter iterator;
    (front ? zrtListIterBegin : zrtListIterRBegin)(&list, &iterator);
    // before keeps the order at the start of the walk, since removals during it change model but
    // must not hide nodes from seen.
    std::list<zlistnode*> seen, before = model;
    while ((node = zrtListIterNext(&iterator))) {
      seen.insert(front ? seen.end() : seen.begin(), node);
      if (random() % 30 == 0 && zrtListIterRemove(&iterator)) model.remove(node);
    }
    ASSERT_TRUE(seen == before && zrtListValidate(&list) && zrtListCount(&list) == model.size());
  }
  EXPECT_TRUE(zrtListClear(&list) &&
              std::none_of(nodes, nodes + 12, [](auto& n) { return n.Owner; }));
}

TEST(List, SaysWhatIsWrong) {
  struct Item {
    int number;
    zlistnode node;
  } items[3] = {};
  zlist list = ZRT_LIST_INIT, other = {};
  EXPECT_TRUE(zrtListEmpty(&other));
  EXPECT_STREQ(zrtErrorOperation(zrtGetError()), "empty");
  EXPECT_ERROR(ZERR_STATE, "the list is not initialized");
  zrtListInit(&other);
  for (Item& item : items) zrtListPushBack(&list, &item.node);
  zlistnode *first = list.First, *middle = first->Next;
  EXPECT_EQ(ZRT_CONTAINER_OF(middle, Item, node), &items[1]);

  EXPECT_FAILS(zrtListPushBack(&other, first), ZERR_STATE,
               "the node is already linked or not initialized");
  EXPECT_FAILS(zrtListRemove(&other, first), ZERR_STATE, "the node does not belong to the list");
  EXPECT_FAILS(zrtListRemove(&list, nullptr), ZERR_ARGUMENT, "the node is null");

  zlistiter iterator;
  zrtListIterBegin(&list, &iterator);
  EXPECT_FAILS(zrtListIterRemove(&iterator), ZERR_STATE, "the iterator has no current node");
  // first is already in front, so the move leaves the version alone and the iterator still steps.
  EXPECT_TRUE(zrtListMoveFront(&list, first) && zrtListIterNext(&iterator));
  // The order ends up as it was, but two real moves have advanced the version.
  EXPECT_TRUE(zrtListMoveBack(&list, first) && zrtListMoveFront(&list, first));
  EXPECT_FAILS(zrtListIterNext(&iterator), ZERR_STATE, "the list was modified during iteration");

  // The nodes still name &list as their owner while its fields now describe an empty list. middle
  // gets past the link checks because both its neighbours are nodes.
  zlist whole = std::exchange(list, other);
  EXPECT_FAILS(zrtListRemove(&list, middle), ZERR_STATE,
               "the non-empty node has an empty owner list");
  list = whole;
  // Three nodes are linked, so 2 fails during the walk and 4 after it.
  list.Count = 2;
  EXPECT_FAILS(zrtListValidate(&list), ZERR_STATE, "the list links are inconsistent");
  list.Count = 4;
  EXPECT_FAILS(zrtListClear(&list), ZERR_STATE, "the list count does not match its links");
  middle->Prev = nullptr;
  EXPECT_FAILS(zrtListRemove(&list, middle), ZERR_STATE, "the node links are inconsistent");
  // middle still has a Next, so it cannot be the last node.
  list.Last = middle;
  EXPECT_FAILS(zrtListFirst(&list), ZERR_STATE, "the list endpoints are inconsistent");
}

}  // namespace
}  // namespace zrt::data
