/*
 * Checks the inspection of ownership on a small graph whose objects state their own counts. A
 * `Node` turns into a reference to itself, so nodes can be listed directly as edges, anchors and
 * slots. Each test starts from the fixture's graph, in which every count but that of `shared` is
 * fully explained, and then changes the slots, the roots or an edge. The last test inspects real
 * errors instead.
 */
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/core/error.h"
#include "zrt/ownership.h"

namespace zrt::test {
namespace {

struct Node {
  static const Node& of(const void* node) { return *static_cast<const Node*>(node); }
  // It goes on after a refusal, which must not hide that.
  static bool trace(const void* node, zrtownershipvisitor visit, ptr context) {
    for (zrtownershipref edge : of(node).edges) visit(edge, context);
    return true;
  }
  static bool tell(const void* node, size_t* count) { return *count = of(node).count, true; }
  static constexpr zrtownershipops kOps = {tell, trace};

  operator zrtownershipref() const { return {this, &kOps}; }

  size_t count;
  std::vector<zrtownershipref> edges;
};

// A cycle of `a` and `b`, which holds `shared` twice. Somebody else holds that too, and it `leaf`.
struct Inspection : testing::Test {
  // Set here and not in the initializer, since `a` is constructed after `b`. The null edge must be
  // skipped.
  Inspection() { b.edges = {a, {}, shared, shared}; }

  Node leaf{1}, shared{3, {leaf}}, b{1}, a{1, {b}};
  zrtownershipresult result = {};
};

TEST_F(Inspection, FindsWhatIsHeldFromOutside) {
  zrtownershipref anchors[] = {a, leaf, {}, leaf};
  bool reachable[4];
  auto inspect = [&](std::vector<zrtownershipref> slots, zrtownershiprootproc isRoot = nullptr) {
    EXPECT_TRUE(zrtOwnershipInspectReachable(anchors, 4, slots.data(), slots.size(), reachable,
                                             &result, isRoot, &b));
    return std::tuple(result.NodeCount, result.EdgeCount, result.ExternalRootCount,
                      result.ReachableAnchorCount, std::vector<bool>(reachable, reachable + 4));
  };
  using Bits = std::vector<bool>;
  // Nodes are `a`, `leaf`, `b` and `shared`. Of the 3 references to `shared` only 2 are explained,
  // so it is the one root and reaches `leaf`. The repeated anchor counts once but is answered
  // twice.
  EXPECT_EQ(inspect({}), std::tuple(4, 5, 1, 1, Bits{false, true, false, true}));
  // The slot explains the third reference to `shared`, so nothing is held from outside. It also
  // adds the sixth edge; the null slot adds none.
  EXPECT_EQ(inspect({shared, {}}), std::tuple(4, 6, 0, 0, Bits(4, false)));
  // Making `b` a root as well reaches `a` through the cycle.
  EXPECT_EQ(inspect({}, [](zrtownershipref node, ptr root) { return node.Data == root; }),
            std::tuple(4, 5, 2, 2, Bits{true, true, false, true}));
}

TEST_F(Inspection, RefusesAGraphThatMakesNoSense) {
  static constexpr zrtownershipops kOtherOps = Node::kOps, kNoTrace = {Node::tell};
  Node dead{0}, other{1};
  const zrtownershipref anchor = a;
  // In turn: a second reference to `a`, whose count is 1; a count of zero; a known address with
  // other operations; no trace; no operations at all.
  for (zrtownershipref bad : std::initializer_list<zrtownershipref>{
           a, dead, {&shared, &kOtherOps}, {&other, &kNoTrace}, {&other, nullptr}}) {
    // The null edge comes after the bad one, so the trace makes another visit after the refusal.
    leaf.edges = {bad, {}};
    EXPECT_FAILS(zrtOwnershipInspect(&anchor, 1, nullptr, 0, &result), ZERR_STATE);
    EXPECT_EQ(result.NodeCount, 0);
  }
  EXPECT_FAILS(zrtOwnershipInspect(nullptr, 1, nullptr, 0, &result), ZERR_ARGUMENT);
}

TEST_F(Inspection, ASnapshotListsWhatWasAdmittedInOrder) {
  const zrtownershipref anchor = a, slot = shared;
  auto allBut = [](zrtownershipref node, ptr refused) { return node.Data != refused; };
  zrtownershipsnapshot* snapshot = nullptr;
  EXPECT_FAILS(zrtOwnershipSnapshotCreate(&anchor, 1, &slot, 1, allBut, &leaf, &snapshot),
               ZERR_STATE);
  failEachAllocation([&] {
    if (!zrtOwnershipSnapshotCreate(&anchor, 1, &slot, 1, allBut, nullptr, &snapshot)) return false;
    zrtownershipnode node;
    size_t index = 0;
    // First the anchor, then the slot, then what tracing `a` and `shared` finds. The slot makes up
    // the third reference to `shared`, so every internal count equals the full count.
    for (const Node* expected : {&a, &shared, &b, &leaf}) {
      EXPECT_TRUE(zrtOwnershipSnapshotNode(snapshot, index++, &node));
      EXPECT_EQ(node.Reference.Data, expected);
      EXPECT_EQ(node.InternalCount, expected->count);
    }
    // The index is now 4, one past the last node.
    EXPECT_FAILS(zrtOwnershipSnapshotNode(snapshot, index, &node), ZERR_ARGUMENT);
    zrtOwnershipSnapshotDestroy(snapshot);
    return true;
  });
}

TEST_F(Inspection, AnErrorOwnsItsCauseUnlessThatIsStatic) {
  fail(ZERR_IO);
  // The second error wraps the first, which makes two nodes. The static cause at the bottom is not
  // one.
  for (int i = 0; i < 2; ++i) ErrorDomain{"test"}.wrap(1, "wrap", "wrapped", ZERR_IO);
  ErrorPtr error(zrtTakeError());
  const zrtownershipref slot = zrtErrorOwnership(error.get());
  ASSERT_TRUE(zrtOwnershipInspect(nullptr, 0, &slot, 1, &result));
  EXPECT_EQ(result.NodeCount, 2);
  EXPECT_EQ(result.ExternalRootCount, 0);
  EXPECT_FALSE(zrtErrorOwnershipAdapterV1(a));
}

}  // namespace
}  // namespace zrt::test
