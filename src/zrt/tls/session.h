// What a TLS session is in both roles: bytes in, bytes out, and no I/O.
//
//   feed ──open──▶ plain       application data
//             └──▶ messages ──▶ the dispatcher ──▶ a step's handler ──▶ a Flight ─┐
//   write ──seal──▶ send ◀────────────────────────────────────────────────────────┘
//
// A record is opened straight into the plain queue and sealed where it stands in the send queue.
// It is opened only when all of it has a place, so none is ever left half processed.
//
// A role derives from this class for what outlasts the handshake, keeps the rest in a `Handshake`,
// and states the order of messages in tables (order.h). Its handlers only return false: `drive`
// ends every failure in `abort`, the one place that sends a fatal alert.
//
// Once the handshake is over, reading never waits for room in the send queue, or two peers with
// full queues would wait for each other. An answer that doesn't fit is owed, and sent when it does.
#pragma once

#include <optional>

#include "zrt/tls/context.h"
#include "zrt/tls/error.h"
#include "zrt/tls/handshake.h"
#include "zrt/tls/order.h"
#include "zrt/tls/queue.h"
#include "zrt/tls/record.h"
#include "zrt/tls/sources.h"
#include "zrt/tls_session.h"

struct ztlssession {};

namespace zrt::tls {

// A new reference to the context, or for null a context with the defaults.
ContextPtr contextOrDefault(const ztlscontext* context);

[[gnu::cold]] Failed failSessionAllocation();

struct Alert {
  ztlsalertlevel level;
  ztlsalert description;
};

class Session : public ztlssession {
 public:
  static Session* of(ztlssession* session) { return static_cast<Session*>(session); }
  static const Session* of(const ztlssession* session) {
    return static_cast<const Session*>(session);
  }
  virtual ~Session() = default;

  ztlsrole role() const { return role_; }
  ztlsstate state() const;
  uint32 wait() const;
  bool closeSent() const { return closeSent_; }
  bool closeReceived() const { return closeReceived_; }
  const std::optional<Alert>& peerAlert() const { return peerAlert_; }

  // Null, 0 and empty until they are negotiated.
  const ztlscipherinfo* suite() const { return suite_; }
  ztlsversion version() const { return suite_ ? suite_->Version : ztlsversion{}; }
  ByteSpan protocol() const { return protocol_; }

  const ztlscontext* context() const { return context_.get(); }
  const ztlspolicy& policy() const { return context_->policy; }
  const ztlslimits& limits() const { return context_->limits; }
  Sources& sources() const { return sources_; }

  // ---- For the owner, as zrt/tls_session.h describes them ----

  // The owner adds to the feed up to its limit, takes from the send queue and then calls `sent`,
  // and consumes from the plain queue.
  Queue& feedQueue() { return feed_; }
  Queue& sendQueue() { return send_; }
  SecretQueue& plainQueue() { return plain_; }
  const Queue& feedQueue() const { return feed_; }
  const Queue& sendQueue() const { return send_; }
  const SecretQueue& plainQueue() const { return plain_; }
  // For the blocks to come.
  void usePool(znetbufpool* pool);
  // For a session that is over and may outlive its pool: keeps only the plaintext, in memory of its
  // own. False when there is none for it.
  [[nodiscard]] bool leavePool();

  [[nodiscard]] ztlsresult drive();
  // Whether `drive` has more to work on than the start of a record.
  bool hasInput() const;
  // May put an owed answer into the send queue.
  void sent();
  [[nodiscard]] ztlsresult endInput();
  // From now on the peer's close_notify ends only its own direction. Else it is answered at once.
  void allowHalfClose() { halfCloses_ = true; }

  // The spans share records, as if they were one. Their sizes must add up without overflow.
  [[nodiscard]] ztlsresult write(std::span<const znetspan> spans, size_t* written);
  // One record of up to kMaxContent bytes, which `fill(bytes)` puts in their place. If that returns
  // false, the result is ERROR and the session is none the worse.
  [[nodiscard]] ztlsresult writeRecord(size_t size, auto&& fill) {
    ztlsresult result = checkWritable();
    return result == ZTLS_OK ? sendRecord(ZTLS_RECORD_APPLICATION_DATA, size, fill) : result;
  }
  // What each record adds to its content.
  size_t recordOverhead() const { return recordSize(writeKey_, 0); }

  [[nodiscard]] ztlsresult updateKeys(ztlskeyupdate request);
  [[nodiscard]] ztlsresult close();

  // ---- For the roles ----

  void follow(const Order& order) { order_ = order; }
  void setSuite(const ztlscipherinfo& suite) { suite_ = &suite; }
  // The bytes must live as long as the session.
  void setProtocol(ByteSpan protocol) { protocol_ = protocol; }
  void setReadKey(const TrafficKey& key) { readKey_ = key; }
  // Within a flight, the flight changes the key.
  void setWriteKey(const TrafficKey& key) { writeKey_ = key; }
  // Drops records of that many bytes in all, up to the first that is under the read key.
  void skipEarlyData(size_t limit) { earlyDataLeft_ = limit; }

