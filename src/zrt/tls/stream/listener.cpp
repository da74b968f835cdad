// A TLS listener takes every connection of a TCP listener, within its limit, and sponsors a server
// stream on it: when the handshake is complete, it gives the stream to the Accept callback, to a
// waiting future or to the queue. All that happens on the connections' workers.
//
// Its own worker only closes it. Handshakes call the owner's Select and Resume, and a stream that
// nobody got still gives the owner's data to its Close event. So the listener's waits for all that.
#include "zrt/tls/stream/listener.h"

#include "zrt/core/loaded_code.h"
#include "zrt/net/accept_queue.h"
#include "zrt/net/engine.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/tcp/listener.h"
#include "zrt/tls/identity.h"
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

constexpr Call kConfigure{kErrors, "configure-tls-listener"};
constexpr Call kAccept{kErrors, "accept-tls-listener"};

// A server configuration that owns what it points to.
class ServerConfig {
 public:
  // On false the object may be half filled and must not be used. bind() gives up the whole
  // listener then.
  [[nodiscard]] bool copy(const ztlsserverconfig& given) {
    context_ = contextOrDefault(given.Context);
    if (!context_) return false;
    // The identity may be missing, since Select can choose one for each connection.
    if (given.Identity) identity_.reset(zrtTlsIdentityRetain(given.Identity));
    if (given.Identity && !identity_) return false;
    std::span protocols(given.Protocols, given.ProtocolCount);
    if (!protocols_.append(protocols)) return false;
    for (zstrview protocol : protocols) {
      // All the names go into one buffer, one after the other, while protocols_ remembers their
      // lengths.
      if (!names_.append({protocol.Data, protocol.Size})) return false;
    }
    // The pointers are set only after the last append, as the buffer may move while it grows. "h2"
    // and "http/1.1" become "h2http/1.1", with pointers to offsets 0 and 2.
    cstr next = names_.data();
    for (zstrview& protocol : protocols_) protocol.Data = std::exchange(next, next + protocol.Size);
    // Copies every field first; the borrowed pointers are then replaced by the object's own. The
    // identity's stays the same, now backed by a reference.
    config_ = given;
    config_.Context = context_.get();
    config_.Protocols = protocols_.data();
    return true;
  }

  const ztlsserverconfig* get() const { return &config_; }

 private:
  ztlsserverconfig config_;
  ContextPtr context_;
  IdentityPtr identity_;
  Vector<zstrview> protocols_;
  Vector<char> names_;
};

// The handshake's error, with the client's address and alert added to its data.
ErrorPtr explainFailure(const ztlsstream& stream) {
  const zerror* error = stream.error();
  if (!error) return nullptr;
  znetaddr address = stream.transport().remote();
  char endpoint[64], data[224];
  zrtNetAddrEndpointText(&address, endpoint, sizeof endpoint);
  cstr known = zrtErrorData(error);
  auto& alert = stream.session().peerAlert();
  // New data goes after what the error had already, separated by a semicolon: "a=1" becomes
  // "a=1;peer=" and the endpoint, and then the alert if the client sent one. Text too long for the
  // buffer is cut off.
  std::snprintf(data, sizeof data, "%s%speer=%s%s%s", known, *known ? ";" : "", endpoint,
                alert ? ";alert=" : "", alert ? zrtTlsAlertName(alert->description) : "");
  // Kind, code, message and cause are carried over, so a handler that checks them sees the same
  // failure as before.
  zerrordesc description = {.Kind = zrtErrorKind(error),
                            .Code = zrtErrorCode(error),
                            .SystemCode = zrtErrorSystemCode(error),
                            .Domain = zrtErrorDomain(error),
                            .Operation = zrtErrorOperation(error),
                            .Message = zrtErrorMessage(error),
                            .Data = data,
                            .Cause = zrtErrorCause(error)};
  return ErrorPtr(zrtErrorBuild(&description));
}

}  // namespace

