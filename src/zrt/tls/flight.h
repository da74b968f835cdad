// What one side sends in one go during the handshake.
//
// A flight gathers messages, packs them into as few records as its changes of key allow, and enters
// the send queue whole or not at all. It seals with its own copy of the write key, which becomes
// the session's together with the records. So when a flight is dropped, nothing of it can leave,
// and the alert goes out under the key and the sequence number that the peer expects.
#pragma once

#include "zrt/core/bytes.h"
#include "zrt/tls/error.h"
#include "zrt/tls/key_schedule.h"
#include "zrt/tls/queue.h"
#include "zrt/tls/record.h"

namespace zrt::tls {

class Session;

constexpr size_t kMessageHeaderSize = ZTLS_HANDSHAKE_HEADER_SIZE;
constexpr uint8 kChangeCipherSpecContent[] = {1};

inline void writeMessageHeader(bytes message, ztlshandshaketype type, size_t bodySize) {
  storeBig<uint32>(message, uint32(type) << 24 | bodySize);
}

// The `fill` of a record or message whose bytes are at hand.
inline auto copying(ByteSpan data) {
  return [data](bytes place) {
    std::copy(data.begin(), data.end(), place);
    return true;
  };
}

// Adds one record to the queue, or nothing. `fill(bytes)` puts its content in place.
[[nodiscard]] bool appendRecord(Queue& queue, ztlsrecordkey& key, ztlsrecordtype type, size_t size,
                                auto&& fill) {
  bytes record = queue.reserve(recordSize(key, size));
  if (!record) {
    return Call{kErrors, "reserve-tls-session-send"}.wrap(ZTLS_ERROR_INTERNAL,
                                                          "TLS session send reservation failed");
  }
  bool sealed = fill(record + contentOffset(key)) && sealRecord(key, type, record, size);
  if (!sealed) zrtSecureZero(record, recordSize(key, size));
  queue.commit(sealed ? recordSize(key, size) : 0);
  return sealed;
}

class Flight {
 public:
  // Each message also joins the transcript. The operation is that of the flight's own errors.
  Flight(Session& session, Transcript& transcript, cstr operation);

  // `fill(bytes)` writes a body of that size, or returns false with an error. A message beyond the
  // context's HandshakeLimit fails with the text `ifTooLarge`.
  [[nodiscard]] bool add(ztlshandshaketype type, size_t bodySize, auto&& fill,
                         cstr ifTooLarge = kTooLarge) {
    bytes body = begin(type, bodySize, ifTooLarge);
    return body && end(body, bodySize, fill(body));
  }
  // `emit(ByteWriter&)` writes the body. It runs twice, first to measure.
  [[nodiscard]] bool write(ztlshandshaketype type, auto&& emit, cstr ifTooLarge = kTooLarge) {
    ByteWriter counter;
    emit(counter);
    auto fill = [&](bytes body) {
      ByteWriter writer(body, counter.size());
      emit(writer);
      return true;
    };
    return add(type, counter.overflowed() ? SIZE_MAX : counter.size(), fill, ifTooLarge);
  }
  [[nodiscard]] bool addChangeCipherSpec();
  // For what is added from here on, and for the session afterwards.
  [[nodiscard]] bool changeKey(const TrafficKey& key);

  // A flight that the send queue has no room for fails with the text `ifNoRoom`.
  [[nodiscard]] bool send(cstr ifNoRoom);

 private:
  static constexpr cstr kTooLarge = "TLS handshake message exceeds the configured limit";

  bytes begin(ztlshandshaketype type, size_t bodySize, cstr ifTooLarge);
  bool end(bytes body, size_t bodySize, bool filled);
  bool sealMessages();

  Session& session_;
  Transcript& transcript_;
  const Call call_;
  TrafficKey key_;
  SecretQueue messages_;
  Queue records_;
};

}  // namespace zrt::tls
