// A session's state, all that it sends outside a flight, and its two ends: closing and failing.
#include "zrt/tls/session.h"

#include "zrt/tls/role_texts.h"

namespace zrt::tls {
namespace {

// Coarse on purpose: the peer learns which phase failed, and no more.
ztlsalert alertFor(const zerror* error) {
  // An error from elsewhere, such as failed memory, is not the peer's doing and tells it nothing
  // but internal_error. The same goes for no error at all.
  if (!error || zrtErrorKind(error) != ZERR_PROTOCOL ||
      std::string_view(zrtErrorDomain(error)) != kErrors.name) {
    return ZTLS_ALERT_INTERNAL_ERROR;
  }
  switch (zrtErrorCode(error)) {
    case ZTLS_ERROR_VERSION:
    case ZTLS_ERROR_RECORD_VERSION:
      return ZTLS_ALERT_PROTOCOL_VERSION;
    case ZTLS_ERROR_RECORD_TYPE:
    case ZTLS_ERROR_STATE:
    case ZTLS_ERROR_HANDSHAKE:
    case ZTLS_ERROR_CLOSED:
      return ZTLS_ALERT_UNEXPECTED_MESSAGE;
    case ZTLS_ERROR_RECORD_SIZE:
      return ZTLS_ALERT_RECORD_OVERFLOW;
    case ZTLS_ERROR_ALERT:
    case ZTLS_ERROR_EXTENSION:
      return ZTLS_ALERT_DECODE_ERROR;
    case ZTLS_ERROR_NEGOTIATION:
    case ZTLS_ERROR_KEY_EXCHANGE:
    case ZTLS_ERROR_CIPHER:
      return ZTLS_ALERT_HANDSHAKE_FAILURE;
    case ZTLS_ERROR_CERTIFICATE:
      return ZTLS_ALERT_BAD_CERTIFICATE;
    case ZTLS_ERROR_VERIFY:
    case ZTLS_ERROR_RESUME:
      return ZTLS_ALERT_DECRYPT_ERROR;
    default:
      return ZTLS_ALERT_INTERNAL_ERROR;
  }
}

// For calls made at the wrong time. The session's phase is left alone, so the caller's mistake
// does not end the connection.
ztlsresult failState(const Call& call, cstr message) {
  return call.fail(ZERR_STATE, ZTLS_ERROR_STATE, message).as(ZTLS_ERROR);
}

// Reads several spans as one.
class Gather {
 public:
  explicit Gather(std::span<const znetspan> spans) : span_(spans.data()) {
    for (znetspan span : spans) left_ += span.Size;
  }

  size_t left() const { return left_; }

  // The caller must not ask for more than left(), as nothing here stops at the last span. With
  // spans of 3 and 5 bytes, a read of 4 takes 3 and 1, and the next one starts at offset 1 of the
  // second span.
  void read(bytes output, size_t size) {
    left_ -= size;
    while (size) {
      size_t count = std::min(size, span_->Size - offset_);
      output = std::copy_n(span_->Data + offset_, count, output);
      size -= count;
      // An empty span is passed over here too, since its count of 0 already equals its size.
      if ((offset_ += count) == span_->Size) span_++, offset_ = 0;
    }
  }

