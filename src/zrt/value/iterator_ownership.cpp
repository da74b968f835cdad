// Iterators and cursors for a collector.
#include "zrt/value/cursor.h"
#include "zrt/value/ownership.h"

namespace zrt::value {
namespace {

bool isValid(const zvalueiter* iterator) {
  if (!iterator) return false;
  const zvalue* owner = iterator->FinalizerOwner;
  // An iterator is valid either in use or with these fields all zero, as `end` leaves it. One that
  // has lost its backing but kept an owner is refused.
  if (iterator->Backing) return isActive(*iterator);
  return !owner && !iterator->Type && !iterator->Direction && !iterator->Index;
}

bool traceIterator(const zvalueiter& iterator, Edges edges) {
  // Reports the same references that `begin` takes: the backing, and the shell kept for a
  // finalizer if there is one. A visitor that returns false stops the walk.
  return (!iterator.Backing || edges({iterator.Backing, &kOps<BackingRules>})) &&
         (!iterator.FinalizerOwner || edges(zrtValueOwnership(iterator.FinalizerOwner)));
}

constexpr zrtownershipops kIteratorOps = {
    [](const void* data, size_t* count) {
      // The assignment is meant: it stores the count and, being 1, makes the result true.
      return count && isValid(static_cast<const zvalueiter*>(data)) && (*count = 1);
    },
    [](const void* data, zrtownershipvisitor visit, ptr context) {
      auto* iterator = static_cast<const zvalueiter*>(data);
      return visit && isValid(iterator) && traceIterator(*iterator, {visit, context});
    }};

struct CursorRules : Participant<zvaluecursor> {
  static bool trace(zvaluecursor& cursor, Edges edges) {
    return traceIterator(cursor.iterator, edges);
  }
  static void drop(zvaluecursor* cursor) { zrtValueCursorRelease(cursor); }
  // Lets go of the references but not of the cursor's memory. A later `zrtValueCursorRelease`
  // finds no backing and skips that step.
  static bool finish(zvaluecursor& cursor) {
    zrtValueIterEnd(&cursor.iterator);
    return true;
  }
};

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zrtownershipref zrtValueIterOwnership(const zvalueiter* iterator) {
  return referenceTo(iterator, kIteratorOps);
}

zrtownershipref zrtValueCursorOwnership(const zvaluecursor* cursor) {
  return referenceTo(cursor, kOps<CursorRules>);
}

const zrtownershipadapterv1* zrtValueCursorOwnershipAdapterV1(zrtownershipref reference) {
  // A reference to something other than a cursor gets null.
  return recognise<CursorRules>(reference) ? &kAdapter<CursorRules> : nullptr;
}