// References are held by the caller, by the worker until the close is complete, and by each stream
// that has the listener as its sponsor. Two counters follow the streams: active_ enforces the
// handshake limit, while busy_ keeps the close waiting for as long as the owner's code may be
// called for a stream nobody has taken.
struct ztlslistener final : net::WorkerObject, StreamSponsor {
 public:
  ztlslistener(znetworker* worker, const ztlslistenerconfig& config,
               const ztlslistenerevents* events, const StreamSetup& setup)
      : WorkerObject(worker),
        events(events ? *events : ztlslistenerevents{}),
        setup(setup),
        queueLimit_(config.AcceptQueueLimit),
        handshakeLimit_(config.HandshakeLimit) {}

  // After a failure only the caller's reference is left.
  [[nodiscard]] bool bind(const ztlslistenerconfig& config);
  znetlistener* transport() const { return transport_.get(); }

  ztlslistenerstate state() const {
    return closed_ ? ZTLS_LISTENER_CLOSED : isOpen() ? ZTLS_LISTENER_OPEN : ZTLS_LISTENER_CLOSING;
  }
  // The values are read one after another while workers change them, so they need not add up.
  // Streams accepted are those pushed to the callback plus those the queue has admitted.
  ztlslistenerstats stats() const {
    return {state(),        handshakes_,  pushed_ + queue.admitted(),
            rejected_,      errors_,      active_,
            peakActive_,    queue.size(), queue.peak(),
            queue.waiters()};
  }
  void close();

  const ztlslistenerevents events;
  const StreamSetup setup;
  net::AcceptQueue<ztlsstream, zrtTlsStreamDestroy, zrtTlsStreamAbort> queue;

 private:
  bool isOpen() const { return queue.isOpen(); }

  bool admit(znetstream* connection);
  bool takePlace();
  void leavePlace(ztlsstream* stream);
  void reportFailure(const zerror* error);
  bool adopt(ztlsstream* stream) override;
  void closed(ztlsstream* stream) override;
  void finished(ztlsstream* stream) override;
  void endHandshake();

  void onScheduled() override;
  void onTimer() override {}

  // Held from construction until the Close callback has returned.
  HeldCode ownersCode_ = holdCodeOf(events);
  ServerConfig tls_;
  const uint32 queueLimit_, handshakeLimit_;
  Handle<znetlistener, zrtNetListenerDestroy> transport_;

  std::atomic<uint64> pushed_ = 0, rejected_ = 0, errors_ = 0;
  std::atomic<uint32> busy_ = 0;  // Streams, each until it is adopted or finished.
  net::Published<bool> closed_;
  bool transportClosed_ = false;

  Mutex mutex_;  // Guards changes of these.
  // Lets close() find the streams that are still shaking hands. A stream must leave this list
  // before it is handed over or released.
  LinkedList<ztlsstream, &ztlsstream::acceptLink> handshaking_;
  net::Published<uint64> handshakes_;
  net::Published<uint32> active_, peakActive_;
};

bool ztlslistener::bind(const ztlslistenerconfig& config) {
  static constexpr auto of = [](ptr self) { return static_cast<ztlslistener*>(self); };
  static constexpr znetlistenerevents kEvents = {
      .Accept = [](znetlistener*, znetstream* stream, ptr self) { return of(self)->admit(stream); },
      .Error =
          [](znetlistener*, const zerror* error, ptr self) {
            if (auto report = of(self)->events.Error) report(of(self), error, of(self)->setup.data);
          },
      .Close =
          [](znetlistener*, ptr self) {
            of(self)->transportClosed_ = true;
            of(self)->schedule();
          }};
  if (tls_.copy(config.Tls)) {
    // Only sets up the TCP listener. Connections are taken once startAccepting() is called, so no
    // callback can come before the caller has the listener.
    transport_.reset(net::listenLater(worker()->engine, &config.Listen, &kEvents, nullptr, this));
  }
  if (!transport_) abandon();
  return transport_ != nullptr;
}

// ---- Connections, each on its own worker ----

