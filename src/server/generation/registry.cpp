// A script's lease on a server is a reference to the server's generation, and is counted so that a
// shut-down can wait for it.
#include "server/generation/registry.h"

#include <cstring>

#include "server/generation/generation.h"

cvn::Generation* cvn::Topology::find(std::string_view name) const {
  for (const GenerationRef& each : servers) {
    if (each->server.Name == name) return each.get();
  }
  return nullptr;
}

namespace cvn::registry {
namespace {

using namespace zrt;

constinit Topology gTopology GUARDED_BY(mutex());
constinit bool gClosed GUARDED_BY(mutex()) = false;
constinit std::atomic<uint32> gLeases;
constinit LinkedList<Generation, &Generation::leasedLink> gLeased GUARDED_BY(mutex());

CVN_ServerInfo* lease(CVN_ServerInfo* server) REQUIRES(mutex()) {
  Generation* generation = gClosed ? nullptr : Generation::of(server);
  // release() detaches the new reference from its handle without giving it back. From then on the
  // lease stands for it, until cvnServerRelease() passes it to endLease().
  if (!generation || !generation->retain().release()) return nullptr;
  // Only the first lease links the generation into gLeased; later ones just count.
  if (generation->leases++ == 0) gLeased.pushBack(generation);
  ++gLeases;
  return server;
}

// A server in the registry has a generation, so none of these is refused.
Vector<Lease> leaseAll() {
  IsolateError isolated;
  Vector<Lease> servers;
  Lock lock(mutex());
  // With the room reserved beforehand, no push can fail halfway. Without memory the caller gets an
  // empty list.
  if (gClosed || !servers.reserve(gTopology.servers.size())) return {};
  for (const GenerationRef& each : gTopology.servers) {
    servers.pushReserved(Lease(lease(&each->server)));
  }
  return servers;
}

}  // namespace

Mutex& mutex() {
  static constinit Mutex topology;
  return topology;
}

UNCHECKED_LOCKING const Topology& topology() { return gTopology; }

Topology replace(Topology next) { return std::exchange(gTopology, std::move(next)); }

void close() {
  Lock lock(mutex());
  gClosed = true;
}

uint32 leases() { return gLeases; }

// A handler that answers on a thread of its own has mostly leased its own server.
Problem leasedScripts() {
  Problem scripts;
  Lock lock(mutex());
  for (Generation* each = gLeased.front(); each; each = gLeased.next(each)) {
    for (const CVN_HostInfo& host : hostsOf(each->server)) {
      // A file that several hosts share is named once: a.c, b.c and a.c give "a.c or b.c".
      if (!host.DevFile || std::strstr(scripts.text(), host.DevFile)) continue;
      scripts.add("%s%s", *scripts.text() ? " or " : "", host.DevFile);
    }
  }
  if (!*scripts.text()) scripts.set("a script");
  return scripts;
}

}  // namespace cvn::registry

using namespace cvn;
using namespace cvn::registry;

// The search and the lease share one lock, so the generation can't be replaced in between. The
// caller has to give the result back with cvnServerRelease().
CVN_ServerInfo* cvnServerFind(cstr name) {
  Lock lock(mutex());
  Generation* generation = name ? gTopology.find(name) : nullptr;
  return generation ? lease(&generation->server) : nullptr;
}

// After close() this gives null even to a caller who already holds a lease.
CVN_ServerInfo* cvnServerRetain(CVN_ServerInfo* server) {
  Lock lock(mutex());
  return lease(server);
}

void cvnServerRelease(CVN_ServerInfo* server) {
  Generation* generation = Generation::of(server);
  if (!generation) return;
  {
    Lock lock(mutex());
    if (--generation->leases == 0) gLeased.remove(generation);
  }
  generation->endLease();
  // Counted down last, so that whoever sees leases() reach 0 knows that endLease() has returned
  // and this call needs the engine no more.
  --gLeases;
}

// Visits a snapshot without holding the lock, so the callback may itself find or retain servers.
// The leases last until the loop ends, also when the callback stops it early; to keep a server
// longer, it must retain it.
void cvnEnumServers(CVN_EnumServerProc visit, ptr data) {
  if (!visit) return;
  for (const Lease& server : leaseAll()) {
    if (!visit(server.get(), data)) return;
  }
}

// The host is part of the server's records and gets no lease of its own, so it is valid only while
// the server is held.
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
  Lock lock(mutex());
  // The reference is added under the lock, before a change of topology could drop the
  // configuration.
  return gTopology.config && !gClosed ? zrtValueRetain(gTopology.config->root.get()) : nullptr;
}
