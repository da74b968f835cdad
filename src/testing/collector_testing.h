// A cycle collector that knows nothing but zrt/ownership.h, and an object to make cycles with.
#pragma once

#include <algorithm>
#include <map>

#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/core/ownership.h"
#include "zrt/ownership.h"

namespace zrt::test {

class Freeze {
 public:
  Freeze() {
    while (!zrtOwnershipFreezeTryBegin(&scope_)) std::this_thread::yield();
  }
  ~Freeze() { EXPECT_TRUE(zrtOwnershipScopeEnd(&scope_)); }

 private:
  zrtownershipscope scope_ = {};
};

inline bool canInspect(zrtownershipref anchor) {
  Freeze freeze;
  IsolateError isolated;
  zrtownershipresult result;
  return zrtOwnershipInspect(&anchor, 1, nullptr, 0, &result);
}

// A counted object of a caller's own, which owns whatever it is given.
class Box {
 public:
  static Box* create() { return new (onHeap()) Box; }
  static Box& of(const void* box) { return *static_cast<Box*>(const_cast<void*>(box)); }

  zrtownershipref reference() { return {this, &kOps}; }
  Box* retain() { return static_cast<Box*>(zrtRefRetainScoped(this)); }
  static void release(const void* box) {
    if (zrtRefReleaseScoped(&of(box)) != 0) return;
    of(box).giveUp(false);
    destroy(&of(box));
  }
  static bool trace(const void* box, zrtownershipvisitor visit, ptr context) {
    return visit(of(box).reference(), context);
  }

  // What is `early` must be given up before the box is ready to be cleared.
  template <class T, class Release>
  T* own(T* object, zrtownershipref (*describe)(const T*), Release release, bool early = false) {
    MutationScope scope;
    slots_.push_back({describe(object), [=] { release(object); }, early});
    return object;
  }

  static const zrtownershipops kOps;
  static const zrtownershipadapterv1 kAdapter;
  static const zrtownershippreparationv1 kPreparation;

 private:
  struct Slot {
    zrtownershipref target;
    Step release;
    bool early;
  };

  void giveUp(bool onlyEarly) {
    std::vector<Slot> gone;
    {
      MutationScope scope;
      std::erase_if(slots_, [&](Slot& slot) {
        return (slot.early || !onlyEarly) && (gone.push_back(slot), true);
      });
    }
    for (Slot& slot : gone) slot.release();
  }

  RefCount refs_;
  std::vector<Slot> slots_;
};

inline const zrtownershipops Box::kOps = {
    [](const void* box, size_t* count) { return (*count = of(box).refs_.value()) != 0; },
    [](const void* box, zrtownershipvisitor visit, ptr context) {
      return std::all_of(of(box).slots_.begin(), of(box).slots_.end(),
                         [&](Slot& slot) { return visit(slot.target, context); });
    }};

inline const zrtownershipadapterv1 Box::kAdapter = {
    .size = sizeof kAdapter,
    .Hold = [](const void* box) { return of(box).retain() != nullptr; },
    .Drop = release,
    .Claim = [](const void*, const void*) { return true; },
    .Restore = [](const void*, const void*) {},
    .Finish = [](const void* box, const void*) { return of(box).giveUp(false), true; }};

inline const zrtownershippreparationv1 Box::kPreparation = {
    sizeof kPreparation, &kAdapter,
    [](const void* box) {
      return std::none_of(of(box).slots_.begin(), of(box).slots_.end(),
                          [](Slot& slot) { return slot.early; });
    },
    [](const void* box, const void*) { return of(box).giveUp(true), ZRT_OWNERSHIP_PREPARE_READY; }};

// How far a collection came.
enum class Phase { kNone, kClaimed, kPrepared, kFinalized, kFreed };

class Collector {
 public:
  using Preparation = const zrtownershippreparationv1*;
  // The adapter query for all but boxes and errors.
  using Query = const zrtownershipadapterv1* (*)(zrtownershipref, Preparation*);

  explicit Collector(Query query) : query_(query) {}

  // Collects what only the caller's reference to the box keeps alive, or gives up after `last`.
  Phase collect(Box* box, Phase last = Phase::kFreed) {
    slots_ = {box->reference()};
    Phase phase = advance(last);
    if (phase == Phase::kFreed) {
      for (auto& [data, held] : held_) {
        EXPECT_TRUE(!held.adapter->Finish || held.adapter->Finish(data, this));
      }
    } else {
      Freeze freeze;
      for (auto& [data, held] : held_) held.adapter->Restore(data, this);
    }
    for (auto& [data, held] : std::exchange(held_, {})) held.adapter->Drop(data);
    return phase;
  }

  // Runs once, with the graph frozen and at rest: work that it hands in stays in its queue.
  Step whileFrozen;

 private:
  struct Held {
    const zrtownershipadapterv1* adapter;
    Preparation preparation;
  };

