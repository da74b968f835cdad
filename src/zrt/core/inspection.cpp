// Discovers a graph of strong references and finds what is held from outside.
//
// Nodes are numbered as they are found and traced in that order. So the array of nodes is its own
// work list, each node's edges lie side by side, and nothing recurses.
#include <bit>

#include "zrt/core/error.h"
#include "zrt/core/vector.h"
#include "zrt/ownership.h"

// The nodes in the order of their discovery, moved out of the inspection that found them.
struct zrtownershipsnapshot {
  zrt::Vector<zrtownershipnode> nodes;
};

namespace zrt {
namespace {

using References = std::span<const zrtownershipref>;

// A caller's question about an object, if there is one.
struct Predicate {
  // Null means that there is no question: every object is then admitted, or none is an extra root.
  bool (*procedure)(zrtownershipref, ptr) = nullptr;
  ptr context = nullptr;
};

// Serves one run. `discover` numbers the objects and counts the references it can explain, then
// `countAndMark` compares these with the real counts and spreads reachability. The other public
// methods make sense only after `run` has succeeded.
class Inspection {
 public:
  Inspection(Predicate admit, Predicate isRoot) : admit_(admit), isRoot_(isRoot) {}

  [[nodiscard]] bool run(References anchors, References slots) {
    if (discover(anchors, slots) && countAndMark()) return true;
    // Whatever was not a failed allocation counts as a bad state: a refused object, a trace that
    // gave up or counts that contradict each other.
    return fail(outOfMemory_ ? ZERR_MEMORY : ZERR_STATE);
  }

  zrtownershipresult result() const {
    auto isReachable = [](const zrtownershipnode& node) { return node.Reachable; };
    size_t anchors = std::count_if(nodes_.begin(), nodes_.begin() + anchorCount_, isReachable);
    // Slots count as edges too, but only those that aren't null. An anchor given twice is one node
    // and so counts once here.
    return {nodes_.size(), slotCount_ + edges_.size(), rootCount_, anchors};
  }
  bool reaches(zrtownershipref anchor) {
    // After a successful run each anchor that isn't null has a node, so the bucket is never zero
    // and the subtraction can't wrap.
    return anchor.Data && nodes_[bucketOf(anchor.Data) - 1].Reachable;
  }
  // Leaves the inspection without its nodes, so it has to be the last call.
  Vector<zrtownershipnode> takeNodes() { return std::move(nodes_); }

 private:
  static constexpr size_t kRefused = SIZE_MAX, kFirstTableSize = 32;

  bool allocated(bool success) { return !(outOfMemory_ |= !success); }

  // Where the table has, or would have, the object's number plus one.
  size_t& bucketOf(const void* object) {
    uint64 mixed = reinterpret_cast<uintptr_t>(object) * 0x9E3779B97F4A7C15;
    // The size is a power of two, so this keeps just enough of the top bits for an index: with 32
    // buckets the shift is 59 and 5 bits remain. The mask below relies on the same rule.
    size_t at = mixed >> (64 - std::countr_zero(table_.size()));
    while (table_[at] && nodes_[table_[at] - 1].Reference.Data != object) {
      at = (at + 1) & (table_.size() - 1);
    }
    return table_[at];
  }

  bool growTable() {
    size_t size = std::max(kFirstTableSize, table_.size() * 2);
    // The old table can go first, because the nodes hold all that is needed to fill the new one.
    table_ = {};
    if (!allocated(table_.resize(size))) return false;
    for (size_t i = 0; i < nodes_.size(); ++i) bucketOf(nodes_[i].Reference.Data) = i + 1;
    return true;
  }

