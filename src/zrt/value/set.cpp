/*
 * Keeps sets as ordered tables of distinct hashable values and computes unions, intersections and
 * differences from them. Each value is wrapped with its hash by elementFor and then sought by
 * find, which may run callbacks, so the exported operations hold a BusyMark on the sets while they
 * compare. Adding and removing call split before they write, and read the set's backing again
 * afterwards. Combining leaves both operands alone and fills a new set, which a merge then
 * installs in its target.
 */
#include "zrt/value/set.h"

#include "zrt/value/edit.h"

namespace zrt::value {
namespace {

// The table goes by a hash's low bits. A policy's may be poor, and anyone can work out numbers
// whose hashes agree in them, so the hash is hashed again with the secret.
Element elementFor(const zvalue* value) {
  const uint64 hash = hashOf(value);
  return {keyHash(&hash, sizeof hash), const_cast<zvalue*>(value)};
}

Element* find(Backing* set, Element wanted) {
  return elementsOf(set).find(
      wanted.hash(), [&](Element& element) { return shallowEqual(element.value, wanted.value); });
}

// Room is made first, so a failure leaves the table unchanged. The element's reference isn't
// counted here: the caller must already hold one to give away.
bool append(Backing* set, Element element) {
  if (!elementsOf(set).makeRoom()) return false;
  elementsOf(set).append(element);
  return true;
}

// hashOf expects a hashable value, so this has to pass before elementFor is called.
bool checkOperands(const zvalue* set, const zvalue* item) {
  return checkKind(set, ZVALUE_SET) && checkLive(item) && checkHashable(item);
}

// Null means either absent or failed. The result points into the table, so it must not be used
// after a split or a change.
Element* lookUp(const zvalue* set, const zvalue* item) {
  if (!checkOperands(set, item)) return nullptr;
  BusyMark busy(set);
  return find(set->backing, elementFor(item));
}

bool add(zvalue* set, zvalue* item) {
  if (!checkOperands(set, item)) return false;
  BusyMark busy(set);
  const Element element = elementFor(item);
  // An equal element keeps its place, and the reference to the new item is given up instead of
  // stored.
  if (find(set->backing, element)) return discard(set, item);
  return split(set) && append(set->backing, element);
}

// The set's reference passes to the caller, so nothing is released here.
zvalue* takeOut(zvalue* set, const zvalue* item) {
  Element* found = lookUp(set, item);
  if (!found) return nullptr;
  // The position is remembered because a split may give the set another backing, where the found
  // pointer would be of no use.
  const size_t number = elementsOf(set->backing).numberOf(found);
  if (!split(set)) return nullptr;
  OrderedTable<Element>& elements = elementsOf(set->backing);
  zvalue* stored = elements[number].value;
  elements.erase(elements[number]);
  return stored;
}

// Whether `other` has every element of `set` (`common`), or none of them.
bool allAre(bool common, Backing* set, Backing* other) {
  // `next` moves `number` on by itself. An empty `set` passes without a lookup, so it is a subset
  // of every set and disjoint from every set.
  for (size_t number = 0; Element* element = elementsOf(set).next(number);) {
    if (bool(find(other, *element)) != common) return false;
  }
  return true;
}

// Which elements of two sets go into a third.
enum Share { kOnlyLeft = 1, kCommon = 2, kOnlyRight = 4, kAll = 7 };

// Appends the elements of `set` that `other` has too (`common`), that it lacks (`own`), or both.
bool appendShare(Backing* result, Backing* set, Backing* other, bool own, bool common) {
  if (!own && !common) return true;
  for (size_t number = 0; Element* element = elementsOf(set).next(number);) {
    // With both parts wanted no lookup is needed. With only `own` wanted an element found in
    // `other` is skipped, with only `common` one that is missing there.
    if (own != common && bool(find(other, *element)) != common) continue;
    // The guard holds the new reference until the table has it, and drops it if the append fails.
    ValuePtr reference(retain(element->value));
    if (!reference || !append(result, *element)) return false;
    reference.release();
  }
  return true;
}

// With {1, 2} and {2, 3}, kAll takes 1 and 2 in the first pass and 3 in the second. kOnlyLeft |
// kOnlyRight takes 1, then 3, and kCommon takes 2 and skips the second pass.
zvalue* combine(const zvalue* left, const zvalue* right, int shares) {
  auto wholeOrNothing = [&](const zvalue* set, Share share) {
    return shares & share ? shallowClone(set) : newContainer(ZVALUE_SET);
  };
  // Sets with one backing have only common elements, so a union or intersection is a clone and a
  // difference is empty.
  if (left->backing == right->backing) return wholeOrNothing(left, kCommon);
  if (countOf(left->backing) == 0) return wholeOrNothing(right, kOnlyRight);
  if (countOf(right->backing) == 0) return wholeOrNothing(left, kOnlyLeft);

  ValuePtr result(newContainer(ZVALUE_SET));
  if (!result) return nullptr;
  BusyMark busy(left, right);
  Backing *into = result->backing, *first = left->backing, *second = right->backing;
  // The second pass never asks for common elements. Append doesn't look for duplicates, so asking
  // for them twice would store them twice.
  bool complete = appendShare(into, first, second, shares & kOnlyLeft, shares & kCommon) &&
                  appendShare(into, second, first, shares & kOnlyRight, false);
  return complete ? result.release() : nullptr;
}

zvalue* combineChecked(const zvalue* left, const zvalue* right, int shares) {
  MutationScope scope;
  return checkKinds(left, right, ZVALUE_SET) ? combine(left, right, shares) : nullptr;
}

}  // namespace

// Unlike add, this neither checks the value, splits nor sets a mark; all that is left to the
// caller.
bool addElement(Backing* set, zvalue* value) {
  const Element element = elementFor(value);
  if (!find(set, element)) return append(set, element);
  release(value);
  return true;
}

bool isSubset(Backing* left, Backing* right) {
  // Elements are distinct, so a larger set can't fit into a smaller one and needs no lookups.
  return left == right || (countOf(left) <= countOf(right) && allAre(true, left, right));
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

bool zrtValueSetHas(const zvalue* set, const zvalue* item) { return lookUp(set, item); }

bool zrtValueSetAdd(zvalue* set, const zvalue* item) { return insertRetained<add>(set, item); }
bool zrtValueSetAddTake(zvalue* set, zvalue** item) { return insertTaken<add>(set, item); }
bool zrtValueSetAddNew(zvalue* set, zvalue* item) { return insertNew<add>(set, item); }

bool zrtValueSetRemove(zvalue* set, const zvalue* item) {
  MutationScope scope;
  zvalue* stored = takeOut(set, item);
  return stored && discard(set, stored);
}

zvalue* zrtValueSetTake(zvalue* set, const zvalue* item) {
  MutationScope scope;
  return takeOut(set, item);
}

bool zrtValueSetMerge(zvalue* target, const zvalue* source) {
  MutationScope scope;
  if (!checkKinds(target, source, ZVALUE_SET)) return false;
  // When the target already has everything, it is left as it is. Otherwise the target goes in as
  // the left operand, so its elements come first.
  return zrtValueSetIsSubset(source, target, false) ||
         install(target, ValuePtr(combine(target, source, kAll)));
}

zvalue* zrtValueSetUnion(const zvalue* left, const zvalue* right) {
  return combineChecked(left, right, kAll);
}

zvalue* zrtValueSetIntersection(const zvalue* left, const zvalue* right) {
  return combineChecked(left, right, kCommon);
}

zvalue* zrtValueSetDifference(const zvalue* left, const zvalue* right) {
  return combineChecked(left, right, kOnlyLeft);
}

zvalue* zrtValueSetSymmetricDifference(const zvalue* left, const zvalue* right) {
  return combineChecked(left, right, kOnlyLeft | kOnlyRight);
}

bool zrtValueSetIsSubset(const zvalue* left, const zvalue* right, bool proper) {
  if (!checkKinds(left, right, ZVALUE_SET)) return false;
  // A subset with as many elements is the whole set, and so not a proper one.
  if (proper && countOf(left->backing) == countOf(right->backing)) return false;
  BusyMark busy(left, right);
  return isSubset(left->backing, right->backing);
}

bool zrtValueSetIsSuperset(const zvalue* left, const zvalue* right, bool proper) {
  return zrtValueSetIsSubset(right, left, proper);
}

bool zrtValueSetIsDisjoint(const zvalue* left, const zvalue* right) {
  if (!checkKinds(left, right, ZVALUE_SET)) return false;
  // Being disjoint works both ways, so the smaller set is walked and the larger one searched.
  if (countOf(left->backing) > countOf(right->backing)) std::swap(left, right);
  BusyMark busy(left, right);
  return allAre(false, left->backing, right->backing);
}

bool zrtValueSetEqual(const zvalue* left, const zvalue* right) {
  // With equal counts of distinct elements, one direction is enough: {1, 2} and {1, 3} already
  // differ at 2.
  return checkKinds(left, right, ZVALUE_SET) && countOf(left->backing) == countOf(right->backing) &&
         zrtValueSetIsSubset(left, right, false);
}
