// Whose socket is at the other end of a connection that doesn't leave the machine.
#pragma once

#include <optional>

#include "zrt/net_addr.h"

namespace zrt::platform {

// Whether a program of this process's user holds the peer's end of a TCP connection, given both
// ends as this process sees them. Also true where the system has no way to tell. Null while it is
// short of descriptors or memory, which a stranger may have brought about.
std::optional<bool> isPeerOfSameUser(const znetaddr& own, const znetaddr& peer);

}  // namespace zrt::platform
