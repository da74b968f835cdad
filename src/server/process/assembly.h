// From a server's records to a generation that is ready to be published, when the process starts.
//
// Here each script runs its ServiceInit as soon as it is compiled, and no listener exists yet. A
// reload (reload/candidate.h) takes the same steps in another order: it must not run a script
// before all that can fail is done.
#pragma once

#include "server/generation/generation.h"

namespace cvn {

// Loads and initialises the scripts, builds the class's state and binds its listener. Prints and
// says why not; the generation is then only good for retiring.
bool assemble(Generation& generation, Problem& problem);

}  // namespace cvn
