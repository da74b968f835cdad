// A listener has an acceptor on every worker, or with ZNET_ACCEPT_LOCAL only on its own, and makes
// a stream of each connection. It sponsors that stream: the stream's first turn, on whichever
// worker, gives it to the Accept callback, to a waiting future or to the queue. Nothing on that way
// can be refused for being full, and no error ends the listener; only its owner does.
#include "zrt/net/tcp/listener.h"

#include <algorithm>

#include "zrt/core/loaded_code.h"
#include "zrt/core/vector.h"
#include "zrt/net/accept_queue.h"
#include "zrt/net/address.h"
#include "zrt/net/engine.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/tcp/acceptor.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kCreate{kNetErrors, ZNET_ERROR_LISTENER_CREATE, "create-listener"};
constexpr Call kAccept{kNetErrors, ZNET_ERROR_LISTENER_ACCEPT, "accept-listener"};

void releaseAcceptor(Acceptor* acceptor) { acceptor->release(); }
using AcceptorPtr = Handle<Acceptor, releaseAcceptor>;

}  // namespace

struct znetlistener final : WorkerObject, AcceptorOwner, StreamSponsor {
 public:
  znetlistener(znetworker* worker, SocketPtr socket, const znetlistenconfig& config,
               const znetlistenerevents* events, const znetstreamevents* streamEvents, ptr data)
      : WorkerObject(worker),
        config(config),
        events(events ? *events : znetlistenerevents{}),
        streamEvents(streamEvents ? *streamEvents : znetstreamevents{}),
        data(data),
        socket_(std::move(socket)),
        nextAffinity_(config.Affinity) {}

  // After a failure only the caller's reference is left.
  [[nodiscard]] bool createAcceptors();

  znetlistenerstate state() const {
    return closed_ ? ZNET_LISTENER_CLOSED : isOpen() ? ZNET_LISTENER_OPEN : ZNET_LISTENER_CLOSING;
  }
  znetlistenerstats stats() const {
    return {state(),        pushed_ + queue.admitted(),
            rejected_,      errors_,
            waiting(),      dispatches_,
            queue.size(),   queue.peak(),
            queue.waiters()};
  }

  void start() {
    for (AcceptorPtr& acceptor : acceptors_) acceptor->start();
  }
  void close();

  const znetlistenconfig config;  // With the address that was bound.
  const znetlistenerevents events;
  const znetstreamevents streamEvents;
  const ptr data;
  AcceptQueue<znetstream, zrtNetStreamDestroy, zrtNetStreamAbort> queue;

 private:
  bool isOpen() const { return queue.isOpen(); }
  uint32 waiting() const {
    return std::ranges::count_if(acceptors_, [](auto& acceptor) { return acceptor->isWaiting(); });
  }

  void accepted(SocketPtr client, const znetaddr& remote, size_t* offers) override;
  void acceptFailed(int systemCode) override;
  void acceptorClosed() override { endPart(); }
  bool dispatch(znetworker* worker, SocketPtr client, const znetaddr& remote);
  znetworker* nextWorker(size_t* offers);

  bool adopt(znetstream* stream) override;
  void opened(znetstream*) override { endDispatch(); }
  void failed(znetstream*, znetresult, const zerror*) override { endDispatch(); }
  void endDispatch();

  void noteError(Failed);
  void onScheduled() override { isOpen() ? reportError() : windDown(); }
  void onTimer() override {}
  void reportError();
  void windDown();
  void beginPart();
  void endPart();

  HeldCode ownersCode_ = holdCodeOf(events);
  SocketPtr socket_;  // Stays as it is while there are open parts.
  Vector<AcceptorPtr> acceptors_;
  std::atomic<uint64> nextAffinity_;

  Published<bool> closed_;
  std::atomic<uint64> pushed_ = 0, rejected_ = 0, errors_ = 0;
  std::atomic<uint32> dispatches_ = 0;
  // What a close waits for: the acceptors, the dispatches, and the first call of close(). All but
  // that have a reference.
  std::atomic<uint32> openParts_ = 1;

  Mutex mutex_;
  ErrorPtr lastError_ GUARDED_BY(mutex_);
};

bool znetlistener::createAcceptors() {
  znetengine* engine = worker()->engine;
  size_t count = config.Distribution == ZNET_ACCEPT_LOCAL ? 1 : engine->workers.size();
  bool created = acceptors_.reserve(count);
  for (size_t i = 0; i < count && created; i++) {
    AcceptorPtr acceptor(
        create<Acceptor>(engine->workerFor(worker()->index + i), this, socket_.get()));
    created = acceptor != nullptr;
    if (created) acceptors_.pushReserved(std::move(acceptor));
  }
  for (AcceptorPtr& acceptor : acceptors_) created ? beginPart() : acceptor->abandon();
  if (!created) abandon();
  return created;
}

