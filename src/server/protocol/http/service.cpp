#include "server/protocol/http/service.h"

#include "server/config/fields.h"
#include "server/protocol/http/connection.h"

namespace cvn {
namespace {

using namespace zrt;

bool answersRequests(CVN_HostInfo& host) {
  ScriptRef script = retainScript(&host);
  return script && script->entries.RequestProc;
}

}  // namespace

bool HttpService::assemble(Generation& generation, Problem& problem) {
  CVN_ServerInfo& server = generation.server;
  Owned<HttpService> service(new (onHeap()) HttpService);
  if (!service || !service->spares_.resize(zrtNetEngineWorkerCount(server.Engine))) {
    return problem.outOfMemory();
  }
  std::span<CVN_HostInfo> hosts = hostsOf(server);
  if (std::none_of(hosts.begin(), hosts.end(), answersRequests)) {
    std::printf("[cvn] http server '%s' static-only mode\n", server.Name);
  }
  znetaddr address;
  if (!zrtNetAddrParse(&address, listenAddress(server), server.Port)) {
    return problem.set("http server '%s' addr parse failed", server.Name);
  }
  if (!service->virtualHosts.build(server, problem) || !service->readLimits(server, problem) ||
      !service->openSites(generation, problem) || !service->listen(server, address, problem)) {
    return false;
  }
  generation.setService(std::move(service));
  std::printf("[cvn] server '%s' http bound on %s:%u\n", server.Name, listenAddress(server),
              server.Port);
  return true;
}

bool HttpService::readLimits(const CVN_ServerInfo& server, Problem& problem) {
  bodyLimit = inputLimit = receiveLimit(server);
  if (!readLimit(server.Custom, "header_limit", headLimits.MaxHead, problem) ||
      !readLimit(server.Custom, "path_limit", pathLimit, problem) ||
      !readLimit(server.Custom, "body_limit", bodyLimit, problem) ||
      !readLimit(server.Custom, "idle_timeout", idleTimeout, problem)) {
    return false;
  }
  if (headLimits.MaxHead > inputLimit) {
    return problem.set("http server '%s' header_limit exceeds recv_limit", server.Name);
  }
  if (bodyLimit > inputLimit) {
    return problem.set("http server '%s' body_limit exceeds recv_limit", server.Name);
  }
  return true;
}

bool HttpService::openSites(Generation& generation, Problem& problem) {
  std::span<CVN_HostInfo> hosts = hostsOf(generation.server);
  if (!sites.resize(hosts.size()) || !secrets.collect(*generation.config)) {
    return problem.set("http static site cache allocation failed");
  }
  for (size_t i = 0; i < hosts.size(); ++i) {
    if (hosts[i].Enabled && !sites[i].open(hosts[i], problem)) return false;
  }
  return true;
}

bool HttpService::listen(CVN_ServerInfo& server, const znetaddr& address, Problem& problem) {
  slot = ListenerSlot::listen(server, address);
  if (!slot) {
    return problem.set("http server '%s' listen failed (port %u): %s", server.Name, server.Port,
                       describeError().text());
  }
  server.Port = server.PortBound = slot->port();
  return true;
}

bool HttpService::accept(znetstream* stream, Use use) {
  return new (onHeap()) HttpConnection(stream, std::move(use), *this) != nullptr;
}

}  // namespace cvn
