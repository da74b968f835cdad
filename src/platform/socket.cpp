#include "platform/socket.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include "platform/posix.h"
#include "platform/socket_address.h"

namespace zrt::platform {
namespace {

struct OptionName {
  int level;
  int name;
};

OptionName nameOf(SocketOption option, znetfamily family) {
  auto ip = [&](int v4, int v6) {
    return family == ZNET_FAMILY_IPV4 ? OptionName{IPPROTO_IP, v4} : OptionName{IPPROTO_IPV6, v6};
  };
  using enum SocketOption;
  // clang-format off
  switch (option) {
    case kReuseAddress:        return {SOL_SOCKET, SO_REUSEADDR};
    case kReusePort:           return {SOL_SOCKET, SO_REUSEPORT};
    case kNoDelay:             return {IPPROTO_TCP, TCP_NODELAY};
    case kAcknowledgeNow:      return {IPPROTO_TCP, TCP_QUICKACK};
    case kKeepAlive:           return {SOL_SOCKET, SO_KEEPALIVE};
    case kBroadcast:           return {SOL_SOCKET, SO_BROADCAST};
    case kIPv6Only:            return {IPPROTO_IPV6, IPV6_V6ONLY};
    case kReceiveBuffer:       return {SOL_SOCKET, SO_RCVBUF};
    case kSendBuffer:          return {SOL_SOCKET, SO_SNDBUF};
    case kLinger:              return {SOL_SOCKET, SO_LINGER};
    case kHopLimit:            return ip(IP_TTL, IPV6_UNICAST_HOPS);
    case kTrafficClass:        return ip(IP_TOS, IPV6_TCLASS);
    case kPathMtuMode:         return ip(IP_MTU_DISCOVER, IPV6_MTU_DISCOVER);
    case kPathMtu:             return ip(IP_MTU, IPV6_MTU);
    case kError:               return {SOL_SOCKET, SO_ERROR};
    case kMulticastLoop:       return ip(IP_MULTICAST_LOOP, IPV6_MULTICAST_LOOP);
    case kMulticastHopLimit:   return ip(IP_MULTICAST_TTL, IPV6_MULTICAST_HOPS);
    case kMulticastInterface:  return ip(IP_MULTICAST_IF, IPV6_MULTICAST_IF);
    case kReceivePacketInfo:   return ip(IP_PKTINFO, IPV6_RECVPKTINFO);
    case kReceiveHopLimit:     return ip(IP_RECVTTL, IPV6_RECVHOPLIMIT);
    case kReceiveTrafficClass: return ip(IP_RECVTOS, IPV6_RECVTCLASS);
    case kReceiveSegments:     return {IPPROTO_UDP, UDP_GRO};
    case kSendSegments:        return {IPPROTO_UDP, UDP_SEGMENT};
    case kReceiveErrors:       return ip(IP_RECVERR, IPV6_RECVERR);
  }
  // clang-format on
  __builtin_unreachable();
}

// By znetpmtumode. IPv6 has the same numbers.
constexpr int kPathMtuModes[] = {IP_PMTUDISC_WANT, IP_PMTUDISC_DO, IP_PMTUDISC_DONT,
                                 IP_PMTUDISC_PROBE};

// What a dual-stack socket exchanges with IPv4 peers follows the IPv4 options.
bool isNeededTwice(SocketOption option) {
  using enum SocketOption;
  return option == kHopLimit || option == kTrafficClass || option == kPathMtuMode ||
         option == kReceiveHopLimit || option == kReceiveTrafficClass || option == kReceiveErrors;
}

int set(int socket, OptionName option, const auto& value) {
  return errorOf(setsockopt(socket, option.level, option.name, &value, sizeof value));
}

int get(int socket, OptionName option, auto* value) {
  socklen_t size = sizeof *value;
  return errorOf(getsockopt(socket, option.level, option.name, value, &size));
}

int openFlags(bool nonBlocking) { return SOCK_CLOEXEC | (nonBlocking ? SOCK_NONBLOCK : 0); }

// Calls bind or connect.
int callWithAddress(auto call, int socket, const znetaddr& address) {
  sockaddr_in6 native;
  socklen_t size = toNative(address, &native);
  return errorOf(retry([&] { return call(socket, reinterpret_cast<sockaddr*>(&native), size); }));
}

// Those of `events` that hold now, and any error or hang-up.
short stateOf(int socket, short events) {
  pollfd query{socket, events};
  retry([&] { return poll(&query, 1, 0); });
  return query.revents;
}

}  // namespace

int openSocket(znetfamily family, znetsockettype type, bool nonBlocking, Descriptor* result) {
  bool v6 = family == ZNET_FAMILY_IPV6, stream = type == ZNET_SOCKET_STREAM;
  int kind = (stream ? SOCK_STREAM : SOCK_DGRAM) | openFlags(nonBlocking);
  int number = socket(v6 ? AF_INET6 : AF_INET, kind, 0);
  if (number < 0) return errno;
  *result = Descriptor(number);
  if (!stream) {  // Old systems lack these, which is no reason to go without a socket.
    set(number, {IPPROTO_IP, IP_MULTICAST_ALL}, 0);
    if (v6) set(number, {IPPROTO_IPV6, IPV6_MULTICAST_ALL}, 0);
  }
  return v6 ? setOption(number, family, SocketOption::kIPv6Only, 1) : 0;
}

int setNonBlocking(int socket, bool enabled) {
  int value = enabled;
  return errorOf(ioctl(socket, FIONBIO, &value));
}

int bindSocket(int socket, const znetaddr& address) {
  return callWithAddress(bind, socket, address);
}

int listenOnSocket(int socket, int backlog) { return errorOf(listen(socket, backlog)); }

int acceptSocket(int listener, bool nonBlocking, Descriptor* client, znetaddr* remote) {
  sockaddr_in6 native{};
  socklen_t size = sizeof native;
  int number = retry([&] {
    return accept4(listener, reinterpret_cast<sockaddr*>(&native), &size, openFlags(nonBlocking));
  });
  if (number < 0) return errno;
  *client = Descriptor(number);
  *remote = fromNative(&native);
  return 0;
}

int connectSocket(int socket, const znetaddr& remote) {
  int error = callWithAddress(connect, socket, remote);
  return error == EISCONN ? 0 : error;
}

int queryConnect(int socket, int* outcome) {
  // The pending error reads as 0 also while the connect goes on, and once somebody has taken it.
  short state = stateOf(socket, POLLOUT);
  *outcome = EINPROGRESS;
  if (state == 0) return 0;
  if (int error = get(socket, {SOL_SOCKET, SO_ERROR}, outcome)) return error;
  if (*outcome == 0 && (state & POLLHUP)) *outcome = ENOTCONN;
  return 0;
}

int shutDownSocket(int socket, znetshutdown direction) {
  constexpr int kDirections[] = {SHUT_RD, SHUT_WR, SHUT_RDWR};
  return errorOf(shutdown(socket, kDirections[direction - ZNET_SHUTDOWN_READ]));
}

int socketAddress(int socket, bool remote, znetaddr* address) {
  sockaddr_in6 native{};
  socklen_t size = sizeof native;
  auto query = remote ? getpeername : getsockname;
  if (query(socket, reinterpret_cast<sockaddr*>(&native), &size) != 0) return errno;
  *address = fromNative(&native);
  return 0;
}

int readableBytes(int socket, size_t* size) {
  int count;
  if (ioctl(socket, FIONREAD, &count) != 0) return errno;
  *size = count;
  return 0;
}

size_t undeliveredBytes(int socket) {
  int count;
  return ioctl(socket, SIOCOUTQ, &count) == 0 ? count : 0;
}

bool isReadable(int socket) { return stateOf(socket, POLLIN) != 0; }

int setOption(int socket, znetfamily family, SocketOption option, int value) {
  using enum SocketOption;
  OptionName name = nameOf(option, family);
  if (option == kLinger) return set(socket, name, linger{value >= 0, std::max(value, 0)});
  if (option == kPathMtuMode) value = kPathMtuModes[value];
  if (family == ZNET_FAMILY_IPV6 && isNeededTwice(option)) {
    set(socket, nameOf(option, ZNET_FAMILY_IPV4), value);
  }
  return set(socket, name, value);
}

int getOption(int socket, znetfamily family, SocketOption option, int* value) {
  OptionName name = nameOf(option, family);
  if (option == SocketOption::kLinger) {
    linger setting{};
    int error = get(socket, name, &setting);
    *value = setting.l_onoff ? setting.l_linger : -1;
    return error;
  }
  *value = 0;
  int error = get(socket, name, value);
  if (option == SocketOption::kPathMtuMode) {
    const int* mode = std::find(std::begin(kPathMtuModes), std::end(kPathMtuModes), *value);
    *value = mode == std::end(kPathMtuModes) ? -1 : mode - kPathMtuModes;
  }
  return error;
}

int setMembership(int socket, const znetaddr& group, const znetaddr& interface, bool member) {
  if (group.Family == ZNET_FAMILY_IPV4) {
    ip_mreq request;
    std::memcpy(&request.imr_multiaddr, group.Address, sizeof(in_addr));
    std::memcpy(&request.imr_interface, interface.Address, sizeof(in_addr));
    return set(socket, {IPPROTO_IP, member ? IP_ADD_MEMBERSHIP : IP_DROP_MEMBERSHIP}, request);
  }
  ipv6_mreq request{.ipv6mr_interface = interface.Scope};
  std::memcpy(&request.ipv6mr_multiaddr, group.Address, sizeof(in6_addr));
  return set(socket, {IPPROTO_IPV6, member ? IPV6_JOIN_GROUP : IPV6_LEAVE_GROUP}, request);
}

}  // namespace zrt::platform
