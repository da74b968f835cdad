// A script's lease on a server is a reference to the server's generation, and is counted so that a
// shut-down can wait for it.
#include "server/generation/registry.h"

#include <cstring>

#include "server/generation/generation.h"

namespace cvn::registry {
namespace {

using namespace zrt;

constinit Mutex gMutex;
constinit Config* gConfig = nullptr;
constinit std::atomic<uint32> gLeases;

using Lease = Handle<CVN_ServerInfo, cvnServerRelease>;

// Under the mutex.
CVN_ServerInfo* lease(CVN_ServerInfo* server) {
  Generation* generation = gConfig ? Generation::of(server) : nullptr;
  if (!generation || !generation->retain().release()) return nullptr;
  ++gLeases;
  return server;
}

// A server in the registry has a generation, so none of these is refused.
Vector<Lease> leaseAll() {
  IsolateError isolated;
  Vector<Lease> servers;
  Lock lock(gMutex);
  if (!gConfig || !servers.reserve(gConfig->servers.size())) return {};
  for (CVN_ServerInfo& server : gConfig->servers) servers.pushReserved(Lease(lease(&server)));
  return servers;
}

}  // namespace

Mutex& mutex() { return gMutex; }

void open(Config& config) {
  Lock lock(gMutex);
  gConfig = &config;
}

void close() {
  Lock lock(gMutex);
  gConfig = nullptr;
}

uint32 leases() { return gLeases; }

}  // namespace cvn::registry

using namespace cvn;
using namespace cvn::registry;

CVN_ServerInfo* cvnServerFind(cstr name) {
  Lock lock(gMutex);
  if (!name || !gConfig) return nullptr;
  for (CVN_ServerInfo& server : gConfig->servers) {
    if (std::strcmp(server.Name, name) == 0) return lease(&server);
  }
  return nullptr;
}

CVN_ServerInfo* cvnServerRetain(CVN_ServerInfo* server) {
  Lock lock(gMutex);
  return lease(server);
}

void cvnServerRelease(CVN_ServerInfo* server) {
  Generation* generation = Generation::of(server);
  if (!generation) return;
  releaseGeneration(generation);
  --gLeases;
}

void cvnEnumServers(CVN_EnumServerProc visit, ptr data) {
  if (!visit) return;
  for (const Lease& server : leaseAll()) {
    if (!visit(server.get(), data)) return;
  }
}

CVN_HostInfo* cvnHostFind(CVN_ServerInfo* server, cstr name) {
  if (!server || !name) return nullptr;
  for (CVN_HostInfo& host : hostsOf(*server)) {
    if (std::strcmp(host.Name, name) == 0) return &host;
  }
  return nullptr;
}

void cvnEnumHosts(CVN_ServerInfo* server, CVN_EnumHostProc visit, ptr data) {
  if (!server || !visit) return;
  for (CVN_HostInfo& host : hostsOf(*server)) {
    if (!visit(&host, data)) return;
  }
}

zvalue* cvnConfigRoot() {
  MutationScope scope;
  Lock lock(gMutex);
  return gConfig ? zrtValueRetain(gConfig->root.get()) : nullptr;
}