  size_t numberOf(zrtownershipref reference) {
    if (!reference.Ops || !reference.Ops->Count || !reference.Ops->Trace) return kRefused;
    // At most half of the buckets are ever used, so a probe always meets an empty one and ends.
    // With 32 buckets the 17th node makes it grow to 64. The first call grows too, as 0 >= 0, so
    // `bucketOf` never sees an empty table.
    if (nodes_.size() >= table_.size() / 2 && !growTable()) return kRefused;
    size_t& bucket = bucketOf(reference.Data);
    // One address with two different sets of operations is refused, since its counts could not be
    // told apart.
    if (bucket) return nodes_[bucket - 1].Reference.Ops == reference.Ops ? bucket - 1 : kRefused;
    // Known objects have returned above, so an object that gets in is asked about only once.
    if (admit_.procedure && !admit_.procedure(reference, admit_.context)) return kRefused;
    if (!allocated(nodes_.push({reference}))) return kRefused;
    // The reference into the table is still valid, as the push can only move the nodes. Storing
    // the number plus one leaves zero to mean empty.
    bucket = nodes_.size();
    return bucket - 1;
  }

  // The number of the object, which now has one more of its references explained.
  size_t explain(zrtownershipref reference) {
    size_t number = numberOf(reference);
    if (number != kRefused) ++nodes_[number].InternalCount;
    return number;
  }

  // A refusal sticks, in case the trace goes on regardless.
  static bool visit(zrtownershipref reference, ptr inspection) {
    // The visitor that each object's trace calls for every reference it holds. Null references are
    // skipped. A repeated reference adds an edge and a count each time, because each one accounts
    // for one strong reference.
    auto& self = *static_cast<Inspection*>(inspection);
    if (reference.Data && !self.refused_) {
      size_t target = self.explain(reference);
      self.refused_ = target == kRefused || !self.allocated(self.edges_.push(target));
    }
    return !self.refused_;
  }

  bool discover(References anchors, References slots) {
    // Anchors are numbered but not explained: they only name objects to ask about, whereas a slot
    // below stands for a reference that somebody really holds.
    for (zrtownershipref anchor : anchors) {
      if (anchor.Data && numberOf(anchor) == kRefused) return false;
    }
    // Can be less than the number of anchors given, since nulls and duplicates add no node.
    anchorCount_ = nodes_.size();
    for (zrtownershipref slot : slots) {
      if (slot.Data && explain(slot) == kRefused) return false;
      slotCount_ += slot.Data != nullptr;
    }
    // Each pass notes where the edges of node `i` begin, and the last pass adds the end. So there
    // is one entry more than there are nodes, and `firstEdge_[i + 1]` exists for all of them.
    // Tracing adds nodes, so the size is read anew each time.
    for (size_t i = 0; allocated(firstEdge_.push(edges_.size())); ++i) {
      if (i == nodes_.size()) return true;
      // A copy, because the trace may push nodes and move the array.
      zrtownershipref node = nodes_[i].Reference;
      if (!node.Ops->Trace(node.Data, visit, this) || refused_) break;
    }
    return false;
  }

  bool countAndMark() {
    Vector<size_t> marked;  // Those whose edges are yet to be followed.
    // A node is marked at most once, so this room is enough for every `pushReserved` below.
    if (!allocated(marked.reserve(nodes_.size()))) return false;
    auto mark = [&](size_t number) {
      if (!std::exchange(nodes_[number].Reachable, true)) marked.pushReserved(number);
    };
    for (size_t i = 0; i < nodes_.size(); ++i) {
      auto& [reference, strong, internal, reachable] = nodes_[i];
      // `strong` refers to the node's own field, so the count is stored there. A live object has
      // at least one reference, and no more can be explained than exist.
      if (!reference.Ops->Count(reference.Data, &strong) || strong == 0 || strong < internal) {
        return false;
      }
      // A surplus is held from outside: with 3 strong references and 2 explained, one belongs to
      // somebody unknown. The caller's question is put only where there is no surplus.
      if (strong > internal ||
          (isRoot_.procedure && isRoot_.procedure(reference, isRoot_.context))) {
        mark(i);
      }
    }
    // Must be read before the loop, while the list holds the roots and nothing else.
    rootCount_ = marked.size();
    while (!marked.empty()) {
      size_t from = marked.back();
      marked.pop();
      // Adds only targets that were not reachable yet, so cycles end.
      for (size_t edge = firstEdge_[from]; edge < firstEdge_[from + 1]; ++edge) mark(edges_[edge]);
    }
    return true;
  }

