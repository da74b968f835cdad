// A TCP dial to the proxy, and a handshake on its stream.
//
// The handshake runs in the stream's events, so that the new owner takes over exactly behind the
// proxy's reply. Whatever else happens only changes fields and has advance() run. The completion
// waits for the TCP dial's own, which may come after the handshake has ended, and after a failure
// also for the stream's Close.
#include "zrt/net/engine.h"
#include "zrt/net/tcp/dial.h"
#include "zrt/proxy/handshake.h"

using namespace zrt;
using namespace zrt::net;
using namespace zrt::proxy;

namespace {

constexpr cstr kDial = "dial-proxy", kConfigure = "configure-proxy-dial";

struct Order {
  znetproxydialconfig config;
  uint16 port;
  znetstreamevents streamEvents;
  ptr streamData;
  znetproxydialproc done;
  ptr doneData;
};

Failed failNull(cstr operation, cstr message = "proxy dial is null") {
  return kNetErrors.fail(ZERR_ARGUMENT, ZNET_ERROR_PROXY_CREATE, operation, message);
}

void wipeAndFree(ptr, cbytes data, size_t size) {
  zrtSecureZero(const_cast<bytes>(data), size);
  zrtFree(const_cast<bytes>(data));
}

}  // namespace

struct znetproxydial final : Cancellable {
 public:
  znetproxydial(znetworker* worker, const Order& order)
      : Cancellable(worker),
        order_(order),
        deadline_(order.config.Timeout ? zrtDeadlineAfter(order.config.Timeout) : 0) {}
  ~znetproxydial() override { zrtNetDialDestroy(transport_); }

  // After a failure only the caller's reference is left.
  [[nodiscard]] bool start(znetresolver* resolver, const znetproxy* proxy, cstr host) {
    if (!dialProxy(resolver, proxy, host)) {
      abandon();
      return false;
    }
    schedule();
    return true;
  }

  znetproxydialstate state() const;
  const zerror* error() const { return state_ >= ZNET_PROXY_DIAL_FAILED ? error_.get() : nullptr; }
  const znetdial* transport() const { return transport_; }

 private:
  static znetproxydial* of(ptr self) { return static_cast<znetproxydial*>(self); }

  bool dialProxy(znetresolver* resolver, const znetproxy* proxy, cstr host);
  void onScheduled() override { advance(); }
  void onTimer() override { advance(); }
  void advance();
  void watchDeadline();
  void lose(znetresult result, const zerror* cause);
  void finish();

  void onOpen(znetstream* stream);
  void pump();
  bool sendSome();
  void handOver();
  void failHandshake(Failed);

  const Order order_;
  const zdeadline deadline_;  // 0 for none.
  ProxyPtr proxy_;
  SecretText host_;
  // Owned. Until the creator has stored it, the dial cannot end.
  Published<znetdial*> transport_;
  Published<znetproxydialstate> state_;
  ErrorPtr error_;  // Fixed once the state is final.

  StreamPtr stream_;  // From its Open until its Close, or until the completion takes it.
  HandshakePtr handshake_;
  bool transportDone_ = false;
  bool timedOut_ = false;
  znetresult result_ = ZNET_RESULT_ERROR;
  ErrorPtr cause_;  // Of a failure that is not the handshake's.
};

bool znetproxydial::dialProxy(znetresolver* resolver, const znetproxy* proxy, cstr host) {
  static constexpr znetstreamevents kEvents = {
      .Open = [](znetstream* stream, ptr self) { of(self)->onOpen(stream); },
      .Read = [](znetstream*, znetbuf*, ptr self) { of(self)->pump(); },
      .End =
          [](znetstream*, ptr self) {
            IsolateError isolated;
            of(self)->failHandshake(
                kNetErrors.fail(ZERR_PROTOCOL, ZNET_ERROR_PROXY_PROTOCOL, "handshake-proxy",
                                "proxy closed before completing the handshake"));
            of(self)->advance();
          },
      .Drain = [](znetstream*, ptr self) { of(self)->pump(); },
      .Close =
          [](znetstream*, znetresult result, const zerror* error, ptr self) {
            of(self)->stream_.reset();
            of(self)->lose(result, error);
            of(self)->advance();
          }};
  auto done = [](znetdial*, znetresult result, znetstream* stream, const zerror* error, ptr self) {
    zrtNetStreamDestroy(stream);
    of(self)->transportDone_ = true;
    if (result != ZNET_RESULT_OK) of(self)->lose(result, error);
    of(self)->advance();
  };
  if (deadline_ == ZRT_DEADLINE_NEVER) return fail(ZERR_ARGUMENT);
  proxy_.reset(zrtNetProxyRetain(proxy));
  if (!proxy_ || !host_.assign({host})) return false;
  znetdial* transport =
      zrtNetDial(worker()->engine, resolver, proxy->info.Host.Data, proxy->info.Port,
                 &order_.config.Transport, &kEvents, this, done, this);
  transport_ = transport;
  return transport;
}

