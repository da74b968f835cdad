#include "server/protocol/virtual_hosts.h"

#include "zrt/http/list.h"
#include "zrt/http/target.h"
#include "zrt/string.h"

namespace cvn {
namespace {

using namespace zrt;

// In the order of the aliases, where case plays no part.
bool precedes(std::string_view left, std::string_view right) {
  return zrtStrCaseCompare(strView(left), strView(right)) < 0;
}

}  // namespace

bool VirtualHosts::build(CVN_ServerInfo& server, Problem& problem) {
  std::span<CVN_HostInfo> hosts = hostsOf(server);
  hasDefault_ = hosts[0].Enabled;
  for (uint32 i = 0; i < hosts.size(); ++i) {
    if (!hosts[i].Enabled || isBlank(hosts[i].Host)) continue;
    http::Scanner list(hosts[i].Host);
    do {
      if (!add(list.takeWhile([](char c) { return c != ';'; }), hosts, i, problem)) return false;
    } while (list.take(';'));
  }
  return true;
}

bool VirtualHosts::add(std::string_view text, std::span<CVN_HostInfo> hosts, uint32 host,
                       Problem& problem) {
  cstr owner = hosts[host].Name;
  text = http::trimOws(text);
  if (text.empty()) return problem.set("virtual host '%s' contains empty domain alias", owner);
  zhttpauthority authority;
  if (!zrtHttpHostParse(strView(text), &authority) ||
      (authority.Flags & ZHTTP_AUTHORITY_HAS_PORT)) {
    return problem.set("host '%s' has invalid domain alias", owner);
  }
  std::string_view name = asText(authority.Host);
  if (const Alias* taken = find(name)) {
    return problem.set("duplicate virtual host alias '%.*s' (%s and %s)", int(name.size()),
                       name.data(), hosts[taken->host].Name, owner);
  }
  if (!aliases_.push({name, host})) {
    return problem.set("out of memory while building virtual host aliases");
  }
  Alias* last = &aliases_.back();
  std::rotate(std::ranges::upper_bound(aliases_.begin(), last, name, precedes, &Alias::name), last,
              aliases_.end());
  return true;
}

const VirtualHosts::Alias* VirtualHosts::find(std::string_view name) const {
  const Alias* found = std::ranges::lower_bound(aliases_, name, precedes, &Alias::name);
  return found != aliases_.end() && !precedes(name, found->name) ? found : nullptr;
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
  bool targetNamesHost =
      target.Form == ZHTTP_TARGET_ABSOLUTE || target.Form == ZHTTP_TARGET_AUTHORITY;
  if (field || targetNamesHost) {
    std::string_view name = asText(targetNamesHost ? target.Host.Host : authority.Host);
    if (name.empty()) return ZHTTP_STATUS_BAD_REQUEST;
    if (const Alias* alias = find(name)) {
      host = alias->host;
      return Verdict::pass();
    }
  }
  return hasDefault_ ? Verdict::pass() : ZHTTP_STATUS_NOT_FOUND;
}

}  // namespace cvn
