// Listening in two steps, for an owner who must know that it has the port before it can serve.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/tls_listener.h"

namespace zrt::tls {

using ListenerPtr = Handle<ztlslistener, zrtTlsListenerDestroy>;

// As zrtTlsListenerStart, but clients wait in the system's backlog until startAccepting(). It may
// also be closed without that.
ztlslistener* listenLater(znetengine* engine, const ztlslistenerconfig* config,
                          const ztlslistenerevents* events, const ztlsstreamevents* streamEvents,
                          ptr data);
// From any thread. It cannot fail.
void startAccepting(ztlslistener* listener);

}  // namespace zrt::tls