bool ztlslistener::admit(znetstream* connection) {
  // The place is taken before the stream is made, so that workers admitting at the same moment
  // can't exceed the limit together.
  if (!takePlace()) {
    rejected_++;
    return false;
  }
  IsolateError isolated;
  ztlsstream* stream = ztlsstream::accept(connection, tls_.get(), setup);
  if (!stream) {
    // The stream was never put on the list, so only the count goes back.
    leavePlace(nullptr);
    reportFailure(ErrorPtr(zrtTakeError()).get());
    return false;
  }
  stream->sponsor = this;
  // For the stream, which calls back through its sponsor. finished() drops it, or adopt() if the
  // stream is pushed.
  retain();
  busy_++;
  Lock lock(mutex_);
  handshaking_.pushBack(stream);
  // close() shuts the queue before it walks the list under this mutex. So either it finds this
  // stream there, or this check sees the queue shut; no handshake slips between the two. The
  // result is still true, since the stream has taken the connection and will report its own end.
  if (!isOpen()) stream->abort();
  return true;
}

bool ztlslistener::takePlace() {
  // The check and the count must be one step, as connections arrive on several workers. With a
  // limit of 128, the 129th handshake at a time is turned away.
  Lock lock(mutex_);
  if (!isOpen() || active_ >= handshakeLimit_) return false;
  handshakes_ += 1;
  active_ += 1;
  peakActive_ = std::max<uint32>(peakActive_, active_);
  return true;
}

void ztlslistener::leavePlace(ztlsstream* stream) {
  Lock lock(mutex_);
  if (stream) handshaking_.remove(stream);
  active_ -= 1;
}

void ztlslistener::reportFailure(const zerror* error) {
  rejected_++;
  // While closing, handshakes fail because the listener aborts them. They count as rejected, but
  // not as errors, and the owner isn't told.
  if (!isOpen()) return;
  errors_++;
  // The error belongs to the caller of this method and is released after the callback. A handler
  // that wants to keep it needs its own reference.
  if (events.HandshakeError) events.HandshakeError(this, error, setup.data);
}

// The reference that came with the stream goes to whoever takes it.
bool ztlslistener::adopt(ztlsstream* stream) {
  // The place is given back before the handover, so streams that wait in the queue don't use up
  // the handshake limit.
  leavePlace(stream);
  // With an Accept callback the queue is never used, and without one nothing is pushed. A full or
  // shut queue refuses the stream.
  bool queued = !events.Accept && queue.offer(stream, queueLimit_);
  bool pushed = events.Accept && isOpen() && events.Accept(this, stream, setup.data);
  if (!queued && !pushed) {
    // Nobody took the stream, so its reference is dropped here. busy_ stays as it is until
    // finished(), because the owner's Close event may still be due.
    stream->release();
    rejected_++;
    return false;
  }
  pushed_ += pushed;
  // Only after Accept has returned, so that the listener's Close can't run while that callback is
  // still at work.
  endHandshake();
  if (pushed) {
    // A pushed stream is the owner's alone. Without a sponsor it won't call finished(), so the
    // listener's reference is dropped here instead. A queued stream keeps its sponsor, so that
    // closed() can still withdraw it.
    stream->sponsor = nullptr;
    release();
  }
  return true;
}

// A stream that ends before it opened is a failed handshake. One that ends later is withdrawn from
// the queue only if it has nothing left to read; otherwise it can still be accepted for its data.
void ztlslistener::closed(ztlsstream* stream) {
  if (!stream->hasOpened()) {
    leavePlace(stream);
    IsolateError isolated;
    reportFailure(explainFailure(*stream).get());
    stream->release();
  } else if (stream->availableBytes() == 0) {
    queue.withdraw(stream);
  }
}

void ztlslistener::finished(ztlsstream* stream) {
  // An adopted stream was counted out in adopt() already. Doing it twice would let the listener
  // close too early.
  if (!stream->wasAdopted()) endHandshake();
  // May be the last reference, so the listener must not be touched after this.
  release();
}

