// The sockets that callers watch on a port of the select backend.
//
// A watch asks how a socket is, not how it has changed, and ties it to no port. So watches stay out
// of the proactor. The port polls them together with the proactor's own descriptor, behind which a
// worker's streams, listeners and wakes go on as they do on any port.
#pragma once

#include "platform/poller.h"
#include "zrt/core/vector.h"
#include "zrt/net/socket.h"
#include "zrt/net_port.h"

namespace zrt::net {

class WatchTable {
 public:
  size_t size() const { return watches_.size(); }
  bool contains(const Socket* socket) const { return find(socket) != size(); }

  // Replaces an earlier watch of the socket. `events` is a set of znetpoll that is not empty.
  [[nodiscard]] bool watch(Socket* socket, uint64 id, uint32 events, ptr user);
  void unwatch(const Socket* socket);

  // For a table that is not empty. Waits until a watch is ready or `proactor` is readable, and
  // returns an error code.
  int poll(int proactor, uint64 timeout);
  // Reports what the poll has found, which is then watched no longer. Returns how many it wrote.
  size_t take(std::span<znetportevent> events);

 private:
  struct Watch {
    Socket* socket;
    uint64 id;
    ptr user;
  };

  // The size, if there is none.
  size_t find(const Socket* socket) const;
  void remove(size_t index);

  Vector<Watch> watches_;
  Vector<platform::Interest> interests_;  // One for each watch, and room for the proactor's.
};

}  // namespace zrt::net
