// Cancel tokens and their watches for a collector.
#include "zrt/async/cancel_core.h"
#include "zrt/core/participant.h"
#include "zrt/future_ownership.h"

namespace zrt::async {
namespace {

using WatchPolicies = Accepted<zcancelwatchownershipv1>;

struct TokenRules : Participant<zcancel> {
  // A request sets the flag along with an extra reference for the dispatch, and the flag falls
  // once the list of nodes is empty.
  static bool isSteady(zcancel& token) { return !token.dispatching; }
  // The parent is the one reference that a token owns. Its nodes point to watches without
  // counting.
  static bool trace(zcancel& token, Edges edges) {
    return !token.parent || edges(zrtCancelOwnership(token.parent));
  }
  static void drop(zcancel* token) { zrtCancelDestroy(token); }

  static bool isReady(zcancel& token) { return token.nodes.empty() && !token.dispatching; }
  static bool finish(zcancel& token) {
    MutationScope scope;
    // The parent is cleared before it is released, so destroying the token later doesn't release
    // it a second time.
    zrtCancelDestroy(std::exchange(token.parent, nullptr));
    return true;
  }
};

struct WatchRules : Participant<zcancelwatch> {
  static bool isSteady(zcancelwatch& watch) {
    // An unwatched watch without a policy isn't steady, which is also the state that `finish`
    // leaves behind.
    return !watch.runningOn && (watch.policy || !watch.unwatched);
  }
  // Data is reported only under a policy. Without one it is borrowed, and no edge may stand for
  // it.
  static bool trace(zcancelwatch& watch, Edges edges) {
    return edges(zrtCancelOwnership(watch.token.get())) &&
           (!watch.policy || edges({watch.data, watch.policy->Ops}));
  }
  static void drop(zcancelwatch* watch) { release(watch); }

  // Unwatching also takes the nodes off the tokens' lists, in the same MutationScope as the mark.
  static bool isReady(zcancelwatch& watch) { return watch.unwatched && !watch.runningOn; }
  static bool finish(zcancelwatch& watch) {
    // Held in a local so that the token is released last, after the data has been dropped.
    CancelPtr token = std::move(watch.token);
    // With the policy gone, the final `release` of the watch doesn't drop the data again.
    if (auto* policy = std::exchange(watch.policy, nullptr)) {
      dropKeepingError(policy->Drop, watch.data);
    }
    return true;
  }
};

bool isAdmitted(zcancelwatch* watch, WatchPolicies policies) {
  return Hooks<WatchRules>::isCountable(watch) && policies.has(watch->policy);
}

// One refused watch refuses the token, and a token without watches passes. The list also holds the
// watches of descendants, since each watch has a node in every ancestor.
bool isAdmitted(zcancel* token, WatchPolicies policies) {
  for (CancelNode* node : token->nodes) {
    if (!isAdmitted(node->watch, policies)) return false;
  }
  return true;
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zrtownershipref zrtCancelOwnership(const zcancel* token) {
  return referenceTo(token, kOps<TokenRules>);
}

zrtownershipref zrtCancelWatchOwnership(const zcancelwatch* watch) {
  return referenceTo(watch, kOps<WatchRules>);
}

const zrtownershipadapterv1* zrtCancelOwnershipAdapterV1(zrtownershipref reference) {
  zcancel* token = recognise<TokenRules>(reference);
  // There is no list of policies to judge watches by, so a token that has any is refused.
  return token && token->nodes.empty() ? &kPassiveAdapter<TokenRules> : nullptr;
}

const zrtownershipadapterv1* zrtCancelOwnershipAdapterV2(
    zrtownershipref reference, const zcancelwatchownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  WatchPolicies policies{list, count};
  zcancel* token = recognise<TokenRules>(reference);
  // The token is tested first because the walk over its nodes needs one that isn't null.
  return admitIf<TokenRules>(token && policies.isValid() && isAdmitted(token, policies),
                             preparation);
}

const zrtownershipadapterv1* zrtCancelWatchOwnershipAdapterV1(
    zrtownershipref reference, const zcancelwatchownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  WatchPolicies policies{list, count};
  return admitIf<WatchRules>(
      policies.isValid() && isAdmitted(recognise<WatchRules>(reference), policies), preparation);
}
