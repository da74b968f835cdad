// The ownership policies that callers hand in: checking them, and calling their procedures.
#pragma once

#include "zrt/core/error.h"
#include "zrt/core/ownership.h"

namespace zrt::async {

inline bool isComplete(const zrtownershipops* ops) { return ops && ops->Count && ops->Trace; }

template <class Policy>
bool hasOwnSize(const Policy* policy) {
  return policy && policy->size == sizeof(Policy);
}

// A plain callback runs inside a mutation scope. A phased one, as all of a policy are, opens its
// own where it needs them.
template <class Procedure, class... Arguments>
void callBack(bool phased, Procedure procedure, Arguments... arguments) {
  if (phased) return procedure(arguments...);
  MutationScope scope;
  procedure(arguments...);
}

// Calls a policy's Drop without a current error, and sets the caller's again afterwards.
template <class Drop, class Data>
void dropKeepingError(Drop drop, Data data) {
  zerror* kept = zrtTakeError();
  drop(data);
  zrtSetErrorTake(kept);
}

// Gives up one reference inside a mutation scope. True for the last.
[[nodiscard]] inline bool releaseScoped(RefCount& count) {
  MutationScope scope;
  return count.release();
}

}  // namespace zrt::async
