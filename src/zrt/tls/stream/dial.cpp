// A dial waits for its route, and then for its stream, whose events are the dial's until the
// handshake is complete. A cancel or the deadline stops whichever of the two it is waiting for, and
// the completion comes when that has ended; so a failed dial leaves nothing behind.
#include "zrt/tls/stream/dial.h"

#include "zrt/net/engine.h"
#include "zrt/net/future_relay.h"
#include "zrt/net/tcp/dial.h"
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

// Every error that this file makes itself goes through a Call, which names the operation. Errors
// of the route, the session or the stream keep their own text unless a cancel or the deadline
// wraps them.
constexpr Call kDial{kErrors, "dial-tls-stream"};

// The TCP dial is the whole route here. cancel() and stats() use its handle unchecked, so they may
// be called only after a start() that returned true.
class DirectRoute final : public Route {
 public:
  bool start(const DialRequest& request, const znetdialconfig& config, ztlsdial* dial) override {
    auto done = [](znetdial*, znetresult result, znetstream* stream, const zerror* error,
                   ptr dial) { arrive(dial, result, stream, error); };
    dial_.reset(zrtNetDial(request.engine, request.resolver, request.host, request.port, &config,
                           nullptr, nullptr, done, dial));
    return dial_ != nullptr;
  }
  void cancel() override { dial_->cancel(); }
  znetdialstats stats() const override { return dial_->stats(); }

 private:
  net::DialPtr dial_;
};

SessionPtr createSession(const DialRequest& request, bool namesFromHost) {
  ztlsclientconfig tls;
  zrtTlsClientConfigInit(&tls);
  // The caller's configuration replaces the defaults as a whole, not field by field.
  if (request.tls) tls = *request.tls;
  // VerifyName may point into this buffer, so it has to live until the session has been created.
  char addressText[64];
  if (namesFromHost && tls.ServerName.Size == 0) {
    znetaddr address;
    if (!net::parseNumericHost(request.host, 0, &address)) {
      tls.ServerName = strView(request.host);
    } else if (tls.VerifyName.Size == 0) {  // RFC 6066 allows no address as a server name.
      // A scope means something only on this machine and no certificate can carry it, so the text
      // to verify is made without it.
      address.Scope = 0;
      tls.VerifyName = {addressText, zrtNetAddrText(&address, addressText, sizeof addressText)};
    }
  }
  return SessionPtr(Session::of(zrtTlsClientCreate(&tls, nullptr)));
}

}  // namespace

// Callbacks only record what happened and then call advance(), which works out the next step from
// the fields. settle() succeeds for just one of success, failure, cancel and deadline, and that
// one decides the result.
struct ztlsdial final : net::Cancellable {
 public:
  // The deadline is fixed here, so the time until the worker first runs counts as well. A Timeout
  // of 0 gives deadline_ 0, and no timer is started.
  ztlsdial(znetworker* worker, Owned<Route> route, SessionPtr session, const DialRequest& request,
           const ztlsdialconfig& config)
      : Cancellable(worker),
        route_(std::move(route)),
        setup_(&config.Stream, request.streamEvents, request.streamData),
        done_(request.done),
        doneData_(request.doneData),
        deadline_(config.Timeout ? zrtDeadlineAfter(config.Timeout) : 0),
        session_(std::move(session)) {}

  // After a failure only the caller's reference is left.
  [[nodiscard]] bool start(const DialRequest& request, const znetdialconfig& config);
  void arrive(znetresult result, znetstream* transport, const zerror* error);

  ztlsdialstate state() const;
  // The worker may still change error_ before the state is final, so a caller gets null until
  // then. The comparison needs the cancelled state to be ordered after the failed one.
  const zerror* error() const { return state_ >= ZTLS_DIAL_FAILED ? error_.get() : nullptr; }
  const Route& route() const { return *route_; }

 private:
  void onScheduled() override { advance(); }
  void onTimer() override {
    if (settle()) result_ = ZNET_RESULT_TIMEOUT;
    advance();
  }
  void advance();
  void beginHandshake();
  void onOpen();
  void note(znetresult result, const zerror* error);
  void reportFailure();

