// How a stream is attached, and what it does with its input.
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kAttach{kStreamErrors, "attach-websocket"};

// Whether this end is a client goes in beside the two limits because a client must mask its
// frames.
SendBudget budgetOf(const zwsstreamconfig& config) {
  return {config.SendLimit, config.ControlReserve, config.Role == ZWS_ROLE_CLIENT};
}

// The same negotiated Deflate settings are read twice: with false for what arrives, which sets up
// the inflater, and with true for what is sent, which sets up the deflater. The chain stops at the
// first failure, so neither direction is applied before it has been filled in.
bool applyDirections(zwsstreamconfig& config) {
  zwsdeflatedirection in, out;
  return zrtWsDeflateDirection(&config.Deflate, config.Role, false, &in) &&
         zrtWsDeflateDirection(&config.Deflate, config.Role, true, &out) &&
         zrtWsInflaterConfigApply(&config.Inflater, &in) &&
         zrtWsDeflaterConfigApply(&config.Deflater, &out);
}

}  // namespace

// Takes the configuration by reference because applyDirections() writes the two transforms into
// it. The role is checked first, since the budget and the directions both depend on it. A limit of
// zero is refused rather than read as unlimited.
bool websocket::prepareConfig(zwsstreamconfig& config) {
  return isRole(config.Role) && isValid(config.Protocol) && config.MessageLimit &&
         config.FrameLimit && config.FrameLimit <= ZWS_FRAME_PAYLOAD_MAX &&
         budgetOf(config).valid() && (!config.DeflateEnabled || applyDirections(config));
}

bool Attachment::take(const zwsstreamconfig* givenConfig, const zwsstreamevents* givenEvents,
                      ptr givenData) {
  if (!Argument::optional(givenConfig).valid()) {
    return kAttach.refuse("WebSocket connection config range is invalid");
  }
  if (!Argument::optional(givenEvents).valid()) {
    return kAttach.refuse("WebSocket connection event range is invalid");
  }
  // Defaults come first, so a null config means all defaults and null events leave every callback
  // empty. The copy is shallow: Protocol still points at the caller's text until allocate() copies
  // it.
  zrtWsStreamConfigInit(&config);
  if (givenConfig) config = loadUnaligned(givenConfig);
  if (givenEvents) events = loadUnaligned(givenEvents);
  data = givenData;
  budget = budgetOf(config);
  return prepareConfig(config) || kAttach.fail(ZERR_VALUE, ZWS_STREAM_ERROR_CONFIG,
                                               "WebSocket connection configuration is invalid");
}

Failed Attachment::failMemory() {
  return kAttach.wrap(ZWS_STREAM_ERROR_MEMORY, "WebSocket connection allocation failed");
}

// Members are built in the order of their declaration, so config_ is complete by the time
// receiver_ is given it.
zwsstream::zwsstream(znetworker* worker, const Attachment& attachment)
    : WorkerObject(worker),
      config_(attachment.config),
      events_(attachment.events),
      data_(attachment.data),
      budget_(attachment.budget),
      receiver_(config_, *this) {}

bool zwsstream::allocate() {
  if (std::string_view name = asText(config_.Protocol); !name.empty()) {
    protocol_.reset(newText(name.size(), [&](char* out) { put(out, name); }));
    if (!protocol_) return Attachment::failMemory();
  }
  // From here the view rests on the stream's own copy, which lives as long as the stream. An empty
  // name leaves protocol_ null, and so Data too.
  config_.Protocol.Data = protocol_.get();
  if (!config_.DeflateEnabled) return true;
  deflater_.reset(zrtWsDeflaterCreate(&config_.Deflater));
  return (deflater_ && receiver_.enableInflater(config_.Inflater)) ||
         Call{kStreamErrors, "attach-websocket-deflate"}.wrap(
             ZWS_STREAM_ERROR_MEMORY, "WebSocket compression state allocation failed");
}

zwsstream* zwsstream::discard() {
  if (retire()) destroy(this);
  return nullptr;
}

