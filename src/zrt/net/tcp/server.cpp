// A server binds all its listeners before any of them accepts, so no client meets one that is half
// started. It ends when the last of them has closed, and the call that closed them has done its
// part too.
#include "zrt/core/loaded_code.h"
#include "zrt/core/vector.h"
#include "zrt/net/accept_queue.h"
#include "zrt/net/engine.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/tcp/listener.h"
#include "zrt/net/tcp/stream.h"
#include "zrt/tcp_server.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kConfigure{kNetErrors, ZNET_ERROR_SERVER_CONFIG, "configure-server"};
constexpr Call kStart{kNetErrors, ZNET_ERROR_SERVER_START, "start-server"};
constexpr Call kAccept{kNetErrors, ZNET_ERROR_SERVER_ACCEPT, "accept-server"};

// A listener's data.
struct Slot {
  // Not a counted reference: the server's second reference keeps it alive until its listeners have
  // closed.
  znetserver* server;
  size_t endpoint;
  Handle<znetlistener, zrtNetListenerDestroy> listener;  // Null once it has closed.
};

using Endpoints = Vector<znetlistenconfig>;

}  // namespace

// One public server over many listeners. Streams go either to the Accept callback or to the queue,
// never to both. The owner holds one reference and the server itself the other, which endPart()
// drops after the last listener has closed, so an owner may let go before that.
struct znetserver {
 public:
  znetserver(znetengine* engine, Endpoints endpoints, const znetserverconfig& config,
             const znetserverevents* events, ptr data)
      : engine(engine),
        events(events ? *events : znetserverevents{}),
        data(data),
        endpoints(std::move(endpoints)),
        queueLimit_(config.AcceptQueueLimit) {}

  // After a failure the server closes by itself.
  [[nodiscard]] bool start(const znetserverconfig& config, const znetstreamevents* streamEvents);
  void close();
  void release() {
    if (references.release()) destroy(this);
  }

  // CLOSING lasts from the shutting of the queue until the last part has ended.
  znetserverstate state() const {
    return closed_ ? ZNET_SERVER_CLOSED : queue.isOpen() ? ZNET_SERVER_OPEN : ZNET_SERVER_CLOSING;
  }
  // Without an Accept callback pushed_ stays 0, and with one nothing is offered to the queue, so
  // the sum counts the accepted streams either way.
  znetserverstats stats() const {
    return {state(),       pushed_ + queue.admitted(), rejected_,    errors_,      endpoints.size(),
            slots_.size(), closedListeners_,           queue.size(), queue.peak(), queue.waiters()};
  }
  size_t listenerCount() const { return slots_.size(); }
  // A new reference, or null.
  znetlistener* listener(size_t index) {
    // Keeps onClosed() from dropping the listener between the check and the new reference.
    Lock lock(mutex_);
    return slots_[index].listener ? zrtNetListenerRef(slots_[index].listener.get()) : nullptr;
  }

  RefCount references{2};  // The second until it has closed.
  znetengine* const engine;
  const znetserverevents events;
  const ptr data;
  Endpoints endpoints;  // With the addresses that were bound.
  AcceptQueue<znetstream, zrtNetStreamDestroy, zrtNetStreamAbort> queue;

 private:
  bool bindAll(const znetserverconfig& config, const znetstreamevents* streamEvents);
  bool bind(size_t endpoint, const znetstreamevents* streamEvents);
  bool accept(const Slot& slot, znetstream* stream);
  void reportError(const Slot& slot, const zerror* cause);
  void onClosed(Slot& slot);
  void endPart();

  // Held until the Close callback has returned, since the callbacks are called through events
  // until then.
  HeldCode ownersCode_ = holdCodeOf(events);
  const uint32 queueLimit_;
  // Stays false when a start fails, which keeps endPart() from calling Close for a server its
  // owner never got.
  bool opened_ = false;
  std::atomic<bool> closed_ = false;
  // With two listeners this reaches 3, and the server ends when both have closed and close() has
  // run to its end.
  std::atomic<size_t> openParts_ = 1;  // The listeners, and the first call of close().
  std::atomic<uint64> pushed_ = 0, rejected_ = 0, errors_ = 0;
  std::atomic<size_t> closedListeners_ = 0;

