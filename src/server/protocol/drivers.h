// The drivers, one for each class of server but "custom": what gives a generation whose scripts are
// loaded its service and its sockets.
#pragma once

#include "server/generation/generation.h"

namespace cvn {

enum class Sockets { kBind, kInherit };  // kInherit: it is to get its predecessor's slot.

// Prints what it has built.
[[nodiscard]] bool assembleService(Generation& generation, Sockets sockets, Problem& problem);

// Gives a server that asks for any port the one that a server of its name was given before, if
// there was one. Like assembleService, for one thread at a time.
void recallPort(CVN_ServerInfo& server);

}  // namespace cvn