void zwsstream::pause() {
  if (state_ != ZWS_STREAM_OPEN) return;
  // Suppose the worker enters CLOSING after the check above and finds paused_ still false, so it
  // does not resume. Setting paused_ now would leave the peer's Close unread; the second look at
  // the state undoes that.
  paused_ = true;
  // Closing resumes, and must not be overtaken.
  if (state_ != ZWS_STREAM_OPEN) resume();
}

// May run off the worker, so it reads nothing itself. The flag is cleared before scheduling, so
// that onScheduled() finds it clear.
void zwsstream::resume() {
  paused_ = false;
  schedule();
}

void zwsstream::onScheduled() {
  if (state_ != ZWS_STREAM_CLOSED) {
    // What is already buffered goes first. A callback may pause again meanwhile, so paused_ is
    // asked anew before TCP is resumed.
    receive();
    if (isPlain() && !paused_) tcp().resume();
  } else if (retire()) {
    release();
  }
}

void zwsstream::onInput() {
  // The peer has had the chance to read why it is being dropped.
  if (failing_) endTransport();
  receive();
}

// What is buffered still counts, and may hold the peer's Close.
void zwsstream::noteInputEnded() {
  inputEnded_ = true;
  schedule();
}

void zwsstream::receive() {
  IsolateError isolated;
  // The first round runs even without input, giving the receiver one step on an empty span.
  for (bool more = true; more && delivers(); more = input().Size != 0) {
    znetspan front = {};
    zrtNetBufFront(&input(), &front);
    ByteSpan rest(front.Data, front.Size);
    Receiver::Progress progress;
    do {
      // The step shortens `rest` by what it took. Of a front of 100 bytes with 30 left, 70 are
      // consumed below. Asking delivers() after each step lets a callback that pauses or aborts
      // stop the very next one.
      progress = receiver_.step(rest);
    } while (progress == Receiver::kMoved && delivers());
    consume(front.Size - rest.size());
    // This sets failing_, which ends the loop through delivers(); the remaining input is then
    // thrown away below.
    if (progress == Receiver::kFailed) failConnection(receiver_.closeCode());
  }
  if (failing_) consume(input().Size);
  if (!paused_) {
    // While paused, the end of input waits: resume() schedules another run, which delivers the
    // rest and then gets here.
    if (inputEnded_) endTransport();
  } else if (isPlain()) {
    zrtNetStreamPause(&tcp());  // TLS stops reading by itself while input is left.
  }
}

void zwsstream::onMessageBegin(const zwsmessageinfo& info) {
  if (events_.MessageBegin) events_.MessageBegin(this, &info, data_);
}

void zwsstream::onMessageData(ByteSpan chunk) {
  if (events_.MessageData) events_.MessageData(this, bytesView(chunk), data_);
}

void zwsstream::onMessageEnd() {
  if (events_.MessageEnd) events_.MessageEnd(this, data_);
}

bool zwsstream::onControl(zwsopcode opcode, ByteSpan payload) {
  if (opcode == ZWS_OPCODE_CLOSE) return takeClose(payload);
  bool ping = opcode == ZWS_OPCODE_PING;
  // The Pong goes out before the owner hears of the Ping. After our Close, isOpen() is false and
  // no Pong follows it.
  if (ping && config_.AutoPong && isOpen() &&
      !checkReplied(sendFrame(FrameSort::kAutoPong, ZWS_OPCODE_PONG, payload),
                    "reply-websocket-ping", "WebSocket automatic Pong could not be submitted")) {
    return false;
  }
  if (auto event = ping ? events_.Ping : events_.Pong) event(this, bytesView(payload), data_);
  return true;
}

void zwsstream::reportError(Failed) {
  // Only the first error is kept and reported, so a transport failure that follows a protocol
  // fault raises no second Error event. The argument is not read; it lets a failing call stand in
  // its place.
  if (error_) return;
  error_ = zrtErrorRef(zrtGetError());
  IsolateError isolated;
  if (events_.Error) events_.Error(this, error_, data_);
}
