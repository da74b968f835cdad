// Certified objects for a collector: those whose finalizer and lifetime context a policy describes.
//
// The policy is kept in the lifetime record, which all copies share. A finalizer may still be bound
// after the commit, so the bindings are compared with the policy each time.
#include "zrt/value/ownership.h"

namespace zrt::value {
namespace {

using Policy = zvalueobjectownershipv1;

// Every callback is required, and the size must be exactly that of this structure.
bool isComplete(const Policy* policy) {
  return policy && policy->size == sizeof(Policy) && policy->Finalize && policy->FinalizerTrace &&
         policy->FinalizerRelease && policy->LifetimeTrace && policy->LifetimeRelease &&
         policy->FinalizeChecked;
}

// The lifetime context has to match in any case. An unbound finalizer is accepted, and so is a
// bound one that is null, provided that its context's callbacks are the policy's.
bool matches(const ObjectBacking& object, const Policy& policy) {
  if (!object.lifetime || object.lifetime->context.trace != policy.LifetimeTrace ||
      object.lifetime->context.release != policy.LifetimeRelease) {
    return false;
  }
  return !object.finalizerBound || ((!object.finalizer || object.finalizer == policy.Finalize) &&
                                    object.finalizerContext.trace == policy.FinalizerTrace &&
                                    object.finalizerContext.release == policy.FinalizerRelease);
}

// The policy is recognised by its address, so an equal copy of it doesn't count. The kind is
// tested before the backing is treated as an object.
bool isCertified(Backing* backing, const Policy* policy) {
  return policy && backing->kind == ContainerKind::kObject &&
         objectOf(backing).policy() == policy && matches(objectOf(backing), *policy);
}

bool isAdmitted(Backing* backing, const Policy* policy) {
  return Hooks<BackingRules>::isCountable(backing) && isCertified(backing, policy) &&
         !objectOf(backing).pending;
}

Identity certifiedIdentity(const ObjectBacking& object) {
  return {object.certifiedHash, object.certifiedEqual};
}

// An error of the caller's stays current, and otherwise the finalizer's.
bool callFinalizer(const Policy& policy, zvalue* shell, ptr context) {
  const bool keepOlder = zrtGetError();
  FreshError fresh;
  // A finalizer that returns true but raises an error has failed too.
  bool success = policy.FinalizeChecked(shell, context) && !fresh.raised();
  if (keepOlder) zrtClearError();
  return success;
}

// Used in two steps: finalize runs the object's finalizer, and finish releases the contexts.
// finish panics if a finalizer is still present.
struct ObjectRules : BackingRules {
  static bool finalize(Backing& backing, const void* token) {
    MutationScope scope;
    ObjectBacking& object = objectOf(&backing);
    if (object.pending || object.finalizing) panic("a collector finalized an unsettled object");
    if (!object.finalizer) return true;
    // The finalizer needs a shell to work on. It must be claimed under the collector's token and
    // still belong to this backing, or the call fails without running the finalizer.
    zvalue* shell = object.claimedShell;
    if (!Hooks<ShellRules>::isCountable(shell) || shell->claim() != token ||
        shell->backing != &backing) {
      return fail(ZERR_STATE);
    }
    // The order matters: the scopes end in reverse, so OutsideScope closes before the loan of the
    // shell does, and the mutation scope ends last.
    Finalizing lent(object, shell);
    OutsideScope outside;
    return callFinalizer(*object.policy(), shell, object.finalizerContext.data);
  }

  static bool finish(Backing& backing) {
    MutationScope scope;
    if (objectOf(&backing).finalizer) panic("a collector skipped a finalizer");
    releaseContexts(objectOf(&backing));
    return true;
  }
};

}  // namespace
}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

// Possible only while the object is pending and nothing else refers to its shell, backing or
// lifetime. All conditions are tested before the single write, so a refusal changes nothing.
bool zrtValueObjectOwnershipBindV1(zvalue* shell, const zvalueobjectownershipv1* policy) {
  MutationScope scope;
  if (!isComplete(policy) || !Hooks<ShellRules>::isCountable(shell) ||
      shell->kind != ZVALUE_OBJECT || shell->strong.value() != 1 || shell->claim()) {
    return fail(ZERR_STATE);
  }
  ObjectBacking& object = objectOf(shell->backing);
  // matches comes before the lifetime's count, as it is what makes sure that there is a lifetime.
  if (object.count.value() != 1 || object.claim || !object.pending || !matches(object, *policy) ||
      object.lifetime->count.value() != 1 || object.policy()) {
    return fail(ZERR_STATE);
  }
  // Only the address is stored, so the policy must outlive each object that uses it.
  object.lifetime->policy = policy;
  return true;
}

// The first call settles the object's identity functions, and later ones must name the same pair.
// A shell that already has them succeeds at once, while another shell of the object goes on to be
// bound.
bool zrtValueObjectIdentityBindV1(zvalue* shell, zvalueidentityhash hash, zvalueidentityequal equal,
                                  const zvalueobjectownershipv1* policy) {
  MutationScope scope;
  if (!shell || !hash || !equal || !isUsable(shell) || shell->kind != ZVALUE_OBJECT ||
      !isCertified(shell->backing, policy)) {
    return fail(ZERR_STATE);
  }
  ObjectBacking& object = objectOf(shell->backing);
  if (object.certifiedHash) {
    if (certifiedIdentity(object) != Identity{hash, equal}) return fail(ZERR_STATE);
    if (identityOf(shell) == certifiedIdentity(object)) return true;
  }
  if (shell->claim() || object.claim || !ShellRules::isSteady(*shell)) return fail(ZERR_STATE);
  if (!zrtValueIdentityBind(shell, hash, equal, nullptr)) return false;
  // Recorded only after the binding has succeeded, so that a failure leaves the object without a
  // certified identity.
  object.certifiedHash = hash;
  object.certifiedEqual = equal;
  return true;
}

// Tries the reference as a shell, a lifetime and a backing in turn, and returns null if the policy
// doesn't cover it.
const zrtownershipadapterv1* zrtValueObjectOwnershipAdapterV1(
    zrtownershipref reference, const zvalueobjectownershipv1* policy) {
  if (zvalue* shell = recognise<ShellRules>(reference)) {
    // The shell's own identity must be the certified one too, so a shell that was never bound to
    // the object's pair is refused.
    bool admitted = shell->kind == ZVALUE_OBJECT && isAdmitted(shell->backing, policy) &&
                    identityOf(shell) == certifiedIdentity(objectOf(shell->backing));
    return admitted ? &kAdapter<ShellRules> : nullptr;
  }
  if (Lifetime* lifetime = recognise<LifetimeRules>(reference)) {
    return policy && lifetime->policy == policy ? &kAdapter<LifetimeRules> : nullptr;
  }
  Backing* backing = recognise<BackingRules>(reference);
  // The backing gets ObjectRules instead of the plain BackingRules, so that its finalizer runs
  // through the policy's checked callback.
  return isAdmitted(backing, policy) ? &kAdapter<ObjectRules> : nullptr;
}
