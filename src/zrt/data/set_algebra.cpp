// Operations on two sets. Sets that are alike hash alike, so an entry's stored hash serves in the
// other set too. Whatever is being read is frozen, against callbacks that would change it.
#include "zrt/data/set.h"

namespace zrt::data {
namespace {

using SetPtr = Handle<zset, zrtSetDestroy>;

bool checkPair(const zset* left, const zset* right) {
  return table::checkReadable(left) && table::checkReadable(right) &&
         (areAlike(left, right) || fail(ZERR_ARGUMENT));
}

bool contains(const zset* set, zsetentry* foreign) {
  return findItem(set, foreign->item(set), foreign->hash);
}

// Whether every item of `source` is in `other`, or with `present` false, none.
bool allAre(bool present, const zset* source, const zset* other) {
  auto frozenSource = table::freeze(source), frozenOther = table::freeze(other);
  zsetentry* entry = source->First;
  while (entry && contains(other, entry) == present) entry = entry->next;
  return !entry;
}

// Adds the items of `source` that are in `other`, or with `present` false those that aren't. The
// target must lack them. All are copied before any is linked, so a failure changes nothing.
bool addThose(bool present, zset* target, const zset* source, const zset* other) {
  auto frozenSource = table::freeze(source), frozenOther = table::freeze(other);
  zsetentry *copies = nullptr, **end = &copies;
  size_t count = 0;
  bool complete = true;
  for (zsetentry* entry = source->First; entry && complete; entry = entry->next) {
    if (contains(other, entry) != present) continue;
    *end = copyItem(target, entry->item(source), entry->hash);
    complete = *end != nullptr;
    if (complete) end = &(*end)->next;
    count++;
  }
  *end = nullptr;

  complete = complete && table::reserve(target, target->Count + count);
  while (zsetentry* copy = copies) {
    copies = copy->next;
    complete ? table::link(target, copy) : table::release(target, copy);
  }
  return complete;
}

// A new set with those items of `source`. Without `other`, with all of them.
SetPtr select(bool present, const zset* source, const zset* other) {
  SetPtr result(createAlike(source));
  bool filled = result && table::reserve(result.get(), source->Count) &&
                addThose(present, result.get(), source, other ? other : result.get());
  return filled ? std::move(result) : nullptr;
}

// Completes a result with the items that only `right` has.
zset* withRightOnly(SetPtr result, const zset* left, const zset* right) {
  return result && addThose(false, result.get(), right, left) ? result.release() : nullptr;
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

bool zrtSetMerge(zset* target, const zset* source) {
  return table::checkWritable(target) && checkPair(target, source) &&
         (target == source || addThose(false, target, source, target));
}

zset* zrtSetClone(const zset* set) {
  return table::checkReadable(set) ? select(false, set, nullptr).release() : nullptr;
}

zset* zrtSetUnion(const zset* left, const zset* right) {
  if (!checkPair(left, right)) return nullptr;
  auto frozen = table::freeze(right);
  return withRightOnly(select(false, left, nullptr), left, right);
}

zset* zrtSetIntersection(const zset* left, const zset* right) {
  return checkPair(left, right) ? select(true, left, right).release() : nullptr;
}

zset* zrtSetDifference(const zset* left, const zset* right) {
  return checkPair(left, right) ? select(false, left, right).release() : nullptr;
}

zset* zrtSetSymmetricDifference(const zset* left, const zset* right) {
  return checkPair(left, right) ? withRightOnly(select(false, left, right), left, right) : nullptr;
}

bool zrtSetIsSubset(const zset* left, const zset* right, bool proper) {
  return checkPair(left, right) && left->Count + proper <= right->Count &&
         (left == right || allAre(true, left, right));
}

bool zrtSetIsSuperset(const zset* left, const zset* right, bool proper) {
  return zrtSetIsSubset(right, left, proper);
}

bool zrtSetIsDisjoint(const zset* left, const zset* right) {
  if (!checkPair(left, right)) return false;
  if (left == right) return left->Count == 0;
  return left->Count <= right->Count ? allAre(false, left, right) : allAre(false, right, left);
}

bool zrtSetEqual(const zset* left, const zset* right) {
  return checkPair(left, right) && left->Count == right->Count &&
         zrtSetIsSubset(left, right, false);
}