 private:
  const znetspan* span_;
  size_t offset_ = 0, left_ = 0;
};

}  // namespace

// The result is null if the default context can't be created.
ContextPtr contextOrDefault(const ztlscontext* context) {
  return ContextPtr(context ? zrtTlsContextRetain(context) : zrtTlsContextCreate(nullptr));
}

Failed failSessionAllocation() {
  return Call{kErrors, "create-tls-session"}.wrap(ZTLS_ERROR_INTERNAL,
                                                  "TLS session allocation failed");
}

Session::Session(ztlsrole role, ContextPtr context, znetbufpool* pool, Sources& sources)
    : role_(role),
      context_(std::move(context)),
      sources_(sources),
      feed_(pool),
      send_(pool),
      plain_(pool),
      messages_(pool) {}

// Changes where later memory comes from, and leaves what the queues hold already where it is.
void Session::usePool(znetbufpool* pool) {
  feed_.Pool = send_.Pool = plain_.Pool = messages_.Pool = pool;
}

// Unread input, unsent output and gathered handshake messages are dropped. Only plaintext that the
// application has yet to read is kept.
bool Session::leavePool() {
  usePool(nullptr);
  zrtNetBufClear(&feed_);
  zrtNetBufClear(&send_);
  messages_.clear();
  if (plain_.empty()) return true;
  // Copied rather than moved, because the old memory belongs to the pool that is being left. If
  // there is no room for the copy, the plaintext is lost and the result is false.
  Queue kept(nullptr);
  const size_t size = plain_.Size;
  bytes room = kept.reserve(size);
  if (!room) {
    plain_.clear();
    return false;
  }
  plain_.read({room, size});
  kept.commit(size);
  return zrtNetBufMove(&plain_, &kept);
}

ztlsstate Session::state() const {
  if (phase_ == Phase::kFailed) return ZTLS_STATE_FAILED;
  if (phase_ == Phase::kHandshake) return ZTLS_STATE_HANDSHAKE;
  // Both close_notify alerts are not enough: while ours still lies in the send queue, the session
  // is CLOSING.
  if (closeSent_ && closeReceived_ && send_.empty()) return ZTLS_STATE_CLOSED;
  return closeSent_ || closeReceived_ ? ZTLS_STATE_CLOSING : ZTLS_STATE_READY;
}

uint32 Session::wait() const {
  if (phase_ == Phase::kFailed) return ZTLS_WAIT_NONE;
  uint32 output = send_.empty() ? ZTLS_WAIT_NONE : ZTLS_WAIT_OUTPUT;
  // Nothing that comes after the peer's close_notify matters, so input is no longer waited for.
  if (closeReceived_) return output;
  size_t plainRoom = plain_.roomBelow(limits().PlainLimit);
  // With 10 bytes of room and a record that wants 30, more input would not help: the application
  // has to read first. Past this line, a wanted size means that the record fits by now and is work
  // to do without new input.
  if (plainRoom == 0 || plainRoom < plainRoomWanted_) return output | ZTLS_WAIT_APPLICATION;
  // A client says by the lack of a reason that it wants to be driven again; a server by its result.
  bool hasWork = plainRoomWanted_ || waitsToAnswer() || (outOfBudget_ && role_ == ZTLS_CLIENT);
  return hasWork ? output : output | ZTLS_WAIT_INPUT;
}

// ---- Writing ----

ztlsresult Session::checkWritable() const {
  // Asked before the phase, so a session that has sent its close_notify reports CLOSED even if it
  // fails later.
  if (closeSent_ || mustAnswerClose()) return ZTLS_CLOSED;
  if (phase_ == Phase::kEstablished) return ZTLS_OK;
  return failState({kErrors, "write-tls-session"}, "TLS session is not ready for writing");
}

ztlsresult Session::write(std::span<const znetspan> spans, size_t* written) {
  *written = 0;
  if (ztlsresult result = checkWritable(); result != ZTLS_OK) return result;
  // If kMaxContent is 16384, a write of 40000 bytes makes records of 16384, 16384 and 7232.
  // Without input there is no record, and the result is ZTLS_OK.
  for (Gather input(spans); input.left();) {
    size_t size = std::min(input.left(), kMaxContent);
    ztlsresult result = sendRecord(ZTLS_RECORD_APPLICATION_DATA, size, [&](bytes content) {
      input.read(content, size);
      return true;
    });
    if (result == ZTLS_ERROR) return abortSilently();
    // A full queue after some progress counts as success, so callers must compare written with
    // what they passed. ZTLS_AGAIN means that nothing was taken.
    if (result == ZTLS_AGAIN) return *written ? ZTLS_OK : ZTLS_AGAIN;
    *written += size;
  }
  return ZTLS_OK;
}

// ---- KeyUpdate ----

ztlsresult Session::sendKeyUpdate(ztlskeyupdate request) {
  // The type, a length of 1 in three bytes, and the request.
  const uint8 message[] = {ZTLS_HANDSHAKE_KEY_UPDATE, 0, 0, 1, uint8(request)};
  ztlsresult result = queueRecord(ZTLS_RECORD_HANDSHAKE, sizeof message, copying(message));
  // The KeyUpdate itself still goes under the old key. If it found no room the key must stay, as
  // the peer has not been told of a change.
  if (result == ZTLS_OK) writeKey_ = writeKey_.next();
  return result;
}

// With a limit of 100, records 0 to 98 are free for other use. The sequence then stands at 99, and
// that last record carries the KeyUpdate. One message settles both a worn key and an owed answer.
ztlsresult Session::renewKeyIfDue() {
  // A key's last record is kept for the KeyUpdate.
  bool worn = version() == ZTLS_VERSION_13 && writeKey_.Sequence >= recordLimit(writeKey_) - 1;
  if (!worn && !owedKeyUpdate_) return ZTLS_OK;
  ztlsresult result = sendKeyUpdate(owedKeyUpdate_.value_or(ZTLS_KEY_UPDATE_NOT_REQUESTED));
  if (result == ZTLS_OK) owedKeyUpdate_.reset();
  return result;
}

ztlsresult Session::updateKeys(ztlskeyupdate request) {
  const RoleTexts& texts = textsOf(role_);
  if (state() != ZTLS_STATE_READY) return failState(texts.keyUpdate, texts.keyUpdateNotReady);
  if (version() != ZTLS_VERSION_13) {
    return texts.keyUpdate
        .fail(ZERR_UNSUPPORTED, ZTLS_ERROR_VERSION, "TLS KeyUpdate requires a TLS 1.3 session")
        .as(ZTLS_ERROR);
  }
  // The cast makes a negative value a large one, so a single comparison refuses everything but the
  // two valid requests.
  if (uint32(request) > ZTLS_KEY_UPDATE_REQUESTED) {
    return texts.keyUpdate.fail(ZERR_VALUE, ZTLS_ERROR_HANDSHAKE, texts.keyUpdateInvalid)
        .as(ZTLS_ERROR);
  }
  return sendKeyUpdate(request);
}

bool Session::onKeyUpdate(const Message& message) {
  ztlskeyupdate request;
  if (!zrtTlsKeyUpdateParse(message.body, &request)) return false;
  // The peer seals its next record under the new key, so reading has to change before another
  // record is opened.
  readKey_ = readKey_.next();
  // The answer asks for nothing back, or the two sides would go on answering each other. Several
  // requests that arrive before it is sent are settled by one answer.
  if (request == ZTLS_KEY_UPDATE_REQUESTED) owedKeyUpdate_ = ZTLS_KEY_UPDATE_NOT_REQUESTED;
  return sendWhatIsOwed();
}

// ---- Closing ----

ztlsresult Session::sendAlert(Alert alert) {
  const uint8 content[] = {uint8(alert.level), uint8(alert.description)};
  return queueRecord(ZTLS_RECORD_ALERT, sizeof content, copying(content));
}

ztlsresult Session::sendCloseNotify() {
  ztlsresult result = sendAlert({ZTLS_ALERT_WARNING, ZTLS_ALERT_CLOSE_NOTIFY});
  // Stays false when the queue is full, so that a later call tries again.
  closeSent_ = result == ZTLS_OK;
  return result;
}

// An owed close_notify goes before an owed KeyUpdate, which nobody needs once our output has
// ended. A full queue is no failure here: the debt stays until sent() tries again.
bool Session::sendWhatIsOwed() {
  if (closeSent_ || phase_ == Phase::kFailed) return true;
  if (mustAnswerClose()) return sendCloseNotify() != ZTLS_ERROR;
  return !owedKeyUpdate_ || renewKeyIfDue() != ZTLS_ERROR;
}

void Session::sent() {
  if (!sendWhatIsOwed()) abort();
}

// ZTLS_AGAIN means that our close_notify is queued, while the peer's is still to come or ours has
// yet to leave.
ztlsresult Session::close() {
  constexpr Call kClose{kErrors, "close-tls-session"};
  if (phase_ == Phase::kFailed) return failState(kClose, "TLS session has failed");
  if (phase_ == Phase::kHandshake) return failState(kClose, "TLS session is not ready to close");
  if (state() == ZTLS_STATE_CLOSED) return ZTLS_CLOSED;
  return closeSent_ ? ZTLS_AGAIN : sendCloseNotify();
}

// A transport that ends without close_notify may have been cut off, so this counts as an error. No
// alert is sent for it.
ztlsresult Session::endInput() {
  if (phase_ == Phase::kFailed) return ZTLS_ERROR;
  if (closeReceived_) return state() == ZTLS_STATE_CLOSED ? ZTLS_CLOSED : ZTLS_OK;
  Call{kErrors, "end-tls-session-input"}.failPeer(ZTLS_ERROR_TRUNCATED,
                                                  "TLS transport ended without close_notify");
  return abortSilently();
}

// ---- Failing. The current error is the reason, and stays current. ----

ztlsresult Session::abort() {
  // A session that has failed before sends no second alert.
  if (phase_ != Phase::kFailed) {
    // Chosen while the reason is still the current error. The alert must also be queued before
    // abortSilently() wipes the key that seals it.
    const Alert alert{ZTLS_ALERT_FATAL, alertFor(zrtGetError())};
    IsolateError keepReason;
    sendAlert(alert);  // If it finds no room, the peer does without.
  }
  return abortSilently();
}

// The send queue is left alone so that an alert in it can still go out, and so is plaintext that
// was already delivered.
ztlsresult Session::abortSilently() {
  phase_ = Phase::kFailed;
  handshake_.reset();
  messages_.clear();
  readKey_ = writeKey_ = {};
  return ZTLS_ERROR;
}

}  // namespace zrt::tls
