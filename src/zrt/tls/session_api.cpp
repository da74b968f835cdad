// The exported functions of a session: the checks, and then session.h.
#include <functional>

#include "zrt/tls/role_texts.h"
#include "zrt/tls/session.h"

namespace zrt::tls {
namespace {

// The session, or null with an error.
auto checked(auto* session, cstr operation) {
  // The refusal needs no return of its own: a static_cast of null stays null, so the line below
  // serves both cases, and its overload keeps the handle's constness.
  if (!session) Call{kErrors, operation}.refuse("TLS session is null");
  return Session::of(session);
}

// What `ask` says of the session, or zero for a null one.
auto query(const ztlssession* handle, cstr operation, auto ask) {
  const Session* session = checked(handle, operation);
  using Answer = decltype(std::invoke(ask, *session));
  // Zero can be a true answer too, as with the version before a suite is chosen, so only the error
  // tells a null session apart.
  return session ? std::invoke(ask, *session) : Answer{};
}

// `drive` and `updateKeys` belong to the base class and would run for either role. This check
// alone keeps a client's function from working on a server's session. Null gets the role's own
// text, so `checked` isn't used.
bool checkRole(ztlsrole role, const ztlssession* session, const Call& call) {
  if (!session) return call.refuse(textsOf(role).isNull);
  return Session::of(session)->role() == role || call.refuse(textsOf(role).hasOtherRole);
}

// `append(feed)` runs if `size` more bytes are within the limit.
ztlsresult feed(Session& session, const Call& call, size_t size, cstr ifFailed, auto append) {
  // All or nothing: with room for 10 bytes, 10 are appended, and 11 give AGAIN without an error
  // and without a call of `append`. The caller then still has everything it offered and can try
  // again once `drive` has emptied some of the feed.
  if (size > session.feedQueue().roomBelow(session.limits().FeedLimit)) return ZTLS_AGAIN;
  if (append(&session.feedQueue())) return ZTLS_OK;
  // The session doesn't fail with the append: its phase stays as it was, unlike after an error
  // within `drive`.
  return call.wrap(ZTLS_ERROR_INTERNAL, ifFailed).as(ZTLS_ERROR);
}

Session* checkedForReference(ztlssession* handle, const Call& call, const void* data, size_t size) {
  Session* session = checked(handle, call.operation);
  // Stricter than the check in zrtTlsSessionFeed, which lets null with size 0 pass: here a size of
  // 0 is refused even with a pointer.
  if (session && (!data || size == 0)) return call.refuse("TLS session reference is empty");
  return session;
}

bool front(const Queue& queue, znetspan* span, const Call& call, cstr ifNull) {
  return span ? zrtNetBufFront(&queue, span) : call.refuse(ifNull);
}

size_t spansOf(const Queue& queue, znetspan* spans, size_t capacity, const Call& call,
               cstr ifNull) {
  // Null passes with a capacity of 0, since there is then no place to write to.
  if (!spans && capacity) return call.refuse(ifNull).as(0);
  return zrtNetBufSpans(&queue, spans, capacity);
}

}  // namespace

ztlsresult driveAs(ztlsrole role, ztlssession* session) {
  // A null session or one of the other role gives ERROR before `drive` is reached, so this mistake
  // of the caller doesn't abort a handshake that is under way.
  return checkRole(role, session, textsOf(role).drive) ? Session::of(session)->drive() : ZTLS_ERROR;
}

ztlsresult updateKeysAs(ztlsrole role, ztlssession* session, ztlskeyupdate request) {
  if (!checkRole(role, session, textsOf(role).keyUpdate)) return ZTLS_ERROR;
  return Session::of(session)->updateKeys(request);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// The cast matters: the handle's type is an empty struct without a virtual destructor. That of
// Session is virtual, so what the role adds is destroyed as well.
void zrtTlsSessionDestroy(ztlssession* session) { destroy(Session::of(session)); }

ztlsrole zrtTlsSessionRole(const ztlssession* session) {
  return query(session, "get-tls-session-role", &Session::role);
}

ztlsstate zrtTlsSessionState(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-state");
  // Not through `query`, whose zero would be whichever state has that value. A null session counts
  // as failed.
  return session ? session->state() : ZTLS_STATE_FAILED;
}

ztlsversion zrtTlsSessionVersion(const ztlssession* session) {
  return query(session, "get-tls-session-version", &Session::version);
}

ztlscipher zrtTlsSessionCipher(const ztlssession* session) {
  const ztlscipherinfo* suite = query(session, "get-tls-session-cipher", &Session::suite);
  // The suite is null for a null session, which leaves an error, and also until the role calls
  // `setSuite`, which leaves none.
  return suite ? suite->Cipher : ztlscipher{};
}

uint32 zrtTlsSessionWait(const ztlssession* session) {
  return query(session, "get-tls-session-wait", &Session::wait);
}

const ztlscontext* zrtTlsSessionContext(const ztlssession* session) {
  // The caller gets no reference of its own. The session holds its context unchanged until it is
  // destroyed, and the pointer is good for at least as long.
  return query(session, "get-tls-session-context", &Session::context);
}

bool zrtTlsSessionProtocol(const ztlssession* handle, zbytesview* protocol) {
  constexpr Call kGet{kErrors, "get-tls-session-protocol"};
  const Session* session = checked(handle, kGet.operation);
  if (!session) return false;
  if (!protocol) return kGet.refuse("TLS negotiated protocol output is null");
  // No error here: having no protocol is an ordinary answer, and the output stays untouched.
  // Otherwise the view refers to bytes that `setProtocol` requires to live as long as the session,
  // so it must not be used after that.
  if (session->protocol().empty()) return false;
  *protocol = bytesView(session->protocol());
  return true;
}

bool zrtTlsSessionPeerAlert(const ztlssession* handle, ztlsalertlevel* level, ztlsalert* alert) {
  constexpr Call kGet{kErrors, "get-tls-session-peer-alert"};
  const Session* session = checked(handle, kGet.operation);
  if (!session) return false;
  if (!level || !alert) return kGet.refuse("TLS peer alert output is null");
  // An alert need not have done harm to show up here. `onAlert` stores each one that parses before
  // it judges it, so a close_notify or an ignored warning counts too, and a later alert replaces
  // an earlier one.
  if (!session->peerAlert()) return false;
  *level = session->peerAlert()->level;
  *alert = session->peerAlert()->description;
  return true;
}

// ---- The feed ----

size_t zrtTlsSessionFeedSize(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-feed-size");
  // A record counts until `drive` is done with it, so one that waits for room in the plain queue
  // is still included.
  return session ? session->feedQueue().Size : 0;
}

ztlsresult zrtTlsSessionFeed(ztlssession* handle, const void* data, size_t size) {
  constexpr Call kFeed{kErrors, "feed-tls-session"};
  Session* session = checked(handle, kFeed.operation);
  if (!session) return ZTLS_ERROR;
  if (!data && size) return kFeed.refuse("TLS session data is null").as(ZTLS_ERROR);
  // The state isn't asked. Bytes that come after a close_notify are accepted, and the next `drive`
  // of a session that hasn't failed clears them away.
  return feed(*session, kFeed, size, "TLS session input allocation failed",
              [&](Queue* queue) { return zrtNetBufAppend(queue, data, size); });
}

ztlsresult zrtTlsSessionFeedBorrow(ztlssession* handle, const void* data, size_t size) {
  constexpr Call kBorrow{kErrors, "borrow-tls-session-feed"};
  Session* session = checkedForReference(handle, kBorrow, data, size);
  if (!session) return ZTLS_ERROR;
  return feed(*session, kBorrow, size, "TLS session borrowed input allocation failed",
              [&](Queue* queue) { return zrtNetBufAppendBorrow(queue, data, size); });
}

ztlsresult zrtTlsSessionFeedTake(ztlssession* handle, ptr data, size_t size) {
  constexpr Call kTake{kErrors, "take-tls-session-feed"};
  Session* session = checkedForReference(handle, kTake, data, size);
  if (!session) return ZTLS_ERROR;
  // After AGAIN or a refused argument the queue has never seen the pointer, so the memory is still
  // the caller's to free.
  return feed(*session, kTake, size, "TLS session owned input allocation failed",
              [&](Queue* queue) { return zrtNetBufAppendTake(queue, data, size); });
}

ztlsresult zrtTlsSessionFeedRef(ztlssession* handle, const void* data, size_t size,
                                znetreleaseproc release, ptr context) {
  constexpr Call kRefer{kErrors, "reference-tls-session-feed"};
  Session* session = checkedForReference(handle, kRefer, data, size);
  if (!session) return ZTLS_ERROR;
  // Checked before the room is, so a null procedure is an error even when the feed is full. On
  // AGAIN, `release` is neither kept nor called.
  if (!release) return kRefer.refuse("TLS session release procedure is null").as(ZTLS_ERROR);
  return feed(
      *session, kRefer, size, "TLS session referenced input allocation failed",
      [&](Queue* queue) { return zrtNetBufAppendRef(queue, data, size, release, context); });
}

ztlsresult zrtTlsSessionFeedBuffer(ztlssession* handle, znetbuf* buffer) {
  constexpr Call kMove{kErrors, "feed-tls-session-buffer"};
  Session* session = checked(handle, kMove.operation);
  if (!session) return ZTLS_ERROR;
  if (!buffer) return kMove.refuse("TLS session input buffer is null").as(ZTLS_ERROR);
  // Otherwise the move below would have one buffer as both its source and its target.
  if (buffer == &session->feedQueue())
    return kMove.refuse("TLS session feed buffer cannot feed itself").as(ZTLS_ERROR);
  // The whole buffer must fit. If it doesn't, it keeps all its bytes, and no part of them is
  // moved.
  return feed(*session, kMove, buffer->Size, "TLS session input buffer transfer failed",
              [&](Queue* queue) { return zrtNetBufMove(queue, buffer); });
}

ztlsresult zrtTlsSessionEof(ztlssession* handle) {
  Session* session = checked(handle, "end-tls-session-input");
  return session ? session->endInput() : ZTLS_ERROR;
}

// ---- The send queue ----

size_t zrtTlsSessionSendSize(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-send-size");
  return session ? session->sendQueue().Size : 0;
}

size_t zrtTlsSessionSendSpanCount(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-send-span-count");
  return session ? zrtNetBufSpanCount(&session->sendQueue()) : 0;
}

bool zrtTlsSessionSendFront(const ztlssession* handle, znetspan* span) {
  constexpr Call kFront{kErrors, "front-tls-session-send"};
  const Session* session = checked(handle, kFront.operation);
  // Nothing leaves the queue here, as the const handle shows. The owner reports what it has sent
  // with zrtTlsSessionSendConsume.
  return session && front(session->sendQueue(), span, kFront, "TLS send span is null");
}

size_t zrtTlsSessionSendSpans(const ztlssession* handle, znetspan* spans, size_t capacity) {
  constexpr Call kSpans{kErrors, "span-tls-session-send"};
  const Session* session = checked(handle, kSpans.operation);
  if (!session) return 0;
  return spansOf(session->sendQueue(), spans, capacity, kSpans, "TLS send spans are null");
}

bool zrtTlsSessionSendConsume(ztlssession* handle, size_t size) {
  constexpr Call kConsume{kErrors, "consume-tls-session-send"};
  Session* session = checked(handle, kConsume.operation);
  if (!session) return false;
  // Checked first, so that a size that is too large removes nothing. Exactly the pending size is
  // fine and empties the queue.
  if (size > session->sendQueue().Size) {
    return kConsume.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                         "TLS send consumption exceeds pending ciphertext");
  }
  zrtNetBufConsume(&session->sendQueue(), size);
  // Must follow the consumption, which makes the room that an owed answer was waiting for. The
  // queue may therefore hold bytes again: with 100 pending and 100 consumed, an owed answer of 30
  // leaves 30, not 0. An owner should ask for the size again rather than subtract.
  session->sent();
  return true;
}

// ---- Plaintext ----

size_t zrtTlsSessionPlainSize(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-plain-size");
  return session ? session->plainQueue().Size : 0;
}

size_t zrtTlsSessionPlainSpanCount(const ztlssession* handle) {
  const Session* session = checked(handle, "get-tls-session-plain-span-count");
  return session ? zrtNetBufSpanCount(&session->plainQueue()) : 0;
}

bool zrtTlsSessionPlainFront(const ztlssession* handle, znetspan* span) {
  constexpr Call kFront{kErrors, "front-tls-session-plain"};
  const Session* session = checked(handle, kFront.operation);
  return session && front(session->plainQueue(), span, kFront, "TLS plain span is null");
}

size_t zrtTlsSessionPlainSpans(const ztlssession* handle, znetspan* spans, size_t capacity) {
  constexpr Call kSpans{kErrors, "span-tls-session-plain"};
  const Session* session = checked(handle, kSpans.operation);
  if (!session) return 0;
  return spansOf(session->plainQueue(), spans, capacity, kSpans, "TLS plain spans are null");
}

bool zrtTlsSessionPlainConsume(ztlssession* handle, size_t size) {
  constexpr Call kConsume{kErrors, "consume-tls-session-plain"};
  Session* session = checked(handle, kConsume.operation);
  if (!session) return false;
  if (size > session->plainQueue().Size) {
    return kConsume.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                         "TLS plain consumption exceeds pending plaintext");
  }
  // The room gained may be what a record in the feed waits for, but only `drive` opens it. With a
  // PlainLimit of 20000 and 10000 pending, a record that may hold 16000 has to wait; once 6000 are
  // consumed it fits exactly.
  session->plainQueue().consume(size);
  return true;
}

