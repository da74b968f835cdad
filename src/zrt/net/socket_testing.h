// Loopback sockets for tests.
#pragma once

#include <string>

#include "testing/test.h"
#include "zrt/net.h"
#include "zrt/net/socket.h"

namespace zrt::test {

using namespace net;

inline znetaddr ipAddress(const char* text, uint16 port = 0) {
  znetaddr address{};
  EXPECT_TRUE(zrtNetAddrParse(&address, text, port));
  return address;
}

inline SocketPtr openSocket(znetsockettype type, uint32 flags = 0,
                            znetfamily family = ZNET_FAMILY_IPV4) {
  return SocketPtr(zrtNetSocketOpen(family, type, flags));
}

// A socket on a port of the system's choice. A stream socket listens.
struct BoundSocket {
  explicit BoundSocket(znetsockettype type, uint32 flags = 0, const char* host = "127.0.0.1",
                       int backlog = 64)
      : address(ipAddress(host)), socket(openSocket(type, flags, znetfamily(address.Family))) {
    EXPECT_TRUE(zrtNetSocketBind(get(), &address) && zrtNetSocketLocal(get(), &address) &&
                (type == ZNET_SOCKET_DGRAM || zrtNetSocketListen(get(), backlog)));
  }
  znetsocket get() const { return socket.get(); }

  znetaddr address;
  SocketPtr socket;
};

// The two ends of a connection. Both block.
struct SocketPair {
  SocketPair() : far(openSocket(ZNET_SOCKET_STREAM)) {
    BoundSocket listener(ZNET_SOCKET_STREAM);
    znetsocket accepted = nullptr;
    EXPECT_EQ(zrtNetSocketConnect(far.get(), &listener.address), ZNET_RESULT_OK);
    EXPECT_EQ(zrtNetSocketAccept(listener.get(), &accepted, nullptr), ZNET_RESULT_OK);
    near.reset(accepted);
  }

  SocketPtr near, far;
};

// A listener whose backlog is full, so that further connects hang until it accepts.
struct BusyListener : BoundSocket {
  BusyListener() : BoundSocket(ZNET_SOCKET_STREAM, 0, "127.0.0.1", 1) {
    for (SocketPtr& client : clients) {
      client = openSocket(ZNET_SOCKET_STREAM);
      EXPECT_EQ(zrtNetSocketConnect(client.get(), &address), ZNET_RESULT_OK);
    }
  }

  SocketPtr clients[2];
};

inline void sendText(const SocketPtr& socket, std::string_view text) {
  size_t sent;
  EXPECT_EQ(zrtNetSocketSend(socket.get(), text.data(), text.size(), &sent), ZNET_RESULT_OK);
  EXPECT_EQ(sent, text.size());
}

// Up to the end of the stream.
inline std::string receiveAll(const SocketPtr& socket) {
  std::string text;
  char piece[65536];
  for (size_t size; zrtNetSocketRecv(socket.get(), piece, sizeof piece, &size) == ZNET_RESULT_OK;) {
    text.append(piece, size);
  }
  return text;
}

inline znetspan spanOf(std::string_view text) {
  return {reinterpret_cast<cbytes>(text.data()), text.size()};
}

}  // namespace zrt::test