znetproxydialstate znetproxydial::state() const {
  znetproxydialstate state = state_;
  bool connects = state == ZNET_PROXY_DIAL_RESOLVING && transport()->state() != ZNET_DIAL_RESOLVING;
  return connects ? ZNET_PROXY_DIAL_CONNECTING : state;
}

// ---- The outcome ----

void znetproxydial::advance() {
  if (!transport_) return;
  if (undecided() && deadline_) watchDeadline();
  if (undecided()) return;
  stopTimer();
  if (result_ != ZNET_RESULT_OK) {
    zrtNetDialCancel(transport_);
    if (stream_) return stream_->request(znetstream::kAbort);
  }
  if (transportDone_ && retire()) finish();
}

void znetproxydial::watchDeadline() {
  if (timerRuns()) return;
  IsolateError isolated;
  if (zrtDeadlineExpired(deadline_)) {
    timedOut_ = settle();
  } else if (!startTimer(zrtDeadlineRemaining(deadline_))) {
    lose(ZNET_RESULT_ERROR, zrtGetError());
  }
}

// The way to the proxy is gone, perhaps because the outcome was decided already.
void znetproxydial::lose(znetresult result, const zerror* cause) {
  if (!cause_) cause_.reset(zrtErrorRef(cause));
  if (settle() && result != ZNET_RESULT_OK) result_ = result;
}

void znetproxydial::finish() {
  auto describe = [&](zerrkind kind, cstr message) {
    IsolateError isolated;
    fail({kind, ZNET_ERROR_PROXY_CONNECT, 0, kNetErrors.name, kDial, message, nullptr,
          cause_.get()});
    error_.reset(zrtTakeError());
  };
  if (cancelled() || result_ == ZNET_RESULT_CANCELLED) {
    result_ = ZNET_RESULT_CANCELLED;
    describe(ZERR_CANCELLED, "proxy dial was cancelled");
  } else if (timedOut_) {
    result_ = ZNET_RESULT_TIMEOUT;
    describe(ZERR_TIMEOUT, "proxy dial timed out before the tunnel opened");
  } else if (result_ != ZNET_RESULT_OK && !error_) {
    describe(ZERR_IO, "proxy dial failed before the tunnel opened");
  }
  handshake_.reset();  // Here, because it may hold a block of the worker's pool.
  if (result_ != ZNET_RESULT_OK) {
    state_ = result_ == ZNET_RESULT_CANCELLED ? ZNET_PROXY_DIAL_CANCELLED : ZNET_PROXY_DIAL_FAILED;
  }
  order_.done(this, result_, stream_.release(), error_.get(), order_.doneData);
  release();
}

// ---- The handshake ----

void znetproxydial::onOpen(znetstream* stream) {
  stream_.reset(zrtNetStreamRef(stream));
  state_ = ZNET_PROXY_DIAL_HANDSHAKE;
  IsolateError isolated;
  znetproxyhandshakeconfig config{proxy_.get(), strView(host_.view()), order_.port,
                                  order_.config.ReceiveLimit, worker()->pool()};
  handshake_.reset(zrtNetProxyHandshakeCreate(&config));
  if (!handshake_) failHandshake({});
  pump();
}

void znetproxydial::pump() {
  IsolateError isolated;
  for (bool goesOn = true; goesOn && undecided();) {
    switch (handshake_->step(&stream_->input())) {
      case ZNET_PROXY_HANDSHAKE_WRITE:
        goesOn = sendSome();
        break;
      case ZNET_PROXY_HANDSHAKE_READ:
        goesOn = false;
        break;
      case ZNET_PROXY_HANDSHAKE_READY:
        handOver();
        break;
      case ZNET_PROXY_HANDSHAKE_ERROR:
        failHandshake({});
        break;
    }
  }
  stream_->consume(0);  // It has yet to learn what was taken from its buffer.
  advance();
}

