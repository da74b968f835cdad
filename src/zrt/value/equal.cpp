// Deep equality.
//
// It only reads. Whenever a callback may run, the containers on the path are marked busy, which
// keeps their backings as they are without a reference.
#include "zrt/value/set.h"
#include "zrt/value/walk.h"

namespace zrt::value {
namespace {

class Comparison {
 public:
  bool run(const zvalue* left, const zvalue* right) {
    if (!visit(left, right)) return false;
    while (!positions_.empty()) {
      if (!advance()) return false;
    }
    return true;
  }

 private:
  // Compares the next elements of the innermost pair of containers, or leaves the pair.
  bool advance() {
    const zvalue *left = shells_.items().end()[-2], *right = shells_.back();
    Position& position = positions_.back();
    if (const zvalue* element = nextElement(left->backing, position)) {
      zvalue** other = left->kind == ZVALUE_ARRAY
                           ? &itemsOf(right->backing)[position.index - 1]
                           : findLike(right->backing, left->backing, position);
      return other && visit(element, *other);
    }
    positions_.pop();
    shells_.pop();
    shells_.pop();
    return remember(left, right);
  }

  // False for a difference or a failure. Two containers of one size are only entered.
  bool visit(const zvalue* left, const zvalue* right) {
    if (!checkUsable(left) || !checkUsable(right)) return false;
    if (left == right) return true;
    if (hasIdentity(left) || hasIdentity(right)) return askPolicy(left, right);
    if (positions_.size() == ZRT_VALUE_DEPTH_MAX) return fail(ZERR_VALUE);
    if (left->kind != right->kind) return left->isNumber() && shallowEqual(left, right);
    if (left->kind == ZVALUE_HANDLE) return visitHandles(asHandle(left), asHandle(right));
    if (!left->isContainer()) return shallowEqual(left, right);

    if (left->backing == right->backing || isProven(left, right)) return true;
    if (countOf(left->backing) != countOf(right->backing)) return false;
    if (left->kind == ZVALUE_SET) return visitSets(left, right);
    return positions_.push({}) && shells_.push(left) && shells_.push(right);
  }

  bool visitHandles(const HandleShell& left, const HandleShell& right) {
    if (left.ops != right.ops || left.data != right.data) return false;
    if (!left.ops->Equal) return fail(ZERR_TYPE);
    return isProven(&left, &right) || (askPolicy(&left, &right) && remember(&left, &right));
  }

  bool visitSets(const zvalue* left, const zvalue* right) {
    BusyMark path(shells_.items()), pair(left, right);
    return isSubset(left->backing, right->backing) && remember(left, right);
  }

  bool askPolicy(const zvalue* left, const zvalue* right) {
    BusyMark path(shells_.items());
    return shallowEqual(left, right);
  }

  static const void* contentOf(const zvalue* value) {
    return value->isContainer() ? static_cast<const void*>(value->backing) : value;
  }

  bool isProven(const zvalue* left, const zvalue* right) const {
    return proven_.find(contentOf(left), contentOf(right));
  }

  bool remember(const zvalue* left, const zvalue* right) {
    if (positions_.empty() || !(mayRecur(left) || mayRecur(right))) return true;
    return proven_.add(contentOf(left), contentOf(right));
  }

  Path<Position> positions_;                             // In each left container.
  Path<const zvalue*, 2 * ZRT_VALUE_DEPTH_MAX> shells_;  // Left and right in turn.
  Memo proven_;
};

}  // namespace
}  // namespace zrt::value

bool zrtValueEqual(const zvalue* left, const zvalue* right) {
  if (!left || !right) return zrt::fail(ZERR_ARGUMENT);
  return zrt::value::Comparison().run(left, right);
}

bool zrtValueEqualNullable(const zvalue* left, const zvalue* right) {
  return left && right ? zrtValueEqual(left, right) : left == right;
}
