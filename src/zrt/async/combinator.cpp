// All, Any and Race. A combinator is one block with a watch for each source.
//
// It is decided once, by a source or by the cancellation of the output. Whoever decides takes the
// promise out of it and does all the rest, so there is no lock. References are held by the creator,
// each watch, the pending output, and the output's value, which points into the block.
#include "zrt/async/combinator.h"

namespace zrt::async {
namespace {

using Slot = CombinatorSlot;

constexpr auto release = releaseCombinator;

Combinator* retain(Combinator* self) {
  MutationScope scope;
  self->refs.retain();
  return self;
}

using CombinatorPtr = Handle<Combinator, release>;

zrtownershipref referenceTo(const void* combinator) { return {combinator, &kCombinatorOps}; }

// The value points into the combinator's block, so the one reference it holds, and the one to
// trace, is to the combinator.
void releaseValue(ptr value, ptr) { release(value); }
bool traceValue(const void* value, const void*, zrtownershipvisitor visit, ptr context) {
  return visit(referenceTo(value), context);
}

constexpr zfuturepayloadownershipv1 kAllPayload{sizeof kAllPayload, releaseValue, traceValue};
constexpr zfuturepayloadownershipv1 kPickPayload{sizeof kPickPayload, releaseValue, traceValue};
constexpr zfutureproducerownershipv1 kProducer{sizeof kProducer, release};

// The promise for the one caller who decides, and null for all others.
PromisePtr decide(Combinator* self) {
  zpromise* output;
  {
    MutationScope scope;
    output = self->output.exchange(nullptr);
  }
  // The exchange lets one caller through, who detaches the watch of each slot. A watch that arm
  // adds after the loop has passed its slot is left for arm to notice.
  for (size_t i = 0; output && i < self->count; ++i) {
    zrtFutureWatchDetach(self->sources()[i], &self->slots()[i].watch);
  }
  return PromisePtr(output);
}

void stopWatchingOutput(Combinator* self) {
  CancelWatchPtr watch;  // Its end may wait, and so comes after that of the scope.
  MutationScope scope;
  watch.reset(std::exchange(self->cancelWatch, nullptr));
}

void cancelSources(Combinator* self) {
  for (zfuture* source : self->sources()) zrtFutureCancel(source);
}

void deliver(Combinator* self, PromisePtr output) {
  const Mapper& mapper = self->mapper;
  IsolateError isolated;
  if (mapper.all) {
    callBack(mapper.policy, mapper.all, &self->value.all, output.get(), mapper.data);
  } else if (mapper.pick) {
    callBack(mapper.policy, mapper.pick, &self->value.pick, output.get(), mapper.data);
  } else {
    const auto* policy = self->rule == Rule::kAll ? &kAllPayload : &kPickPayload;
    // The value takes a reference of its own. If the future refuses it, nobody else will drop that
    // reference.
    if (!zrtPromiseResolveOwnedPolicyV1(output.get(), retain(self), policy)) release(self);
  }
  // A mapping callback may return without completing the output, which then ends as CLOSED instead
  // of staying pending.
  tryComplete(output->future, {ZFUTURE_CLOSED});
  stopWatchingOutput(self);
  // The only difference between Race and Any: in both the first source to be done decides, and its
  // outcome isn't looked at, but Race then cancels the sources.
  if (self->rule == Rule::kRace) cancelSources(self);
}

void onSourceDone(ptr data) {
  Slot* slot = static_cast<Slot*>(data);
  Combinator* self = slot->owner;
  // With three sources the count goes 2, 1, 0, and only the last one goes on to decide.
  if (self->rule == Rule::kAll && --self->remaining > 0) return;
  PromisePtr output = decide(self);
  if (!output) return;
  size_t index = slot - self->slots();
  // Written only after decide, so that of several sources done at once just the winner fills it
  // in. All has had its value since allocate.
  if (self->rule != Rule::kAll) self->value.pick = {index, self->sources()[index]};
  deliver(self, std::move(output));
}

void onOutputCancelled(ptr data) {
  auto* self = static_cast<Combinator*>(data);
  PromisePtr output = decide(self);
  if (!output) return;
  tryComplete(output->future, {ZFUTURE_CANCELLED});
  // The decision is already taken, so sources that end because of this find no promise and deliver
  // nothing.
  cancelSources(self);
  stopWatchingOutput(self);
}

constexpr zcancelwatchownershipv1 kCancelWatch{sizeof kCancelWatch, onOutputCancelled, release,
                                               &kCombinatorOps};
// Each watch holds a reference to the whole combinator, reached through its slot, and that is what
// is released and traced here.
constexpr zfuturewatchownershipv2 kSlotWatch{
    sizeof kSlotWatch, onSourceDone, [](ptr slot) { release(static_cast<Slot*>(slot)->owner); },
    [](const void* slot) { return referenceTo(static_cast<const Slot*>(slot)->owner); }};

void arm(Combinator* self, size_t index) {
  zfuture* source = self->sources()[index];
  Slot* slot = &self->slots()[index];
  // Taken before the add, because the watch may fire and give up its reference before the add
  // returns.
  retain(self);
  if (zrtFutureWatchAdd(source, &slot->watch) == ZFUTURE_WATCH_READY) {
    // The source was done already and no watch will fire, so its work is done here and its
    // reference dropped by hand.
    onSourceDone(slot);
    release(self);
  } else if (!self->output) {
    zrtFutureWatchDetach(source, &slot->watch);  // The decision passed this slot before the add.
  }
}

void start(Combinator* self) {
  // Only All gets this far without sources; it delivers an empty array at once.
  if (self->count == 0) return deliver(self, decide(self));
  // Of the sources that are done already, the first wins even against one that ends meanwhile.
  for (size_t i = 0; self->rule != Rule::kAll && i < self->count; ++i) {
    if (zrtFutureDone(self->sources()[i])) return arm(self, i);
  }
  // Stops once the output is taken. The creator's reference keeps the block alive here even after
  // that.
  for (size_t i = 0; i < self->count && self->output; ++i) arm(self, i);
}

CombinatorPtr allocate(Rule rule, zfuture* const* futures, size_t count) {
  constexpr size_t kMaxSources = 0x7FFFFFFC;
  // All of nothing is an empty array, but Any and Race would have nothing to pick.
  if (count == 0 ? rule != Rule::kAll : !futures) return fail(ZERR_ARGUMENT);
  if (count > kMaxSources) return failSizeOverflow();
  size_t extra = count * (sizeof(Slot) + sizeof(zfuture*));
  CombinatorPtr self(new (onHeap(extra)) Combinator{{}, rule, count});
  if (!self) return nullptr;
  for (size_t i = 0; i < count; ++i) {
    if (!zrtFutureRef(futures[i])) return nullptr;
    // Grows with each reference taken. If the third future can't be referenced, the count is 2 and
    // the release gives back just the first two.
    ++self->count;
    self->sources()[i] = futures[i];
    Slot* slot = &self->slots()[i];
    slot->owner = self.get();
    zrtFutureWatchInitOwnershipV2(&slot->watch, slot, &kSlotWatch);
  }
  self->remaining = count;
  // Points into the block itself, which is why a delivered value has to hold a reference.
  self->value.all = {count, count ? self->sources().data() : nullptr};
  return self;
}

zfuture* combine(Rule rule, zfuture* const* futures, size_t count, const Mapper& mapper = {}) {
  CombinatorPtr held = allocate(rule, futures, count);
  Combinator* self = held.get();
  FuturePair output;
  if (!self || !output.create()) return nullptr;
  zpromise* promise = output.promise.get();
  zrtPromiseProducerBindTakeV1(promise, referenceTo(retain(self)), &kProducer);
  self->cancelWatch = zrtCancelWatchOwnedV1(producerToken(promise), self, &kCancelWatch);
  if (!self->cancelWatch) return nullptr;
  // The cancel watch's reference, taken once the watch exists; until then `held` keeps the block.
  retain(self);
  // Stored after the last step that can fail. So when null is returned the callback data still
  // belongs to the caller, and neither destroy nor Drop is called.
  self->mapper = mapper;
  // From here on the combinator can be decided; until now decide would return null.
  self->output = output.promise.release();
  start(self);
  return output.future.release();
}

zfuture* combineTraced(Rule rule, zfuture* const* futures, size_t count, const Mapper& mapper) {
  if (!(mapper.all || mapper.pick) || !mapper.destroy || !mapper.trace) return fail(ZERR_ARGUMENT);
  return combine(rule, futures, count, mapper);
}

zfuture* combineByPolicy(Rule rule, zfuture* const* futures, size_t count, ptr data,
                         const zfuturecombineownershipv1* policy) {
  if (!data || !hasOwnSize(policy) || !policy->Drop || !isComplete(policy->Ops)) {
    return fail(ZERR_ARGUMENT);
  }
  // Only the map that suits the rule is taken, so a policy that has just PickMap is refused for
  // All.
  Mapper mapper{.all = rule == Rule::kAll ? policy->AllMap : nullptr,
                .pick = rule == Rule::kAll ? nullptr : policy->PickMap,
                .data = data,
                .policy = policy};
  if (!mapper.all && !mapper.pick) return fail(ZERR_ARGUMENT);
  // The policy is kept by pointer and used until the inputs are released, so it has to live that
  // long.
  return combine(rule, futures, count, mapper);
}

}  // namespace

void releaseCombinator(const void* combinator) {
  auto* self = static_cast<Combinator*>(const_cast<void*>(combinator));
  if (!releaseScoped(self->refs)) return;
  releaseInputs(self);
  destroy(self);
}

void releaseInputs(Combinator* self) {
  // Emptied first, and the count set to 0 at the end, so a second call releases nothing twice. A
  // mapper has either a policy or a destroy, and a plain combinator neither.
  const Mapper mapper = std::exchange(self->mapper, {});
  if (mapper.policy) dropKeepingError(mapper.policy->Drop, mapper.data);
  if (mapper.destroy) callBack(false, mapper.destroy, mapper.data, mapper.context);
  for (zfuture* source : self->sources()) zrtFutureDestroy(source);
  self->count = 0;
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zfuture* zrtFutureAll(zfuture* const* futures, size_t count) {
  return combine(Rule::kAll, futures, count);
}

zfuture* zrtFutureAny(zfuture* const* futures, size_t count) {
  return combine(Rule::kAny, futures, count);
}

zfuture* zrtFutureRace(zfuture* const* futures, size_t count) {
  return combine(Rule::kRace, futures, count);
}

zfuture* zrtFutureAllMapOwnedTraced(zfuture* const* futures, size_t count, zfutureallmapproc map,
                                    ptr data, zfuturefreeproc destroy, ptr context,
                                    zfutureownershiptrace trace) {
  return combineTraced(Rule::kAll, futures, count, {map, nullptr, data, destroy, context, trace});
}

zfuture* zrtFutureAnyMapOwnedTraced(zfuture* const* futures, size_t count, zfuturepickmapproc map,
                                    ptr data, zfuturefreeproc destroy, ptr context,
                                    zfutureownershiptrace trace) {
  return combineTraced(Rule::kAny, futures, count, {nullptr, map, data, destroy, context, trace});
}

zfuture* zrtFutureRaceMapOwnedTraced(zfuture* const* futures, size_t count, zfuturepickmapproc map,
                                     ptr data, zfuturefreeproc destroy, ptr context,
                                     zfutureownershiptrace trace) {
  return combineTraced(Rule::kRace, futures, count, {nullptr, map, data, destroy, context, trace});
}

zfuture* zrtFutureAllMapOwnedPolicyV1(zfuture* const* futures, size_t count, ptr data,
                                      const zfuturecombineownershipv1* policy) {
  return combineByPolicy(Rule::kAll, futures, count, data, policy);
}

zfuture* zrtFutureAnyMapOwnedPolicyV1(zfuture* const* futures, size_t count, ptr data,
                                      const zfuturecombineownershipv1* policy) {
  return combineByPolicy(Rule::kAny, futures, count, data, policy);
}

zfuture* zrtFutureRaceMapOwnedPolicyV1(zfuture* const* futures, size_t count, ptr data,
                                       const zfuturecombineownershipv1* policy) {
  return combineByPolicy(Rule::kRace, futures, count, data, policy);
}

// These getters hand out pointers to constant tables, so callers have nothing to free.
const zfutureproducerownershipv1* zrtFutureCombineProducerPolicyV1Get() { return &kProducer; }
const zfuturewatchownershipv2* zrtFutureCombineWatchPolicyV2Get() { return &kSlotWatch; }
const zcancelwatchownershipv1* zrtFutureCombineCancelPolicyV1Get() { return &kCancelWatch; }
const zfuturepayloadownershipv1* zrtFutureCombineAllPayloadPolicyV1Get() { return &kAllPayload; }
const zfuturepayloadownershipv1* zrtFutureCombinePickPayloadPolicyV1Get() { return &kPickPayload; }
