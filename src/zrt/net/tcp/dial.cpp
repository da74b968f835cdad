/*
 * Connects to a host name by trying its addresses in a staggered race and handing the first stream
 * that opens to a callback. zrtNetDial() checks the order, creates the dial on one of the engine's
 * workers and starts the lookup; from then on every event leads to advance(), which calls race()
 * while the outcome is open. A winner, a failure and a cancel all compete for settle(), and only
 * the first of them counts. After that the remaining attempts are aborted, and finish() reports
 * once no stream will call back any more. The future and the blocking call at the end are layers
 * over the same dial.
 */
#include "zrt/net/tcp/dial.h"

#include "zrt/net/engine.h"
#include "zrt/net/future_relay.h"
#include "zrt/net/future_wait.h"
#include "zrt/string.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kConfigure{kNetErrors, ZNET_ERROR_DIAL_CONFIG, "configure-dial"};
constexpr Call kCreate{kNetErrors, ZNET_ERROR_DIAL_CREATE, "create-dial"};
constexpr Call kSchedule{kNetErrors, ZNET_ERROR_DIAL_CREATE, "schedule-dial"};
constexpr Call kResolve{kNetErrors, ZNET_ERROR_DIAL_RESOLVE, "resolve-host"};
// For one address, whereas kConnect is for the dial as a whole. Both have the same code, so the
// operation's name tells them apart when one is the cause of the other.
constexpr Call kCandidate{kNetErrors, ZNET_ERROR_DIAL_CONNECT, "connect-candidate"};
constexpr Call kConnect{kNetErrors, ZNET_ERROR_DIAL_CONNECT, "connect-host"};
constexpr Call kCancel{kNetErrors, ZNET_ERROR_DIAL_CONNECT, "cancel-dial"};

// A failure without a recorded cause counts as an I/O error.
zerrkind kindOf(const zerror* cause) { return cause ? zrtErrorKind(cause) : ZERR_IO; }

// Makes an error object without leaving it as the current error: fail() sets it and zrtTakeError()
// takes it out again as an owned one.
ErrorPtr describe(Call call, zerrkind kind, cstr message, const zerror* cause, cstr data) {
  IsolateError isolated;
  fail({kind, call.code, 0, call.domain.name, call.operation, message, data, cause});
  return ErrorPtr(zrtTakeError());
}

}  // namespace

// A timeout of 0 gives a deadline of 0, which means none. ZRT_DEADLINE_NEVER means something else
// here: a timeout was asked for but cannot be kept, so race() starts no attempt and fails the
// dial.
znetdial::znetdial(znetworker* worker, Owned<char> host, const Order& order)
    : Cancellable(worker),
      host_(std::move(host)),
      order_(order),
      deadline_(order.config.Timeout ? zrtDeadlineAfter(order.config.Timeout) : 0) {}

bool znetdial::start(znetresolver* resolver) {
  // The handle takes over the reference that was retained for the lookup and drops it after
  // scheduling.
  auto answered = [](znetresolveop*, ptr dial) {
    DialPtr(static_cast<znetdial*>(dial))->schedule();
  };
  // Has to come before the lookup, since the answer may arrive on another thread before the call
  // returns.
  retain();
  znetresolveop* lookup =
      zrtNetResolverResolve(resolver, host_.get(), order_.config.Family, answered, this);
  // Without a lookup no answer will come, so its reference has to be given back here.
  if (!lookup) {
    release();
    abandon();
    return false;
  }
  lookup_ = lookup;
  // An answer that came before `lookup_` was stored found advance() with nothing to do. This makes
  // up for it, and also sets the timer so that the deadline covers the lookup.
  schedule();
  return true;
}

znetdialstats znetdial::stats() const {
  znetdialstats stats{state_, addresses_, started_, failed_, racing_, peakRacing_};
  // Judged by the copied state, so that the two fields agree. The winner is fixed before that
  // state is published, so the index can be computed on any thread.
  stats.HasWinner = stats.State == ZNET_DIAL_CONNECTED;
  if (stats.HasWinner) stats.WinnerIndex = winner_ - attempts_.data();
  return stats;
}

// ---- The race ----