void ztlslistener::endHandshake() {
  // The last stream wakes the listener only if it is closing. If it is still open, the TCP
  // listener's Close event will cause the check later.
  if (--busy_ == 0 && !isOpen()) schedule();
}

// ---- Closing ----

void ztlslistener::close() {
  // The first call goes on and any later one returns here. Shutting the queue first also makes
  // takePlace() refuse new connections.
  if (!queue.shut()) return;
  {
    Lock lock(mutex_);
    // abort() is called with the mutex held, here and in admit(). It therefore must not report the
    // stream's end from within the call, since leavePlace() takes the same mutex.
    for (ztlsstream* stream : handshaking_) stream->abort();
  }
  queue.abandon();
  // The TCP listener's Close event sets transportClosed_ and starts the final check.
  zrtNetListenerClose(transport_.get());
}

// Runs again whenever something that the close waits for has ended.
void ztlslistener::onScheduled() {
  // retire() is asked last, so that it isn't used up while a connection or a handshake is still
  // pending.
  if (!transportClosed_ || busy_ || !retire()) return;
  // Set before the callback, which then finds the listener in its closed state.
  closed_ = true;
  if (events.Close) events.Close(this, setup.data);
  // Close was the last callback, so the code behind the events is no longer needed.
  ownersCode_.reset();
  release();
}

// ---- The public calls ----

namespace {

bool checkConfig(const znetengine* engine, const ztlslistenerconfig* config) {
  // Needs an identity, or a Select that can provide one. Protocols may be null only with a count
  // of 0, and the count is bounded so that the size of the array in bytes can't overflow.
  bool valid = engine && config && config->AcceptQueueLimit && config->HandshakeLimit &&
               (config->Tls.Identity || config->Tls.Select) &&
               (config->Tls.Protocols || !config->Tls.ProtocolCount) &&
               config->Tls.ProtocolCount <= SIZE_MAX / sizeof(zstrview) &&
               net::checkListenConfig(config->Listen);
  if (!valid) return kConfigure.refuse("invalid TLS listener configuration");
  if (!hasLimits(config->Stream)) {
    return kConfigure.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                           "TLS listener asynchronous limits must be nonzero");
  }
  for (zstrview protocol : std::span(config->Tls.Protocols, config->Tls.ProtocolCount)) {
    // ALPN sends each name behind a length of one byte and allows no empty ones, so 1 to 255 bytes
    // are valid and 256 is refused.
    if (protocol.Data && protocol.Size >= 1 && protocol.Size <= 255) continue;
    return kConfigure.fail(ZERR_VALUE, ZTLS_ERROR_EXTENSION,
                           "TLS listener ALPN protocol is invalid");
  }
  return true;
}

}  // namespace

void zrtTlsListenerConfigInit(ztlslistenerconfig* config) {
  if (!config) {
    Call{kErrors, "init-tls-listener-config"}.refuse("TLS listener config is null");
    return;
  }
  *config = {.AcceptQueueLimit = 1024, .HandshakeLimit = 128};
  // Follows the assignment, which would otherwise clear what the nested calls set.
  zrtNetListenConfigInit(&config->Listen);
  zrtTlsServerConfigInit(&config->Tls);
  zrtTlsStreamConfigInit(&config->Stream);
}

ztlslistener* tls::listenLater(znetengine* engine, const ztlslistenerconfig* config,
                               const ztlslistenerevents* events,
                               const ztlsstreamevents* streamEvents, ptr data) {
  if (!checkConfig(engine, config) || !net::checkListeningEngine(engine)) return nullptr;
  ListenerPtr listener(net::WorkerObject::create<ztlslistener>(
      engine->workerFor(config->Listen.Affinity), *config, events,
      StreamSetup(&config->Stream, streamEvents, data)));
  // On success the handle's reference goes to the caller. If bind() fails, the handle drops it and
  // the listener is gone.
  return listener && listener->bind(*config) ? listener.release() : nullptr;
}