// ---- Accepting, on any worker ----

void znetlistener::accepted(SocketPtr client, const znetaddr& remote, size_t* offers) {
  if (!dispatch(nextWorker(offers), std::move(client), remote)) noteError({});
}

void znetlistener::acceptFailed(int systemCode) {
  noteError(kAccept.failSystem(systemCode, "TCP accept failed"));
}

bool znetlistener::dispatch(znetworker* worker, SocketPtr client, const znetaddr& remote) {
  znetaddr local = config.Address;
  if (zrtNetAddrIsUnspecified(&local) && !zrtNetSocketLocal(client.get(), &local)) return false;
  znetstream* stream = znetstream::accepted(worker, std::move(client), local, remote,
                                            {config.Stream, &streamEvents, nullptr, this});
  if (!stream) return false;
  dispatches_++;
  beginPart();
  stream->start();
  return true;
}

// The workers take turns. In the first round, one that is held up loses its turn, since the client
// would have to wait there. In later rounds only one that is stuck does.
//
// For if so many clients have come, all workers have been busy, and this one was just the first to
// be free again. It must not end up with everybody because the others need a moment longer.
znetworker* znetlistener::nextWorker(size_t* offers) {
  if (config.Distribution == ZNET_ACCEPT_LOCAL) return worker();
  for (size_t left = acceptors_.size(); left; left--) {
    znetworker* next = worker()->engine->workerFor(nextAffinity_++);
    bool isFirstRound = (*offers)++ < acceptors_.size();
    if (!(isFirstRound ? next->isHeldUp() : next->isStuck())) return next;
  }
  return znetworker::current();
}

// ---- Handing over, on the stream's worker ----

// The reference that came with the stream goes to whoever takes it.
bool znetlistener::adopt(znetstream* stream) {
  if (isOpen()) {
    if (!events.Accept) {
      if (queue.offer(stream, config.AcceptQueueLimit)) return true;
    } else if (events.Accept(this, stream, data)) {
      pushed_++;
      return true;
    }
    rejected_++;
  }
  stream->release();
  return false;
}

void znetlistener::endDispatch() {
  dispatches_--;
  endPart();
}

// ---- Errors and the end, on the listener's worker ----

// Takes the current error. The owner learns only of the last one before the worker gets round to
// it.
void znetlistener::noteError(Failed) {
  ErrorPtr error(zrtTakeError());
  errors_++;
  if (!events.Error) return;
  {
    Lock lock(mutex_);
    std::swap(lastError_, error);
  }
  schedule();
}

void znetlistener::reportError() {
  ErrorPtr error;
  {
    Lock lock(mutex_);
    std::swap(lastError_, error);
  }
  if (error) events.Error(this, error.get(), data);
}

// From any thread. Clients are turned away from here on, even if some worker is long in closing its
// acceptor.
void znetlistener::close() {
  if (!queue.shut()) return;
  for (AcceptorPtr& acceptor : acceptors_) acceptor->close();
  platform::shutDownSocket(socket_->descriptor.get(), ZNET_SHUTDOWN_READ);
  openParts_--;
  schedule();
}

// Runs again whenever something that the close waits for has ended.
void znetlistener::windDown() {
  queue.abandon();
  if (openParts_) return;
  socket_.reset();
  if (!retire()) return;
  closed_ = true;
  if (events.Close) events.Close(this, data);
  ownersCode_.reset();
  release();
}

void znetlistener::beginPart() {
  retain();
  openParts_++;
}

void znetlistener::endPart() {
  openParts_--;
  if (!isOpen()) schedule();
  release();
}

// ---- The public calls ----

bool zrt::net::checkListeningEngine(const znetengine* engine) {
  return (engine && engine->isRunning()) || kCreate.fail(engine ? ZERR_CLOSED : ZERR_ARGUMENT,
                                                         "TCP listener requires a running engine");
}

bool zrt::net::checkListenConfig(const znetlistenconfig& config) {
  bool valid = isInternetFamily(config.Address.Family) && config.AcceptConcurrency >= 1 &&
               config.AcceptConcurrency <= 1024 && config.AcceptQueueLimit >= 1 &&
               config.Backlog >= 1 &&
               static_cast<uint32>(config.Distribution) <= ZNET_ACCEPT_LOCAL &&
               !(config.ExclusiveAddress && (config.ReuseAddress || config.ReusePort));
  if (!valid) return kCreate.refuse("invalid TCP listener configuration");
  return checkStreamConfig(config.Stream);
}

