#include "server/process/assembly.h"

#include "server/config/server_class.h"
#include "server/protocol/drivers.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {
namespace {

zrt::Failed print(const Problem& problem) {
  std::printf("[cvn] %s\n", problem.text());
  return {};
}

bool startScript(CVN_HostInfo& host, Problem& problem) {
  if (!needsScript(host)) return true;
  if (!hasScript(host)) {
    problem.set("server '%s' host '%s' class %s requires devfile", host.Server->Name, host.Name,
                host.Server->Class);
    return print(problem);
  }
  ScriptRef script = loadScript(&host, readAppFile(host.DevFile), problem);
  if (!script) return false;
  bool serves = script->initialize(problem);
  publishScript(&host, std::move(script));  // In any case, so that its generation ends it.
  if (serves) return true;
  problem.inServer(host.Server->Name);
  return print(problem);
}

}  // namespace

bool assemble(Generation& generation, Problem& problem) {
  CVN_ServerInfo& server = generation.server;
  if (!server.Enabled) {
    server.State = server.DefaultHost->State = CVN_RUN_STOPPED;
    std::printf("[cvn] server '%s' disabled, skipped\n", server.Name);
    return true;
  }
  const ServerClass& kind = classOf(server);
  // Checked ahead of the service, so that no script has run for a server that can't start.
  if (kind.routesHosts && !VirtualHosts().build(server, problem)) {
    std::printf("[cvn] server '%s' virtual host config invalid: %s\n", server.Name, problem.text());
    return false;
  }
  auto starts = [&](CVN_HostInfo& host) { return startScript(host, problem); };
  if (!std::ranges::all_of(servingHostsOf(server), starts)) return false;
  if (isCustom(server)) {
    std::printf("[cvn] server '%s' custom ready (manual assembly)\n", server.Name);
    return true;
  }
  if (assembleService(generation, Sockets::kBind, problem)) return true;
  problem.inServer(server.Name);
  return print(problem);
}

}  // namespace cvn
