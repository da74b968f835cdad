// Futures for a collector. A coroutine that awaits one holds a reference, and so makes it a root.
#include "zrt/future_ownership.h"

#include "zrt/async/cancel_core.h"
#include "zrt/async/future_core.h"
#include "zrt/core/participant.h"

namespace zrt::async {
namespace {

using Admission = zfutureownershipadmissionv1;

// Reports the watch's data as an edge in the way its kind allows. False makes the trace of the
// whole future fail, as for a plain watch that was given no trace procedure.
bool traceWatch(const FutureWatch& watch, Edges edges) {
  const void* how = watch.traceOrPolicy;
  if (watch.kind == FutureWatch::kPolicyV1) {
    return edges({watch.data, static_cast<const zfuturewatchownershipv1*>(how)->Ops});
  }
  if (watch.kind == FutureWatch::kPolicyV2) {
    // Here the owner is asked for at each trace instead of being fixed at initialisation. An owner
    // without Data counts as a failure, not as an absence of edges.
    zrtownershipref owner = static_cast<const zfuturewatchownershipv2*>(how)->Reference(watch.data);
    return owner.Data && edges(owner);
  }
  auto trace = reinterpret_cast<zrtownershiptrace>(const_cast<void*>(how));
  return trace && trace(watch.data, edges.visit, edges.context);
}

bool traceOutcome(const FutureOutcome& outcome, Edges edges) {
  zrtownershipref error = zrtErrorOwnership(outcome.error);
  if (error.Data && !edges(error)) return false;
  if (outcome.source && !edges(zrtFutureOwnership(outcome.source))) return false;
  // Without destroy the value isn't owned, so there is nothing more to report. An owned value
  // without a trace procedure fails the trace, since its edges would stay hidden.
  if (!outcome.destroy) return true;
  return outcome.trace && outcome.trace(outcome.value, outcome.context, edges.visit, edges.context);
}

struct FutureRules : Participant<zfuture> {
  static bool isSteady(zfuture& future) { return !future.completing; }
  static bool trace(zfuture& future, Edges edges) {
    for (FutureWatch* watch : future.watches) {
      if (!traceWatch(*watch, edges)) return false;
    }
    return (!future.producerPolicy || edges(future.producer)) &&
           edges(zrtCancelOwnership(future.token.get())) && traceOutcome(future.outcome, edges);
  }
  // Gives back one reference, not necessarily the last.
  static void drop(zfuture* future) { zrtFutureDestroy(future); }