  // A handshake message after the handshake, in a record of its own. `fill(bytes)` writes the body.
  [[nodiscard]] ztlsresult sendMessage(ztlshandshaketype type, size_t bodySize, auto&& fill) {
    return sendRecord(ZTLS_RECORD_HANDSHAKE, kMessageHeaderSize + bodySize, [&](bytes message) {
      writeMessageHeader(message, type, bodySize);
      return fill(message + kMessageHeaderSize);
    });
  }

  // A step's handler from a method of a role or of its handshake: `handledBy<&Server::onHello>`.
  template <auto kMethod>
  static bool handledBy(Session& session, const Message& message) {
    return session.call(kMethod, message);
  }
  [[nodiscard]] bool onKeyUpdate(const Message& message);

 protected:
  Session(ztlsrole role, ContextPtr context, znetbufpool* pool, Sources& sources);

  // What the peer may send after a TLS 1.3 handshake: steps that all occur repeatedly.
  virtual Order orderAfterHandshake() const = 0;

  // Goes, with all its secrets, when the handshake completes or fails.
  Owned<Handshake> handshake_;

 private:
  friend class Flight;
  friend struct Insider;  // Of the tests.

  enum class Phase : uint8 { kHandshake, kEstablished, kFailed };

  template <class Role>
  bool call(bool (Role::*method)(const Message&), const Message& message) {
    if constexpr (std::is_base_of_v<Handshake, Role>) {
      return (static_cast<Role&>(*handshake_).*method)(message);
    } else {
      return (static_cast<Role&>(*this).*method)(message);
    }
  }

  // session_receive.cpp
  ztlsresult takeRecord();
  bool isEarlyAlert(const ztlsrecord& record) const;
  ztlsresult frameRecord(ztlsrecord* record);
  ztlsresult openSealed(const ztlsrecord& record);
  bool skipsAsEarlyData(const ztlsrecord& record);
  bool isUnderReadKey(const ztlsrecord& record) const;
  [[nodiscard]] bool route(Content content);
  bool mayIgnore(Alert alert) const;
  [[nodiscard]] bool onAlert(ByteSpan payload);
  [[nodiscard]] bool onChangeCipherSpec(ByteSpan payload);
  [[nodiscard]] bool onHandshakeRecord(ByteSpan payload);
  size_t firstMessageSize() const;
  size_t messageLimit() const;
  bool hasMessage() const;
  bool waitsToAnswer() const;
  ztlsresult takeMessage();
  const Step& findStep(int type) const;
  [[nodiscard]] bool dispatch(int type, const Message& message);

  // session.cpp
  size_t sendRoom() const { return send_.roomBelow(limits().SendLimit); }
  ztlsresult checkWritable() const;
  ztlsresult sendRecord(ztlsrecordtype type, size_t size, auto&& fill) {
    ztlsresult result = renewKeyIfDue();
    return result == ZTLS_OK ? queueRecord(type, size, fill) : result;
  }
  ztlsresult queueRecord(ztlsrecordtype type, size_t size, auto&& fill) {
    if (recordSize(writeKey_, size) > sendRoom()) return ZTLS_AGAIN;
    return appendRecord(send_, writeKey_, type, size, fill) ? ZTLS_OK : ZTLS_ERROR;
  }
  ztlsresult renewKeyIfDue();
  ztlsresult sendKeyUpdate(ztlskeyupdate request);
  ztlsresult sendAlert(Alert alert);
  ztlsresult sendCloseNotify();
  bool mustAnswerClose() const { return closeReceived_ && !halfCloses_; }
  [[nodiscard]] bool sendWhatIsOwed();
  ztlsresult abort();
  ztlsresult abortSilently();

  const ztlsrole role_;
  const ContextPtr context_;
  Sources& sources_;

  Queue feed_, send_;
  SecretQueue plain_;
  // Handshake bytes. A record is added only while no whole message is here, so all that follows a
  // whole message came in the record that completed it.
  SecretQueue messages_;
  TrafficKey readKey_, writeKey_;

  Order order_;  // What is left of it.
  const ztlscipherinfo* suite_ = nullptr;
  ByteSpan protocol_;
  std::optional<Alert> peerAlert_;
  std::optional<ztlskeyupdate> owedKeyUpdate_;
  uint32 earlyDataLeft_ = 0;
  uint16 plainRoomWanted_ = 0;  // By the record at the front of the feed.
  uint16 lastHandshakeRecordSize_ = 0;
  Phase phase_ = Phase::kHandshake;
  bool closeSent_ = false, closeReceived_ = false;
  bool halfCloses_ = false;
  bool outOfBudget_ = false;  // Why `drive` stopped last.
};

// The exported Drive and KeyUpdate of a role, with their checks.
[[nodiscard]] ztlsresult driveAs(ztlsrole role, ztlssession* session);
[[nodiscard]] ztlsresult updateKeysAs(ztlsrole role, ztlssession* session, ztlskeyupdate request);

}  // namespace zrt::tls
