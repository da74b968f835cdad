// Balancing, and the tree of the caller's nodes. The heights of a node's two subtrees differ by at
// most 1, so 96 levels hold more nodes than memory does.
#include "zrt/data/avl.h"

#include <algorithm>

namespace zrt::data::avl {
namespace {

using Side = zavlnode* zavlnode::*;

// An absent subtree counts 0 and a leaf 1, which lets a Height of 0 stand for a node that is in no
// tree.
int heightOf(const zavlnode* node) { return node ? node->Height : 0; }

void updateHeight(zavlnode* node) {
  node->Height = 1 + std::max(heightOf(node->Left), heightOf(node->Right));
}

// Lifts the child on one side above the node at `link`.
void rotate(zavlnode*& link, Side side, Side other) {
  zavlnode *node = link, *child = node->*side;
  // The subtree that changes parents holds the keys between the two nodes, so it fits on the side
  // that the child leaves.
  node->*side = std::exchange(child->*other, node);
  link = child;
  // The old top now lies below the child, so its height must be right before the child's is taken
  // from it.
  updateHeight(node);
  updateHeight(child);
}

void shorten(zavlnode*& link, Side high, Side low) {
  zavlnode*& child = link->*high;
  // A child that leans inward is turned first, or its tall inner subtree would just change sides.
  // With height 1 on `low`, and 2 inside and 1 outside under the child, a single rotation would
  // end at 1 against 3.
  if (heightOf(child->*low) > heightOf(child->*high)) rotate(child, low, high);
  rotate(link, high, low);
}

void rebalance(zavlnode*& link) {
  // Taken from the children, since the node's own Height still dates from before the change.
  int balance = heightOf(link->Right) - heightOf(link->Left);
  if (balance > 1) return shorten(link, &zavlnode::Right, &zavlnode::Left);
  if (balance < -1) return shorten(link, &zavlnode::Left, &zavlnode::Right);
  updateHeight(link);
}

bool check(const zavl* tree, bool hasArguments = true) {
  if (tree && !isSound(*tree)) return fail(ZERR_STATE);
  return (tree && hasArguments) || fail(ZERR_ARGUMENT);
}

auto orderOf(const void* key, zavlcompare compare, ptr data) {
  return [=](zavlnode* node) { return compare(key, node, data); };
}

}  // namespace

// Nothing changes above a subtree that has kept its height.
void Path::rebalanceAbove() {
  // The end of the path is skipped, and the climb starts at its parent. Adding 1, 2, 3 in order
  // raises node 2 to height 2, then finds 0 against 2 at node 1 and lifts node 2. The root's
  // height is 2 as before, so the climb ends.
  while (depth_ > 0) {
    zavlnode*& link = *links_[--depth_];
    int height = link->Height;
    rebalance(link);
    if (link->Height == height) break;
  }
  advanceVersion(tree_.Version);
}

void Path::attach(zavlnode* node) {
  *node = {.Height = 1};
  *links_[depth_] = node;
  tree_.Count++;
  rebalanceAbove();
}

zavlnode* Path::detach() {
  zavlnode* node = end();
  if (!node) return nullptr;
  size_t place = depth_;
  if (node->Left) {
    // A path that gets too long is refused here, before any link has changed.
    if (!follow(node->Left)) return nullptr;
    while (end()->Right) {
      if (!follow(end()->Right)) return nullptr;
    }
    // The predecessor takes the node's place, on the path too, whose next link lay in the node.
    zavlnode* heir = std::exchange(*links_[depth_], end()->Left);
    *heir = *node;
    *links_[place] = heir;
    links_[place + 1] = &heir->Left;
  } else {
    *links_[place] = node->Right;
  }
  *node = {};
  // The node was zeroed just above, so `zrtAVLInsert` will take it again.
  tree_.Count--;
  rebalanceAbove();
  return node;
}

}  // namespace zrt::data::avl

using namespace zrt;
using namespace zrt::data;
using namespace zrt::data::avl;

void zrtAVLNodeInit(zavlnode* node) { setOptional(node, {}); }

bool zrtAVLInit(zavl* tree) {
  if (!tree) return fail(ZERR_ARGUMENT);
  *tree = {};
  return true;
}

// The nodes aren't visited and keep their old links and heights, so each needs `zrtAVLNodeInit`
// before it can be inserted again. The version lives on and advances, which ends iterators begun
// earlier.
void zrtAVLClear(zavl* tree) {
  if (!check(tree) || tree->Count == 0) return;
  *tree = {.Version = tree->Version};
  advanceVersion(tree->Version);
}

