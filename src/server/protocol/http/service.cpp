/*
 * Sets up an HTTP server and wraps each arrival in an HttpConnection. HttpService::prepare() makes
 * the desks, builds the index of virtual hosts, reads the limits and opens a site for each enabled
 * host. It stops at the first failure, whose reason is then in `problem`.
 */
#include "server/protocol/http/service.h"

#include "server/config/fields.h"
#include "server/protocol/http/connection.h"

namespace cvn {
namespace {

using namespace zrt;

// A RequestProc that is misspelt or static guards nothing, so its script is named.
void announceStaticHosts(CVN_ServerInfo& server) {
  bool scripted = false;
  for (CVN_HostInfo& host : hostsOf(server)) {
    ScriptRef script = retainScript(&host);
    // A script without a RequestProc counts here as well, so the general message below appears
    // only if no host has a script.
    scripted |= script != nullptr;
    if (!script || script->entries.RequestProc) continue;
    std::printf(
        "[cvn] http server '%s' static-only mode for host '%s': %s answers no requests, as it "
        "exports no RequestProc\n",
        server.Name, host.Name, host.DevFile);
  }
  if (!scripted) std::printf("[cvn] http server '%s' static-only mode\n", server.Name);
}

}  // namespace

bool HttpService::prepare(Generation& generation, Problem& problem) {
  CVN_ServerInfo& server = generation.server;
  // deskOf() takes a worker's index without a check, so there has to be a desk for each worker.
  if (!desks_.resize(zrtNetEngineWorkerCount(server.Engine))) return problem.outOfMemory();
  announceStaticHosts(server);
  return virtualHosts.build(server, problem) && readLimits(server, problem) &&
         openSites(generation, problem);
}

bool HttpService::readLimits(const CVN_ServerInfo& server, Problem& problem) {
  // Both start from the server's receive limit. Only `bodyLimit` can be changed by a field of its
  // own, and it may not end up above `inputLimit`.
  bodyLimit = inputLimit = receiveLimit(server);
  if (!readLimit(server.Custom, "header_limit", headLimits.MaxHead, problem) ||
      !readLimit(server.Custom, "path_limit", pathLimit, problem) ||
      !readLimit(server.Custom, "body_limit", bodyLimit, problem) ||
      !readLimit(server.Custom, "idle_timeout", idleTimeout, problem)) {
    return false;
  }
  // A head has to fit in the input whole. With an `inputLimit` of 32768, a header_limit of 32768
  // is accepted and one of 65536 is refused.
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
  // Disabled hosts get a place as well, so that sites[i] belongs to hosts[i].
  if (!sites.resize(hosts.size())) {
    return problem.set("http static site cache allocation failed");
  }
  for (size_t i = 0; i < hosts.size(); ++i) {
    if (hosts[i].Enabled && !sites[i].open(hosts[i], problem)) return false;
  }
  return true;
}

bool HttpService::accept(Arrival arrival) {
  return new (onHeap()) HttpConnection(std::move(arrival)) != nullptr;
}

}  // namespace cvn
