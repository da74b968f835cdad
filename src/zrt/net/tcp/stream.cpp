// A stream's turns, and how it comes to be open.
#include "zrt/net/tcp/stream.h"

#include "platform/system_error.h"
#include "zrt/net/address.h"
#include "zrt/net/engine.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kCreate{kNetErrors, ZNET_ERROR_STREAM_CREATE, "connect-stream"};
constexpr Call kConnect{kNetErrors, ZNET_ERROR_STREAM_CONNECT, "connect-stream"};

constexpr cstr kCarries = "the TCP stream's events and data belong to the stream on top of it";

// Bounds how long one stream can keep the worker when its owner asks for more in every round.
constexpr int kRoundsPerTurn = 16;

constexpr znetstreamconfig kDefaults = {.ReadSize = 2048,
                                        .ReadLimit = 1 << 20,
                                        .WriteHighWater = 256 << 10,
                                        .WriteLowWater = 64 << 10,
                                        .WriteLimit = 1 << 20,
                                        .ConnectTimeout = 30'000'000,
                                        .NoDelay = true};

}  // namespace

bool zrt::net::checkStreamConfig(const znetstreamconfig& config) {
  // The low mark may be 0 and may equal the high one, but the order low, high, limit must hold.
  // The cast makes a negative read mode fail the comparison too.
  bool valid = config.ReadSize >= 1 && config.ReadSize <= config.ReadLimit &&
               static_cast<uint32>(config.ReadMode) <= ZNET_STREAM_READ_PROBE &&
               config.WriteHighWater >= 1 && config.WriteHighWater <= config.WriteLimit &&
               config.WriteLowWater <= config.WriteHighWater;
  return valid || kNetErrors.fail(ZERR_ARGUMENT, ZNET_ERROR_STREAM_CONFIG, "configure-stream",
                                  "invalid TCP stream limits");
}

SocketPtr zrt::net::openStreamSocket(const znetaddr& address, const znetstreamconfig& config) {
  SocketPtr socket(zrtNetSocketOpen(static_cast<znetfamily>(address.Family), ZNET_SOCKET_STREAM,
                                    ZNET_SOCKET_NONBLOCK));
  // An option that cannot be set fails the whole call, and the socket is closed with its pointer.
  bool ready = socket &&
               (!config.NoDelay || zrtNetSocketSet(socket.get(), ZNET_OPTION_NO_DELAY, 1)) &&
               (!config.KeepAlive || zrtNetSocketSet(socket.get(), ZNET_OPTION_KEEP_ALIVE, 1));
  return ready ? std::move(socket) : nullptr;
}

znetstream::znetstream(znetworker* worker, SocketPtr socket, const znetaddr& remote,
                       const StreamSetup& setup)
    : WorkerObject(worker),
      config_(setup.config),
      events_(setup.events ? *setup.events : znetstreamevents{}),
      remote_(remote),
      socket_(std::move(socket)),
      readSize_(config_.ReadSize),
      sponsor_(setup.sponsor) {
  data_ = setup.data;
  // One completion each for input and output. writable_ also serves the connect, and onWritable()
  // tells the two apart by opened_.
  readable_.bind<&znetstream::onReadable>(this);
  writable_.bind<&znetstream::onWritable>(this);
}

znetstream* znetstream::connect(znetworker* worker, const znetaddr& remote,
                                const StreamSetup& setup) {
  SocketPtr socket = openStreamSocket(remote, setup.config);
  if (!socket) return nullptr;
  auto* stream = create<znetstream>(worker, std::move(socket), remote, setup);
  // The connect itself is started by begin(), in the first turn on the worker.
  if (stream) stream->schedule();
  return stream;
}

znetstream* znetstream::prepare(znetengine* engine, const znetaddr* remote, uint64 affinity,
                                const znetstreamconfig* config) {
  if (!engine || !remote || !isInternetFamily(remote->Family)) {
    return kCreate.refuse("invalid TCP connect arguments");
  }
  if (!engine->isRunning()) {
    return kCreate.fail(ZERR_CLOSED, "TCP connect requires a running engine");
  }
  if (!config) config = &kDefaults;
  // The configuration is checked first, so no socket is opened for a faulty one.
  SocketPtr socket = checkStreamConfig(*config) ? openStreamSocket(*remote, *config) : nullptr;
  if (!socket) return nullptr;
  // Not scheduled yet: the caller sets events and data first, as the worker may run the first turn
  // as soon as it is.
  return create<znetstream>(engine->workerFor(affinity), std::move(socket), *remote,
                            StreamSetup{*config});
}

