// The rules (core/participant.h) of shells and backings, on which those of handles and of certified
// objects build.
#pragma once

#include "zrt/core/participant.h"
#include "zrt/value/backing.h"
#include "zrt/value_ownership.h"

namespace zrt::value {

// Beyond the count, shells carry a claim token and a cleared flag, which neither BackingRules nor
// LifetimeRules define for themselves.
struct ShellRules : Participant<zvalue> {
  static RefCount& refs(zvalue& shell) { return shell.strong; }
  static const void* claimOf(zvalue& shell) { return shell.claim(); }
  static bool setClaim(zvalue& shell, const void* token);
  static bool isCleared(zvalue& shell) { return shell.flags & zvalue::kCleared; }
  static void clear(zvalue& shell);

  static bool isSteady(zvalue& shell) { return !(shell.flags & zvalue::kFinalizing); }
  // An immortal shell answers SIZE_MAX and not its stored count, which `releaseShell` leaves
  // untouched for such shells.
  static size_t count(zvalue& shell) {
    return shell.flags & zvalue::kImmortal ? SIZE_MAX : shell.strong.value();
  }
  static bool trace(zvalue& shell, Edges edges);
  // Whatever makes a retain fail also refuses the hold, such as a value that has been cleared.
  static bool hold(zvalue& shell) { return zrtValueRetain(&shell); }
  static void drop(zvalue* shell) { zrtValueRelease(shell); }
};

struct BackingRules : Participant<Backing> {
  static RefCount& refs(Backing& backing) { return backing.count; }
  static void clear(Backing& backing);

  static bool isSteady(Backing& backing) { return !backing.finalizing; }
  static bool trace(Backing& backing, Edges edges);
  // `holds` rises only once a reference was won, so a failed `tryRetain` leaves it as it was. The
  // increment yields the new number: a first hold turns 0 into 1, which is true.
  static bool hold(Backing& backing) { return backing.count.tryRetain() && ++backing.holds; }
  static void drop(Backing* backing);
};

struct LifetimeRules : Participant<Lifetime> {
  static RefCount& refs(Lifetime& lifetime) { return lifetime.count; }
  static bool trace(Lifetime& lifetime, Edges edges);
  static void drop(Lifetime* lifetime);
};

}  // namespace zrt::value
