// The scripts' list. Each operation first checks the list's ends and the neighbours of its nodes,
// which is all that it is going to touch.
#include "zrt/list.h"

#include "zrt/core/record.h"

namespace zrt::data {
namespace {

constexpr ErrorDomain kErrors{"zrt.list"};
// A zero-filled list has State 0 and so counts as not initialized until zrtListInit has run.
constexpr uint32 kReady = 1;

// The link that leads on from a node, and the one that leads back. Null is the list's end.
auto& linkAfter(auto* list, zlistnode* node) { return node ? node->Next : list->First; }
// Both return references, so that link and unlink assign through them and an end of the list needs
// no branch of its own.
auto& linkBefore(auto* list, zlistnode* node) { return node ? node->Prev : list->Last; }

// Whether the two are neighbours in the list, seen from both sides.
bool areAdjacent(const zlist* list, zlistnode* before, zlistnode* after) {
  // The owners are compared before the links. With both nodes null the test holds just when First
  // and Last are null.
  return (!before || before->Owner == list) && (!after || after->Owner == list) &&
         linkAfter(list, before) == after && linkBefore(list, after) == before;
}

// Checks nothing: before and after must already be neighbours, with null standing for an end. In
// an empty list both are null, so First and Last become the node and Count goes from 0 to 1.
void link(zlist* list, zlistnode* before, zlistnode* after, zlistnode* node) {
  *node = {before, after, list};
  linkAfter(list, before) = linkBefore(list, after) = node;
  list->Count++;
}

// Trusts the node's own links, so callers check membership first. Resetting the node afterwards is
// what lets insert accept it again.
void unlink(zlist* list, zlistnode* node) {
  linkAfter(list, node->Prev) = node->Next;
  linkBefore(list, node->Next) = node->Prev;
  *node = {};
  // At 0 this would wrap to SIZE_MAX, hence the count test in Check::member.
  list->Count--;
}

// The checks of one operation, whose name their errors carry.
struct Check {
  cstr operation;

  // Returns the outcome as well as recording the error, so checks can be chained with && and the
  // first one that fails is the one reported.
  bool that(bool holds, cstr message) const {
    return holds || kErrors.fail(ZERR_STATE, ZLIST_ERROR_STATE, operation, message);
  }
  bool given(const void* argument, cstr message) const {
    return argument || kErrors.refuse(operation, message);
  }
  bool node(const zlistnode* node) const { return given(node, "the node is null"); }
  bool iterator(const zlistiter* iterator) const { return given(iterator, "the iterator is null"); }

  // Takes constant time, as it looks at the two ends and not at the nodes between them. State is
  // tested first, before First and Last are followed.
  bool list(const zlist* list) const {
    if (!given(list, "the list is null")) return false;
    if (!that(list->State == kReady, "the list is not initialized")) return false;
    zlistnode *first = list->First, *last = list->Last;
    if (list->Count == 0) return that(!first && !last, "the empty list has non-empty endpoints");
    // The null tests are needed: with Count 3 but both ends null, areAdjacent would compare null
    // with null and hold.
    return that(
        first && last && areAdjacent(list, nullptr, first) && areAdjacent(list, last, nullptr),
        "the list endpoints are inconsistent");
  }

  // Walks the whole list, unlike the other checks, so its cost grows with Count.
  bool allLinks(const zlist* owner) const {
    if (!list(owner)) return false;
    size_t count = 0;
    zlistnode* previous = nullptr;
    for (zlistnode* at = owner->First; at; previous = std::exchange(at, at->Next)) {
      // The bound on count also ends a walk round a cycle. With Count 2 and three linked nodes,
      // the third finds 2 < 2 false and fails here; with Count 4 the walk ends early and the test
      // after the loop fails.
      bool fits = count++ < owner->Count && at->Owner == owner && at->Prev == previous;
      if (!that(fits, "the list links are inconsistent")) return false;
    }
    return that(count == owner->Count && previous == owner->Last,
                "the list count does not match its links");
  }