// A separate step, so that a caller of listenLater() can finish its own setup before the first
// connection comes in.
void tls::startAccepting(ztlslistener* listener) { net::startAccepting(listener->transport()); }

ztlslistener* zrtTlsListenerStart(znetengine* engine, const ztlslistenerconfig* config,
                                  const ztlslistenerevents* events,
                                  const ztlsstreamevents* streamEvents, ptr data) {
  ztlslistener* listener = listenLater(engine, config, events, streamEvents, data);
  if (listener) startAccepting(listener);
  return listener;
}

ztlslistener* zrtTlsListenerRef(ztlslistener* listener) {
  if (listener && listener->tryRetain()) return listener;
  return Call{kErrors, "retain-tls-listener"}.refuse("TLS listener reference is invalid");
}

void zrtTlsListenerDestroy(ztlslistener* listener) {
  if (listener) listener->release();
}

bool zrtTlsListenerClose(ztlslistener* listener) {
  if (!listener) return Call{kErrors, "close-tls-listener"}.refuse("TLS listener is null");
  // Returns without waiting. The owner's Close event tells when everything has ended, and closing
  // again does no harm.
  listener->close();
  return true;
}

ztlslistenerstate zrtTlsListenerState(const ztlslistener* listener) {
  return listener ? listener->state() : ZTLS_LISTENER_CLOSED;
}

ptr zrtTlsListenerData(const ztlslistener* listener) {
  return listener ? listener->setup.data : nullptr;
}

bool zrtTlsListenerLocal(const ztlslistener* listener, znetaddr* address) {
  if (!listener || !address) {
    return Call{kErrors, "local-tls-listener"}.refuse("TLS listener or address output is null");
  }
  return listener->state() != ZTLS_LISTENER_CLOSED &&
         zrtNetListenerLocal(listener->transport(), address);
}

bool zrtTlsListenerStats(const ztlslistener* listener, ztlslistenerstats* stats) {
  if (!listener || !stats) {
    return Call{kErrors, "stats-tls-listener"}.refuse("TLS listener or stats output is null");
  }
  *stats = listener->stats();
  return true;
}

ztlsstream* zrtTlsListenerAccept(ztlslistener* listener) {
  if (!listener) return kAccept.refuse("TLS listener is null");
  if (listener->events.Accept) {
    return kAccept.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                        "TLS listener is configured for push callbacks");
  }
  ztlsstream* stream;
  // Fails when futures are already waiting, since they are next in line for a stream.
  if (listener->queue.pull(&stream)) return stream;
  return kAccept.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                      "TLS listener already has an asynchronous accept consumer");
}

zfuture* zrtTlsListenerAcceptAsync(ztlslistener* listener) {
  if (!listener) return fail(ZERR_ARGUMENT);
  if (!listener->events.Accept) return listener->queue.pullAsync();
  // With an Accept callback streams never enter the queue, so such a future would have nothing to
  // wait for.
  return kAccept.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                      "TLS listener accept Future requires no Accept callback");
}

ztlsstream* zrtTlsListenerAcceptWait(ztlslistener* listener, zdeadline deadline, zcancel* cancel) {
  // The handshake that it would wait for may be on any worker.
  if (zrtTlsListenerState(listener) == ZTLS_LISTENER_OPEN &&
      zrtNetEngineCurrent(listener->worker()->engine)) {
    // If this worker were blocked, the handshake might never complete. Only an open listener is
    // refused; otherwise the call goes on to the future.
    return kAccept.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                        "an Engine Worker cannot block on a TLS listener");
  }
  async::FuturePtr future(zrtTlsListenerAcceptAsync(listener));
  bool accepted =
      net::await(future, nullptr, deadline, cancel, {kErrors, ZTLS_ERROR_CLOSED, kAccept.operation},
                 "TLS listener accept did not complete");
  // The stream belongs to the future, which is destroyed on return, so the caller gets a reference
  // of its own.
  return accepted ? zrtTlsStreamRef(static_cast<ztlsstream*>(zrtFutureValue(future.get())))
                  : nullptr;
}
