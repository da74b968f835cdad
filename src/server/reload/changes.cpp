#include "server/reload/changes.h"

#include "server/config/fields.h"
#include "server/config/server_class.h"
#include "zrt/json.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

bool sameText(cstr left, cstr right) {
  return left && right ? string_view(left) == right : left == right;
}

struct Endpoint {
  bool operator==(const Endpoint&) const = default;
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

bool sameLimits(const CVN_ServerInfo& left, const CVN_ServerInfo& right) {
  return left.Backlog == right.Backlog && left.RecvLimit == right.RecvLimit;
}

bool sameHost(const CVN_HostInfo& left, const CVN_HostInfo& right) {
  using Host = CVN_HostInfo;
  for (cstr Host::*text :
       {&Host::Name, &Host::Host, &Host::Path, &Host::DevLang, &Host::DevFile, &Host::DevInc,
        &Host::DevLib, &Host::TlsCA, &Host::TlsCert, &Host::TlsKey}) {
    if (!sameText(left.*text, right.*text)) return false;
  }
  return left.Enabled == right.Enabled && zrtValueEqualNullable(left.Custom, right.Custom);
}

Owned<char> windowText(const CVN_ServerInfo& server) {
  const zvalue* window = memberOf(server.Custom, "window");
  return Owned<char>(window ? zrtJsonStringify(window, false, nullptr) : nullptr);
}

}  // namespace

ListenerChange compareListeners(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  if (!running.Enabled || !wanted.Enabled ||
      classOf(running).transport != classOf(wanted).transport) {
    return ListenerChange::kElsewhere;
  }
  if (sameText(running.Class, wanted.Class) && sameLimits(running, wanted) &&
      plainEndpoint(running) == plainEndpoint(wanted) &&
      tlsEndpoint(running) == tlsEndpoint(wanted)) {
    return ListenerChange::kNone;
  }
  for (Endpoint taken : {plainEndpoint(running), tlsEndpoint(running)}) {
    if (taken.collidesWith(plainEndpoint(wanted)) || taken.collidesWith(tlsEndpoint(wanted))) {
      return ListenerChange::kInPlace;
    }
  }
  return ListenerChange::kElsewhere;
}

cstr changedListenerField(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  if (!sameText(running.Class, wanted.Class)) return "class";
  if (running.TLS != wanted.TLS) return "tls";
  if (running.Backlog != wanted.Backlog) return "backlog";
  if (running.RecvLimit != wanted.RecvLimit) return "recv_limit";
  if (running.Port != wanted.Port) return "port";
  if (string_view(listenAddress(running)) != listenAddress(wanted)) return "ip";
  return running.PortTLS != wanted.PortTLS ? "port_tls" : "ip_tls";
}

bool sameSettings(CVN_ServerInfo& running, CVN_ServerInfo& wanted) {
  return sameText(running.Class, wanted.Class) && running.Enabled == wanted.Enabled &&
         sameText(running.IP, wanted.IP) && running.Port == wanted.Port &&
         tlsEndpoint(running) == tlsEndpoint(wanted) && sameLimits(running, wanted) &&
         std::ranges::equal(hostsOf(running), hostsOf(wanted), sameHost) &&
         zrtValueEqualNullable(running.Custom, wanted.Custom);
}

bool windowChanged(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  return sameText(running.Class, "app") && sameText(wanted.Class, "app") &&
         !sameText(windowText(running).get(), windowText(wanted).get());
}

}  // namespace cvn