  Phase advance(Phase last) {
    if (!atRest([&] { return !held_.empty(); })) return Phase::kNone;
    if (last == Phase::kClaimed || !prepare()) return Phase::kClaimed;
    if (last == Phase::kPrepared || !finalize()) return Phase::kPrepared;
    if (last == Phase::kFinalized || !atRest([&] { return clear(); })) return Phase::kFinalized;
    return Phase::kFreed;
  }

  // Waits for an inspection to succeed, takes all new garbage and runs the step, in one freeze.
  // False when something can't be taken, or has become reachable since it was.
  bool atRest(std::function<bool()> step) {
    bool success = false;
    EXPECT_TRUE(eventually([&] {
      Freeze freeze;
      IsolateError isolated;
      Snapshot snapshot = inspect();
      if (snapshot && whileFrozen) {
        std::exchange(whileFrozen, nullptr)();
        snapshot = inspect();
      }
      success = snapshot && takeGarbage(snapshot.get()) && step();
      return snapshot != nullptr;
    }));
    return success;
  }

  using Snapshot = Handle<zrtownershipsnapshot, zrtOwnershipSnapshotDestroy>;
  Snapshot inspect() {
    zrtownershipsnapshot* snapshot = nullptr;
    (void)zrtOwnershipSnapshotCreate(nullptr, 0, slots_.data(), slots_.size(), nullptr, nullptr,
                                     &snapshot);
    return Snapshot(snapshot);
  }

  bool takeGarbage(const zrtownershipsnapshot* snapshot) {
    for (size_t i = 0; i < zrtOwnershipSnapshotNodeCount(snapshot); ++i) {
      zrtownershipnode node;
      zrtOwnershipSnapshotNode(snapshot, i, &node);
      bool isHeld = held_.contains(node.Reference.Data);
      if (node.Reachable ? isHeld : !isHeld && !take(node.Reference)) return false;
    }
    return true;
  }

  bool take(zrtownershipref node) {
    Held held{zrtErrorOwnershipAdapterV1(node)};
    if (node.Ops == &Box::kOps) held = {&Box::kAdapter, &Box::kPreparation};
    if (!held.adapter) held.adapter = query_(node, &held.preparation);
    if (!held.adapter || !held.adapter->Claim(node.Data, this)) return false;
    EXPECT_TRUE(held.adapter->Hold(node.Data));
    held_[node.Data] = held;
    slots_.push_back(node);
    return true;
  }

  std::vector<const void*> unready() {
    std::vector<const void*> found;
    for (auto& [data, held] : held_) {
      if (held.preparation && !held.preparation->Ready(data)) found.push_back(data);
    }
    return found;
  }

  bool prepare() {
    std::vector<const void*> due;
    bool sound = true;
    EXPECT_TRUE(eventually([&] {
      sound = atRest([&] { return due = unready(), true; });
      for (size_t i = 0; sound && i < due.size(); ++i) {
        zrtownershipprepareresult result = held_[due[i]].preparation->Prepare(due[i], this);
        sound = result != ZRT_OWNERSHIP_PREPARE_FAILED;
        if (result == ZRT_OWNERSHIP_PREPARE_READY) break;
      }
      return !sound || due.empty();
    }));
    return sound && due.empty();
  }

  bool finalize() {
    for (auto& [data, held] : held_) {
      if (held.adapter->Finalize && !held.adapter->Finalize(data, this)) return false;
    }
    return true;
  }

  bool clear() {
    if (!unready().empty()) return false;
    for (auto& [data, held] : held_) {
      if (held.adapter->Clear) held.adapter->Clear(data, this);
    }
    return true;
  }

  Query query_;
  std::vector<zrtownershipref> slots_;  // The caller's reference, and then the holds.
  std::map<const void*, Held> held_;
};

// `tie` puts the box into a cycle. That must stay while somebody else holds the box, survive a
// collector that gives up after any phase, and then go without a leak. `check` sees the end.
inline void expectCollected(
    Collector::Query query, std::function<void(Box*, Collector&)> tie, Step check = [] {}) {
  for (Phase last : {Phase::kClaimed, Phase::kPrepared, Phase::kFinalized, Phase::kFreed}) {
    SCOPED_TRACE(static_cast<int>(last));
    ExpectNoLeaks noLeaks;
    Collector collector(query);
    Box* box = Box::create();
    tie(box, collector);

    EXPECT_EQ(Collector(query).collect(box->retain()), Phase::kNone);
    Box::release(box);
    // A thread that is just leaving an object makes it reachable for a moment.
    ASSERT_TRUE(eventually([&] { return collector.collect(box, last) == last; }));
    if (last != Phase::kFreed) {
      ASSERT_TRUE(eventually([&] { return collector.collect(box) == Phase::kFreed; }));
    }
    Box::release(box);
    check();
  }
}

}  // namespace zrt::test