  // The order matters: the owner is compared before the neighbours are followed. The last test
  // catches an inner node whose neighbours agree while the list itself says it is empty; a node at
  // an end fails earlier, since First or Last is then null.
  bool member(const zlist* owner, zlistnode* at) const {
    return list(owner) && node(at) &&
           that(at->Owner == owner, "the node does not belong to the list") &&
           that(areAdjacent(owner, at->Prev, at) && areAdjacent(owner, at, at->Next),
                "the node links are inconsistent") &&
           that(owner->Count > 0, "the non-empty node has an empty owner list");
  }

  // Reads through iterator->List, so callers rule out a null List first.
  bool inStep(const zlistiter* iterator) const {
    return iterator->Version == iterator->List->Version ||
           kErrors.fail(ZERR_STATE, ZLIST_ERROR_MODIFIED, operation,
                        "the list was modified during iteration");
  }
};

// The list and the position have been checked.
bool insert(Check check, zlist* list, zlistnode* before, zlistnode* after, zlistnode* node) {
  // The only node of a list has null Prev and Next too, so Owner is what shows that it is linked.
  if (!check.node(node) || !check.that(!node->Prev && !node->Next && !node->Owner,
                                       "the node is already linked or not initialized")) {
    return false;
  }
  // Tested before anything is linked, so a refused insertion leaves list and node as they were.
  if (list->Count == SIZE_MAX) {
    return kErrors.fail(ZERR_RANGE, ZLIST_ERROR_RANGE, check.operation,
                        "the list count would overflow");
  }
  link(list, before, after, node);
  // Puts iterators that began earlier out of step, so they stop instead of following old links.
  advanceVersion(list->Version);
  return true;
}

// An empty list gives null without an error. The removal checks again under its own name, so a
// fault in the node's links is reported as "remove", not as the pop.
zlistnode* pop(Check check, zlist* list, zlistnode* zlist::*end) {
  zlistnode* node = check.list(list) ? list->*end : nullptr;
  return node && zrtListRemove(list, node) ? node : nullptr;
}

bool move(Check check, zlist* list, zlistnode* node, bool toFront) {
  if (!check.member(list, node)) return false;
  // Nothing changes here, so the version stays and running iterators go on. A list of one node
  // always returns at this point.
  if (node == (toFront ? list->First : list->Last)) return true;
  unlink(list, node);
  // Calls link directly because unlink has just lowered Count, which leaves room for the node.
  link(list, toFront ? nullptr : list->Last, toFront ? list->First : nullptr, node);
  advanceVersion(list->Version);
  return true;
}

bool beginIteration(Check check, zlist* list, zlistiter* iterator, bool reverse) {
  if (!check.iterator(iterator)) return false;
  *iterator = {};
  // The iterator is already cleared by now, so after a failed begin zrtListIterNext finds no List
  // and returns null.
  if (!check.list(list)) return false;
  *iterator = {list, reverse ? list->Last : list->First, nullptr, list->Version, reverse};
  return true;
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

// Overwrites the list without reading it. Nodes that were still linked are not reset and keep
// their Owner.
bool zrtListInit(zlist* list) {
  if (Check{"init"}.given(list, "the list is null")) *list = ZRT_LIST_INIT;
  return list;
}

bool zrtListNodeInit(zlistnode* node) {
  if (Check{"node-init"}.node(node)) *node = ZRT_LIST_NODE_INIT;
  return node;
}

// Answers without recording an error, so it suits a list that may not be initialized yet.
bool zrtListReady(const zlist* list) { return list && list->State == kReady; }
bool zrtListValidate(const zlist* list) { return Check{"validate"}.allLinks(list); }
// Also true for a list that fails its checks; the recorded error tells the two cases apart.
bool zrtListEmpty(const zlist* list) { return !Check{"empty"}.list(list) || list->Count == 0; }
size_t zrtListCount(const zlist* list) { return Check{"count"}.list(list) ? list->Count : 0; }

zlistnode* zrtListFirst(const zlist* list) {
  return Check{"first"}.list(list) ? list->First : nullptr;
}

zlistnode* zrtListLast(const zlist* list) {
  return Check{"last"}.list(list) ? list->Last : nullptr;
}

// Compares the node's Owner instead of searching, so the time does not depend on the length.
bool zrtListContains(const zlist* list, const zlistnode* node) {
  Check check{"contains"};
  return check.list(list) && check.node(node) && node->Owner == list;
}

// Null can mean the first node, an unlinked node or a null argument; just the last records an
// error.
zlistnode* zrtListPrev(const zlistnode* node) {
  return Check{"prev"}.node(node) ? node->Prev : nullptr;
}

zlistnode* zrtListNext(const zlistnode* node) {
  return Check{"next"}.node(node) ? node->Next : nullptr;
}

zlist* zrtListOwner(const zlistnode* node) {
  return Check{"owner"}.node(node) ? node->Owner : nullptr;
}

bool zrtListLinked(const zlistnode* node) { return Check{"linked"}.node(node) && node->Owner; }

bool zrtListPushFront(zlist* list, zlistnode* node) {
  Check check{"push-front"};
  return check.list(list) && insert(check, list, nullptr, list->First, node);
}

bool zrtListPushBack(zlist* list, zlistnode* node) {
  Check check{"push-back"};
  return check.list(list) && insert(check, list, list->Last, nullptr, node);
}

bool zrtListInsertBefore(zlist* list, zlistnode* position, zlistnode* node) {
  Check check{"insert-before"};
  return check.member(list, position) && insert(check, list, position->Prev, position, node);
}

bool zrtListInsertAfter(zlist* list, zlistnode* position, zlistnode* node) {
  Check check{"insert-after"};
  return check.member(list, position) && insert(check, list, position, position->Next, node);
}

bool zrtListMoveFront(zlist* list, zlistnode* node) {
  return move({"move-front"}, list, node, true);
}
bool zrtListMoveBack(zlist* list, zlistnode* node) {
  return move({"move-back"}, list, node, false);
}

bool zrtListRemove(zlist* list, zlistnode* node) {
  if (!Check{"remove"}.member(list, node)) return false;
  unlink(list, node);
  advanceVersion(list->Version);
  return true;
}

zlistnode* zrtListPopFront(zlist* list) { return pop({"pop-front"}, list, &zlist::First); }
zlistnode* zrtListPopBack(zlist* list) { return pop({"pop-back"}, list, &zlist::Last); }

// The full walk comes before the first unlink, so a damaged list is refused whole and not left
// half emptied.
bool zrtListClear(zlist* list) {
  if (!Check{"clear"}.allLinks(list)) return false;
  // One step of the version covers all the removals. An empty list takes none, so its iterators
  // stay in step.
  if (list->First) advanceVersion(list->Version);
  while (list->First) unlink(list, list->First);
  return true;
}

bool zrtListIterBegin(zlist* list, zlistiter* iterator) {
  return beginIteration({"iter-begin"}, list, iterator, false);
}

bool zrtListIterRBegin(zlist* list, zlistiter* iterator) {
  return beginIteration({"iter-rbegin"}, list, iterator, true);
}

zlistnode* zrtListIterNext(zlistiter* iterator) {
  Check check{"iter-next"};
  if (!check.iterator(iterator) || !iterator->List) return nullptr;
  zlistnode* node = iterator->Next;
  // The version is compared before the node is read, since a node that has left the list may no
  // longer exist. Reaching the end clears the iterator without an error, and further calls then
  // return null.
  if (!check.inStep(iterator) || !node ||
      !check.that(node->Owner == iterator->List, "the next node does not belong to the list")) {
    *iterator = {};
    return nullptr;
  }
  // The neighbour is fetched before the node is handed out, so that zrtListIterRemove can take the
  // node and the walk still goes on.
  iterator->Next = iterator->Reverse ? node->Prev : node->Next;
  return iterator->Current = node;
}

bool zrtListIterRemove(zlistiter* iterator) {
  Check check{"iter-remove"};
  if (!check.iterator(iterator) ||
      !check.that(iterator->List && iterator->Current, "the iterator has no current node")) {
    return false;
  }
  if (!check.inStep(iterator) || !zrtListRemove(iterator->List, iterator->Current)) {
    *iterator = {};
    return false;
  }
  // A second removal without a step in between fails for want of a current node.
  iterator->Current = nullptr;
  // The removal advanced the list's version. Taking it over keeps this iterator going, while
  // others on the same list fall out of step.
  iterator->Version = iterator->List->Version;
  return true;
}

void zrtListIterEnd(zlistiter* iterator) { setOptional(iterator, {}); }
