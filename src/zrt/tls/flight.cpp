/*
 * Gathers handshake messages, seals them into records and moves those to the session's send queue.
 * A body is written straight into reserved queue space, then added to the transcript and
 * committed, or dropped if its writer fails. Messages wait unsealed until a key change, a
 * ChangeCipherSpec or the final send forces them into records, which lets short ones share a
 * record.
 */
#include "zrt/tls/flight.h"

#include "zrt/tls/session.h"

namespace zrt::tls {

Flight::Flight(Session& session, Transcript& transcript, cstr operation)
    : session_(session),
      transcript_(transcript),
      call_{kErrors, operation},
      key_(session.writeKey_),
      messages_(session.send_.Pool),
      records_(session.send_.Pool) {}

bytes Flight::begin(ztlshandshaketype type, size_t bodySize, cstr ifTooLarge) {
  // Compares without adding to bodySize, because an overflowed measurement arrives as SIZE_MAX and
  // a sum would wrap.
  if (bodySize > session_.limits().HandshakeLimit - kMessageHeaderSize) {
    return call_.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, ifTooLarge);
  }
  bytes message = messages_.reserve(kMessageHeaderSize + bodySize);
  if (!message) return call_.wrap(ZTLS_ERROR_HANDSHAKE, "TLS handshake message allocation failed");
  writeMessageHeader(message, type, bodySize);
  return message + kMessageHeaderSize;
}

bool Flight::end(bytes body, size_t bodySize, bool filled) {
  ByteSpan message(body - kMessageHeaderSize, body + bodySize);
  if (filled) transcript_.add(message);
  messages_.commit(filled ? message.size() : 0);
  return filled;
}

bool Flight::sealMessages() {
  while (!messages_.empty()) {
    size_t size = std::min(messages_.Size, kMaxContent);
    auto fill = [&](bytes content) {
      messages_.read({content, size});
      return true;
    };
    if (!appendRecord(records_, key_, ZTLS_RECORD_HANDSHAKE, size, fill)) return false;
  }
  return true;
}

bool Flight::addChangeCipherSpec() {
  // A blank key leaves this record unprotected and key_ untouched.
  TrafficKey unprotected;
  return sealMessages() &&
         appendRecord(records_, unprotected, ZTLS_RECORD_CHANGE_CIPHER_SPEC,
                      sizeof kChangeCipherSpecContent, copying(kChangeCipherSpecContent));
}

bool Flight::changeKey(const TrafficKey& key) {
  // What is pending belongs under the old key, so it is sealed before the key is replaced.
  if (!sealMessages()) return false;
  key_ = key;
  return true;
}

bool Flight::send(cstr ifNoRoom) {
  if (!sealMessages()) return false;
  if (records_.Size > session_.sendRoom())
    return call_.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, ifNoRoom);
  if (!zrtNetBufMove(&session_.send_, &records_)) return false;
  session_.writeKey_ = key_;
  return true;
}

}  // namespace zrt::tls