  // Clear can't notify, so nobody may be waiting to hear of the future's end.
  static bool isReady(zfuture& future) {
    // A future that has ended is ready whatever its lists hold. A pending one with a single watch,
    // a bound producer or a node on its token isn't, and has to go through settle first.
    return !future.pending() ||
           (future.watches.empty() && !future.producerPolicy && future.token->nodes.empty());
  }
  static zrtownershipprepareresult settle(zfuture& future) {
    // The lock lives only as long as this if statement, so tryComplete runs without the mutex.
    if (Lock lock(future.mutex); future.producerPolicy) return ZRT_OWNERSHIP_PREPARE_BUSY;
    // The result is ignored because losing to another completion is just as good. What counts is
    // whether the future is done afterwards.
    tryComplete(&future, {ZFUTURE_CLOSED});
    return zrtFutureDone(&future) ? ZRT_OWNERSHIP_PREPARE_READY : ZRT_OWNERSHIP_PREPARE_FAILED;
  }
  // Writes the state directly instead of calling tryComplete, so no procedure is called. The
  // value, source and error stay in the outcome until finish gives them up.
  static void clear(zfuture& future) {
    if (future.pending()) markRequested(future.token.get());
    future.outcome.state = ZFUTURE_CLOSED;
    future.cleared = true;
  }
  static bool finish(zfuture& future) {
    CancelPtr token = std::move(future.token);
    // The exchange puts an empty, closed outcome in place before anything is released, so a
    // destroy procedure that looks at the future finds no half-freed value. The token, already
    // moved out, goes after the outcome.
    releaseOutcome(std::exchange(future.outcome, {ZFUTURE_CLOSED}));
    return true;
  }
};

// Admits a future only if each policy that it uses now is in the caller's lists. The order of the
// tests matters: the future must be recognised before its token is read.
bool isAdmitted(zrtownershipref reference, const Admission& admission) {
  Accepted<zfuturepayloadownershipv1> payloads{admission.PayloadPolicies,
                                               admission.PayloadPolicyCount};
  Accepted<zfutureproducerownershipv1> producers{admission.ProducerPolicies,
                                                 admission.ProducerPolicyCount};
  Accepted<zfuturewatchownershipv1> watches{admission.WatchPolicies, admission.WatchPolicyCount};
  Accepted<zfuturewatchownershipv2> projected{admission.ProjectedWatchPolicies,
                                              admission.ProjectedWatchPolicyCount};
  zfuture* future = recognise<FutureRules>(reference);
  const zrtownershippreparationv1* ignored;
  // The token must pass its own admission too. Only the yes or no of that call is used here, not
  // the preparation it hands out.
  if (!future || !payloads.isValid() || !producers.isValid() || !watches.isValid() ||
      !projected.isValid() ||
      !zrtCancelOwnershipAdapterV2(zrtCancelOwnership(future->token.get()),
                                   admission.CancelWatchPolicies, admission.CancelWatchPolicyCount,
                                   &ignored)) {
    return false;
  }
  for (FutureWatch* watch : future->watches) {
    // Plain and phased watches match neither list, so a single one refuses the future, even if it
    // was initialised with a trace procedure.
    bool listed = (watch->kind == FutureWatch::kPolicyV1 && watches.has(watch->traceOrPolicy)) ||
                  (watch->kind == FutureWatch::kPolicyV2 && projected.has(watch->traceOrPolicy));
    if (!listed) return false;
  }
  // A future without a producer policy, or whose value isn't owned, has nothing to look up here.
  return (!future->producerPolicy || producers.has(future->producerPolicy)) &&
         (!future->outcome.destroy || payloads.has(future->outcome.policy));
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zrtownershipref zrtFutureOwnership(const zfuture* future) {
  return referenceTo(future, kOps<FutureRules>);
}

zrtownershipref zrtPromiseOwnership(const zpromise* promise) {
  return zrtFutureOwnership(promise ? promise->future : nullptr);
}

const zrtownershipadapterv1* zrtFutureOwnershipAdapterV1(
    zrtownershipref reference, const zfuturepayloadownershipv1* const* payloads,
    size_t payloadCount) {
  // With no producer policies, a future that has a bound producer is refused.
  return zrtFutureOwnershipAdapterV2(reference, payloads, payloadCount, nullptr, 0);
}

const zrtownershipadapterv1* zrtFutureOwnershipAdapterV2(
    zrtownershipref reference, const zfuturepayloadownershipv1* const* payloads,
    size_t payloadCount, const zfutureproducerownershipv1* const* producers, size_t producerCount) {
  const zrtownershippreparationv1* ignored;
  // With no watch policies, a future that has any linked watch is refused.
  return zrtFutureOwnershipAdapterV3(reference, payloads, payloadCount, producers, producerCount,
                                     nullptr, 0, &ignored);
}

const zrtownershipadapterv1* zrtFutureOwnershipAdapterV3(
    zrtownershipref reference, const zfuturepayloadownershipv1* const* payloads,
    size_t payloadCount, const zfutureproducerownershipv1* const* producers, size_t producerCount,
    const zfuturewatchownershipv1* const* watches, size_t watchCount,
    const zrtownershippreparationv1** preparation) {
  // The fields that aren't named here are zeroed, so callers of this version can admit neither V2
  // watches nor watches on the token that would need a listed policy.
  Admission admission{sizeof admission, payloads, payloadCount, producers,
                      producerCount,    watches,  watchCount};
  return zrtFutureOwnershipAdapterV4(reference, &admission, preparation);
}

const zrtownershipadapterv1* zrtFutureOwnershipAdapterV4(
    zrtownershipref reference, const zfutureownershipadmissionv1* admission,
    const zrtownershippreparationv1** preparation) {
  // The size is checked first because isAdmitted reads the fields of the admission.
  return admitIf<FutureRules>(hasOwnSize(admission) && isAdmitted(reference, *admission),
                              preparation);
}
