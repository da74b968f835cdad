// Listening in two steps, for an owner who must know that it has the port before it can serve.
#pragma once

#include "zrt/tcp.h"

namespace zrt::net {

// These set the error of what they refuse.
[[nodiscard]] bool checkListeningEngine(const znetengine* engine);
[[nodiscard]] bool checkListenConfig(const znetlistenconfig& config);

// As zrtNetListen, but clients wait in the system's backlog until startAccepting(). It may also be
// closed without that.
znetlistener* listenLater(znetengine* engine, const znetlistenconfig* config,
                          const znetlistenerevents* events, const znetstreamevents* streamEvents,
                          ptr data);
// From any thread. It cannot fail.
void startAccepting(znetlistener* listener);

}  // namespace zrt::net