void znetdial::advance() {
  if (!lookup_) return;
  stopTimer();
  if (undecided()) race();
  if (undecided()) return;
  stopTimer();  // A cancel may have come since race() set it.
  // The winner left the race in adopt() and is spared. The others leave it before the abort, so
  // that lose() does not count them out a second time.
  for (Attempt& attempt : attempts_) {
    if (!attempt.racing) continue;
    leaveRace(attempt);
    attempt.stream->request(znetstream::kAbort);
  }
  // The winner's stream counts as well until it has reported that it opened.
  if (sponsored_ == 0 && retire()) finish();
}

void znetdial::race() {
  IsolateError isolated;
  if (deadline_ && zrtDeadlineExpired(deadline_)) {
    return failWith(kConnect, ZERR_TIMEOUT, "TCP dial timed out", lastFailure_.get(),
                    ZNET_RESULT_TIMEOUT);
  }
  // States beyond ZNET_RESOLVE_RESOLVED count as answers too. A failed lookup shows in
  // planAttempts(), which then gets no list.
  bool answered = zrtNetResolveOpState(lookup_) >= ZNET_RESOLVE_RESOLVED;
  if (deadline_ != ZRT_DEADLINE_NEVER && answered) {
    if (attempts_.empty() && !planAttempts()) return;
    startDueAttempts();
    // startDueAttempts() goes on as long as nothing is racing, so reaching this with none means
    // that every address has been tried.
    if (racing_ == 0) {
      return failWith(kConnect, kindOf(lastFailure_.get()), "all TCP connection attempts failed",
                      lastFailure_.get());
    }
  }
  if (setAlarm()) return;
  if (deadline_) {
    return failWith(kSchedule, ZERR_AGAIN, "TCP dial deadline could not be scheduled",
                    zrtGetError());
  }
  // The timer was only to space the attempts out.
  nextStart_ = 0;
  // With no deadline to miss, a missing timer is no reason to fail. The next pass finds the next
  // attempt due and starts it early.
  schedule();
}

// The families take turns, beginning with the resolver's first choice.
bool znetdial::planAttempts() {
  AddressListPtr list(zrtNetResolveOpResult(lookup_));
  size_t count = std::min<size_t>(zrtNetAddrListCount(list.get()), order_.config.MaxAttempts);
  // The only time the vector is sized. Streams and `winner_` keep pointers to its elements, so it
  // must not grow later.
  if (!list || !attempts_.resize(count)) {
    failWith(
        kResolve, kindOf(zrtGetError()),
        list ? "TCP host resolution returned no usable addresses" : "TCP host resolution failed",
        zrtGetError());
    return false;
  }
  // Each family has its own position in the list. From the IPv6 addresses A, B, C and the IPv4
  // address D, in a list that begins with A, come the attempts A, D, B, C.
  size_t cursors[2] = {};
  auto next = [&](bool ipv6) {
    return nextOfFamily(*list, ipv6 ? ZNET_FAMILY_IPV6 : ZNET_FAMILY_IPV4, &cursors[ipv6]);
  };
  bool ipv6 = zrtNetAddrListGet(list.get(), 0)->Family == ZNET_FAMILY_IPV6;
  for (Attempt& attempt : attempts_) {
    const znetaddr* address = next(ipv6);
    attempt.dial = this;
    // When one family has run out, the other must still have an address, because there are no more
    // attempts than list entries.
    attempt.address = address ? *address : *next(!ipv6);
    attempt.address.Port = order_.port;
    ipv6 = !ipv6;
  }
  addresses_ = count;
  state_ = ZNET_DIAL_CONNECTING;
  return true;
}

void znetdial::startDueAttempts() {
  // The first attempt starts at once, and a later one when its delay is over or nothing races any
  // more. If a stream cannot even be created, `racing_` stays 0 and the next address follows in
  // the same pass.
  while (started_ < attempts_.size() && (racing_ == 0 || zrtDeadlineExpired(nextStart_))) {
    nextStart_ = zrtDeadlineAfter(order_.config.FallbackDelay);
    start(attempts_[started_]);
  }
}

// For the deadline or the next attempt, whichever comes first.
bool znetdial::setAlarm() {
  if (deadline_ == ZRT_DEADLINE_NEVER) return false;
  zdeadline alarm = deadline_ ? deadline_ : ZRT_DEADLINE_NEVER;
  if (started_ < attempts_.size()) alarm = std::min(alarm, nextStart_);
  // With no deadline and no attempt left to start, no timer is needed, and that is a success.
  return alarm == ZRT_DEADLINE_NEVER || startTimer(zrtDeadlineRemaining(alarm));
}

