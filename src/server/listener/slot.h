// A listener slot stands between a listening socket and the generation that serves it.
//
// The listener knows only its slot, and each connection asks the slot whose it is. So a socket can
// pass from one generation to the next without closing, and no waiting client is lost.
#pragma once

#include "cvnbase.h"
#include "server/generation/holders.h"
#include "zrt/core/ownership.h"
#include "zrt/tcp.h"

namespace cvn {

class ListenerSlot;
// Stops the listening. The slot itself lasts until its listener has closed.
void closeSlot(ListenerSlot* slot);
using SlotPtr = zrt::Handle<ListenerSlot, closeSlot>;

inline size_t receiveLimit(const CVN_ServerInfo& server) {
  return server.RecvLimit ? server.RecvLimit : 1 << 20;
}

class ListenerSlot {
 public:
  // Binds and listens with the server's settings, or sets the current error. Connections are
  // refused until the slot is handed to a generation.
  static SlotPtr listen(const CVN_ServerInfo& server, const znetaddr& address);

  uint16 port() const;
  // False once the listener has failed.
  bool intact() const { return zrtNetListenerState(listener_.get()) == ZNET_LISTENER_OPEN; }

  // Under the topology lock. The generation must not be retired while the slot is its own;
  // connections that it has by then stay with it.
  void handTo(Generation* generation) { generation_ = generation; }

 private:
  friend void closeSlot(ListenerSlot*);

  bool accept(znetstream* stream);
  void release();

  zrt::Handle<znetlistener, zrtNetListenerDestroy> listener_;
  Generation* generation_ = nullptr;
  zrt::RefCount references_{2};  // The owner's and the listener's.
};

}  // namespace cvn
