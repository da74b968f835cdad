/*
 * Asks the kernel's socket diagnostics, over a netlink socket opened for each query, who owns the
 * other end of a local TCP connection. One question goes out and one answer comes back per lookup.
 * The peer's socket is looked up first, and this process's own only if that finds nothing.
 */
#include "platform/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/descriptor.h"
#include "platform/system_error.h"

namespace zrt::platform {
namespace {

template <class Body>
struct Message {
  nlmsghdr head;
  Body body;
};

// Where there is no such connection, the system may find a listener for it.
bool findSocket(const Descriptor& system, const znetaddr& local, const znetaddr& remote,
                inet_diag_msg* found) {
  Message<inet_diag_req_v2> question{};
  question.head = {.nlmsg_len = sizeof question,
                   .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                   .nlmsg_flags = NLM_F_REQUEST};
  question.body.sdiag_family = local.Family == ZNET_FAMILY_IPV4 ? AF_INET : AF_INET6;
  question.body.sdiag_protocol = IPPROTO_TCP;
  // One bit per TCP state, so that a socket is found whatever state it is in.
  question.body.idiag_states = ~0u;
  inet_diag_sockid& id = question.body.id;
  id.idiag_sport = htons(local.Port);
  id.idiag_dport = htons(remote.Port);
  std::ranges::copy(local.Address, reinterpret_cast<uint8*>(id.idiag_src));
  std::ranges::copy(remote.Address, reinterpret_cast<uint8*>(id.idiag_dst));
  // Without a cookie the system matches by addresses and ports alone.
  std::ranges::fill(id.idiag_cookie, INET_DIAG_NOCOOKIE);

  // The system has answered when send() returns.
  Message<inet_diag_msg> answer{};
  if (send(system.get(), &question, sizeof question, 0) < 0 ||
      recv(system.get(), &answer, sizeof answer, MSG_DONTWAIT) < 0) {
    return false;
  }
  *found = answer.body;
  // A failed lookup is answered with a message of another type, and `found` then holds nothing of
  // use.
  return answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
}

}  // namespace

// A socket that its program has closed has no inode, and seems to be root's.
std::optional<bool> isPeerOfSameUser(const znetaddr& own, const znetaddr& peer) {
  Descriptor system(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!system && isShortage(errno)) return std::nullopt;
  if (!system) return true;
  inet_diag_msg socket;
  // The ends are swapped, because the peer's socket has the peer's address as its local one.
  if (findSocket(system, peer, own, &socket)) {
    // A listener here means that the connection itself is gone, so its owner says nothing about
    // the peer.
    return socket.idiag_state != TCP_LISTEN && socket.idiag_inode && socket.idiag_uid == geteuid();
  }
  // If our own end can be found, lookups work and the peer's socket is really gone: false. If
  // neither is found, the system can't tell: true.
  return !findSocket(system, own, peer, &socket);
}

}  // namespace zrt::platform