// Unless a cancel has come first.
void znetdial::failWith(Call call, zerrkind kind, cstr message, const zerror* cause,
                        znetresult result) {
  // Whoever settles first decides, so a later failure cannot overwrite the result.
  if (!settle()) return;
  error_ = describe(call, kind, message, cause, host_.get());
  result_ = result;
}

void znetdial::finish() {
  // The temporary handle drops the lookup right after the cancel. An answer still under way has
  // its own reference to the dial.
  zrtNetResolveOpCancel(ResolveOpPtr(lookup_).get());
  if (cancelled()) {
    result_ = ZNET_RESULT_CANCELLED;
    error_ = describe(kCancel, ZERR_CANCELLED, "TCP dial was cancelled", nullptr, host_.get());
  }
  // Published only after the error and the winner are in place, since other threads read those
  // once they see a final state.
  state_ = winner_ ? ZNET_DIAL_CONNECTED : cancelled() ? ZNET_DIAL_CANCELLED : ZNET_DIAL_FAILED;
  // The stream passes to the callback, while the error remains the dial's. The dial's own
  // reference is dropped only afterwards, so the dial outlives the call.
  order_.done(this, result_, winner_ ? winner_->stream.release() : nullptr, error_.get(),
              order_.doneData);
  release();
}

// ---- Attempts ----

void znetdial::start(Attempt& attempt) {
  started_ += 1;
  attempt.stream.reset(znetstream::connect(worker(), attempt.address,
                                           {.config = order_.config.Stream, .sponsor = &attempt}));
  // No stream means no calls on the attempt, so it must not be added to `sponsored_`; finish()
  // would wait for it forever.
  if (!attempt.stream) return noteFailure(attempt, zrtGetError());
  sponsored_++;
  attempt.racing = true;
  racing_ += 1;
  peakRacing_ = std::max<uint32>(peakRacing_, racing_);
}

// Refuses a stream that opens after the outcome is settled. The caller's events and data are set
// on the winner alone, so losing attempts stay invisible to them.
bool znetdial::adopt(Attempt& attempt) {
  if (!settle()) return false;
  winner_ = &attempt;
  leaveRace(attempt);
  attempt.stream->setEvents(order_.streamEvents);
  attempt.stream->setData(order_.streamData);
  return true;
}

void znetdial::lose(Attempt& attempt, const zerror* error) {
  if (attempt.racing) leaveRace(attempt);
  // Once the outcome is settled, the ends of aborted attempts are no failures of the host and stay
  // out of the statistics.
  if (undecided()) noteFailure(attempt, error);
  attempt.stream.reset();
  endAttempt();
}

// Keeps only the latest failure, which becomes the cause if the whole dial fails. Its data is the
// endpoint, not the host name.
void znetdial::noteFailure(const Attempt& attempt, const zerror* cause) {
  char endpoint[80];
  zrtNetAddrEndpointText(&attempt.address, endpoint, sizeof endpoint);
  lastFailure_ =
      describe(kCandidate, kindOf(cause), "TCP candidate connection failed", cause, endpoint);
  failed_ += 1;
}

void znetdial::leaveRace(Attempt& attempt) {
  attempt.racing = false;
  racing_ -= 1;
}

void znetdial::endAttempt() {
  sponsored_--;
  // Lets the next attempt start without waiting for its delay if this was the last one racing, or
  // the dial finish if it is settled.
  schedule();
}

// ---- The public calls ----