zavlnode* zrtAVLInsert(zavl* tree, zavlnode* node, const void* key, zavlcompare compare, ptr data,
                       bool* added) {
  setOptional(added, false);
  if (!check(tree, node && compare)) return nullptr;
  // One more would wrap Count to 0 while Root is set, which `isSound` rejects.
  if (tree->Count == SIZE_MAX) return failSizeOverflow();
  Path path(*tree);
  if (!path.descend(orderOf(key, compare, data))) return nullptr;
  // A key that is present wins over the check below, so inserting a node again under its own key
  // returns it with `added` false.
  if (path.end()) return path.end();
  if (node->Left || node->Right || node->Height) return fail(ZERR_STATE);
  path.attach(node);
  setOptional(added, true);
  return node;
}

zavlnode* zrtAVLRemove(zavl* tree, const void* key, zavlcompare compare, ptr data) {
  if (!check(tree, compare)) return nullptr;
  Path path(*tree);
  return path.descend(orderOf(key, compare, data)) ? path.detach() : nullptr;
}

zavlnode* zrtAVLFind(const zavl* tree, const void* key, zavlcompare compare, ptr data) {
  return check(tree, compare) ? find(*tree, orderOf(key, compare, data)) : nullptr;
}

// An equal key counts as a match here but not in `zrtAVLUpperBound`: among 10, 20 and 30, the key
// 20 gives 20 here and 30 there.
zavlnode* zrtAVLLowerBound(const zavl* tree, const void* key, zavlcompare compare, ptr data) {
  return check(tree, compare) ? bound(*tree, false, orderOf(key, compare, data)) : nullptr;
}

zavlnode* zrtAVLUpperBound(const zavl* tree, const void* key, zavlcompare compare, ptr data) {
  return check(tree, compare) ? bound(*tree, true, orderOf(key, compare, data)) : nullptr;
}

zavlnode* zrtAVLFirst(const zavl* tree) { return check(tree) ? first(*tree) : nullptr; }
zavlnode* zrtAVLLast(const zavl* tree) { return check(tree) ? last(*tree) : nullptr; }

// The count includes the call that returned false. A visitor that changes the tree ends the visit,
// since the iterator below it then fails.
size_t zrtAVLVisit(const zavl* tree, zavlvisitor visitor, ptr data) {
  if (!check(tree, visitor)) return 0;
  return visit(*tree, [&](zavlnode* node) { return visitor(node, data); });
}

bool zrtAVLIterBegin(const zavl* tree, zavliter* iterator) {
  return resetIterator(iterator) && check(tree) && startIteration(*tree, iterator, false, kLowest);
}

bool zrtAVLIterRBegin(const zavl* tree, zavliter* iterator) {
  return resetIterator(iterator) && check(tree) && startIteration(*tree, iterator, true, kHighest);
}

bool zrtAVLIterFrom(const zavl* tree, const void* key, zavlcompare compare, ptr data,
                    zavliter* iterator) {
  return resetIterator(iterator) && check(tree, compare) &&
         startIteration(*tree, iterator, false, orderOf(key, compare, data));
}

bool zrtAVLIterRFrom(const zavl* tree, const void* key, zavlcompare compare, ptr data,
                     zavliter* iterator) {
  return resetIterator(iterator) && check(tree, compare) &&
         startIteration(*tree, iterator, true, orderOf(key, compare, data));
}

zavlnode* zrtAVLIterNext(zavliter* iterator) {
  if (!iterator) return fail(ZERR_ARGUMENT);
  if (!iterator->Active) return nullptr;
  // Compared before a stacked node is read, because after a change those nodes may be gone. The
  // error comes once: the iterator is zeroed, and later calls just return null.
  bool changed = iterator->Version != iterator->Tree->Version;
  if (changed || iterator->Depth == 0) {
    *iterator = {};
    if (changed) fail(ZERR_STATE);
    return nullptr;
  }
  // The stack holds the nodes still due whose near side is done. Once one is popped, what follows
  // it is the near edge of its far subtree, stacked before the node is handed out.
  zavlnode* node = iterator->Path[--iterator->Depth];
  bool stacked = iterator->Reverse ? stackPending(iterator, node->Left, kHighest)
                                   : stackPending(iterator, node->Right, kLowest);
  return stacked ? node : nullptr;
}

void zrtAVLIterEnd(zavliter* iterator) { setOptional(iterator, {}); }