znetstream* znetstream::accepted(znetworker* worker, SocketPtr socket, const znetaddr& local,
                                 const znetaddr& remote, const StreamSetup& setup) {
  auto* stream = create<znetstream>(worker, std::move(socket), remote, setup);
  // A local address is what tells begin() that the stream is already connected. The caller has to
  // schedule the first turn.
  if (stream) stream->local_ = local;
  return stream;
}

// ---- Turns ----

template <class Cause>
void znetstream::turn(Cause&& cause) {
  // While this is set, a wake() on the worker asks for another round instead of another turn.
  inTurn_ = true;
  cause();
  advance();
  inTurn_ = false;
  turnBudget_ = kTurnBudget;
  // The socket is watched only after advance(), when it is known what is still wanted. Without a
  // socket the stream has closed, and it finishes once retire() agrees.
  if (socket_) {
    watchSocket();
  } else if (retire()) {
    finish();
  }
}

// Every step may call the owner, who may ask for more.
void znetstream::advance() {
  for (int round = 0; round < kRoundsPerTurn; round++) {
    // Cleared before the steps, so a request made during any of them, even the last, leads to
    // another round.
    changed_ = false;
    applyRequests();
    if (readsAgain_ && !requested(kPause)) deliverInput();
    flush();
    reportProgress();
    endOutput();
    settleWaits();
    if (!changed_) return;
  }
  // After 16 rounds that all brought changes, the rest waits for a new turn and the worker can
  // serve others in between.
  schedule();
}

void znetstream::watchSocket() {
  // Until then writable_ belongs to the connect.
  if (!opened_) return;
  Proactor& proactor = worker()->proactor();
  // At most one receive is under way, and none while the stream does not want input.
  if (!readable_.pending && wantsInput()) {
    proactor.submit(readable_, socket_.get(), socket_->reads, receiveAhead);
  }
  // An idle socket is nearly always writable, so it is probed only while bytes are left over.
  if (!writable_.pending && !output_.empty()) proactor.probeWritable(writable_, socket_.get());
}

// Sees to it that advance() runs after this moment.
void znetstream::wake() {
  // The order matters: inTurn_ belongs to the worker, so other threads must not get as far as
  // reading it.
  if (onWorker() && inTurn_) {
    changed_ = true;
  } else {
    schedule();
  }
}

void znetstream::onScheduled() {
  turn([&] {
    // The first turn opens or connects the stream. Later ones only need the advance() that turn()
    // adds.
    if (!std::exchange(started_, true)) begin();
  });
}

// The timer limits the connect, and later the lingering of a close.
void znetstream::onTimer() {
  turn([&] {
    // connected() stops the timer before the stream opens, so one that runs out afterwards can
    // only be the lingering one.
    if (opened_) return stopLingering();
    failWith(kConnect.fail(ZERR_TIMEOUT, "TCP connect timed out"), ZNET_RESULT_TIMEOUT);
  });
}

void znetstream::onReadable(Outcome outcome) {
  turn([&] {
    // Whether the receive has been made, and not only found worth trying.
    bool isAhead = outcome.bytes || outcome.result != ZNET_RESULT_OK;
    // Without a proactor, the socket could not be registered: trying again would fail for ever.
    if (requested(kClose) && socket_->proactor) {
      // After a close has been requested, input is still read but dropped.
      if (wantsInput()) discardInput();
    } else if (isAhead || wantsInput()) {
      // Bytes received ahead have left the socket and must be taken even if the stream has been
      // paused since. A mere hint can be ignored then, as the data stays in the socket.
      afterReceive(isAhead ? outcome : receive());
    }
  });
}

void znetstream::onWritable(Outcome outcome) {
  turn([&] {
    if (!opened_) return connected(outcome);
    // Success needs nothing here, because turn() goes on to advance(), which flushes the output.
    if (outcome.result == ZNET_RESULT_ERROR) failSend(outcome);
  });
}

