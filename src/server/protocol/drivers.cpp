/*
 * Builds a generation's service and, unless it is to inherit a slot, opens its listening sockets.
 * The server's class picks a row of a fixed table, which supplies the service's factory and the
 * words for messages. One short-lived assembly object then prepares the service, parses the
 * addresses, loads TLS identities and binds, and hands the service to the generation only when all
 * of that has succeeded. Ports picked by the system are kept by server name in a process-wide
 * table without a lock, so that a later generation can ask for the same one.
 */
#include "server/protocol/drivers.h"

#include <algorithm>

#include "server/config/server_class.h"
#include "server/protocol/http/service.h"
#include "server/protocol/tcp/service.h"
#include "server/protocol/udp/service.h"
#include "server/protocol/ws/service.h"

namespace cvn {
namespace {

using namespace zrt;

// Null when the heap is exhausted, which run() reports as out of memory.
template <class Kind>
Service* create() {
  return new (onHeap()) Kind;
}

struct Driver {
  std::string_view className;
  Service* (*createService)();
  cstr protocol, secureProtocol;  // As the console calls them.
  cstr withoutIdentity = "has no usable tls identity: no host has 'tls_cert' and 'tls_key'";
};

constexpr Driver kDrivers[] = {
    {"http", create<HttpService>, "http", "https"},
    {"app", create<HttpService>, "http", "https"},
    {"ws", create<WsService>, "ws", "wss"},
    {"tcp", create<TcpService>, "tcp", "tcps", "has no tls_cert/tls_key host"},
    {"udp", create<UdpService>, "udp"},
};

// An unknown class yields the end of the table, not null, and assembleService() dereferences the
// result unchecked.
constexpr const Driver* findDriver(std::string_view className) {
  return std::ranges::find(kDrivers, className, &Driver::className);
}

// Keeps that dereference valid: a class added without a row here doesn't compile, unless it brings
// its own transport.
static_assert(std::ranges::all_of(kServerClasses, [](const ServerClass& each) {
  return each.transport == ServerClass::kOwn || findDriver(each.name) != std::end(kDrivers);
}));

struct ChosenPort {
  char server[64];
  uint16 port;  // 0 while the entry is free.
};

// Entries fill from the front and are never freed, so the first free one ends the search. Once all
// 32 are taken, a new name's port is not remembered.
constinit ChosenPort gChosenPorts[32] = {};

// The entry of that name, or else a free one, or else null.
ChosenPort* findChosenPort(std::string_view name) {
  for (ChosenPort& each : gChosenPorts) {
    // Names are stored cut to 63 characters, so the one looked for is cut likewise. Otherwise a
    // longer name would never match its own entry.
    if (!each.port || each.server == name.substr(0, sizeof each.server - 1)) return &each;
  }
  return nullptr;
}

void rememberPort(const CVN_ServerInfo& server) {
  if (ChosenPort* entry = findChosenPort(server.Name)) {
    std::snprintf(entry->server, sizeof entry->server, "%s", server.Name);
    entry->port = server.Port;
  }
}

class ServiceAssembly {
 public:
  ServiceAssembly(Generation& generation, const Driver& driver, Problem& problem)
      : generation_(generation), server_(generation.server), driver_(driver), problem_(problem) {}

  // The port is recalled first, because parseAddress() puts it into the address. Sockets come
  // last, so a service that can't be prepared or an identity that can't be loaded opens none. On
  // failure the service is destroyed here and the generation never gets it.
  bool run(Sockets sockets) {
    Owned<Service> service(driver_.createService());
    if (!service) return problem_.outOfMemory();
    recallPort(server_);
    if (!service->prepare(generation_, problem_) || !parseAddress() ||
        (server_.TLS && !prepareTls()) || (sockets == Sockets::kBind && !bind())) {
      return false;
    }
    announce(sockets == Sockets::kBind ? "bound" : "prepared", service->remarks());
    generation_.setService(std::move(service));
    return true;
  }

 private:
  bool parseAddress() {
    return zrtNetAddrParse(&address_, listenAddress(server_), server_.Port) ||
           problem_.set("%s server '%s' addr parse failed: '%s'", driver_.protocol, server_.Name,
                        listenAddress(server_));
  }

  bool prepareTls() {
    cstr protocol = driver_.secureProtocol;
    if (!zrtNetAddrParse(&tlsAddress_, tlsListenAddress(server_), server_.PortTLS)) {
      return problem_.set("%s server '%s' tls addr parse failed: '%s'", protocol, server_.Name,
                          tlsListenAddress(server_));
    }
    if (!generation_.identities.load(server_, problem_)) return false;
    // Loading may succeed and yet find nothing, which still fails a server that asks for TLS.
    return !generation_.identities.empty() ||
           problem_.set("%s server '%s' %s", protocol, server_.Name, driver_.withoutIdentity);
  }

  // The slot stays local until every listener is open, so a TLS listener that fails doesn't leave
  // the generation with half a slot.
  bool bind() {
    ListenerSlot::awaitClosings();
    SlotPtr slot = ListenerSlot::create();
    if (!slot) return problem_.set("%s listener slot create failed", driver_.protocol);
    bool datagrams = classOf(server_).transport == ServerClass::kDatagram;
    if (datagrams ? !slot->bind(server_, address_) : !slot->listen(server_, address_)) {
      return failToOpen(driver_.protocol, datagrams ? "bind" : "listen", server_.Port);
    }
    if (server_.TLS && !slot->listenWithTls(server_, tlsAddress_)) {
      return failToOpen(driver_.secureProtocol, "listen", server_.PortTLS);
    }
    if (CVN_ClassIsHttp(server_.Class)) server_.PortBound = slot->port();
    // If the configuration says 0 and the system picks 49200, Port becomes 49200 and is
    // remembered. The next generation that says 0 recalls 49200 before it binds, and skips this
    // branch.
    if (server_.Port == 0) {
      server_.Port = slot->port();
      rememberPort(server_);
    }
    generation_.slot = std::move(slot);
    return true;
  }

  Failed failToOpen(cstr protocol, cstr step, uint16 port) {
    return problem_.set("%s server '%s' %s failed (port %u): %s", protocol, server_.Name, step,
                        port, describeError().text());
  }

  // Comes after bind(), so that the port printed is the real one and not 0.
  void announce(cstr state, cstr remarks) {
    if (server_.TLS) {
      std::printf("[cvn] server '%s' %s+%s %s on %s:%u and %s:%u%s\n", server_.Name,
                  driver_.protocol, driver_.secureProtocol, state, listenAddress(server_),
                  server_.Port, tlsListenAddress(server_), server_.PortTLS, remarks);
    } else {
      std::printf("[cvn] server '%s' %s %s on %s:%u%s\n", server_.Name, driver_.protocol, state,
                  listenAddress(server_), server_.Port, remarks);
    }
  }

  Generation& generation_;
  // Refers into the generation, so the ports written here outlast the assembly.
  CVN_ServerInfo& server_;
  const Driver& driver_;
  Problem& problem_;
  znetaddr address_, tlsAddress_;
};

}  // namespace

bool assembleService(Generation& generation, Sockets sockets, Problem& problem) {
  return ServiceAssembly(generation, *findDriver(generation.server.Class), problem).run(sockets);
}

void recallPort(CVN_ServerInfo& server) {
  // A free entry has port 0, so a name not seen before goes on asking for any port.
  if (ChosenPort* entry = server.Port ? nullptr : findChosenPort(server.Name)) {
    server.Port = entry->port;
  }
}

}  // namespace cvn
