// A listener slot stands between a server's listening sockets and the generation that serves them.
//
// The listeners know only their slot, and each connection asks the slot whose it is. So the sockets
// can pass from one generation to the next without closing, and no waiting client is lost.
#pragma once

#include <atomic>

#include "server/generation/registry.h"
#include "server/listener/transport.h"
#include "zrt/tls/identity.h"
#include "zrt/tls/stream/listener.h"
#include "zrt/udp.h"

namespace cvn {

class ListenerSlot;
void closeSlot(ListenerSlot* slot);
void releaseSlot(ListenerSlot* slot);
// Dropping this one stops the listening.
using SlotPtr = zrt::Handle<ListenerSlot, closeSlot>;
// Keeps only the record.
using SlotRef = zrt::Handle<ListenerSlot, releaseSlot>;

// A new connection, the generation that is to serve it, and the slot that it came through.
struct Arrival {
  zrt::Owned<Transport> transport;
  Use use;
  SlotRef slot;
};

inline size_t receiveLimit(const CVN_ServerInfo& server) {
  return server.RecvLimit ? server.RecvLimit : 1 << 20;
}

class ListenerSlot {
 public:
  static SlotPtr create() { return SlotPtr(new (zrt::onHeap()) ListenerSlot); }
  // From the data of a socket's callback.
  static ListenerSlot& of(ptr data) { return *static_cast<ListenerSlot*>(data); }
  SlotRef retain();

  // A dropped slot's addresses are free only when the workers have closed its sockets. Waits for
  // that, but not for ever: a worker may be waiting for the caller.
  static void awaitClosings();

  // Binds and listens with the server's settings, or sets the current error. Clients wait in the
  // backlog until the slot is first handed to a generation.
  [[nodiscard]] bool listen(const CVN_ServerInfo& server, const znetaddr& address);
  [[nodiscard]] bool listenWithTls(const CVN_ServerInfo& server, const znetaddr& address);
  // The same for datagrams, which are dropped until then.
  [[nodiscard]] bool bind(const CVN_ServerInfo& server, const znetaddr& address);

  // That of listen().
  uint16 port() const;
  // False once a socket has failed, or a script has closed it.
  bool intact() const;

  // The generation, which may be null, must not be retired while the slot is its own; connections
  // that it has by then stay with it.
  void handTo(Generation* generation) REQUIRES(registry::mutex());

  // ---- From any thread ----

  bool isServedBy(const Generation* generation) const { return generation_ == generation; }
  // Of the generation that serves it now, or null.
  Use use();
  // Gives a connection to that generation, on the transport's worker. False if it was not taken.
  bool deliver(zrt::Owned<Transport> transport);

 private:
  friend void closeSlot(ListenerSlot*);
  friend void releaseSlot(ListenerSlot*);

  static znetlistenconfig listenConfig(const CVN_ServerInfo& server, const znetaddr& address);
  // A reference that also counts among `sockets_`, as the owner's does.
  static void releaseForSocket(ListenerSlot* slot);
  zrt::Handle<ListenerSlot, releaseForSocket> retainForSocket();
  bool chooseIdentity(std::string_view serverName, ztlsserverchoice& choice);

  zrt::Handle<znetlistener, zrtNetListenerDestroy> listener_;
  zrt::tls::ListenerPtr tlsListener_;
  zrt::Handle<znetudp, zrtNetUdpDestroy> datagrams_;
  std::atomic<Generation*> generation_;
  // Each worker's last. A session only borrows its choice at first, and a refresh may come between.
  zrt::Vector<zrt::tls::IdentityPtr> chosen_;
  zrt::RefCount references_;  // The owner's, each socket's and each connection's.
  zrt::RefCount sockets_;     // Those that have yet to close, and one for the owner.
};

}  // namespace cvn
