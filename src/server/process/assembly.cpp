#include "server/process/assembly.h"

#include "server/config/server_class.h"
#include "server/protocol/assembly.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {
namespace {

bool startScript(CVN_HostInfo& host, const ServerClass& kind) {
  if (!host.Enabled || (!hasScript(host) && kind.servesFiles)) return true;
  if (!hasScript(host)) {
    std::printf("[cvn] server '%s' host '%s' class %s requires devfile\n", host.Server->Name,
                host.Name, host.Server->Class);
    return false;
  }
  ScriptRef script = loadScript(&host);
  if (!script) return false;
  script->initialize();
  publishScript(&host, std::move(script));
  return true;
}

bool startScripts(std::span<CVN_HostInfo> hosts, const ServerClass& kind) {
  for (size_t i = 0; i < hosts.size(); ++i) {
    if (startScript(hosts[i], kind)) continue;
    while (i-- > 0) {
      if (ScriptRef script = retainScript(&hosts[i])) script->finish();
    }
    return false;
  }
  return true;
}

}  // namespace

bool assemble(Generation& generation) {
  CVN_ServerInfo& server = generation.server;
  if (!server.Enabled) {
    server.State = server.DefaultHost->State = CVN_RUN_STOPPED;
    std::printf("[cvn] server '%s' disabled, skipped\n", server.Name);
    return true;
  }
  const ServerClass& kind = classOf(server);
  Problem problem;
  // Checked ahead of the service, so that no script has run for a server that can't start.
  if (kind.routesHosts && !VirtualHosts().build(server, problem)) {
    std::printf("[cvn] server '%s' virtual host config invalid: %s\n", server.Name, problem.text());
    return false;
  }
  if (!startScripts(servingHostsOf(server), kind)) return false;
  if (isCustom(server)) {
    std::printf("[cvn] server '%s' custom ready (manual assembly)\n", server.Name);
    return true;
  }
  if (assembleService(generation, Sockets::kBind, problem)) return true;
  std::printf("[cvn] %s\n", problem.text());
  return false;
}

}  // namespace cvn
