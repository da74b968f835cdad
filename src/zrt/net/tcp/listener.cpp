// A listener keeps accepts pending on its worker and makes a stream of each connection. It sponsors
// that stream: the stream's first turn, on whichever worker, gives it to the Accept callback, to a
// waiting future or to the queue. Nothing on that way can be refused for being full, and no error
// ends the listener; only its owner does.
#include "zrt/net/tcp/listener.h"

#include <algorithm>

#include "platform/system_error.h"
#include "zrt/core/vector.h"
#include "zrt/net/accept_queue.h"
#include "zrt/net/address.h"
#include "zrt/net/engine.h"
#include "zrt/net/future_wait.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kCreate{kNetErrors, ZNET_ERROR_LISTENER_CREATE, "create-listener"};
constexpr Call kAccept{kNetErrors, ZNET_ERROR_LISTENER_ACCEPT, "accept-listener"};

constexpr uint64 kFirstPause = 10'000, kLongestPause = 1'000'000;

// One pending accept.
struct AcceptSlot {
  void onAccepted(Outcome outcome);

  znetlistener* listener;
  Operation operation;
  znetaddr remote;
};

}  // namespace

struct znetlistener final : WorkerObject, StreamSponsor {
 public:
  znetlistener(znetworker* worker, SocketPtr socket, Vector<AcceptSlot> slots,
               const znetlistenconfig& config, const znetlistenerevents* events,
               const znetstreamevents* streamEvents, ptr data)
      : WorkerObject(worker),
        config(config),
        events(events ? *events : znetlistenerevents{}),
        streamEvents(streamEvents ? *streamEvents : znetstreamevents{}),
        data(data),
        socket_(std::move(socket)),
        slots_(std::move(slots)),
        nextAffinity_(config.Affinity) {
    for (AcceptSlot& slot : slots_) {
      slot.listener = this;
      slot.operation.bind<&AcceptSlot::onAccepted>(&slot);
    }
  }

  znetlistenerstate state() const {
    return closed_ ? ZNET_LISTENER_CLOSED : isOpen() ? ZNET_LISTENER_OPEN : ZNET_LISTENER_CLOSING;
  }
  znetlistenerstats stats() const {
    return {state(),        pushed_ + queue.admitted(),
            rejected_,      errors_,
            accepts_,       dispatches_,
            queue.size(),   queue.peak(),
            queue.waiters()};
  }

  void close() {
    if (queue.shut()) schedule();
  }

  void onAccepted(AcceptSlot& slot, Outcome outcome);

  const znetlistenconfig config;  // With the address that was bound.
  const znetlistenerevents events;
  const znetstreamevents streamEvents;
  const ptr data;
  AcceptQueue<znetstream, zrtNetStreamDestroy, zrtNetStreamAbort> queue;

 private:
  bool isOpen() const { return queue.isOpen(); }

  void onScheduled() override { isOpen() ? submit(slots_.size()) : windDown(); }
  // One is enough to find out whether the trouble is over.
  void onTimer() override { submit(1); }
  void submit(AcceptSlot& slot);
  void submit(size_t wanted);
  void pause();
  bool dispatch(SocketPtr socket, const znetaddr& remote);
  void reportError(Failed);
  void windDown();

  bool adopt(znetstream* stream) override;
  void opened(znetstream*) override { endDispatch(); }
  void failed(znetstream*, znetresult, const zerror*) override { endDispatch(); }
  void endDispatch();

  Published<bool> closed_;
  std::atomic<uint64> pushed_ = 0, rejected_ = 0;
  std::atomic<uint32> dispatches_ = 0;  // Each holds a reference.

  // The worker's.
  SocketPtr socket_;
  Vector<AcceptSlot> slots_;
  Published<uint32> accepts_;
  Published<uint64> errors_;
  uint64 nextAffinity_;
  uint64 nextPause_ = kFirstPause;
};

// ---- Accepting, on the listener's worker ----

void AcceptSlot::onAccepted(Outcome outcome) { listener->onAccepted(*this, outcome); }

void znetlistener::submit(AcceptSlot& slot) {
  accepts_ += 1;
  worker()->proactor().accept(slot.operation, socket_.get(), &slot.remote);
}

// Until `wanted` accepts are pending.
void znetlistener::submit(size_t wanted) {
  for (AcceptSlot* slot = slots_.begin(); accepts_ < wanted; slot++) {
    if (!slot->operation.pending) submit(*slot);
  }
}

void znetlistener::onAccepted(AcceptSlot& slot, Outcome outcome) {
  accepts_ -= 1;
  SocketPtr socket(std::exchange(slot.operation.accepted, nullptr));
  if (!isOpen()) {
    socket.reset();
    return windDown();
  }
  if (socket) {
    nextPause_ = kFirstPause;
    if (!dispatch(std::move(socket), slot.remote)) reportError({});
  } else {
    reportError(kAccept.failSystem(outcome.systemCode, "TCP accept failed"));
    // Any other cause, such as a lack of descriptors, is still there: another try would only spin.
    if (!platform::isTransientAcceptError(outcome.systemCode)) return pause();
  }
  submit(slot);
  submit(slots_.size());
}

void znetlistener::pause() {
  if (timerRuns()) return;
  IsolateError ignored;
  if (!startTimer(nextPause_)) schedule();
  nextPause_ = std::min(nextPause_ * 2, kLongestPause);
}

bool znetlistener::dispatch(SocketPtr socket, const znetaddr& remote) {
  znetaddr local = config.Address;
  if (zrtNetAddrIsUnspecified(&local) && !zrtNetSocketLocal(socket.get(), &local)) return false;
  znetworker* target = config.Distribution == ZNET_ACCEPT_LOCAL
                           ? worker()
                           : worker()->engine->workerFor(nextAffinity_++);
  znetstream* stream = znetstream::accepted(target, std::move(socket), local, remote,
                                            {config.Stream, &streamEvents, nullptr, this});
  if (!stream) return false;
  retain();
  dispatches_++;
  stream->start();
  return true;
}

// Takes the current error.
void znetlistener::reportError(Failed) {
  ErrorPtr error(zrtTakeError());
  errors_ += 1;
  if (events.Error) events.Error(this, error.get(), data);
}

// Runs again whenever something that the close waits for has ended.
void znetlistener::windDown() {
  stopTimer();
  socket_.reset();  // Which cancels the accepts.
  queue.abandon();
  if (accepts_ || dispatches_ || !retire()) return;
  closed_ = true;
  if (events.Close) events.Close(this, data);
  release();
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
  if (--dispatches_ == 0 && !isOpen()) schedule();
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
  Vector<AcceptSlot> slots;
  if (!socket || !listen(socket.get(), &config) || !slots.resize(config.AcceptConcurrency)) {
    return nullptr;
  }
  return WorkerObject::create<znetlistener>(engine->workerFor(config.Affinity), std::move(socket),
                                            std::move(slots), config, events, streamEvents, data);
}

void zrt::net::startAccepting(znetlistener* listener) { listener->schedule(); }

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
