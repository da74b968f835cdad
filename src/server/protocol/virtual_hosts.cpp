/*
 * Turns the hosts' domain lists into one table from name to host index, then looks requests up in
 * it. build() must come first, and a failure ends it with the problem set. A disabled host adds no
 * names, so requests for it fall to the host at index 0 if that one is enabled, or else get a 404.
 */
#include "server/protocol/virtual_hosts.h"

#include "zrt/http/list.h"
#include "zrt/http/target.h"

namespace cvn {

using namespace zrt;

bool VirtualHosts::build(CVN_ServerInfo& server, Problem& problem) {
  std::span<CVN_HostInfo> hosts = hostsOf(server);
  hasDefault_ = hosts[0].Enabled;
  for (uint32 i = 0; i < hosts.size(); ++i) {
    if (!hosts[i].Enabled || isBlank(hosts[i].Host)) continue;
    auto addItem = [&](std::string_view item) { return add(item, hosts, i, problem); };
    if (!forEachDomain(hosts[i].Host, addItem)) return false;
  }
  return true;
}

bool VirtualHosts::add(std::string_view item, std::span<CVN_HostInfo> hosts, uint32 host,
                       Problem& problem) {
  cstr owner = hosts[host].Name;
  if (item.empty()) return problem.set("virtual host '%s' contains empty domain alias", owner);
  std::string_view name = domainIn(item);
  if (name.empty()) {
    return problem.set(
        "host '%s' has invalid domain alias '%.*s' (a bare name is wanted; ';' separates several)",
        owner, int(item.size()), item.data());
  }
  // The table holds the names of earlier hosts and of this one, so a name listed twice within one
  // host is refused too, with the same owner shown twice.
  if (const auto* taken = domains_.find(name)) {
    return problem.set("duplicate virtual host alias '%.*s' (%s and %s)", int(name.size()),
                       name.data(), hosts[taken->host].Name, owner);
  }
  return domains_.add(name, host) ||
         problem.set("out of memory while building virtual host aliases");
}

Verdict VirtualHosts::route(const zhttp1head& head, bool hostFieldRequired, zhttptarget& target,
                            uint32& host) const {
  host = 0;
  const zhttpfield* field;
  zhttpauthority authority{};
  if (!http::findUnique({head.Fields, head.FieldCount}, "Host", field) ||
      (field ? !http::parseHost(asText(field->Value), authority) : hostFieldRequired) ||
      !http::parseBrowserTarget(head, target)) {
    return ZHTTP_STATUS_BAD_REQUEST;
  }
  // A name in the target outranks the Host field: an absolute target that names a.example goes to
  // that host even if the field says b.example.
  bool targetNamesHost =
      target.Form == ZHTTP_TARGET_ABSOLUTE || target.Form == ZHTTP_TARGET_AUTHORITY;
  if (field || targetNamesHost) {
    std::string_view name = asText(targetNamesHost ? target.Host.Host : authority.Host);
    if (name.empty()) return ZHTTP_STATUS_BAD_REQUEST;
    if (const auto* domain = domains_.find(name)) {
      host = domain->host;
      return Verdict::pass();
    }
  }
  return hasDefault_ ? Verdict::pass() : ZHTTP_STATUS_NOT_FOUND;
}

}  // namespace cvn
