// From the feed to the handlers: records, the messages in them, and the dispatcher.
#include "zrt/tls/role_texts.h"
#include "zrt/tls/session.h"

namespace zrt::tls {
namespace {

constexpr Call kReadRecord{kErrors, "read-protected-tls-record"};

// Enough for each flight that answers a Finished or a ServerHelloDone.
constexpr size_t kRoomToAnswer = 512;

// A ClientHello whose every vector is as long as its length can say. Nothing else that a server is
// sent comes near, so no stranger can make it gather more.
constexpr size_t kLargestFromClient = 131'400;

// A peer that sends a record byte by byte would otherwise tie up a block for each.
constexpr size_t kMaxBlocksOfPartialRecord = 16;

ztlsresult resultOf(bool succeeded) { return succeeded ? ZTLS_OK : ZTLS_ERROR; }

Failed failReassembly() {
  return Call{kErrors, "buffer-handshake"}.wrap(
      ZTLS_ERROR_HANDSHAKE, "TLS handshake reassembly buffer allocation failed");
}

Failed failScratch() {
  return kReadRecord.wrap(ZTLS_ERROR_INTERNAL, "TLS record scratch allocation failed");
}

bool joinFront(Queue& feed, size_t size, zbytesview* joined) {
  znetspan span;
  if (!zrtNetBufPullup(&feed, size, &span)) {
    return Call{kErrors, "pullup-tls-session-feed"}.wrap(ZTLS_ERROR_INTERNAL,
                                                         "TLS session input coalescing failed");
  }
  *joined = {span.Data, span.Size};
  return true;
}

// Ends the reservation of `room` and keeps its first `size` bytes. A block that was taken for the
// sake of padding is given back, or a peer could tie up one with each byte that PlainLimit allows.
bool keepContent(SecretQueue& plain, std::span<uint8> room, size_t size) {
  const bool wasteful = size != 0 && plain.ReservedNew && room.size() > 2 * size;
  if (!wasteful) {
    plain.commit(size);
    return true;
  }
  SecretQueue aside(plain.Pool);
  const bool copied = aside.append(room.first(size));
  zrtSecureZero(room.data(), size);
  plain.commit(0);
  return (copied && plain.append({aside.front(size), size})) || failScratch();
}

// The size of the first item of a queue, whose header ends with a length of `kWidth` bytes. While
// the header is incomplete, the header's size.
template <size_t kHeaderSize, size_t kWidth>
size_t firstItemSize(const Queue& queue) {
  uint8 length[kWidth];
  if (zrtNetBufPeek(&queue, kHeaderSize - kWidth, length, kWidth) < kWidth) return kHeaderSize;
  return kHeaderSize + loadBig<uint32, kWidth>(length);
}

}  // namespace

ztlsresult Session::drive() {
  if (phase_ == Phase::kFailed) {
    const RoleTexts& texts = textsOf(role_);
    return texts.drive.fail(ZERR_STATE, ZTLS_ERROR_STATE, texts.hasFailed).as(ZTLS_ERROR);
  }
  uint32 recordsLeft = limits().RecordBudget, messagesLeft = limits().HandshakeBudget;
  ztlsresult progress = ZTLS_AGAIN;
  // The end of the handshake ends the call too: the owner sees it before any data.
  for (const Phase phase = phase_; phase == phase_ && !closeReceived_;) {
    const bool isMessage = hasMessage();
    outOfBudget_ = (isMessage ? messagesLeft : recordsLeft)-- == 0;
    if (outOfBudget_) break;
    ztlsresult result = isMessage ? takeMessage() : takeRecord();
    if (result == ZTLS_ERROR) return abort();
    if (result == ZTLS_AGAIN) break;
    progress = ZTLS_OK;
  }
  if (closeReceived_) zrtNetBufClear(&feed_);  // What follows a close_notify means nothing.
  return state() == ZTLS_STATE_CLOSED ? ZTLS_CLOSED : progress;
}

bool Session::hasInput() const {
  if (phase_ == Phase::kFailed || closeReceived_) return false;
  return hasMessage() || feed_.Size >= firstItemSize<kRecordHeaderSize, 2>(feed_);
}

// ---- Records ----

ztlsresult Session::frameRecord(ztlsrecord* record) {
  // Twice at most: the header, which is judged before its payload is waited for, and the whole.
  for (size_t required = kRecordHeaderSize; feed_.Size >= required;) {
    zbytesview front;
    if (!joinFront(feed_, required, &front)) return ZTLS_ERROR;
    const bool maybeClientHello = role_ == ZTLS_SERVER && !suite_;
    ztlsresult result = parseRecord(front, maybeClientHello, record, &required);
    if (result != ZTLS_AGAIN) return result;
  }
  zbytesview all;
  if (feed_.Blocks > kMaxBlocksOfPartialRecord && !joinFront(feed_, feed_.Size, &all))
    return ZTLS_ERROR;
  return ZTLS_AGAIN;
}

ztlsresult Session::takeRecord() {
  plainRoomWanted_ = 0;
  ztlsrecord record;
  ztlsresult result = frameRecord(&record);
  if (result != ZTLS_OK) return result;
  if (!skipsAsEarlyData(record)) {
    bool isSealed =
        readKey_.Ready && record.Type != ZTLS_RECORD_CHANGE_CIPHER_SPEC && !isEarlyAlert(record);
    result = isSealed ? openSealed(record) : resultOf(route({record.Type, asSpan(record.Payload)}));
  }
  if (result == ZTLS_OK) zrtNetBufConsume(&feed_, record.EncodedSize);
  return result;
}

// A client that refuses the server's certificate may have no key yet to seal its alert with. Either
// way that is the end, but so one can tell why.
bool Session::isEarlyAlert(const ztlsrecord& record) const {
  return record.Type == ZTLS_RECORD_ALERT && role_ == ZTLS_SERVER &&
         phase_ != Phase::kEstablished && version() == ZTLS_VERSION_13 && readKey_.Sequence == 0;
}

// Early data is under a key that we never derive, so it is told by not being under ours (RFC 8446
// section 4.2.10). Beyond the limit it is taken for what it looks like, and fails.
bool Session::skipsAsEarlyData(const ztlsrecord& record) {
  if (earlyDataLeft_ == 0 || record.Type != ZTLS_RECORD_APPLICATION_DATA) return false;
  bool skips = record.EncodedSize <= earlyDataLeft_ && !isUnderReadKey(record);
  earlyDataLeft_ = skips ? earlyDataLeft_ - record.EncodedSize : 0;
  return skips;
}

bool Session::isUnderReadKey(const ztlsrecord& record) const {
  IsolateError onlyATrial;
  TrafficKey key = readKey_;
  if (!key.Ready || !checkSealed(key, record)) return false;
  SecretQueue scratch(plain_.Pool);
  bytes room = scratch.reserve(openedSize(key, record));
  if (!room) return true;  // No verdict; opening it for real will give one.
  scratch.commit(openedSize(key, record));
  Content content;
  return openRecord(key, record, room, &content);
}

ztlsresult Session::openSealed(const ztlsrecord& record) {
  if (!checkSealed(readKey_, record)) return ZTLS_ERROR;
  const size_t mostContent = record.Payload.Size - overhead(readKey_);
  if (mostContent > plain_.roomBelow(limits().PlainLimit)) {
    plainRoomWanted_ = mostContent;
    return ZTLS_AGAIN;
  }
  const size_t size = openedSize(readKey_, record);
  bytes room = plain_.reserve(size);
  if (!room) return failScratch().as(ZTLS_ERROR);
  Content content;
  const bool accepted = openRecord(readKey_, record, room, &content) && route(content);
  const bool stays = accepted && content.type == ZTLS_RECORD_APPLICATION_DATA;
  if (!stays) zrtSecureZero(room, size);
  if (!keepContent(plain_, {room, size}, stays ? content.data.size() : 0) || !accepted) {
    return ZTLS_ERROR;
  }

  // Few peers renew a key unasked. Halfway to its limit leaves them ample time to answer.
  if (version() == ZTLS_VERSION_13 && readKey_.Sequence == recordLimit(readKey_) / 2) {
    owedKeyUpdate_ = ZTLS_KEY_UPDATE_REQUESTED;
    return resultOf(sendWhatIsOwed());
  }
  return ZTLS_OK;
}

// Application data is only judged here: it already lies in the plain queue's room.
bool Session::route(Content content) {
  if (content.type == ZTLS_RECORD_ALERT) return onAlert(content.data);
  if (content.type == ZTLS_RECORD_HANDSHAKE) return onHandshakeRecord(content.data);

  const RoleTexts& texts = textsOf(role_);
  const bool isData = content.type == ZTLS_RECORD_APPLICATION_DATA;
  if (isData != (phase_ == Phase::kEstablished)) {
    return texts.drive.failPeer(ZTLS_ERROR_RECORD_TYPE,
                                isData ? texts.recordInHandshake : texts.recordAfterHandshake);
  }
  if (!messages_.empty()) {
    return texts.drive.failPeer(ZTLS_ERROR_RECORD_TYPE,
                                "TLS record interrupts a handshake message");
  }
  return isData || onChangeCipherSpec(content.data);
}

// Some servers of TLS 1.2 answer a name that they don't know with a warning, and go on (RFC 6066,
// 3). In TLS 1.3 every such alert is fatal.
bool Session::mayIgnore(Alert alert) const {
  return alert.level == ZTLS_ALERT_WARNING && alert.description == ZTLS_ALERT_UNRECOGNIZED_NAME &&
         role_ == ZTLS_CLIENT && phase_ == Phase::kHandshake && version() != ZTLS_VERSION_13 &&
         contains(versionsOf(policy()), ZTLS_VERSION_12);
}

bool Session::onAlert(ByteSpan payload) {
  Alert alert;
  if (!zrtTlsAlertParse(bytesView(payload), &alert.level, &alert.description)) return false;
  peerAlert_ = alert;
  if (mayIgnore(alert)) return true;
  const bool isFatal = alert.level == ZTLS_ALERT_FATAL;
  const bool closes = alert.description == ZTLS_ALERT_CLOSE_NOTIFY;
  if (isFatal || !(closes || alert.description == ZTLS_ALERT_USER_CANCELED)) {
    abortSilently();
    return Call{kErrors, "handle-tls-session-alert"}.failPeer(
        ZTLS_ERROR_ALERT,
        isFatal ? "TLS peer sent a fatal alert" : "TLS peer sent an unsupported warning alert");
  }
  closeReceived_ = closes;
  if (!sendWhatIsOwed()) return false;
  const RoleTexts& texts = textsOf(role_);
  return phase_ == Phase::kEstablished ||
         texts.drive.failPeer(ZTLS_ERROR_CLOSED, texts.closedInHandshake);
}

bool Session::onChangeCipherSpec(ByteSpan payload) {
  if (payload.size() == 1 && payload[0] == kChangeCipherSpecContent[0]) {
    if (order_.dropsChangeCipherSpec) return true;
    if (findStep(kChangeCipherSpec).message == kChangeCipherSpec)
      return dispatch(kChangeCipherSpec, {});
  }
  if (version() == ZTLS_VERSION_12) {
    return Call{kErrors, "process-tls12-change-cipher-spec"}.failPeer(
        ZTLS_ERROR_HANDSHAKE, "TLS 1.2 ChangeCipherSpec is malformed or out of order");
  }
  return textsOf(role_).drive.failPeer(ZTLS_ERROR_HANDSHAKE,
                                       "TLS compatibility ChangeCipherSpec is malformed");
}

bool Session::onHandshakeRecord(ByteSpan payload) {
  if (phase_ == Phase::kEstablished && version() == ZTLS_VERSION_12) {
    return textsOf(role_).drive.failPeer(ZTLS_ERROR_VERSION,
                                         "TLS 1.2 does not permit post-handshake messages");
  }
  lastHandshakeRecordSize_ = payload.size();
  return messages_.append(payload) || failReassembly();
}

// ---- Messages ----

size_t Session::firstMessageSize() const { return firstItemSize<kMessageHeaderSize, 3>(messages_); }

size_t Session::messageLimit() const {
  const size_t limit = limits().HandshakeLimit;
  return role_ == ZTLS_SERVER ? std::min(limit, kLargestFromClient) : limit;
}

// One that is too large counts, so that it is refused before the rest of it is gathered.
bool Session::hasMessage() const {
  if (messages_.empty()) return false;
  const size_t size = firstMessageSize();
  return size <= messages_.Size || size > messageLimit();
}

bool Session::waitsToAnswer() const {
  return phase_ == Phase::kHandshake && sendRoom() < kRoomToAnswer && hasMessage();
}

ztlsresult Session::takeMessage() {
  const size_t size = firstMessageSize();
  if (size > messageLimit()) {
    return Call{kErrors, "read-handshake"}
        .failAt(ZERR_RANGE, ZTLS_ERROR_LIMIT, "TLS handshake message exceeds the configured limit",
                1)
        .as(ZTLS_ERROR);
  }
  if (waitsToAnswer()) return ZTLS_AGAIN;
  cbytes front = messages_.front(size);
  if (!front) return failReassembly().as(ZTLS_ERROR);
  const ByteSpan encoded(front, size);
  if (!dispatch(encoded[0],
                {bytesView(encoded.subspan(kMessageHeaderSize)), encoded, size == messages_.Size}))
    return ZTLS_ERROR;
  messages_.consume(size);
  return ZTLS_OK;
}

// The step of this message, or else the one that stands in its way.
const Step& Session::findStep(int type) const {
  for (const Step& step : order_.steps) {
    if (step.message == type || step.occurs == Occurs::kOnce) return step;
  }
  return order_.steps.back();
}

bool Session::dispatch(int type, const Message& message) {
  const Step& step = findStep(type);
  if (step.message != type) return step.otherwise.raise();
  const size_t size = message.encoded.size();
  if ((step.place != Place::kAnywhere && !message.endsRecord) ||
      (step.place == Place::kFillsRecord && size != lastHandshakeRecordSize_)) {
    return step.ifMisplaced.raise();
  }

  if (step.occurs != Occurs::kRepeatedly) {
    order_.steps = order_.steps.subspan(&step - order_.steps.data() + 1);
  }
  if (!step.handle(*this, message)) return false;

  if (order_.steps.empty()) {
    phase_ = Phase::kEstablished;
    handshake_.reset();
    order_ = orderAfterHandshake();
  }
  return true;
}

}  // namespace zrt::tls