ztlsresult zrtTlsSessionRead(ztlssession* handle, void* output, size_t capacity, size_t* read) {
  constexpr Call kRead{kErrors, "read-tls-session"};
  Session* session = checked(handle, kRead.operation);
  if (!session) return ZTLS_ERROR;
  // A capacity of 0 is refused because it would make `*read` 0 below, and so look like an empty
  // queue while plaintext is pending.
  if (!output || !read || capacity == 0)
    return kRead.refuse("TLS session read arguments are invalid").as(ZTLS_ERROR);
  *read = std::min(capacity, session->plainQueue().Size);
  // Plaintext that came before the close_notify is handed out first, and CLOSED comes only when
  // the queue is empty. A failed session isn't reported here: it gives what is left and then
  // AGAIN, so the owner must look at `drive` or the state.
  if (*read == 0) return session->closeReceived() ? ZTLS_CLOSED : ZTLS_AGAIN;
  session->plainQueue().read({static_cast<bytes>(output), *read});
  return ZTLS_OK;
}

ztlsresult zrtTlsSessionWrite(ztlssession* handle, const void* data, size_t size, size_t* written) {
  constexpr Call kWrite{kErrors, "write-tls-session"};
  // Before every check, so that a caller who adds up the counts adds 0 after a refusal too.
  if (written) *written = 0;
  Session* session = checked(handle, kWrite.operation);
  if (!session) return ZTLS_ERROR;
  if (!written || (!data && size))
    return kWrite.refuse("TLS session write arguments are invalid").as(ZTLS_ERROR);
  // The session takes a list of spans, and this is a list of one. It lives on the stack, which is
  // enough because only the call below uses it.
  const znetspan span{static_cast<cbytes>(data), size};
  return session->write({&span, 1}, written);
}

ztlsresult zrtTlsSessionClose(ztlssession* handle) {
  Session* session = checked(handle, "close-tls-session");
  // The session does no I/O, so whatever closing puts into the send queue must still be taken out
  // and sent by the owner before it drops the connection.
  return session ? session->close() : ZTLS_ERROR;
}
