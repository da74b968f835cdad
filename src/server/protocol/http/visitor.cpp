#include "server/protocol/http/visitor.h"

#include "platform/socket_owner.h"
#include "server/config/server_class.h"
#include "server/listener/client_log.h"
#include "zrt/core/ascii.h"
#include "zrt/http/target.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

string_view valueOf(const zhttp1head& head, cstr name) {
  const zhttpfield* field = zrtHttp1Field(&head, strView(name));
  return field ? asText(field->Value) : "";
}

// A site can lead only a domain of its own here, and that has a dot.
bool isOwnName(string_view value, const VirtualHosts& hosts) {
  zhttpauthority parsed;
  if (!http::parseHost(value, parsed)) return false;
  string_view name = asText(parsed.Host);
  return name.find('.') == name.npos || zrtHttpIpv4Valid(parsed.Host) || hosts.claims(name);
}

// Every browser says for which page it asks, wherever that may matter. For a page that wants to
// send no Referer, the origin of a form is "null". Another site may have a link that leads here,
// but not show a page of the app in its own, where the user would click on it unawares.
bool isOwnPage(const zhttp1head& head, string_view origin, string_view host) {
  string_view relation = valueOf(head, "Sec-Fetch-Site");
  if (relation == "same-origin") return true;
  bool isForeign = relation == "cross-site" || relation == "same-site";
  if (isForeign && valueOf(head, "Sec-Fetch-Dest") != "document") return false;
  zstrview site;
  return origin.empty() || (zrtStrCut(strView(origin), strView("://"), nullptr, &site) &&
                            ascii::equalFold(asText(site), host));
}

}  // namespace

Visitor visitorOf(const CVN_ServerInfo& server, const Transport& transport) {
  if (!classOf(server).local) return Visitor::kAnybody;
  znetaddr own, peer;
  cstr endpoint = transport.stream().tls ? tlsListenAddress(server) : listenAddress(server);
  if (!zrtNetAddrParse(&own, endpoint, 0) || !zrtNetAddrIsLoopback(&own)) return Visitor::kAnybody;
  if (!zrtNetStreamLocal(&transport.wire(), &own) ||
      !zrtNetStreamRemote(&transport.wire(), &peer)) {
    return Visitor::kStranger;
  }
  std::optional<bool> isOwner = platform::isPeerOfSameUser(own, peer);
  if (!isOwner) return Visitor::kUnknown;
  return *isOwner ? Visitor::kOwner : Visitor::kStranger;
}

bool welcomes(const CVN_ServerInfo& server, const VirtualHosts& hosts, Visitor visitor,
              const zhttp1head& head) {
  if (visitor == Visitor::kAnybody) return true;
  string_view host = valueOf(head, "Host"), origin = valueOf(head, "Origin"), stranger;
  if (visitor == Visitor::kStranger) {
    stranger = "another user of this machine";
  } else if (visitor == Visitor::kUnknown) {
    stranger = "somebody unknown while descriptors are short";
  } else if (!isOwnName(host, hosts)) {
    stranger = host;
  } else if (!isOwnPage(head, origin, host)) {
    stranger = origin.empty() ? "a page of another site" : origin;
  }
  if (!stranger.empty()) logStranger(server.Name, stranger);
  return stranger.empty();
}

}  // namespace cvn