  const Owned<Route> route_;
  const StreamSetup setup_;
  const ztlsdialproc done_;
  const ptr doneData_;
  const zdeadline deadline_;      // 0 for none.
  net::Published<bool> started_;  // Until its creator says so, the route is not to be touched.
  net::Published<ztlsdialstate> state_;
  ErrorPtr error_;  // Fixed once the state is final.

  // The worker's.
  SessionPtr session_;  // It and the transport wait here until the stream takes them.
  net::StreamPtr transport_;
  StreamPtr stream_;  // Until its Open or its Close.
  // Set by the route's completion, with a stream or without. Until then a decided dial has to
  // cancel the route and wait.
  bool arrived_ = false;
  // Written by whoever wins settle(). A cancel doesn't write it; reportFailure() adds that.
  znetresult result_ = ZNET_RESULT_OK;
};

bool ztlsdial::start(const DialRequest& request, const znetdialconfig& config) {
  // A Timeout whose deadline comes out as ZRT_DEADLINE_NEVER is refused before the route starts. A
  // dial without a limit has Timeout 0.
  if (deadline_ == ZRT_DEADLINE_NEVER ? fail(ZERR_ARGUMENT)
                                      : route_->start(request, config, this)) {
    // The route may complete on the worker before its start() has returned here and stored its
    // handle. advance() then leaves at once, with the arrival kept in the fields, and the
    // schedule() after this line makes it look again. In the other order that run could still find
    // false, and nothing would wake the dial.
    started_ = true;
    schedule();
    return true;
  }
  abandon();
  return false;
}

// state_ stays zero, which is ZTLS_DIAL_RESOLVING, until the handshake begins. Up to then the
// route's address count tells the two early steps apart: 0 addresses is resolving, 2 is
// connecting.
ztlsdialstate ztlsdial::state() const {
  // In this order, because a route fails before its dial does.
  bool resolving = route_->stats().Addresses == 0;
  ztlsdialstate state = state_;
  return state || resolving ? state : ZTLS_DIAL_CONNECTING;
}

void Route::arrive(ptr dial, znetresult result, znetstream* stream, const zerror* error) {
  static_cast<ztlsdial*>(dial)->arrive(result, stream, error);
}

// The dial owns the transport from here on, even if it was cancelled in the meantime. The error is
// only borrowed, so note() takes a reference of its own.
void ztlsdial::arrive(znetresult result, znetstream* transport, const zerror* error) {
  arrived_ = true;
  transport_.reset(transport);
  if (!transport) note(result, error);
  advance();
}

// A failure is the result unless a cancel or the deadline came first; then it is only the cause.
void ztlsdial::note(znetresult result, const zerror* error) {
  if (settle()) result_ = result;
  // The first error is kept, as later ones tend to follow from it. If the deadline strikes during
  // the handshake, result_ is already the timeout when the stream's Close brings its error, which
  // then becomes the cause.
  if (error && !error_) error_.reset(zrtErrorRef(error));
}

void ztlsdial::advance() {
  if (!started_) return;
  IsolateError isolated;
  // Started at the first pass on the worker, with what is left of the deadline. Without a timer
  // the dial could wait forever, so failing to start one fails the dial.
  if (undecided() && deadline_ && !timerRuns() && !startTimer(zrtDeadlineRemaining(deadline_))) {
    note(ZNET_RESULT_ERROR, zrtGetError());
  }
  if (transport_) beginHandshake();
  if (undecided()) return;

  stopTimer();
  // Once the dial is decided, each pass stops what is still running and returns. The route's
  // completion or the stream's Close calls advance() again, until neither is left.
  if (!arrived_) return route_->cancel();
  if (stream_) return stream_->abort();
  // advance() may be called again later, but the report and the release must happen once.
  if (!retire()) return;
  // A connected dial has called its completion in onOpen() already.
  if (state_ != ZTLS_DIAL_CONNECTED) reportFailure();
  // Gives up the worker's reference. The dial may be gone afterwards, so nothing may follow.
  release();
}