  Mutex mutex_;  // Guards the slots' listeners.
  // Must not reallocate once bind() has run, as each listener holds the address of its slot.
  Vector<Slot> slots_;
};

// ---- Starting ----

bool znetserver::start(const znetserverconfig& config, const znetstreamevents* streamEvents) {
  if (!bindAll(config, streamEvents)) {
    // Closes the listeners bound so far. The last part to end drops the server's own reference.
    close();
    return kStart.wrap("TCP server failed to start", ZERR_IO);
  }
  opened_ = true;
  Lock lock(mutex_);  // The first client may make its owner close the server.
  for (Slot& slot : slots_) startAccepting(slot.listener.get());
  return true;
}

bool znetserver::bindAll(const znetserverconfig& config, const znetstreamevents* streamEvents) {
  bool perWorker = config.Mode == ZNET_SERVER_REUSE_PORT;
  // Two endpoints on three workers make six listeners, stored endpoint by endpoint.
  size_t copies = perWorker ? engine->workers.size() : 1;
  // Reserving for every copy up front keeps the slots' addresses stable while bind() hands them
  // out.
  if (!slots_.reserve(endpoints.size() * copies)) return false;
  for (size_t index = 0; index < endpoints.size(); index++) {
    znetlistenconfig& endpoint = endpoints[index];
    // bind() has by now written the first endpoint's real port back, so the others follow it even
    // if port 0 was asked for.
    if (config.SharedPort) endpoint.Address.Port = endpoints[0].Address.Port;
    for (size_t copy = 0; copy < copies; copy++) {
      if (perWorker) {
        // Each copy belongs to one worker and keeps its connections there. The copies after the
        // first bind the port which the first was given, as bind() has stored it in the endpoint.
        endpoint.Affinity = copy;
        endpoint.Distribution = ZNET_ACCEPT_LOCAL;
        endpoint.ReusePort = true;
        endpoint.ExclusiveAddress = false;
        endpoint.ReuseAddress = true;  // It may be held by old connections of the other mode.
      }
      if (!bind(index, streamEvents)) return false;
    }
  }
  return true;
}

bool znetserver::bind(size_t endpoint, const znetstreamevents* streamEvents) {
  static constexpr auto of = [](ptr slot) -> Slot& { return *static_cast<Slot*>(slot); };
  static constexpr znetlistenerevents kEvents = {
      .Accept = [](znetlistener*, znetstream* stream,
                   ptr slot) { return of(slot).server->accept(of(slot), stream); },
      .Error = [](znetlistener*, const zerror* error,
                  ptr slot) { of(slot).server->reportError(of(slot), error); },
      .Close = [](znetlistener*, ptr slot) { of(slot).server->onClosed(of(slot)); }};
  // The slot comes first, because the listener is created with its address as data.
  slots_.pushReserved({this, endpoint});
  Slot& slot = slots_.back();
  slot.listener.reset(listenLater(engine, &endpoints[endpoint], &kEvents, streamEvents, &slot));
  if (!slot.listener) return false;
  // Counted only once there is a listener, whose Close event will end the part. If the next call
  // fails, the listener is still in its slot for close() to find.
  openParts_++;
  // Replaces the requested address with the bound one, which later copies, a shared port and
  // zrtNetServerLocal() rely on.
  return zrtNetListenerLocal(slot.listener.get(), &endpoints[endpoint].Address);
}

// ---- The listeners' events ----

bool znetserver::accept(const Slot& slot, znetstream* stream) {
  // Set before the stream is handed over, so the callback or whoever pulls it finds the server's
  // data in it.
  stream->setData(data);
  if (!events.Accept) {
    // A refused offer falls through to the rejected count, as does a callback that returns false
    // or a server that is closing.
    if (queue.offer(stream, queueLimit_)) return true;
  } else if (queue.isOpen() && events.Accept(this, slot.endpoint, stream, data)) {
    pushed_++;
    return true;
  }
  rejected_++;
  return false;
}

void znetserver::reportError(const Slot& slot, const zerror* cause) {
  // Counted even when no callback is there to hear of it.
  errors_++;
  if (!events.Error || !queue.isOpen()) return;
  IsolateError isolated;
  // Makes the listener's error the current one, so that wrap() puts the server's error around it.
  // The isolation keeps this from replacing an error that the thread already had.
  currentErrorSlot() = zrtErrorRef(cause);
  kAccept.wrap("TCP server listener failed", ZERR_IO);
  events.Error(this, slot.endpoint, ErrorPtr(zrtTakeError()).get(), data);
}