void zrtNetDialConfigInit(znetdialconfig* config) {
  if (!config) return;
  *config = {.Timeout = 30'000'000, .FallbackDelay = 250'000, .MaxAttempts = 8};
  // Has to follow the assignment above, which resets the nested stream configuration too.
  zrtNetStreamConfigInit(&config->Stream);
}

bool zrtNetDialConfigValid(const znetdialconfig* config) {
  if (!config || !isLookupFamily(config->Family) || config->MaxAttempts < 1 ||
      config->MaxAttempts > 64) {
    return kConfigure.refuse("invalid TCP dial policy");
  }
  return checkStreamConfig(config->Stream) ||
         kConfigure.wrap("invalid TCP dial Stream configuration", ZERR_ARGUMENT);
}

znetdial* zrtNetDial(znetengine* engine, znetresolver* resolver, cstr host, uint16 port,
                     const znetdialconfig* config, const znetstreamevents* streamEvents,
                     ptr streamData, znetdialproc done, ptr doneData) {
  if (!engine || !resolver || !host || !*host || !port || !done) {
    return kConfigure.refuse("invalid TCP dial arguments");
  }
  znetdial::Order order{{}, port, {}, streamData, done, doneData};
  zrtNetDialConfigInit(&order.config);
  // A given configuration replaces the defaults entirely; zero fields are not filled in.
  if (config) order.config = *config;
  if (streamEvents) order.streamEvents = *streamEvents;
  if (!zrtNetDialConfigValid(&order.config)) return nullptr;
  if (!engine->isRunning()) return kCreate.fail(ZERR_CLOSED, "TCP dial requires a running engine");

  Owned<char> name(zrtStrDup(host));
  if (!name) return nullptr;
  DialPtr dial(WorkerObject::create<znetdial>(engine->workerFor(order.config.Affinity),
                                              std::move(name), order));
  // The engine may stop between the check above and this point, and that is reported as closed.
  // Lack of memory keeps its own error.
  if (!dial && zrtErrorKind(zrtGetError()) != ZERR_MEMORY) {
    return kCreate.wrap("TCP dial could not hold the engine", ZERR_CLOSED);
  }
  return dial && dial->start(resolver) ? dial.release() : nullptr;
}

znetdial* zrtNetDialRef(znetdial* dial) {
  if (!dial) return fail(ZERR_ARGUMENT);
  return dial->tryRetain() ? dial : nullptr;
}

void zrtNetDialDestroy(znetdial* dial) {
  if (dial) dial->release();
}

bool zrtNetDialCancel(znetdial* dial) { return dial ? dial->cancel() : fail(ZERR_ARGUMENT); }

znetdialstate zrtNetDialState(const znetdial* dial) {
  return dial ? dial->state() : fail(ZERR_ARGUMENT).as(ZNET_DIAL_FAILED);
}

const zerror* zrtNetDialError(const znetdial* dial) {
  return dial ? dial->error() : fail(ZERR_ARGUMENT);
}

bool zrtNetDialStats(const znetdial* dial, znetdialstats* stats) {
  if (!dial || !stats) return fail(ZERR_ARGUMENT);
  *stats = dial->stats();
  return true;
}

zfuture* zrtNetDialAsync(znetengine* engine, znetresolver* resolver, cstr host, uint16 port,
                         const znetdialconfig* config, const znetstreamevents* streamEvents,
                         ptr streamData) {
  using Relay = FutureRelay<znetdial, zrtNetDialCancel, zrtNetDialDestroy>;
  auto done = [](znetdial*, znetresult result, znetstream* stream, const zerror* error, ptr relay) {
    Relay::end<zrtNetStreamDestroy>(relay, stream, result == ZNET_RESULT_CANCELLED, error);
  };
  return Relay::start([&](ptr relay) {
    return zrtNetDial(engine, resolver, host, port, config, streamEvents, streamData, done, relay);
  });
}

znetstream* zrtNetConnect(znetengine* engine, znetresolver* resolver, cstr host, uint16 port,
                          const znetdialconfig* config, const znetstreamevents* streamEvents,
                          ptr streamData, zdeadline deadline, zcancel* cancel) {
  constexpr Call call{kNetErrors, ZNET_ERROR_STREAM_CONNECT, "connect-stream"};
  // Before dialling: another worker might connect before the cancel, and nobody would close that.
  if (zrtNetEngineCurrent(engine)) return failBlockingWorker(call);
  async::FuturePtr future(
      zrtNetDialAsync(engine, resolver, host, port, config, streamEvents, streamData));
  bool connected =
      await(future, nullptr, deadline, cancel, call, "TCP connection did not complete");
  // The future holds the stream as its value, so the caller gets a reference of its own that
  // outlasts the future.
  return connected ? zrtNetStreamRef(static_cast<znetstream*>(zrtFutureValue(future.get())))
                   : nullptr;
}
