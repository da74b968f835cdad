// A stream's turns, and how it comes to be open.
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

constexpr Call kConfigure{kErrors, "configure-tls-stream"};

// Bounds how long one stream can hold its worker. What is left after that goes to another turn.
constexpr int kRoundsPerTurn = 8;

ztlsstream& owner(ptr data) { return *static_cast<ztlsstream*>(data); }

}  // namespace

// A null config means the defaults, and null events mean that no callback is set.
StreamSetup::StreamSetup(const ztlsstreamconfig* given, const ztlsstreamevents* events, ptr data)
    : events(events ? *events : ztlsstreamevents{}), data(data) {
  zrtTlsStreamConfigInit(&config);
  if (given) config = *given;
}

bool tls::checkStreamLimits(const znetstreamconfig& transport, const Session& session,
                            const ztlsstreamconfig& config) {
  // Equal limits pass: with a SendLimit of 65536, a WriteLimit of 65536 is accepted and 65535 is
  // refused.
  if (transport.WriteLimit < session.limits().SendLimit) {
    return kConfigure.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                           "TCP write limit is smaller than the TLS send limit");
  }
  return hasLimits(config) || kConfigure.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                                              "TLS stream asynchronous limits must be nonzero");
}

ztlsstream::ztlsstream(znetworker* worker, const StreamSetup& setup)
    : WorkerObject(worker), config_(setup.config), events_(setup.events) {
  data_ = setup.data;
}

ztlsstream* ztlsstream::attach(znetstream* transport, SessionPtr& session,
                               const StreamSetup& setup) {
  constexpr Call kAttach{kErrors, "attach-tls-stream"};
  if (transport->carriesAnother) {
    return kAttach.fail(ZERR_STATE, ZTLS_ERROR_STATE, "the TCP stream carries another one already");
  }
  if (!checkStreamLimits(transport->config(), *session, setup.config)) return nullptr;
  StreamPtr stream(create<ztlsstream>(transport->worker(), setup));
  if (!stream) return nullptr;
  // The last step that can fail. The transport and the session change hands only below it, so the
  // caller still owns both after an error.
  if (!transport->setEvents(kTransportEvents)) {
    stream->abandon();
    return kAttach.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                        "TCP read callback conflicts with pending read Futures");
  }
  transport->setData(stream.get());
  transport->carriesAnother = true;
  stream->transport_.reset(transport);
  stream->session_ = std::move(session);
  // A transport that is still connecting leaves the state alone; its Open event brings the first
  // turn, and begin() sets the state there.
  if (transport->state() == ZNET_STREAM_OPEN) {
    stream->state_ = ZTLS_STREAM_HANDSHAKE;
    if (!transport->isBeingAdopted()) stream->schedule();  // No Open event will come.
  }
  return stream.release();
}

ztlsstream* ztlsstream::accept(znetstream* transport, const ztlsserverconfig* tls,
                               const StreamSetup& setup) {
  // If attach() fails, the session is still in this handle and is destroyed with it. On success it
  // has been moved out.
  SessionPtr session(Session::of(zrtTlsServerCreate(tls, transport->worker()->pool())));
  return session ? attach(transport, session, setup) : nullptr;
}

ztlsstreamstate ztlsstream::state() const {
  ztlsstreamstate state = state_;
  // Shows an abort at once, before the worker has acted on it. A plain close doesn't count: kAbort
  // is 3 and kClose 1, and 1 & 3 is not 3.
  return state < ZTLS_STREAM_CLOSING && requested(kAbort) ? ZTLS_STREAM_CLOSING : state;
}

bool ztlsstream::setEvents(const ztlsstreamevents& events, ptr data) {
  if (endReported_) wake();  // It may have to close by itself now.
  // Held over both the check and the change, so that no reading wait can slip in between from
  // another thread.
  Lock lock(waits_.mutex);
  if (events.Read && waits_.find(std::mem_fn(&StreamWish::reads))) return false;
  events_ = events;
  data_ = data;
  // Plaintext that is already here counts as shown, so the new owner can ask for it with a
  // ReadMore.
  delivered_ = input().Size;
  readsContinuously_ = staysOpen_ = false;
  return true;
}

ztlssession* ztlsstream::lendSession() {
  // The stream isn't told what the borrower queues on the session, so a turn has to follow and
  // look.
  wake();
  return session_.get();
}

// ---- Turns ----

