// Combinators for a collector. Whoever builds or decides one holds a reference that no edge
// explains, so meanwhile it is a root.
#include "zrt/async/cancel_core.h"
#include "zrt/async/combinator.h"
#include "zrt/core/participant.h"
#include "zrt/future_ownership.h"

namespace zrt::async {
namespace {

// The slot holds the public zfuturewatch, and the stage is read by viewing the same storage as a
// FutureWatch, so the two layouts must agree.
FutureWatch::Stage stageOf(const CombinatorSlot& slot) {
  return reinterpret_cast<const FutureWatch&>(slot.watch).stage;
}

// Looks at the first `count` slots, not at all of `capacity`: slots past `count` have no source
// yet. With no sources the answer is false.
bool hasSlotAt(FutureWatch::Stage stage, Combinator& self) {
  return std::any_of(self.slots(), self.slots() + self.count,
                     [&](const CombinatorSlot& slot) { return stageOf(slot) == stage; });
}

// A policy takes precedence and makes the data one edge with the policy's Ops. Without one the
// trace callback reports the edges, and data with neither is left out, which counts as success.
bool traceMapper(const Mapper& mapper, Edges edges) {
  if (mapper.policy) return edges({mapper.data, mapper.policy->Ops});
  return !mapper.trace || mapper.trace(mapper.data, mapper.context, edges.visit, edges.context);
}

struct CombinatorRules : Participant<Combinator> {
  static bool isSteady(Combinator& self) { return !hasSlotAt(FutureWatch::kNotifying, self); }
  // Stops at the first edge that is refused. A source passed twice is reported twice, once per
  // entry.
  static bool trace(Combinator& self, Edges edges) {
    if (self.output && !edges(zrtPromiseOwnership(self.output))) return false;
    if (self.cancelWatch && !edges(zrtCancelWatchOwnership(self.cancelWatch))) return false;
    for (zfuture* source : self.sources()) {
      if (!edges(zrtFutureOwnership(source))) return false;
    }
    return traceMapper(self.mapper, edges);
  }
  static void drop(Combinator* self) { releaseCombinator(self); }

  // The inputs may go only after the decision, when the output and the cancel watch are gone and
  // no slot is linked or notifying.
  static bool isReady(Combinator& self) {
    return !self.output && !self.cancelWatch && isSteady(self) &&
           !hasSlotAt(FutureWatch::kLinked, self);
  }
  static bool finish(Combinator& self) {
    releaseInputs(&self);
    return true;
  }
};

// Undecided, with no news from a source or from the output's token on its way.
bool isWaiting(Combinator& self) {
  if (!self.output || self.cancelWatch->triggered || self.mapper.trace) return false;
  size_t pending = 0;
  for (size_t i = 0; i < self.count; ++i) {
    bool watched = stageOf(self.slots()[i]) == FutureWatch::kLinked;
    // A watch must be linked exactly when its source is pending. A linked watch on an ended source
    // means that its notification is still to come.
    if (watched != self.sources()[i]->pending()) return false;
    pending += watched;
  }
  // With three sources of which one has ended, `pending` is 2 and `remaining` must be 2 as well. A
  // combinator with no pending source isn't waiting.
  return pending != 0 && pending == self.remaining;
}

}  // namespace

constexpr zrtownershipops kCombinatorOps = kOps<CombinatorRules>;

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

const zrtownershipadapterv1* zrtFutureCombineOwnershipAdapterV1(
    zrtownershipref reference, const zfuturecombineownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  Accepted<zfuturecombineownershipv1> policies{list, count};
  Combinator* self = recognise<CombinatorRules>(reference, kCombinatorOps);
  if (!self || !policies.isValid()) return nullptr;
  // A combinator without a mapper holds no caller's data, so a valid list is enough. With a
  // mapper, its own policy must be in the list.
  bool mapped = self->mapper.all || self->mapper.pick;
  return admitIf<CombinatorRules>(!mapped || policies.has(self->mapper.policy), preparation);
}

bool zrtFutureCombineWaitV1(zrtownershipref reference, const void* token,
                            zfuturecombinewaitv1* wait) {
  Combinator* self = recognise<CombinatorRules>(reference, kCombinatorOps);
  // The token must match the claim on this combinator. `wait` is written only after every test has
  // passed, and its Sources point into the combinator's own array.
  if (!self || !wait || !token || self->claim != token || !isWaiting(*self)) return false;
  *wait = {.size = sizeof *wait,
           .Output = self->output,
           .Sources = self->sources().data(),
           .Count = self->count,
           .Rule = self->rule == Rule::kAll ? ZFUTURE_WAIT_ALL_TERMINAL : ZFUTURE_WAIT_ANY_TERMINAL,
           .CancelRemaining = self->rule == Rule::kRace};
  return true;
}
