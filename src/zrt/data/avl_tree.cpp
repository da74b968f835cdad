// The tree that stores items. Between operations it has exactly one node for each live pool slot.
#include "zrt/data/avl_tree.h"

#include <algorithm>

namespace zrt::data::avl {
namespace {

// The tree is read when the order is called, not when it is made, so callers may build one before
// the tree has been checked. `key` is kept as a pointer and must last as long as the search.
auto orderOf(const zavltree* tree, const void* key) {
  return [=](zavlnode* node) { return tree->Compare(key, itemOf(tree, node), tree->UserData); };
}

// Copying to or from the tree's own record or pool could overwrite a live item or the bookkeeping.
// Reads ItemSize, so the tree must have been checked first.
bool checkOutside(const zavltree* tree, const void* item) {
  size_t size = tree->ItemSize;
  return (item && !zrtMemRangesOverlap(item, size, tree, sizeof *tree) &&
          !pool::overlaps(&tree->Pool, item, size)) ||
         fail(ZERR_ARGUMENT);
}

// Leaves the nodes and slots as they are.
void dropAll(zavltree* tree) {
  if (!tree->Drop) return;
  // Goes through the pool's slots, not the tree, so the order of the drops isn't that of the keys.
  // A slot begins with its node, hence the cast.
  pool::forEachObject(&tree->Pool, [&](ptr slot) {
    dropItem(tree, itemOf(tree, static_cast<zavlnode*>(slot)));
    return true;
  });
}

}  // namespace

bool checkReadable(const zavltree* tree) {
  if (!tree) return fail(ZERR_ARGUMENT);
  const zpool& slots = tree->Pool;
  // Being frozen is masked out, so a visitor may look things up. Being in a callback is not, since
  // during a fill or a drop the pool and the tree can disagree on the number of items.
  return ((tree->Flags & ~kFrozen) == kReady && tree->Compare && isSound(tree->Base) &&
          isPlacedBehind(sizeof(zavlnode), tree->ItemSize, tree->Alignment, tree->ItemOffset) &&
          pool::isReady(&slots) && slots.ItemSize == tree->ItemOffset + tree->ItemSize &&
          slots.Alignment >= tree->Alignment && slots.LiveCount == tree->Base.Count) ||
         fail(ZERR_STATE);
}

bool checkWritable(const zavltree* tree) {
  // Flags must be exactly `kReady`, so visits and callbacks both block changes.
  return checkReadable(tree) && (tree->Flags == kReady || fail(ZERR_STATE));
}

}  // namespace zrt::data::avl

using namespace zrt;
using namespace zrt::data;
using namespace zrt::data::avl;

bool zrtAVLTreeInit(zavltree* tree, size_t itemSize, zavltreecompare compare, ptr data) {
  return zrtAVLTreeInitAligned(tree, itemSize, kHeapAlignment, compare, data);
}

bool zrtAVLTreeInitAligned(zavltree* tree, size_t itemSize, size_t alignment,
                           zavltreecompare compare, ptr data) {
  if (!tree || !compare) return fail(ZERR_ARGUMENT);
  size_t offset;
  // A layout that can't be had is refused before the record is touched. If the pool fails later,
  // the record is left zeroed, and the checks then reject it with ZERR_STATE.
  if (!placeBehind(sizeof(zavlnode), itemSize, alignment, &offset)) return false;
  *tree = {};
  zpool slots;
  if (!zrtPoolInitAligned(&slots, offset + itemSize, std::max(alignment, kHeapAlignment))) {
    return false;
  }
  *tree = {{}, slots, itemSize, offset, alignment, compare, nullptr, data, kReady};
  return true;
}

zavltree* zrtAVLTreeCreate(size_t itemSize, zavltreecompare compare, ptr data) {
  return createRecord(zrtAVLTreeInit)(itemSize, compare, data);
}

zavltree* zrtAVLTreeCreateAligned(size_t itemSize, size_t alignment, zavltreecompare compare,
                                  ptr data) {
  return createRecord(zrtAVLTreeInitAligned)(itemSize, alignment, compare, data);
}

bool zrtAVLTreeSetDrop(zavltree* tree, zavltreedrop drop) {
  if (!checkWritable(tree)) return false;
  // Thus all items of a tree are dropped by the same function.
  if (tree->Base.Count > 0) return fail(ZERR_STATE);
  tree->Drop = drop;
  return true;
}

void zrtAVLTreeUnit(zavltree* tree) {
  if (!tree || !checkWritable(tree)) return;
  // The items must still be in their slots when they are dropped, so the pool goes after them.
  dropAll(tree);
  zrtPoolUnit(&tree->Pool);
  *tree = {};
}

void zrtAVLTreeDestroy(zavltree* tree) { destroyRecord(zrtAVLTreeUnit, tree); }

void zrtAVLTreeClear(zavltree* tree) {
  if (!checkWritable(tree) || tree->Base.Count == 0) return;
  dropAll(tree);
  // Both this and the pool's reset are needed to keep the two counts equal, which `checkReadable`
  // demands. This one also advances the version, so that no iterator goes on into emptied slots.
  zrtAVLClear(&tree->Base);
  zrtPoolReset(&tree->Pool);
}