// Also for a dial that has failed already: the stream's Close tells when the connection is gone.
void ztlsdial::beginHandshake() {
  static constexpr ztlsstreamevents kEvents = {
      .Open = [](ztlsstream*, ptr self) { static_cast<ztlsdial*>(self)->onOpen(); },
      .Close =
          [](ztlsstream*, znetresult result, const zerror* error, ptr self) {
            auto* dial = static_cast<ztlsdial*>(self);
            // Cleared before advance(), which would take a stream still held here for one to
            // abort, and wait for another Close.
            dial->stream_.reset();
            dial->note(result, error);
            dial->advance();
          }};
  // Moved out of the field so that no later pass begins a second handshake. If this one can't
  // begin, the local handle drops the connection.
  net::StreamPtr transport = std::move(transport_);
  if (transport->state() == ZNET_STREAM_CLOSED) return note(ZNET_RESULT_ERROR, transport->error());
  stream_.reset(ztlsstream::attach(transport.get(), session_, {&setup_.config, &kEvents, this}));
  if (!stream_) {
    // A failed attach leaves the connection with the dial, which has to end it.
    zrtNetStreamAbort(transport.get());
    return note(ZNET_RESULT_ERROR, zrtGetError());
  }
  // The TLS stream has taken over this reference, so the handle must not drop it.
  transport.release();
  state_ = ZTLS_DIAL_HANDSHAKE;
}

void ztlsdial::onOpen() {
  // A cancel or the deadline came first. The caller never hears of this stream, and its Close
  // finishes the dial.
  if (!settle()) return stream_->abort();
  // Taken out of stream_ first, or the advance() below would abort the stream that the caller has
  // just received.
  ztlsstream* stream = stream_.release();
  stream->setEvents(setup_.events, setup_.data);
  state_ = ZTLS_DIAL_CONNECTED;
  // The stream's own Open went to the dial, so the caller's is called by hand, before the
  // completion. By then the caller's events are in place and the state says connected.
  if (setup_.events.Open) setup_.events.Open(stream, setup_.data);
  done_(this, ZNET_RESULT_OK, stream, nullptr, doneData_);
  advance();
}

void ztlsdial::reportFailure() {
  // A cancel settles the dial without touching result_, which may still be ZNET_RESULT_OK.
  if (cancelled()) result_ = ZNET_RESULT_CANCELLED;
  // Makes the kept error the current one, so that wrapAs() can put it beneath the cancel or the
  // timeout.
  zrtSetErrorTake(error_.release());
  if (result_ == ZNET_RESULT_CANCELLED) {
    kDial.wrapAs(ZERR_CANCELLED, ZTLS_ERROR_CLOSED, "TLS dial was cancelled");
  } else if (result_ == ZNET_RESULT_TIMEOUT) {
    kDial.wrapAs(ZERR_TIMEOUT, ZTLS_ERROR_HANDSHAKE,
                 "TLS dial timed out before the secure stream opened");
  } else if (!zrtGetError()) {
    kDial.fail(ZERR_IO, ZTLS_ERROR_CLOSED, "TLS dial failed before the secure stream opened");
  }
  error_.reset(zrtTakeError());
  // Published after error_, because another thread may read the error as soon as it sees a final
  // state.
  state_ = result_ == ZNET_RESULT_CANCELLED ? ZTLS_DIAL_CANCELLED : ZTLS_DIAL_FAILED;
  done_(this, result_, nullptr, error_.get(), doneData_);
}

ztlsdial* tls::dialBy(Owned<Route> route, const DialRequest& request) {
  if (!request.engine || !request.resolver || !request.host || !*request.host || !request.port ||
      !request.done) {
    return kDial.refuse("invalid TLS dial arguments");
  }
  ztlsdialconfig config;
  zrtTlsDialConfigInit(&config);
  if (request.config) config = *request.config;
  SessionPtr session = route ? createSession(request, config.ServerNameFromHost) : nullptr;
  // Checked before anything starts. The TCP write limit, for one, has to be at least the TLS send
  // limit.
  if (!session || !checkStreamLimits(config.Transport.Stream, *session, config.Stream)) {
    return nullptr;
  }
  DialPtr dial(
      net::WorkerObject::create<ztlsdial>(request.engine->workerFor(config.Transport.Affinity),
                                          std::move(route), std::move(session), request, config));
  // Memory errors pass through as they are; any other failure to create the object is reported as
  // a closed engine.
  if (!dial && zrtErrorKind(zrtGetError()) != ZERR_MEMORY) {
    return kDial.wrapAs(ZERR_CLOSED, ZTLS_ERROR_CLOSED,
                        "TLS dial could not hold the network engine");
  }
  return dial && dial->start(request, config.Transport) ? dial.release() : nullptr;
}

