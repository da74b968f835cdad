// Arrays of values.
#include "zrt/value/edit.h"

namespace zrt::value {
namespace {

// Qualified, because this overload hides the one for backings. The items can be changed even
// through a const array, so split it before writing to them.
Vector<zvalue*>& itemsOf(const zvalue* array) { return zrt::value::itemsOf(array->backing); }

// The kind comes first: the items are reached by an unchecked cast of the backing.
bool checkIndex(const zvalue* array, size_t index) {
  return checkKind(array, ZVALUE_ARRAY) && (index < itemsOf(array).size() || fail(ZERR_RANGE));
}

// An index before the start wraps round to one far beyond the end.
size_t resolve(const zvalue* array, int64 index) {
  // With 3 items, -1 gives 2, while -4 gives the largest size_t, which checkIndex refuses.
  return index < 0 ? itemsOf(array).size() + index : index;
}

// Takes over the reference to `item` on success. The push comes last, so a failure before it
// leaves the items as they were.
bool append(zvalue* array, zvalue* item) {
  return checkKind(array, ZVALUE_ARRAY) && prepareInsert(array, item) && itemsOf(array).push(item);
}

bool insert(zvalue* array, size_t index, zvalue* item) {
  if (!checkKind(array, ZVALUE_ARRAY)) return false;
  // An index equal to the size is allowed and appends.
  if (index > itemsOf(array).size()) return fail(ZERR_RANGE);
  if (!append(array, item)) return false;
  // Fetched after the append, which may have moved the array to another backing.
  Vector<zvalue*>& items = itemsOf(array);
  // Inserting x at 1 into a, b, c gives a, b, c, x and then a, x, b, c.
  std::rotate(&items[index], &items.back(), items.end());
  return true;
}

bool replace(zvalue* array, size_t index, zvalue* item) {
  if (!checkIndex(array, index)) return false;
  // The slot already owns a reference to this item, so the one passed in is surplus, and a shared
  // backing needn't be copied.
  if (itemsOf(array)[index] == item) return discard(array, item);
  // The new item is in its slot before the old one is discarded, so the array never shows an item
  // it no longer owns.
  return prepareInsert(array, item) && discard(array, std::exchange(itemsOf(array)[index], item));
}

// The array's reference passes to the caller, so nothing is retained or released.
zvalue* take(zvalue* array, size_t index) {
  if (!checkIndex(array, index) || !split(array)) return nullptr;
  zvalue* item = itemsOf(array)[index];
  itemsOf(array).erase(&itemsOf(array)[index]);
  return item;
}

bool extend(zvalue* target, const zvalue* source) {
  const size_t before = itemsOf(target).size(), added = itemsOf(source).size();
  if (added == 0) return true;
  // An empty target gets a shell on the source's own backing, which saves copying the items until
  // one side is edited.
  if (before == 0) return install(target, ValuePtr(shallowClone(source)));
  if (!checkNotInside(target, source) || !split(target)) return false;
  Vector<zvalue*>& items = itemsOf(target);
  // With the room made beforehand, retaining is the one step in the loop that can fail.
  if (!items.reserve(before + added)) return false;
  for (size_t i = 0; i < added; ++i) {
    zvalue* item = retain(itemsOf(source)[i]);
    if (!item) {
      // Gives back the references taken so far, down to the old length.
      for (; items.size() > before; items.pop()) release(items.back());
      return false;
    }
    items.pushReserved(item);
  }
  return true;
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zvalue* zrtValueArrayGet(const zvalue* array, size_t index) {
  return checkIndex(array, index) ? itemsOf(array)[index] : nullptr;
}

zvalue* zrtValueArrayAt(const zvalue* array, int64 index) {
  // The kind is checked here too, because resolving reads the size before zrtValueArrayGet can
  // check anything.
  return checkKind(array, ZVALUE_ARRAY) ? zrtValueArrayGet(array, resolve(array, index)) : nullptr;
}

// Writes `position` only on success.
bool zrtValueArrayResolve(const zvalue* array, int64 index, size_t* position) {
  if (!checkKind(array, ZVALUE_ARRAY) || !checkOutput(array, position) ||
      !checkIndex(array, resolve(array, index))) {
    return false;
  }
  *position = resolve(array, index);
  return true;
}

zvalue* zrtValueArrayEdit(zvalue* array, size_t index) {
  MutationScope scope;
  // An item that is no container fails before a shared backing is copied for nothing. The split
  // must come before makeEditable, or an edit of the item would show in the other holders of the
  // backing.
  if (!checkIndex(array, index) || !checkContainer(itemsOf(array)[index]) || !split(array)) {
    return nullptr;
  }
  return makeEditable(itemsOf(array)[index]);
}

bool zrtValueArrayAppend(zvalue* array, const zvalue* item) {
  return insertRetained<append>(array, item);
}
bool zrtValueArrayAppendTake(zvalue* array, zvalue** item) {
  return insertTaken<append>(array, item);
}
bool zrtValueArrayAppendNew(zvalue* array, zvalue* item) { return insertNew<append>(array, item); }

bool zrtValueArrayInsert(zvalue* array, size_t index, const zvalue* item) {
  return insertRetained<insert>(array, item, index);
}
bool zrtValueArrayInsertTake(zvalue* array, size_t index, zvalue** item) {
  return insertTaken<insert>(array, item, index);
}
bool zrtValueArrayInsertNew(zvalue* array, size_t index, zvalue* item) {
  return insertNew<insert>(array, item, index);
}

bool zrtValueArraySet(zvalue* array, size_t index, const zvalue* item) {
  return insertRetained<replace>(array, item, index);
}
bool zrtValueArraySetTake(zvalue* array, size_t index, zvalue** item) {
  return insertTaken<replace>(array, item, index);
}
bool zrtValueArraySetNew(zvalue* array, size_t index, zvalue* item) {
  return insertNew<replace>(array, item, index);
}

bool zrtValueArrayRemove(zvalue* array, size_t start, size_t count) {
  MutationScope scope;
  if (!checkKind(array, ZVALUE_ARRAY)) return false;
  const size_t size = itemsOf(array).size();
  // Compared by subtraction, since `start + count` could overflow. With 5 items and a start of 3,
  // a count of 2 passes and 3 fails.
  if (start > size || count > size - start) return fail(ZERR_RANGE);
  if (count == 0) return true;
  if (!split(array)) return false;
  Vector<zvalue*>& items = itemsOf(array);
  zvalue** first = &items[start];
  BusyMark busy(array);
  // Releasing an item can run a finalizer that looks at this array, so each slot gets the null
  // value before its item goes.
  for (zvalue*& item : std::span(first, count)) release(std::exchange(item, &gNullValue));
  // Removing 2 of 5 items at 1 moves items 3 and 4 to 1 and 2 and leaves a size of 3. The tail is
  // cut off without a release, because its references have moved.
  std::copy(first + count, items.end(), first);
  items.truncate(size - count);
  return true;
}

zvalue* zrtValueArrayTake(zvalue* array, size_t index) {
  MutationScope scope;
  return take(array, index);
}

zvalue* zrtValueArrayPop(zvalue* array) {
  MutationScope scope;
  // In an empty array -1 wraps round, and take fails with ZERR_RANGE.
  return checkKind(array, ZVALUE_ARRAY) ? take(array, resolve(array, -1)) : nullptr;
}

bool zrtValueArraySwap(zvalue* array, size_t left, size_t right) {
  MutationScope scope;
  // If the larger index is in range, so is the other.
  if (!checkIndex(array, std::max(left, right))) return false;
  if (left == right) return true;
  if (!split(array)) return false;
  std::swap(itemsOf(array)[left], itemsOf(array)[right]);
  return true;
}

bool zrtValueArrayExtend(zvalue* target, const zvalue* source) {
  MutationScope scope;
  return checkKinds(target, source, ZVALUE_ARRAY) && extend(target, source);
}

zvalue* zrtValueArrayConcat(const zvalue* left, const zvalue* right) {
  MutationScope scope;
  if (!checkKinds(left, right, ZVALUE_ARRAY)) return nullptr;
  // The result shares a backing when either side is empty: the right one's here, the left one's
  // below, where extend has nothing to do.
  if (itemsOf(left).empty()) return shallowClone(right);
  // Starts on the left's backing. Extending splits it first, so `left` stays as it is, even when
  // both arguments are the same array.
  ValuePtr result(shallowClone(left));
  return result && extend(result.get(), right) ? result.release() : nullptr;
}
