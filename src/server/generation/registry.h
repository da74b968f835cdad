// The servers of the process, as scripts find them, and the lock under which they change.
#pragma once

#include "server/config/config.h"
#include "server/config/problem.h"
#include "server/generation/holders.h"
#include "zrt/core/lock.h"

namespace cvn {

using Lease = zrt::Handle<CVN_ServerInfo, cvnServerRelease>;

struct Topology {
  // Null if there is none.
  Generation* find(std::string_view name) const;

  zrt::Vector<GenerationRef> servers;  // In the order of the configuration.
  ConfigRef config;                    // The newest that any of them came from.
};

namespace registry {

// The topology lock. It guards the registry and which generation each listener slot serves, so that
// several servers change in one step. It is held for a few pointer moves, never around a script.
zrt::Mutex& mutex();

// One thread at a time changes the topology: the main thread, and between the start and the stop
// the reload thread. That one may read it without the lock.
const Topology& topology();
// The result is to be dropped after the lock.
[[nodiscard]] Topology replace(Topology next) REQUIRES(mutex());

// From here on nothing is found and no lease is given.
void close();

// How many leases scripts hold.
uint32 leases();
// Who may be holding them, as "a.c or b.c".
Problem leasedScripts();

}  // namespace registry
}  // namespace cvn