// ---- The public calls ----

namespace {

bool checkDial(const ztlsdial* dial, const Call& call) {
  return dial || call.refuse("TLS dial is null");
}

}  // namespace

void zrtTlsDialConfigInit(ztlsdialconfig* config) {
  constexpr Call kInit{kErrors, "init-tls-dial-config"};
  if (!config) return void(kInit.refuse("TLS dial config is null"));
  *config = {.ServerNameFromHost = true};
  // Comes after the assignment, which would wipe out what the nested calls fill in. The rest stays
  // zero, Timeout included, so there is no deadline by default.
  zrtNetDialConfigInit(&config->Transport);
  zrtTlsStreamConfigInit(&config->Stream);
}

ztlsdial* zrtTlsDial(znetengine* engine, znetresolver* resolver, cstr host, uint16 port,
                     const ztlsclientconfig* tls, const ztlsdialconfig* config,
                     const ztlsstreamevents* streamEvents, ptr streamData, ztlsdialproc done,
                     ptr doneData) {
  return dialBy(
      Owned<Route>(new (onHeap()) DirectRoute),
      {engine, resolver, host, port, tls, config, streamEvents, streamData, done, doneData});
}

zfuture* zrtTlsDialAsync(znetengine* engine, znetresolver* resolver, cstr host, uint16 port,
                         const ztlsclientconfig* tls, const ztlsdialconfig* config,
                         const ztlsstreamevents* streamEvents, ptr streamData) {
  using Relay = net::FutureRelay<ztlsdial, zrtTlsDialCancel, zrtTlsDialDestroy>;
  // The relay travels as the completion's data. The future owns the stream it resolves to, so
  // whoever wants to keep the stream longer takes a reference.
  auto done = [](ztlsdial*, znetresult result, ztlsstream* stream, const zerror* error, ptr relay) {
    Relay::end<zrtTlsStreamDestroy>(relay, stream, result == ZNET_RESULT_CANCELLED, error);
  };
  return Relay::start([&](ptr relay) {
    return zrtTlsDial(engine, resolver, host, port, tls, config, streamEvents, streamData, done,
                      relay);
  });
}

ztlsdial* zrtTlsDialRef(ztlsdial* dial) {
  if (dial && dial->tryRetain()) return dial;
  return Call{kErrors, "retain-tls-dial"}.refuse("TLS dial is null or already released");
}

void zrtTlsDialDestroy(ztlsdial* dial) {
  if (dial) dial->release();
}

// True means that this call decided the dial, whose completion will then say cancelled. That
// completion still comes later, from the worker.
bool zrtTlsDialCancel(ztlsdial* dial) {
  return checkDial(dial, {kErrors, "cancel-tls-dial"}) && dial->cancel();
}

ztlsdialstate zrtTlsDialState(const ztlsdial* dial) {
  return checkDial(dial, {kErrors, "state-tls-dial"}) ? dial->state() : ZTLS_DIAL_FAILED;
}

const zerror* zrtTlsDialError(const ztlsdial* dial) {
  return checkDial(dial, {kErrors, "error-tls-dial"}) ? dial->error() : nullptr;
}

// The route lives as long as the dial, so the numbers can still be read after a failure.
bool zrtTlsDialTransportStats(const ztlsdial* dial, znetdialstats* stats) {
  if (!dial || !stats) {
    return Call{kErrors, "stats-tls-dial"}.refuse("TLS dial or statistics output is null");
  }
  *stats = dial->route().stats();
  return true;
}