// ---- Opening ----

void znetstream::begin() {
  noteCallbacks(events_);
  input_.Pool = output_.chain().Pool = worker()->pool();
  if (isInternetFamily(local_.Family)) return open();  // It was accepted.
  // Closed before it was begun, so no connect is started and advance() deals with the request.
  if (requested(kClose)) return;
  // A limit beyond the clock's range is none.
  bool limited = config_.ConnectTimeout && config_.ConnectTimeout < ZRT_DEADLINE_NEVER / 2;
  // Started before the connect, which must not go on without its limit if the timer fails.
  if (limited && !startTimer(config_.ConnectTimeout)) return failWith({});
  worker()->proactor().connect(writable_, socket_.get(), remote_);
}

void znetstream::connected(Outcome outcome) {
  // The owner gave up while the connect was under way, so its outcome no longer matters.
  if (requested(kClose)) return;
  if (outcome.result != ZNET_RESULT_OK) {
    return failWith(kConnect.failSystem(outcome.systemCode, "TCP connect failed"));
  }
  // Frees the timer for its second use, the lingering of a close.
  stopTimer();
  znetaddr peer;
  if (!zrtNetSocketLocal(socket_.get(), &local_) || !zrtNetSocketRemote(socket_.get(), &peer)) {
    return failWith({});
  }
  // For a local port without a listener, the system may choose that port for this end too.
  if (zrtNetAddrEqual(&local_, &peer)) {
    return failWith(kConnect.failSystem(platform::kRefused, "TCP connect failed"));
  }
  {
    // remote() may read the address on another thread, and must not see it half written.
    Lock lock(waits_.mutex);
    remote_ = peer;
  }
  open();
}

void znetstream::open() {
  // Accepted and connected streams both arrive here, once. The sponsor is asked first, then the
  // owner's Open event is sent, then the sponsor is told.
  opened_ = true;
  state_ = ZNET_STREAM_OPEN;
  beingAdopted_ = true;
  bool refused = sponsor_ && !sponsor_->adopt(this);
  beingAdopted_ = false;
  if (refused) {
    // The owner never heard of an open stream, so the callbacks are dropped before the abort can
    // call them.
    setEvents({});
    return request(kAbort);
  }
  // Adopting the stream may already have closed it, and then there is no Open event.
  if (events_.Open && !requested(kClose)) events_.Open(this, data_);
  // Cleared before the call, so the sponsor hears of it once even if it acts on the stream in
  // there.
  if (sponsor_) std::exchange(sponsor_, nullptr)->opened(this);
  settleWaits();  // While the stream is OPEN, even if its owner has closed it already.
}

bool znetstream::setEvents(const znetstreamevents& events) {
  Lock lock(waits_.mutex);
  auto reads = [](const StreamWish& wish) { return wish.kind == ZNET_STREAM_WAIT_READ; };
  // A Read callback and a waiting read would compete for the same bytes. Nothing has been changed
  // when this returns false.
  if (events.Read && waits_.find(reads)) return false;
  events_ = events;
  // What was learned about the previous owner's reads does not apply to the next, so the size
  // starts over from the configured one.
  readsInBulk_ = false;
  readSize_ = ReadSize(config_.ReadSize);
  return true;
}

znetaddr znetstream::remote() const {
  Lock lock(waits_.mutex);
  return remote_;
}

znetstreamstats znetstream::stats() const {
  // The values are read one by one without a common lock, so those seen from another thread may
  // belong to slightly different moments.
  return {.State = state_,
          .ReceivedBytes = received_,
          .SentBytes = output_.sent(),
          .ReadEvents = receives_,
          .WriteEvents = output_.writes(),
          .SendRejected = output_.refusals(),
          .BufferedBytes = buffered_,
          .QueuedBytes = output_.queued(),
          .PeakQueuedBytes = output_.peak(),
          .ReadPaused = requested(kPause) || requested(kClose),
          .ReadBlocked = buffered_ >= config_.ReadLimit,
          .ReadEnded = readEnded_,
          .WriteEnded = writeEnded_,
          .WriteBackpressured = backpressured_};
}