template <class Cause>
void ztlsstream::turn(Cause&& cause) {
  IsolateError isolated;
  inTurn_ = true;
  cause();
  // The cause may itself have been the transport's Close event. Then there is nothing left to
  // advance, and the stream finishes below, outside the turn.
  if (!transportClosed_) advance();
  inTurn_ = false;
  if (transportClosed_ && retire()) finish();
}

// What these say can be read off the TCP stream, but for its end and its result.
const znetstreamevents ztlsstream::kTransportEvents = {
    .Open = [](znetstream*, ptr self) { owner(self).onScheduled(); },
    .Read = [](znetstream*, znetbuf*, ptr self) { owner(self).onScheduled(); },
    .End = [](znetstream*, ptr self) { owner(self).turn([&] { owner(self).inputEnded_ = true; }); },
    .LowWater = [](znetstream*, size_t, ptr self) { owner(self).onScheduled(); },
    .Drain = [](znetstream*, ptr self) { owner(self).onScheduled(); },
    .Close =
        [](znetstream*, znetresult result, const zerror*, ptr self) {
          owner(self).turn([&] {
            owner(self).stopTimer();
            owner(self).transportResult_ = result;
            owner(self).transportClosed_ = true;
          });
        }};

void ztlsstream::onScheduled() {
  turn([] {});
}

// The timer limits the handshake, and later the close.
void ztlsstream::onTimer() {
  turn([&] {
    // This leaves only the lambda; turn() still goes on to advance().
    if (watchesClose_) return onCloseTick();
    failWith(Call{kErrors, "handshake-tls-stream"}.fail(ZERR_TIMEOUT, ZTLS_ERROR_HANDSHAKE,
                                                        "TLS handshake timed out"),
             ZNET_RESULT_TIMEOUT);
    zrtNetStreamAbort(transport_.get());
  });
}

// Every step may call the owner, who may ask for more.
void ztlsstream::advance() {
  if (!started_ && transport_->state() == ZNET_STREAM_OPEN) begin();
  // One allowance for the whole turn, not for each round.
  batchLeft_ = config_.AsyncBatch;
  changed_ = true;
  // The flag is cleared before the steps run, so a wake() from a callback asks for one more round.
  // An owner who asks every time gets eight, and the flag still set then schedules the next turn.
  // Receiving comes first so that answers leave in the same round.
  for (int round = 0; round < kRoundsPerTurn && std::exchange(changed_, false); round++) {
    receive();
    sendQueued();
    reportProgress();
    endOutput();
    settleWaits();
  }
  throttle();
  if (changed_ || batchLeft_ == 0) schedule();
}

// Sees to it that advance() runs after this moment.
void ztlsstream::wake() {
  // The thread is checked first because inTurn_ is a plain bool of the worker's; other threads
  // must not read it.
  if (onWorker() && inTurn_) {
    changed_ = true;
  } else {
    schedule();
  }
}

// ---- Opening ----

void ztlsstream::begin() {
  // Set before anything can fail, so that a later turn doesn't begin again.
  started_ = true;
  noteCallbacks(events_);
  // An abort may have been requested before the first turn; then no handshake starts.
  if (broken()) return;
  state_ = ZTLS_STREAM_HANDSHAKE;
  session().usePool(worker()->pool());
  backlog_.usePool(worker()->pool());
  // The peer may have ended its side before the stream took over the events, and that End would
  // not be repeated.
  inputEnded_ = transport_->stats().ReadEnded;
  transport_->readInBulk();
  transport_->resume();
  // A timeout of 0 means no limit. A timer that fails to start has set the error already, hence
  // the empty argument.
  if (config_.HandshakeTimeout && !startTimer(config_.HandshakeTimeout)) failWith({});
}

void ztlsstream::open() {
  // The timer is needed again to watch the close.
  stopTimer();
  opened_ = true;
  // Comes before the sponsor and the Open callback, since takesSends() is false in any other state
  // and both may want to send.
  state_ = ZTLS_STREAM_OPEN;
  session().allowHalfClose();
  if (sponsor && !(adopted_ = sponsor->adopt(this))) return abort();
  if (events_.Open) events_.Open(this, data_);
  // The peer had the last word and we have nothing to say. If it uses Nagle's algorithm, its first
  // data waits for our acknowledgement, which the kernel would hold back for 40 ms.
  bool quiet = hasRoom() && !drainOwed_ && session().feedQueue().empty();
  // Decided after the Open callback, because whatever that sent carries the acknowledgement along.
  if (net::Socket* socket = transport_->socket(); socket && quiet) {
    socket->setOption(platform::SocketOption::kAcknowledgeNow, 1);
  }
}