void znetserver::onClosed(Slot& slot) {
  {
    // The lock must end before close(), which takes the same mutex. With the listener dropped
    // first, close() skips this slot.
    Lock lock(mutex_);
    slot.listener.reset();
  }
  closedListeners_++;
  // The end of any one listener ends the server. If close() has run already, this returns at once
  // and only the listener's own part is left to end.
  close();
  endPart();
}

// ---- Closing ----

void znetserver::close() {
  // Only the call that shuts the queue goes on, so the part that belongs to close() is ended once.
  if (!queue.shut()) return;
  queue.abandon();
  {
    Lock lock(mutex_);
    for (Slot& slot : slots_) {
      // Slots are empty where a listener could not be created or has closed already.
      if (slot.listener) zrtNetListenerClose(slot.listener.get());
    }
  }
  // Ended last, so the server cannot be destroyed while the loop above still uses its slots.
  endPart();
}

void znetserver::endPart() {
  // The parts may end on different threads. The atomic decrement lets exactly one of them see 0
  // and finish the server.
  if (--openParts_ != 0) return;
  // Set before the callback, so an owner who asks for the state in Close gets CLOSED.
  closed_ = true;
  if (opened_ && events.Close) events.Close(this, data);
  ownersCode_.reset();
  // Must come last, since it may destroy this server.
  release();
}

// ---- The public calls ----

namespace {

bool checkConfig(const znetserverconfig& config) {
  // The cast turns a negative mode into a large number, so one comparison covers both ends. The
  // count is bounded before it is multiplied by the element size below, where it could otherwise
  // wrap around to a small range.
  if (config.AcceptQueueLimit == 0 || static_cast<uint32>(config.Mode) > ZNET_SERVER_REUSE_PORT ||
      config.AdditionalCount > SIZE_MAX / sizeof(znetlistenconfig)) {
    return kConfigure.refuse("invalid TCP server configuration");
  }
  return zrtMemRangeValid(config.Additional, config.AdditionalCount * sizeof(znetlistenconfig)) ||
         kConfigure.refuse("TCP server additional endpoint range is invalid");
}

// A shared port that any endpoint names goes to the first, which the others follow.
bool checkEndpoints(Endpoints& endpoints, bool sharedPort) {
  // A reference into the first endpoint, so the assignment in the loop changes the configuration.
  // Ports 0, 8443 and 0 leave the first with 8443, and bindAll() passes that on. Ports 8080 and
  // 8443 are refused.
  uint16& shared = endpoints[0].Address.Port;
  for (const znetlistenconfig& endpoint : endpoints) {
    if (!checkListenConfig(endpoint)) {
      return kConfigure.wrap("TCP server endpoint configuration is invalid", ZERR_ARGUMENT);
    }
    uint16 port = endpoint.Address.Port;
    if (!sharedPort || port == 0) continue;
    if (shared && shared != port) {
      return kConfigure.refuse("shared-port server endpoints must use one port");
    }
    shared = port;
  }
  return true;
}

// Otherwise :: would take a port for both families, and its IPv4 neighbour could not be bound.
void separateFamilies(Endpoints& endpoints, bool sharedPort) {
  for (znetlistenconfig& endpoint : endpoints) {
    uint16 port = endpoint.Address.Port;
    endpoint.IPv6Only |= std::ranges::any_of(endpoints, [&](const znetlistenconfig& other) {
      return other.Address.Family == ZNET_FAMILY_IPV4 &&
             (sharedPort || (port && other.Address.Port == port));
    });
  }
}

}  // namespace

void zrtNetServerConfigInit(znetserverconfig* config) {
  if (!config) return;
  *config = {.AcceptQueueLimit = 1024};
  // Comes after the assignment, which has cleared the listen part too.
  zrtNetListenConfigInit(&config->Listen);
}