// ---- The public calls ----

void zrtNetStreamConfigInit(znetstreamconfig* config) {
  if (config) *config = kDefaults;
}

znetstream* zrtNetStreamConnect(znetengine* engine, const znetaddr* remote, uint64 affinity,
                                const znetstreamconfig* config, const znetstreamevents* events,
                                ptr data) {
  znetstream* stream = znetstream::prepare(engine, remote, affinity, config);
  if (!stream) return nullptr;
  // Events and data must be in place before schedule(), after which the worker may call the owner
  // at any time.
  if (events) stream->setEvents(*events);
  stream->setData(data);
  stream->schedule();
  return stream;
}

znetstream* zrtNetStreamRef(znetstream* stream) {
  if (!stream) return fail(ZERR_ARGUMENT);
  // Null when the stream can no longer be retained.
  return stream->tryRetain() ? stream : nullptr;
}

void zrtNetStreamDestroy(znetstream* stream) {
  if (stream) stream->release();
}

znetstreamstate zrtNetStreamState(const znetstream* stream) {
  return stream ? stream->state() : ZNET_STREAM_CLOSED;
}

znetworker* zrtNetStreamWorker(const znetstream* stream) {
  return stream ? stream->worker() : nullptr;
}

ptr zrtNetStreamData(const znetstream* stream) { return stream ? stream->data() : nullptr; }

const zerror* zrtNetStreamError(const znetstream* stream) {
  return stream ? stream->error() : nullptr;
}

bool zrtNetStreamLocal(const znetstream* stream, znetaddr* address) {
  if (!stream || !address) return fail(ZERR_ARGUMENT);
  const znetaddr* local = stream->local();
  // Null as long as no local address has been published, so a caller cannot mistake an unset one
  // for real.
  if (!local) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_STREAM_CONFIG, "get-stream-local",
                           "TCP stream has no published local address");
  }
  *address = *local;
  return true;
}

bool zrtNetStreamRemote(const znetstream* stream, znetaddr* address) {
  if (!stream || !address) return fail(ZERR_ARGUMENT);
  *address = stream->remote();
  return true;
}

bool zrtNetStreamStats(const znetstream* stream, znetstreamstats* stats) {
  if (!stream || !stats) return fail(ZERR_ARGUMENT);
  *stats = stream->stats();
  return true;
}

bool zrtNetStreamSetData(znetstream* stream, ptr data) {
  constexpr Call kSet{kNetErrors, ZNET_ERROR_STREAM_CONFIG, "set-stream-data"};
  // The data is passed to callbacks on the worker without a lock, so no other thread may change
  // it. A null stream is refused with the same error.
  if (!stream || !stream->onWorker()) {
    return kSet.fail(ZERR_STATE, "stream data can only be changed on its worker");
  }
  if (stream->carriesAnother) return kSet.fail(ZERR_STATE, kCarries);
  stream->setData(data);
  return true;
}

bool zrtNetStreamSetEvents(znetstream* stream, const znetstreamevents* events, ptr data) {
  constexpr Call kSet{kNetErrors, ZNET_ERROR_STREAM_CONFIG, "set-stream-events"};
  if (!stream || !stream->onWorker() || stream->state() != ZNET_STREAM_OPEN) {
    return kSet.fail(stream ? ZERR_STATE : ZERR_ARGUMENT,
                     "stream events require an open stream on its worker");
  }
  if (stream->carriesAnother) return kSet.fail(ZERR_STATE, kCarries);
  // Null events remove the callbacks. The data is changed only after the events were accepted, so
  // a refusal leaves the old pair together.
  if (!stream->setEvents(events ? *events : znetstreamevents{})) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_STREAM_READ, "set-stream-events",
                           "TCP read callback conflicts with pending read Futures");
  }
  stream->setData(data);
  return true;
}

znetsocket zrtNetStreamSocket(znetstream* stream) {
  // The stream keeps the ownership, so the caller must not close the socket. A stream whose socket
  // is gone fails here as well.
  if (stream && stream->onWorker() && stream->socket()) return stream->socket();
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_STREAM_CONFIG, "get-stream-socket",
                         "stream socket is only available on its worker");
}
