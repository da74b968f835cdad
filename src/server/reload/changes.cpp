/*
 * Decides how much of a running server a new configuration leaves usable. compareListeners() looks
 * only at the sockets, sameSettings() at everything including the hosts, and windowChanged() at
 * one custom member of an app. They keep no state and change neither server.
 */
#include "server/reload/changes.h"

#include "server/config/host_settings.h"
#include "server/config/listener.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

struct Endpoint {
  bool operator==(const Endpoint&) const = default;
  // Port 0 is excluded because two servers without TLS both have an empty endpoint, and these
  // would otherwise count as the same address.
  bool collidesWith(const Endpoint& other) const { return port != 0 && *this == other; }

  string_view address;
  uint16 port = 0;  // 0 where the server has no such endpoint, or none yet.
};

Endpoint plainEndpoint(const CVN_ServerInfo& server) {
  return {listenAddress(server), server.Port};
}

Endpoint tlsEndpoint(const CVN_ServerInfo& server) {
  return server.TLS ? Endpoint{tlsListenAddress(server), server.PortTLS} : Endpoint{};
}

// kHostSettings holds pointers to text members, so a setting added to that table is compared here
// as well.
bool sameHost(const CVN_HostInfo& left, const CVN_HostInfo& right) {
  auto same = [&](const HostSetting& each) { return sameText(left.*each.text, right.*each.text); };
  return left.Enabled == right.Enabled && std::ranges::all_of(kHostSettings, same) &&
         zrtValueEqualNullable(left.Custom, right.Custom);
}

}  // namespace

ListenerChange compareListeners(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  if (!running.Enabled || !wanted.Enabled ||
      classOf(running).transport != classOf(wanted).transport) {
    return ListenerChange::kElsewhere;
  }
  if (!changedListenerField(running, wanted)) return ListenerChange::kNone;
  // Each old endpoint is held against both new ones. From ports 80 and 443 to 8080 and 443 on the
  // same address, 443 collides and the result is kInPlace. To 8080 and 8443 it is kElsewhere.
  for (Endpoint taken : {plainEndpoint(running), tlsEndpoint(running)}) {
    if (taken.collidesWith(plainEndpoint(wanted)) || taken.collidesWith(tlsEndpoint(wanted))) {
      return ListenerChange::kInPlace;
    }
  }
  return ListenerChange::kElsewhere;
}

bool sameSettings(CVN_ServerInfo& running, CVN_ServerInfo& wanted) {
  // Hosts are compared pair by pair in their order, so moving one or adding one counts as a
  // change.
  return running.Enabled == wanted.Enabled && !changedListenerField(running, wanted) &&
         std::ranges::equal(hostsOf(running), hostsOf(wanted), sameHost) &&
         zrtValueEqualNullable(running.Custom, wanted.Custom);
}

bool windowChanged(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  return sameText(running.Class, "app") && sameText(wanted.Class, "app") &&
         !zrtValueEqualNullable(memberOf(running.Custom, "window"),
                                memberOf(wanted.Custom, "window"));
}

}  // namespace cvn
