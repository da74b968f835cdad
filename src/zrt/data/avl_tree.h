// The tree that stores items, for the integer map to build on. Each node is the start of a pool
// slot and has its item at ItemOffset. Apart from the checks, the record is trusted.
#pragma once

#include <algorithm>
#include <cstring>

#include "zrt/core/pool.h"
#include "zrt/data/avl.h"

namespace zrt::data::avl {

enum : uint32 { kReady = 1, kInCallback = 2, kFrozen = 4 };

bool checkReadable(const zavltree* tree);
bool checkWritable(const zavltree* tree);

// Null for null.
inline uint8* itemOf(const zavltree* tree, zavlnode* node) {
  return node ? reinterpret_cast<uint8*>(node) + tree->ItemOffset : nullptr;
}

// The key's node. If it is missing, `fill(item)` makes a new one's item or calls it off.
zavlnode* findOrAdd(zavltree* tree, auto order, auto fill, bool* added) {
  Path path(tree->Base);
  if (!path.descend(order)) return nullptr;
  if (path.end()) return path.end();
  // Pages grow with the tree, since there may be very many small ones.
  size_t newPage = std::max<size_t>(tree->Base.Count, 4);
  auto* node = static_cast<zavlnode*>(pool::allocate(&tree->Pool, newPage));
  if (!node) return nullptr;
  RaisedFlag callback(tree->Flags, kInCallback);  // A change would leave the path dangling.
  if (!fill(itemOf(tree, node))) {
    zrtPoolFree(&tree->Pool, node);
    return nullptr;
  }
  path.attach(node);
  setOptional(added, true);
  return node;
}

// Removes the key's node, if there is one, with a last look at it through `consume(item)`.
bool extract(zavltree* tree, auto order, auto consume) {
  Path path(tree->Base);
  zavlnode* node = path.descend(order) ? path.detach() : nullptr;
  if (!node) return false;
  consume(itemOf(tree, node));
  return zrtPoolFree(&tree->Pool, node);
}

inline void dropItem(zavltree* tree, ptr item) {
  RaisedFlag callback(tree->Flags, kInCallback);
  if (tree->Drop) tree->Drop(item, tree->UserData);
}

// ---- Visits, which check the tree ----

size_t visitItems(zavltree* tree, bool hasVisitor, auto step) {
  if (!checkWritable(tree)) return 0;
  if (!hasVisitor) return fail(ZERR_ARGUMENT).as(0);
  RaisedFlag frozen(tree->Flags, kFrozen);
  return visit(tree->Base, [&](zavlnode* node) { return step(itemOf(tree, node)); });
}

bool startIteration(zavltree* tree, zavltreeiter* iterator, bool reverse, auto order) {
  if (!checkReadable(tree) || !startIteration(tree->Base, &iterator->Base, reverse, order)) {
    return false;
  }
  iterator->Tree = tree;
  return true;
}

}  // namespace zrt::data::avl