  const Predicate admit_, isRoot_;
  Vector<zrtownershipnode> nodes_;  // The anchors come first.
  Vector<size_t> table_;
  Vector<size_t> edges_;      // The number of each edge's target.
  Vector<size_t> firstEdge_;  // Of each node, and then the end.
  size_t anchorCount_ = 0, slotCount_ = 0, rootCount_ = 0;
  bool refused_ = false, outOfMemory_ = false;
};

// A null array is fine as long as it is said to have no elements.
bool isGiven(const void* array, size_t count) { return array || count == 0; }

}  // namespace
}  // namespace zrt

using namespace zrt;

bool zrtOwnershipInspect(const zrtownershipref* anchors, size_t anchorCount,
                         const zrtownershipref* slots, size_t slotCount,
                         zrtownershipresult* result) {
  if (!result || !isGiven(anchors, anchorCount) || !isGiven(slots, slotCount)) {
    return fail(ZERR_ARGUMENT);
  }
  Inspection inspection({}, {});
  if (!inspection.run({anchors, anchorCount}, {slots, slotCount})) return false;
  *result = inspection.result();
  return true;
}

bool zrtOwnershipInspectReachable(const zrtownershipref* anchors, size_t anchorCount,
                                  const zrtownershipref* slots, size_t slotCount, bool* reachable,
                                  zrtownershipresult* result, zrtownershiprootproc isRoot,
                                  ptr context) {
  if (!result || !isGiven(anchors, anchorCount) || !isGiven(slots, slotCount) ||
      !isGiven(reachable, anchorCount)) {
    return fail(ZERR_ARGUMENT);
  }
  Inspection inspection({}, {isRoot, context});
  if (!inspection.run({anchors, anchorCount}, {slots, slotCount})) return false;
  // Answers in the caller's order, duplicates included. A null anchor is not reachable.
  for (size_t i = 0; i < anchorCount; ++i) reachable[i] = inspection.reaches(anchors[i]);
  *result = inspection.result();
  return true;
}

bool zrtOwnershipSnapshotCreate(const zrtownershipref* anchors, size_t anchorCount,
                                const zrtownershipref* slots, size_t slotCount,
                                zrtownershipadmitproc admit, ptr context,
                                zrtownershipsnapshot** out) {
  if (!out || !isGiven(anchors, anchorCount) || !isGiven(slots, slotCount)) {
    return fail(ZERR_ARGUMENT);
  }
  Inspection inspection({admit, context}, {});
  if (!inspection.run({anchors, anchorCount}, {slots, slotCount})) return false;
  auto* snapshot = new (onHeap()) zrtownershipsnapshot{inspection.takeNodes()};
  // On failure `*out` keeps its old value.
  if (snapshot) *out = snapshot;
  return snapshot;
}

size_t zrtOwnershipSnapshotNodeCount(const zrtownershipsnapshot* snapshot) {
  // A null snapshot has no nodes, so asking for any of its nodes fails as an index out of range
  // does.
  return snapshot ? snapshot->nodes.size() : 0;
}

bool zrtOwnershipSnapshotNode(const zrtownershipsnapshot* snapshot, size_t index,
                              zrtownershipnode* node) {
  if (!node || index >= zrtOwnershipSnapshotNodeCount(snapshot)) return fail(ZERR_ARGUMENT);
  *node = snapshot->nodes[index];
  return true;
}

void zrtOwnershipSnapshotDestroy(zrtownershipsnapshot* snapshot) { destroy(snapshot); }
