// For the tests and fuzzers of sessions in either role: moving bytes in and out, a clock and random
// bytes that repeat, and a peer that can say anything under the right keys.
#pragma once

#include <random>
#include <string>

#include "zrt/crypto_curve.h"
#include "zrt/tls/session.h"

namespace zrt::tls {

using SessionPtr = Handle<Session, zrtTlsSessionDestroy>;

inline ByteSpan spanOf(std::string_view text) { return asSpan(bytesView(text)); }
inline std::string textOf(ByteSpan data) { return {data.begin(), data.end()}; }

inline std::string bigEndian(size_t value, int width) {
  std::string text;
  while (width--) text += char(value >> 8 * width);
  return text;
}
inline std::string prefixed(int width, std::string_view body) {
  return bigEndian(body.size(), width) + std::string(body);
}
inline std::string handshakeMessage(int type, std::string_view body) {
  return char(type) + prefixed(3, body);
}
inline std::string plainRecord(int type, std::string_view content) {
  return char(type) + bigEndian(ZTLS_VERSION_12, 2) + prefixed(2, content);
}
inline std::string alertContent(ztlsalertlevel level, ztlsalert alert) {
  return {char(level), char(alert)};
}

// Well formed and for this Ed25519 key, but signed by nobody.
inline std::string unsignedCertificate(const std::string& key) {
  auto value = [](char tag, const std::string& content) {
    return tag + std::string(content.size() > 127, '\x81') + prefixed(1, content);
  };
  auto sequence = [&](const std::string& content) { return value(0x30, content); };
  const std::string ed25519 = sequence(value(6, "\x2B\x65\x70"));
  const std::string name = sequence(value(0x31, sequence(value(6, "\x55\4\3") + value(12, "a"))));
  const std::string time = value(23, "260101000000Z");
  const std::string signedPart = sequence(value(2, "\1") + ed25519 + name + sequence(time + time) +
                                          name + sequence(ed25519 + value(3, '\0' + key)));
  return sequence(signedPart + ed25519 + value(3, std::string(65, 0)));
}

// Returns what stopped it: AGAIN, CLOSED or ERROR.
inline ztlsresult driveFully(Session& session) {
  ztlsresult result;
  while ((result = session.drive()) == ZTLS_OK) {
  }
  return result;
}

inline ztlsresult feedAndDrive(Session& session, std::string_view data, size_t pieceSize = 16384) {
  do {
    const std::string_view piece = data.substr(0, pieceSize);
    data.remove_prefix(piece.size());
    if (zrtTlsSessionFeed(&session, piece.data(), piece.size()) != ZTLS_OK) return ZTLS_ERROR;
    if (ztlsresult result = driveFully(session); result != ZTLS_AGAIN) return result;
  } while (!data.empty());
  return ZTLS_AGAIN;
}

// Empties the send queue, of what is owed too.
inline std::string takeOutput(Session& session) {
  std::string output;
  for (znetspan span; zrtTlsSessionSendFront(&session, &span);) {
    output.append(span.Data, span.Data + span.Size);
    zrtTlsSessionSendConsume(&session, span.Size);
  }
  return output;
}

inline std::string takePlain(Session& session) {
  std::string plain(session.plainQueue().Size, 0);
  size_t size;
  if (!plain.empty()) zrtTlsSessionRead(&session, plain.data(), plain.size(), &size);
  return plain;
}

// Returns how much was accepted.
inline size_t writePlain(Session& session, std::string_view data) {
  size_t written;
  zrtTlsSessionWrite(&session, data.data(), data.size(), &written);
  return written;
}

class FixedSources final : public Sources {
 public:
  ztime now() override { return time; }
  bool random(std::span<uint8> output) override {
    for (uint8& byte : output) byte = generator_();
    return true;
  }
  bool keyPair(const ztlsgroupinfo& group, bytes privateKey, bytes publicKey) override {
    random({privateKey, group.PrivateSize});
    privateKey[0] &= 0x7F;  // Below the order of the NIST curves.
    return (group.Group == ZTLS_GROUP_X25519      ? zrtX25519Public
            : group.Group == ZTLS_GROUP_X448      ? zrtX448Public
            : group.Group == ZTLS_GROUP_SECP256R1 ? zrtP256Public
                                                  : zrtP384Public)(privateKey, publicKey);
  }

  ztime time = 1'800'000'000'000'000;

 private:
  std::minstd_rand generator_;
};

// Plays the peer by looking into the session for what it expects.
struct Insider {
  static TrafficKey& readKey(Session& session) { return session.readKey_; }
  static TrafficKey& writeKey(Session& session) { return session.writeKey_; }

  // Advances the key.
  static std::string seal(ztlsrecordkey& key, int type, std::string_view content,
                          size_t padding = 0) {
    if (!key.Ready || type == ZTLS_RECORD_CHANGE_CIPHER_SPEC) return plainRecord(type, content);
    if (key.Version == ZTLS_VERSION_12) padding = 0;
    std::string record(recordSize(key, content.size() + padding), 0);
    content.copy(record.data() + contentOffset(key), content.size());
    bool sealed = sealRecord(key, ztlsrecordtype(type), reinterpret_cast<bytes>(record.data()),
                             content.size(), padding);
    return sealed ? record : "";
  }

  // The record that the session can open next.
  static std::string record(Session& session, int type, std::string_view content,
                            size_t padding = 0) {
    TrafficKey key = session.readKey_;
    return seal(key, type, content, padding);
  }

  static ztlsresult send(Session& session, int type, std::string_view content) {
    return feedAndDrive(session, record(session, type, content));
  }

  // Nothing before the hash is known, and after the handshake.
  static std::string transcriptHash(Session& session) {
    const Handshake* handshake = session.handshake_.get();
    return handshake && session.suite() ? textOf(handshake->transcript_.digest()) : "";
  }

  // The Finished that is right at this point, or nothing where there can be none.
  static std::string finished(Session& session) {
    const Handshake* handshake = session.handshake_.get();
    if (!handshake || !session.suite()) return "";
    return handshakeMessage(ZTLS_HANDSHAKE_FINISHED,
                            textOf(handshake->finishedOf(handshake->peerRole())));
  }

  // Takes the first record off `output` and returns its type, as a byte, and its content. Nothing
  // if it isn't under this key.
  static std::string open(ztlsrecordkey& key, std::string& output) {
    ztlsrecord record;
    if (zrtTlsRecordParse(bytesView(output), &record, nullptr) != ZTLS_OK) return "";
    std::string content(asText(record.Payload));
    ztlsrecordtype type = record.Type;
    size_t size = content.size();
    IsolateError keepCurrent;
    if (key.Ready && !zrtTlsRecordOpen(&key, &record, content.data(), size, &type, &size))
      return "";
    output.erase(0, record.EncodedSize);
    return char(type) + content.substr(0, size);
  }
};

}  // namespace zrt::tls
