// Shells, backings and handles for a collector.
//
// Clearing runs no caller's code because the collector holds all that it clears: the references
// that are given up here are never the last.
#include "zrt/value/ownership.h"

namespace zrt::value {
namespace {

// No data means no edges, which counts as success. Data without a trace procedure fails with
// ZERR_UNSUPPORTED, because the collector would otherwise miss the references behind it.
bool traceContext(const Context& context, Edges edges) {
  if (!context.data) return true;
  if (!context.trace) return fail(ZERR_UNSUPPORTED);
  return context.trace(context.data, edges.visit, edges.context);
}

// Involves none of a caller's procedures.
bool isPlain(const zvalue* shell) {
  // A strong handle is never plain, since finishing it may call its ops->Drop.
  if (shell->kind == ZVALUE_HANDLE) return isWeak(shell) && !asHandle(shell).trace;
  return !hasIdentity(shell);
}

bool isPlain(Backing* backing) {
  if (backing->kind != ContainerKind::kObject) return true;
  const ObjectBacking& object = objectOf(backing);
  return !object.lifetime && !object.finalizerBound && !object.pending;
}

struct HandleRules : ShellRules {
  static bool finish(zvalue& shell) {
    void* resource;
    {
      // The pointer leaves the shell within the scope, but Drop runs after the scope has ended, so
      // the caller's code never runs inside it. A second finish finds null and drops nothing.
      MutationScope scope;
      resource = std::exchange(shell.pointer, nullptr);
    }
    if (resource) asHandle(&shell).ops->Drop(resource, nullptr);
    return true;
  }
};

// Binds at most once: a handle that has a trace procedure is refused, and so is one that is
// already shared, since its strong count must be exactly 1. A refusal is ZERR_STATE and changes
// nothing.
bool bindTrace(zvalue* shell, zrtownershiptrace trace, uint8 flags) {
  MutationScope scope;
  if (!shell || !trace || shell->kind != ZVALUE_HANDLE || shell->strong.value() != 1 ||
      asHandle(shell).trace) {
    return fail(ZERR_STATE);
  }
  static_cast<HandleShell*>(shell)->trace = trace;
  shell->flags |= flags;
  return true;
}

}  // namespace

// A finalizer needs a shell, so the first one that is claimed is noted in the backing.
bool ShellRules::setClaim(zvalue& shell, const void* token) {
  if (shell.flags & zvalue::kImmortal || !zvalue::canRecord(token)) return false;
  if (shell.kind == ZVALUE_OBJECT && objectOf(shell.backing).policy()) {
    ObjectBacking& object = objectOf(shell.backing);
    zvalue*& noted = object.claimedShell;
    // Once a shell is noted, no other token can claim this object. With shell A noted under token
    // 1, claiming B under token 2 fails, while claiming B under token 1 succeeds and leaves A
    // noted.
    if (token && noted && noted->claim() != token) return false;
    if (token && !noted && object.finalizer) noted = &shell;
    if (!token && noted == &shell) noted = nullptr;
  }
  shell.setClaim(token);
  return true;
}

// A container turns into a scalar, so that no release needs to ask for its backing.
void ShellRules::clear(zvalue& shell) {
  shell.flags |= zvalue::kCleared;
  if (!shell.isContainer()) return;
  // The note goes while the kind still says object. Later, setClaim would not reach the backing to
  // remove it.
  if (shell.kind == ZVALUE_OBJECT) objectOf(shell.backing).claimedShell = nullptr;
  if (shell.backing->count.release()) panic("a collector cleared a container it doesn't hold");
  shell.kind = ZVALUE_NULL;
}

bool ShellRules::trace(zvalue& shell, Edges edges) {
  if (shell.isContainer()) {
    if (identityOf(&shell).data) return fail(ZERR_UNSUPPORTED);
    return edges({shell.backing, &kOps<BackingRules>});
  }
  if (shell.kind != ZVALUE_HANDLE || isWeak(&shell)) return true;
  const HandleShell& handle = asHandle(&shell);
  // An emptied handle has no edges, so it succeeds even without a trace procedure.
  if (!handle.pointer && !handle.data) return true;
  // The shell itself is the data that the procedure receives. It is never null, so a handle that
  // still has content but no procedure fails.
  return traceContext({&shell, handle.trace}, edges);
}

void BackingRules::clear(Backing& backing) {
  MutationScope scope;
  releaseElements(&backing);
  backing.cleared = true;
}

bool BackingRules::trace(Backing& backing, Edges edges) {
  if (backing.kind == ContainerKind::kObject) {
    const ObjectBacking& object = objectOf(&backing);
    if (object.lifetime && !edges({object.lifetime, &kOps<LifetimeRules>})) return false;
    if (!traceContext(object.finalizerContext, edges)) return false;
  }
  for (Position position; zvalue* element = nextElement(&backing, position);) {
    if (!edges(zrtValueOwnership(element))) return false;
  }
  return true;
}

void BackingRules::drop(Backing* backing) {
  MutationScope scope;
  // The test sees the count before it drops: 1 passes and becomes 0, while 0 panics before
  // releaseHold is reached.
  if (backing->holds-- == 0) panic("a collector dropped a hold that it never took");
  releaseHold(backing);
}

bool LifetimeRules::trace(Lifetime& lifetime, Edges edges) {
  return traceContext(lifetime.context, edges);
}

void LifetimeRules::drop(Lifetime* lifetime) {
  MutationScope scope;
  releaseLifetime(lifetime);
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

zrtownershipref zrtValueOwnership(const zvalue* value) { return {value, &kOps<ShellRules>}; }

const zrtownershipadapterv1* zrtValueOwnershipAdapterV1(zrtownershipref reference) {
  if (zvalue* shell = recognise<ShellRules>(reference)) {
    return isPlain(shell) ? &kAdapter<ShellRules> : nullptr;
  }
  Backing* backing = recognise<BackingRules>(reference);
  return backing && isPlain(backing) ? &kAdapter<BackingRules> : nullptr;
}

bool zrtValueHandleOwnershipBind(zvalue* value, zrtownershiptrace trace) {
  return bindTrace(value, trace, 0);
}

bool zrtValueHandleOwnershipBindPhased(zvalue* value, zrtownershiptrace trace) {
  return bindTrace(value, trace, zvalue::kPhasedDrop);
}

const zrtownershipadapterv1* zrtValueHandleOwnershipAdapterV1(zrtownershipref reference,
                                                              const zvaluehandleops* ops,
                                                              zrtownershiptrace trace) {
  zvalue* shell = recognise<ShellRules>(reference);
  // Without the test for a null trace, a handle that was never bound would match a null argument.
  if (!shell || shell->kind != ZVALUE_HANDLE || !trace) return nullptr;
  const HandleShell& handle = asHandle(shell);
  // The caller must name the ops and the trace procedure that the handle has. One with data is
  // refused, because HandleRules::finish passes null to Drop in its place.
  return handle.ops == ops && handle.trace == trace && !handle.data ? &kAdapter<HandleRules>
                                                                    : nullptr;
}
