// Giving a generation whose scripts are loaded the service of its class, and its sockets.
#pragma once

#include "server/generation/generation.h"

namespace cvn {

enum class Sockets { kBind, kInherit };  // kInherit: it is to get its predecessor's slot.

// For any class but "custom". Prints what it has built.
[[nodiscard]] bool assembleService(Generation& generation, Sockets sockets, Problem& problem);

// Gives a server that asks for any port the one that a server of its name was given before, if
// there was one. Like assembleService, for one thread at a time.
void recallPort(CVN_ServerInfo& server);

}  // namespace cvn