size_t zrtAVLTreeCount(const zavltree* tree) { return checkReadable(tree) ? tree->Base.Count : 0; }

// Returns the stored item. If the key is there already, that is the old item, unchanged, and
// `added` is false.
ptr zrtAVLTreeAdd(zavltree* tree, const void* key, const void* item, bool* added) {
  setOptional(added, false);
  if (!checkWritable(tree) || !checkOutside(tree, item)) return nullptr;
  // An item that doesn't match its key would be placed where later searches miss it.
  if (tree->Compare(key, item, tree->UserData) != 0) return fail(ZERR_ARGUMENT);
  auto copy = [&](ptr stored) { return std::memcpy(stored, item, tree->ItemSize); };
  return itemOf(tree, findOrAdd(tree, orderOf(tree, key), copy, added));
}

// The node leaves the tree first, then its item is dropped, then the slot is freed. `key` is read
// only during the search, so it may point into the item that goes.
bool zrtAVLTreeRemove(zavltree* tree, const void* key) {
  return checkWritable(tree) &&
         extract(tree, orderOf(tree, key), [&](ptr item) { dropItem(tree, item); });
}

// The item is copied out and not dropped, so what it owns passes to the caller. If the key is
// missing, `output` is left as it was.
bool zrtAVLTreeTake(zavltree* tree, const void* key, ptr output) {
  auto moveOut = [&](ptr item) { std::memcpy(output, item, tree->ItemSize); };
  return checkWritable(tree) && checkOutside(tree, output) &&
         extract(tree, orderOf(tree, key), moveOut);
}

// The pointer holds until its own item is removed or the tree is cleared: changes elsewhere relink
// nodes but don't move items.
ptr zrtAVLTreeFind(zavltree* tree, const void* key) {
  return checkReadable(tree) ? itemOf(tree, find(tree->Base, orderOf(tree, key))) : nullptr;
}

const void* zrtAVLTreeConstFind(const zavltree* tree, const void* key) {
  return zrtAVLTreeFind(const_cast<zavltree*>(tree), key);
}

bool zrtAVLTreeHas(const zavltree* tree, const void* key) { return zrtAVLTreeConstFind(tree, key); }

ptr zrtAVLTreeLowerBound(zavltree* tree, const void* key) {
  return checkReadable(tree) ? itemOf(tree, bound(tree->Base, false, orderOf(tree, key))) : nullptr;
}

ptr zrtAVLTreeUpperBound(zavltree* tree, const void* key) {
  return checkReadable(tree) ? itemOf(tree, bound(tree->Base, true, orderOf(tree, key))) : nullptr;
}

ptr zrtAVLTreeFirst(zavltree* tree) {
  return checkReadable(tree) ? itemOf(tree, first(tree->Base)) : nullptr;
}

ptr zrtAVLTreeLast(zavltree* tree) {
  return checkReadable(tree) ? itemOf(tree, last(tree->Base)) : nullptr;
}

// The tree is frozen meanwhile, so a visitor's attempt to add or remove fails with ZERR_STATE and
// the visit can go on.
size_t zrtAVLTreeVisit(zavltree* tree, zavltreevisitor visitor, ptr data) {
  return visitItems(tree, visitor, [&](ptr item) { return visitor(item, data); });
}

bool zrtAVLTreeIterBegin(zavltree* tree, zavltreeiter* iterator) {
  return resetIterator(iterator) && startIteration(tree, iterator, false, kLowest);
}

bool zrtAVLTreeIterRBegin(zavltree* tree, zavltreeiter* iterator) {
  return resetIterator(iterator) && startIteration(tree, iterator, true, kHighest);
}

bool zrtAVLTreeIterFrom(zavltree* tree, const void* key, zavltreeiter* iterator) {
  // On failure Tree stays null after the reset, so `zrtAVLTreeIterNext` just returns null.
  return resetIterator(iterator) && startIteration(tree, iterator, false, orderOf(tree, key));
}

bool zrtAVLTreeIterRFrom(zavltree* tree, const void* key, zavltreeiter* iterator) {
  return resetIterator(iterator) && startIteration(tree, iterator, true, orderOf(tree, key));
}

ptr zrtAVLTreeIterNext(zavltreeiter* iterator) {
  if (!iterator) return fail(ZERR_ARGUMENT);
  zavltree* tree = iterator->Tree;
  if (!tree) return nullptr;
  // While Clear is dropping items the version is still the old one.
  ptr item = checkReadable(tree) ? itemOf(tree, zrtAVLIterNext(&iterator->Base)) : nullptr;
  // The end, a changed tree and a call from within a drop all finish the iterator for good, and
  // later calls no longer touch the tree.
  if (!item) *iterator = {};
  return item;
}

void zrtAVLTreeIterEnd(zavltreeiter* iterator) { setOptional(iterator, {}); }
