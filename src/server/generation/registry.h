// The servers of the process, as scripts find them, and the lock under which they change.
#pragma once

#include "server/config/config.h"
#include "zrt/core/lock.h"

namespace cvn::registry {

// The topology lock. It guards the registry and which generation each listener slot serves, so that
// several servers change in one step. It is held for a few pointer moves, never around a script.
zrt::Mutex& mutex();

// Every server of the configuration has a generation, and keeps it until close() has returned.
void open(Config& config);
// From here on nothing is found and no lease is given.
void close();

// How many leases scripts hold.
uint32 leases();

}  // namespace cvn::registry