// False when the stream takes no more for now; its Drain or Close will follow.
bool znetproxydial::sendSome() {
  znetspan output;
  zrtNetProxyHandshakeOutput(handshake_.get(), &output);
  size_t size = std::min(output.Size, zrtNetStreamWritable(stream_.get()));
  if (size == 0) return false;
  auto* copy = static_cast<bytes>(zrtMemDup(output.Data, size));
  znetresult result = copy ? zrtNetStreamSendRef(stream_.get(), copy, size, wipeAndFree, nullptr)
                           : ZNET_RESULT_ERROR;
  if (result == ZNET_RESULT_OK) {
    handshake_->dropOutput(size);
    return true;
  }
  if (copy) wipeAndFree(nullptr, copy, size);
  if (result == ZNET_RESULT_ERROR) failHandshake({});
  return false;
}

void znetproxydial::handOver() {
  if (!settle()) return;
  result_ = ZNET_RESULT_OK;
  state_ = ZNET_PROXY_DIAL_CONNECTED;
  znetstream* stream = stream_.get();
  stream->consume(0);
  stream->setEvents(order_.streamEvents);
  stream->setData(order_.streamData);
  if (order_.streamEvents.Open) order_.streamEvents.Open(stream, order_.streamData);
  stream->deliverInput();
}

// Takes the current error, unless the outcome is decided already.
void znetproxydial::failHandshake(Failed) {
  if (settle()) error_.reset(zrtTakeError());
}

// ---- The public calls ----

void zrtNetProxyDialConfigInit(znetproxydialconfig* config) {
  if (!config) {
    failConfig(ZERR_ARGUMENT, "init-proxy-dial-config", "proxy dial config is null");
    return;
  }
  *config = {.Timeout = 30'000'000, .ReceiveLimit = kDefaultReceiveLimit};
  zrtNetDialConfigInit(&config->Transport);
}

znetproxydial* zrtNetProxyDial(znetengine* engine, znetresolver* resolver, const znetproxy* proxy,
                               cstr host, uint16 port, const znetproxydialconfig* config,
                               const znetstreamevents* streamEvents, ptr streamData,
                               znetproxydialproc done, ptr doneData) {
  if (!engine || !resolver || !proxy || !host || !*host || !port || !done) {
    return failConfig(ZERR_ARGUMENT, kDial, "invalid proxy dial arguments");
  }
  Order order{{}, port, {}, streamData, done, doneData};
  zrtNetProxyDialConfigInit(&order.config);
  if (config) order.config = *config;
  if (streamEvents) order.streamEvents = *streamEvents;
  const znetdialconfig& transport = order.config.Transport;
  if (!checkHost(strView(host), kDial, nullptr) || !checkStreamConfig(transport.Stream)) {
    return nullptr;
  }
  if (order.config.ReceiveLimit < kSmallestReceiveLimit ||
      order.config.ReceiveLimit > transport.Stream.ReadLimit) {
    return failLimit(kConfigure, "proxy receive limit must fit the TCP read limit");
  }
  if (!checkSocks5Target(proxy, host, kConfigure)) return nullptr;

  Handle<znetproxydial, zrtNetProxyDialDestroy> dial(
      WorkerObject::create<znetproxydial>(engine->workerFor(transport.Affinity), order));
  if (!dial && zrtErrorKind(zrtGetError()) != ZERR_MEMORY) {
    return kNetErrors.wrap(ZNET_ERROR_PROXY_CREATE, kDial,
                           "proxy dial could not hold the network engine", ZERR_CLOSED);
  }
  return dial && dial->start(resolver, proxy, host) ? dial.release() : nullptr;
}

znetproxydial* zrtNetProxyDialRef(znetproxydial* dial) {
  if (dial && dial->tryRetain()) return dial;
  return failNull("retain-proxy-dial", "proxy dial is null or already released");
}

void zrtNetProxyDialDestroy(znetproxydial* dial) {
  if (dial) dial->release();
}

bool zrtNetProxyDialCancel(znetproxydial* dial) {
  return dial ? dial->cancel() : failNull("cancel-proxy-dial");
}

znetproxydialstate zrtNetProxyDialState(const znetproxydial* dial) {
  return dial ? dial->state() : failNull("state-proxy-dial").as(ZNET_PROXY_DIAL_FAILED);
}

const zerror* zrtNetProxyDialError(const znetproxydial* dial) {
  return dial ? dial->error() : failNull("error-proxy-dial");
}

bool zrtNetProxyDialStats(const znetproxydial* dial, znetproxydialstats* stats) {
  if (!dial || !stats)
    return failNull("stats-proxy-dial", "proxy dial or statistics output is null");
  *stats = {dial->state(), dial->transport()->stats()};
  return true;
}
