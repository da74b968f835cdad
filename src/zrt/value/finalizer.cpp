// Binding finalizers and lifetime contexts to objects. They are called in release.cpp.
#include "zrt/value/backing.h"

namespace zrt::value {
namespace {

// Dead shells and other kinds give null, so the callers below test one pointer rather than two
// conditions.
ObjectBacking* liveObject(const zvalue* object) {
  if (!checkLive(object) || !checkKind(object, ZVALUE_OBJECT)) return nullptr;
  return &objectOf(object->backing);
}

// One whose backing no clone or iterator shares.
ObjectBacking* unsharedObject(const zvalue* object) {
  ObjectBacking* backing = liveObject(object);
  // When `liveObject` refuses the object, its null goes straight back without ZERR_STATE being set
  // over it.
  if (backing && backing->count.value() != 1) return fail(ZERR_STATE);
  return backing;
}

// One that nobody but the caller knows at all.
ObjectBacking* privateObject(const zvalue* object) {
  // Two counts must both be 1: that of the shell here, then that of the backing. A shell with one
  // reference whose backing a clone shares passes here and fails in `unsharedObject`. A null
  // object skips the read and is left to `liveObject`.
  if (object && object->strong.value() != 1) return fail(ZERR_STATE);
  return unsharedObject(object);
}

// A null object gives false and sets no error of its own, so the result of a lookup that failed
// can be passed straight in.
bool checkUnbound(const ObjectBacking* object) {
  return object && (!(object->finalizerBound || object->pending) || fail(ZERR_STATE));
}

bool checkOwned(const Context& context) {
  // The release callback is required, but a trace only when there is data: null data with just a
  // release passes, while data without a trace fails.
  return (context.release && (!context.data || context.trace)) || fail(ZERR_ARGUMENT);
}

bool bind(ObjectBacking* object, zvalueobjectfinalizer finalizer, Context context, bool pending) {
  // Checked before the first write, so a refused bind leaves the object as it was.
  if (!checkUnbound(object)) return false;
  object->finalizer = finalizer;
  object->finalizerContext = context;
  object->finalizerBound = true;
  object->pending = pending;
  return true;
}

bool bindOwned(zvalue* object, zvalueobjectfinalizer finalizer, Context context, bool pending) {
  MutationScope scope;
  if (!finalizer) return fail(ZERR_ARGUMENT);
  // The context is judged before the object. On failure nothing is stored and its release isn't
  // called here, so the context stays with the caller.
  return checkOwned(context) && bind(privateObject(object), finalizer, context, pending);
}

// A pending object's finalizer, if it has one, is always an owned one.
bool commit(zvalue* object, bool needsFinalizer) {
  MutationScope scope;
  ObjectBacking* backing = liveObject(object);
  if (!backing) return false;
  // After `zrtValueObjectConstructionPrepare` there is no finalizer, so only the construction
  // commit accepts that object. One prepared with an owned finalizer passes either commit.
  if (!backing->pending || (needsFinalizer && !backing->finalizer)) return fail(ZERR_STATE);
  backing->pending = false;
  return true;
}

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

bool zrtValueObjectFinalizerBind(zvalue* object, zvalueobjectfinalizer finalizer, ptr data) {
  MutationScope scope;
  if (!finalizer) return fail(ZERR_ARGUMENT);
  // Other references to the shell are allowed here, unlike in the owned binds; only a shared
  // backing is refused.
  return bind(unsharedObject(object), finalizer, {data}, false);
}

zvalue* zrtValueObjectFinalizerBindTake(zvalue* object, zvalueobjectfinalizer finalizer, ptr data) {
  // Read before anything below can change it. If an error was already set on entry, the one from a
  // failed bind is cleared.
  const bool keepOlder = zrtGetError();
  FreshError fresh;
  if (zrtValueObjectFinalizerBind(object, finalizer, data)) return object;
  if (keepOlder) zrtClearError();
  IsolateError isolated;
  // Failure uses up the caller's reference too, so only the returned pointer may be used
  // afterwards.
  zrtValueRelease(object);
  return nullptr;
}

bool zrtValueObjectFinalizerBindOwned(zvalue* object, zvalueobjectfinalizer finalizer, ptr context,
                                      zrtownershiptrace trace,
                                      zvalueobjectfinalizerrelease releaseContext) {
  return bindOwned(object, finalizer, {context, trace, releaseContext}, false);
}

// The first half of a two-step bind. Until `zrtValueObjectFinalizerCommit` the object is pending,
// and `bind` goes on refusing it after that, since `finalizerBound` stays set.
bool zrtValueObjectFinalizerPrepareOwned(zvalue* object, zvalueobjectfinalizer finalizer,
                                         ptr context, zrtownershiptrace trace,
                                         zvalueobjectfinalizerrelease releaseContext) {
  return bindOwned(object, finalizer, {context, trace, releaseContext}, true);
}

bool zrtValueObjectFinalizerCommit(zvalue* object) { return commit(object, true); }

bool zrtValueObjectFinalizerOwnershipBind(zvalue* object, zrtownershiptrace trace) {
  MutationScope scope;
  if (!object || !trace) return fail(ZERR_STATE);
  ObjectBacking* backing = privateObject(object);
  if (!backing) return false;
  // Adds a trace to a finalizer that was bound without one. This works once, as a second call
  // finds the trace set.
  if (!backing->finalizer || backing->finalizerContext.trace) return fail(ZERR_STATE);
  backing->finalizerContext.trace = trace;
  return true;
}

bool zrtValueObjectConstructionPrepare(zvalue* object) {
  MutationScope scope;
  ObjectBacking* backing = privateObject(object);
  if (!checkUnbound(backing)) return false;
  // No finalizer is bound, but `checkUnbound` refuses one until the commit clears this mark.
  backing->pending = true;
  return true;
}

bool zrtValueObjectConstructionCommit(zvalue* object) { return commit(object, false); }

bool zrtValueObjectLifetimeBindOwned(zvalue* object, ptr data, zrtownershiptrace trace,
                                     zvalueobjectfinalizerrelease releaseContext) {
  MutationScope scope;
  const Context context{data, trace, releaseContext};
  ObjectBacking* backing = checkOwned(context) ? privateObject(object) : nullptr;
  if (!backing) return false;
  // An object has at most one lifetime context. The finalizer and the pending mark aren't looked
  // at, so both kinds of context can be present together.
  if (backing->lifetime) return fail(ZERR_STATE);
  backing->lifetime = new (onHeap()) Lifetime{RefCount(), context};
  // After a failed allocation the pointer is still null, which makes the result false and leaves
  // room for another try.
  return backing->lifetime;
}