namespace {

// Leaves the bound address in the configuration.
bool listen(Socket* socket, znetlistenconfig* config) {
  auto enable = [&](bool wanted, znetoption option) {
    return !wanted || zrtNetSocketSet(socket, option, 1);
  };
  return enable(config->ReuseAddress, ZNET_OPTION_REUSE_ADDRESS) &&
         enable(config->ReusePort, ZNET_OPTION_REUSE_PORT) &&
         enable(config->ExclusiveAddress, ZNET_OPTION_EXCLUSIVE_ADDRESS) &&
         (config->Address.Family != ZNET_FAMILY_IPV6 ||
          zrtNetSocketSet(socket, ZNET_OPTION_IPV6_ONLY, config->IPv6Only)) &&
         zrtNetSocketBind(socket, &config->Address) &&
         zrtNetSocketListen(socket, config->Backlog) && zrtNetSocketLocal(socket, &config->Address);
}

}  // namespace

void zrtNetListenConfigInit(znetlistenconfig* config) {
  if (!config) return;
  *config = {.Address = {ZNET_FAMILY_IPV4},
             .AcceptConcurrency = 16,
             .AcceptQueueLimit = 256,
             .Backlog = 256,
             .ExclusiveAddress = true};
  zrtNetStreamConfigInit(&config->Stream);
}

znetlistener* zrt::net::listenLater(znetengine* engine, const znetlistenconfig* given,
                                    const znetlistenerevents* events,
                                    const znetstreamevents* streamEvents, ptr data) {
  if (!checkListeningEngine(engine)) return nullptr;
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  if (given) config = *given;
  if (!checkListenConfig(config)) return nullptr;
  SocketPtr socket = openStreamSocket(config.Address, config.Stream);
  if (!socket || !listen(socket.get(), &config)) return nullptr;
  Handle<znetlistener, zrtNetListenerDestroy> listener(WorkerObject::create<znetlistener>(
      engine->workerFor(config.Affinity), std::move(socket), config, events, streamEvents, data));
  return listener && listener->createAcceptors() ? listener.release() : nullptr;
}

void zrt::net::startAccepting(znetlistener* listener) { listener->start(); }

znetlistener* zrtNetListen(znetengine* engine, const znetlistenconfig* config,
                           const znetlistenerevents* events, const znetstreamevents* streamEvents,
                           ptr data) {
  znetlistener* listener = listenLater(engine, config, events, streamEvents, data);
  if (listener) startAccepting(listener);
  return listener;
}

znetlistener* zrtNetListenerRef(znetlistener* listener) {
  if (!listener) return fail(ZERR_ARGUMENT);
  return listener->tryRetain() ? listener : nullptr;
}

void zrtNetListenerDestroy(znetlistener* listener) {
  if (listener) listener->release();
}

bool zrtNetListenerClose(znetlistener* listener) {
  if (!listener) return fail(ZERR_ARGUMENT);
  listener->close();
  return true;
}

znetlistenerstate zrtNetListenerState(const znetlistener* listener) {
  return listener ? listener->state() : ZNET_LISTENER_CLOSED;
}

znetworker* zrtNetListenerWorker(const znetlistener* listener) {
  return listener ? listener->worker() : nullptr;
}

ptr zrtNetListenerData(const znetlistener* listener) { return listener ? listener->data : nullptr; }

bool zrtNetListenerLocal(const znetlistener* listener, znetaddr* address) {
  if (!listener || !address) return fail(ZERR_ARGUMENT);
  *address = listener->config.Address;
  return true;
}

bool zrtNetListenerStats(const znetlistener* listener, znetlistenerstats* stats) {
  if (!listener || !stats) return fail(ZERR_ARGUMENT);
  *stats = listener->stats();
  return true;
}

znetstream* zrtNetListenerAccept(znetlistener* listener) {
  if (!listener) return fail(ZERR_ARGUMENT);
  if (listener->events.Accept) {
    return kAccept.fail(ZERR_STATE, "TCP listener is configured for push accept callbacks");
  }
  znetstream* stream;
  if (listener->queue.pull(&stream)) return stream;
  return kAccept.fail(ZERR_STATE, "TCP listener already has an asynchronous accept consumer");
}

zfuture* zrtNetListenerAcceptAsync(znetlistener* listener) {
  if (!listener) return fail(ZERR_ARGUMENT);
  if (!listener->events.Accept) return listener->queue.pullAsync();
  return kAccept.fail(ZERR_STATE,
                      "TCP accept Future requires a listener without an Accept callback");
}

znetstream* zrtNetListenerAcceptWait(znetlistener* listener, zdeadline deadline, zcancel* cancel) {
  async::FuturePtr future(zrtNetListenerAcceptAsync(listener));
  bool accepted = await(future, zrtNetListenerWorker(listener), deadline, cancel, kAccept,
                        "TCP listener accept did not complete");
  return accepted ? zrtNetStreamRef(static_cast<znetstream*>(zrtFutureValue(future.get())))
                  : nullptr;
}
