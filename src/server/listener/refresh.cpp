#include "server/listener/refresh.h"

#include "server/config/server_class.h"
#include "server/generation/generation.h"
#include "server/generation/registry.h"

namespace cvn {
namespace {

using namespace zrt;

// One at a time, so that the last to read the files is the last to install them.
constinit Mutex gRefreshing;
constinit std::atomic<uint64> gCount;

bool listens(const CVN_ServerInfo& server) {
  Lock lock(registry::mutex());
  return server.Enabled && !isCustom(server) && server.State == CVN_RUN_RUNNING;
}

// False if a reload has replaced the server meanwhile. Else `identities` gets the set before.
bool install(CVN_ServerInfo& server, IdentitySet& identities) {
  Lock lock(registry::mutex());
  Generation* generation = Generation::of(&server);
  if (registry::topology().find(server.Name) != generation) return false;
  std::swap(generation->identities, identities);
  ++gCount;
  return true;
}

bool refresh(cstr name, Problem& problem) {
  if (isBlank(name)) return problem.set("tls refresh: server name required");
  for (;;) {
    Lease server(cvnServerFind(name));
    if (!server) return problem.set("tls refresh: server '%s' not found", name);
    if (!listens(*server)) return problem.set("tls refresh: no listener slot for '%s'", name);
    if (!server->TLS) return problem.set("tls refresh: server '%s' has no TLS endpoint", name);
    Lock lock(gRefreshing);
    IdentitySet identities;
    if (!identities.load(*server, problem)) return false;
    if (identities.empty())
      return problem.set("tls refresh: no usable identity for server '%s'", name);
    if (install(*server, identities)) return true;
  }
}

}  // namespace

uint64 refreshCount() { return gCount; }

}  // namespace cvn

bool cvnTlsRefresh(cstr name, char* message, size_t capacity) {
  cvn::Problem problem;
  bool refreshed = cvn::refresh(name, problem);
  if (message) std::snprintf(message, capacity, "%s", problem.text());
  return refreshed;
}
