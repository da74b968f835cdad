// Errors for a collector.
#include "zrt/core/participant.h"

namespace zrt {
namespace {

struct ErrorRules : ImmutableParticipant<zerror> {
  static bool isStatic(zerror& error) { return refs(error).value() == RefCount::kImmortal; }

  // The cause is the only edge. It goes through zrtErrorOwnership, so a static cause is passed on
  // as an empty reference, and an error without a cause reports none.
  static bool trace(zerror& error, Edges edges) {
    const zerror* cause = zrtErrorCause(&error);
    return !cause || edges(zrtErrorOwnership(cause));
  }
  static bool hold(zerror& error) { return zrtErrorRef(&error); }
  static void drop(zerror* error) { zrtErrorFree(error); }
};

}  // namespace
}  // namespace zrt

using namespace zrt;

zrtownershipref zrtErrorOwnership(const zerror* error) {
  // An immortal count never falls to zero, so a collector has nothing to track here.
  if (error && ErrorRules::isStatic(Hooks<ErrorRules>::of(error))) return {};
  return referenceTo(error, kOps<ErrorRules>);
}

const zrtownershipadapterv1* zrtErrorOwnershipAdapterV1(zrtownershipref reference) {
  zerror* error = recognise<ErrorRules>(reference);
  return error && !ErrorRules::isStatic(*error) ? &kPassiveAdapter<ErrorRules> : nullptr;
}
