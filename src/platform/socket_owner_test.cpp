/*
 * Takes one loopback connection through its life and asks about its owner at each stage: open,
 * with no descriptor to be had, reset, and with another program's listener standing in for the
 * peer.
 */
#include "platform/socket_owner.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "platform/descriptor.h"
#include "testing/limit.h"
#include "testing/test.h"

namespace zrt::platform {
namespace {

TEST(SocketOwner, IsKnownOnlyWhileTheConnectionIs) {
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  auto* place = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  // Each call overwrites `address`, which `place` points to. So both binds come first, while the
  // port is still 0, and the connect goes to the listener, whose address was asked for last.
  auto addressOf = [&](const Descriptor& socket) {
    getsockname(socket.get(), place, &size);
    znetaddr result;
    zrtNetAddrLoopback(&result, ZNET_FAMILY_IPV4, ntohs(address.sin_port));
    return result;
  };
  auto open = [] { return Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)); };

  Descriptor listener = open(), other = open(), client = open();
  bind(other.get(), place, size), listen(other.get(), 1);
  bind(listener.get(), place, size), listen(listener.get(), 1);
  znetaddr own = addressOf(listener);
  connect(client.get(), place, size);
  znetaddr peer = addressOf(client);
  EXPECT_EQ(isPeerOfSameUser(own, peer), true);
  {
    test::Limit noDescriptors(RLIMIT_NOFILE, 0);
    EXPECT_EQ(isPeerOfSameUser(own, peer), std::nullopt);
  }
  // Lingering for 0 seconds makes close() reset the connection, so that it vanishes at once and
  // leaves no closing state to be found.
  linger reset{.l_onoff = 1, .l_linger = 0};
  setsockopt(client.get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
  client.close();
  EXPECT_EQ(isPeerOfSameUser(own, peer), false);
  EXPECT_EQ(isPeerOfSameUser(own, addressOf(other)), false) << "a program has taken over the port";
}

}  // namespace
}  // namespace zrt::platform
