// From a server's records to a generation that is ready to be published.
#pragma once

#include "server/generation/generation.h"

namespace cvn {

// Loads and initialises the scripts, builds the class's state and binds its listener. Prints why
// not; the generation is then only good for retiring.
bool assemble(Generation& generation);

}  // namespace cvn