znetserver* zrtNetServerStart(znetengine* engine, const znetserverconfig* config,
                              const znetserverevents* events, const znetstreamevents* streamEvents,
                              ptr data) {
  if (!engine || !config) {
    return kNetErrors.fail(ZERR_ARGUMENT, ZNET_ERROR_SERVER_CONFIG, kStart.operation,
                           "TCP server requires an Engine and configuration");
  }
  Endpoints endpoints;
  if (!checkConfig(*config) || !endpoints.push(config->Listen) ||
      !endpoints.append({config->Additional, config->AdditionalCount}) ||
      !checkEndpoints(endpoints, config->SharedPort)) {
    return nullptr;
  }
  // Checked after the configuration, so a faulty one is reported as such even when the engine has
  // stopped.
  if (!engine->isRunning()) return kStart.fail(ZERR_CLOSED, "TCP server requires a running Engine");
  separateFamilies(endpoints, config->SharedPort);
  // The handle holds the owner's reference. When the start fails it gives that up, while listeners
  // that are still closing keep the server alive through the other.
  Handle<znetserver, zrtNetServerDestroy> server(
      new (onHeap()) znetserver(engine, std::move(endpoints), *config, events, data));
  return server && server->start(*config, streamEvents) ? server.release() : nullptr;
}

znetserver* zrtNetServerRef(znetserver* server) {
  if (!server || !server->references.tryRetain()) return fail(ZERR_ARGUMENT);
  return server;
}

void zrtNetServerDestroy(znetserver* server) {
  if (server) server->release();
}

bool zrtNetServerClose(znetserver* server) {
  if (!server) return fail(ZERR_ARGUMENT);
  // Does not wait for the listeners. The Close event tells when they are gone, and repeated calls
  // succeed without effect.
  server->close();
  return true;
}

znetserverstate zrtNetServerState(const znetserver* server) {
  return server ? server->state() : ZNET_SERVER_CLOSED;
}

size_t zrtNetServerEndpointCount(const znetserver* server) {
  return server ? server->endpoints.size() : 0;
}

size_t zrtNetServerListenerCount(const znetserver* server) {
  return server ? server->listenerCount() : 0;
}

ptr zrtNetServerData(const znetserver* server) { return server ? server->data : nullptr; }

bool zrtNetServerLocal(const znetserver* server, size_t endpoint, znetaddr* address) {
  // The count is 0 for a null server, so the range check refuses that as well.
  if (!address || endpoint >= zrtNetServerEndpointCount(server)) return fail(ZERR_ARGUMENT);
  *address = server->endpoints[endpoint].Address;
  return true;
}

znetlistener* zrtNetServerListener(znetserver* server, size_t index) {
  if (index >= zrtNetServerListenerCount(server)) return fail(ZERR_ARGUMENT);
  // Null as well when that listener has closed. Otherwise the caller gets a reference of its own.
  return server->listener(index);
}

bool zrtNetServerStats(const znetserver* server, znetserverstats* stats) {
  if (!server || !stats) return fail(ZERR_ARGUMENT);
  *stats = server->stats();
  return true;
}

znetstream* zrtNetServerAccept(znetserver* server) {
  if (!server) return fail(ZERR_ARGUMENT);
  // With a callback the queue stays empty, so a pull could never return a stream.
  if (server->events.Accept) {
    return kAccept.fail(ZERR_STATE, "TCP server is configured for push accept callbacks");
  }
  znetstream* stream;
  if (server->queue.pull(&stream)) return stream;
  return kAccept.fail(ZERR_STATE, "TCP server already has an asynchronous accept consumer");
}

zfuture* zrtNetServerAcceptAsync(znetserver* server) {
  if (!server) return fail(ZERR_ARGUMENT);
  if (!server->events.Accept) return server->queue.pullAsync();
  return kAccept.fail(ZERR_STATE, "TCP server accept Future requires no Accept callback");
}

znetstream* zrtNetServerAcceptWait(znetserver* server, zdeadline deadline, zcancel* cancel) {
  // A server may outlive its engine, so that is only compared.
  if (server && znetworker::current() && znetworker::current()->engine == server->engine) {
    return kAccept.fail(ZERR_STATE, "an Engine Worker cannot block on a TCP server");
  }
  async::FuturePtr future(zrtNetServerAcceptAsync(server));
  bool accepted =
      await(future, nullptr, deadline, cancel, kAccept, "TCP server accept did not complete");
  // Takes the caller's own reference while the future still exists, as that is let go on return.
  return accepted ? zrtNetStreamRef(static_cast<znetstream*>(zrtFutureValue(future.get())))
                  : nullptr;
}
