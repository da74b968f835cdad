// Searching and changing an AVL tree, for all three kinds of tree. The record is trusted.
//
// A search takes the key as `order(node)`: negative when the key comes before the node, 0 when it
// is the node's, else positive. Nodes have no parent link, so whatever must climb keeps its path.
#pragma once

#include "zrt/avl.h"
#include "zrt/core/record.h"

namespace zrt::data::avl {

// The orders of keys below and above all others.
constexpr auto kLowest = [](zavlnode*) { return -1; };
constexpr auto kHighest = [](zavlnode*) { return +1; };

inline bool isSound(const zavl& tree) { return !tree.Root == !tree.Count; }

zavlnode* find(const zavl& tree, auto order) {
  zavlnode* node = tree.Root;
  while (node) {
    int side = order(node);
    if (side == 0) break;
    node = side < 0 ? node->Left : node->Right;
  }
  return node;
}

// The first node after the key, or at it unless `strictly`.
zavlnode* bound(const zavl& tree, bool strictly, auto order) {
  zavlnode* best = nullptr;
  for (zavlnode* node = tree.Root; node;) {
    node = order(node) < !strictly ? (best = node)->Left : node->Right;
  }
  return best;
}

inline zavlnode* first(const zavl& tree) { return bound(tree, false, kLowest); }

inline zavlnode* last(const zavl& tree) {
  zavlnode* node = tree.Root;
  while (node && node->Right) node = node->Right;
  return node;
}

// The links from the root down to where a key is or belongs.
class Path {
 public:
  explicit Path(zavl& tree) : tree_(tree) { links_[0] = &tree.Root; }

  // Fails only on a corrupted tree, which is deeper than a balanced one can be.
  bool descend(auto order) {
    while (zavlnode* node = end()) {
      int side = order(node);
      if (side == 0) break;
      if (!follow(side < 0 ? node->Left : node->Right)) return false;
    }
    return true;
  }

  // The node that has the key, or null.
  zavlnode* end() const { return *links_[depth_]; }

  // Each of these uses the path up. `attach` is for a null end, and `detach` returns the node that
  // was the end, or null if there was none.
  void attach(zavlnode* node);
  zavlnode* detach();

 private:
  bool follow(zavlnode*& link) {
    if (depth_ + 1 == ZRT_AVL_HEIGHT_MAX) return fail(ZERR_STATE);
    links_[++depth_] = &link;
    return true;
  }
  void rebalanceAbove();

  zavl& tree_;
  zavlnode** links_[ZRT_AVL_HEIGHT_MAX];
  size_t depth_ = 0;
};

// Goes down from `node` and stacks those nodes that the iterator has yet to return, nearest on top.
bool stackPending(zavliter* iterator, zavlnode* node, auto order) {
  while (node) {
    int side = order(node);
    bool pending = iterator->Reverse ? side >= 0 : side <= 0;
    if (pending) {
      if (iterator->Depth == ZRT_AVL_HEIGHT_MAX) {
        *iterator = {};
        return fail(ZERR_STATE);
      }
      iterator->Path[iterator->Depth++] = node;
    }
    node = pending == iterator->Reverse ? node->Right : node->Left;
  }
  return true;
}

// The iterator was zeroed by `resetIterator`.
bool startIteration(const zavl& tree, zavliter* iterator, bool reverse, auto order) {
  iterator->Tree = &tree;
  iterator->Version = tree.Version;
  iterator->Reverse = reverse;
  iterator->Active = true;
  return stackPending(iterator, tree.Root, order);
}

// Ascends until `step(node)` returns false, and returns the number of calls.
size_t visit(const zavl& tree, auto step) {
  zavliter iterator = {};
  startIteration(tree, &iterator, false, kLowest);
  size_t calls = 0;
  while (zavlnode* node = zrtAVLIterNext(&iterator)) {
    calls++;
    if (!step(node)) break;
  }
  return calls;
}

}  // namespace zrt::data::avl
