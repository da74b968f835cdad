// A server's messages made by hand, for what no real server sends. They are right for the client
// at the point where it stands, so a test sends some of them and spoils one.
#pragma once

#include <vector>

#include "zrt/tls/client/client.h"
#include "zrt/tls/message/messages.h"
#include "zrt/tls/session_testing.h"

namespace zrt::tls {

// Writes the two-byte type, then the data behind a two-byte length. An extension without data is
// thus four bytes: type 23 gives 00 17 00 00.
inline std::string extension(int type, std::string_view data = "") {
  return bigEndian(type, 2) + prefixed(2, data);
}
// The list has a length of its own inside the extension's. For "h2" the data is 00 03 02 68 32,
// and the extension's length before it is 5.
inline std::string selectedProtocol(std::string_view name) {
  return extension(ZTLS_EXTENSION_ALPN, prefixed(2, prefixed(1, name)));
}

// Leaves only the handshake's own checks between the script and a connection.
inline VerifierPtr trustingVerifier() {
  // The callback looks at neither argument, so the certificate that Script makes need not lead to
  // any anchor.
  const ztlsverifierconfig config{
      .Verify = [](const ztlspeer*, ptr) { return ZTLS_VERIFY_ACCEPT; }};
  return VerifierPtr(zrtTlsVerifierCreate(&config));
}

inline ResumePtr someTicket(ztime now, ztlscipher cipher = ZTLS_AES_128_GCM_SHA256,
                            std::string_view name = "example.test",
                            std::string_view protocol = "") {
  // As long as the output of the suite's hash, 32 bytes with the default one, as a TLS 1.3
  // resumption secret is.
  const std::string secret(zrtTlsCipherInfo(cipher)->HashSize, 's');
  const ztlsresumeconfig config{.Version = ZTLS_VERSION_13,
                                .Cipher = cipher,
                                .Ticket = bytesView("ticket"),
                                .Secret = bytesView(secret),
                                .ServerName = strView(name),
                                .Protocol = bytesView(protocol),
                                .Lifetime = 100,
                                .IssuedAt = now};
  return ResumePtr(zrtTlsResumeCreate(&config));
}

// Each message is built when its method is called, from the client as it stands then:
// certificateVerify() signs its present transcript, and the form of a certificate follows its
// present version. So a message must be made only after those before it were sent. The public
// fields feed the messages, and a test may change them before it makes one.
class Script {
 public:
  // Takes the ClientHello.
  explicit Script(Session& client) : client_(client) { takeHello(); }

  // Expects the output to be one ClientHello in one record. After a retry it must be called again
  // for clientHello() to show the second one.
  void takeHello() {
    // Both headers are cut off, as the parser takes the bare body. The text is a member so that it
    // lives as long as the parsed views of it.
    hello_ = takeOutput(client_).substr(kRecordHeaderSize + kMessageHeaderSize);
    if (!zrtTlsClientHelloParse(bytesView(hello_), &parsed_)) panic("a malformed ClientHello");
    // Kept because hello() echoes it, as a TLS 1.3 ServerHello must.
    sessionId = asText(parsed_.SessionId);
  }
  const ztlsclienthello& clientHello() const { return parsed_; }

  // In a record of its own. The text "\1" stands for a ChangeCipherSpec.
  ztlsresult send(std::string_view message) {
    // A whole handshake message has a header of four bytes and so never equals this one-byte text,
    // but a one-byte piece of a message can.
    int type = message == kCipherChange ? ZTLS_RECORD_CHANGE_CIPHER_SPEC : ZTLS_RECORD_HANDSHAKE;
    return Insider::send(client_, type, message);
  }

  // The hellos send `random` and keyExchange() signs it, so a change between the two spoils the
  // signature.
  std::string random = std::string(32, 'r'), sessionId;
  // The TLS 1.2 suite is an ECDSA one because signature() makes Ed25519 signatures, which go with
  // those suites (RFC 8422).
  int suite13 = ZTLS_AES_128_GCM_SHA256, suite12 = ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256;
  // `scheme` is only the number that is written: signature() signs with Ed25519 whatever it says.
  // `group` also sets the size of the key, 56 bytes for X448 and 32 for others.
  int group = ZTLS_GROUP_X25519, scheme = ZTLS_SIGNATURE_ED25519;

  // ---- The messages. `more` are further extensions. ----

  static inline const std::string kCipherChange = "\1";

  static std::string version13() {
    return extension(ZTLS_EXTENSION_SUPPORTED_VERSIONS, bigEndian(ZTLS_VERSION_13, 2));
  }
  // The version field says TLS 1.2 for both versions, as TLS 1.3 is told by an extension. The zero
  // byte is the null compression method.
  std::string hello(std::string_view itsRandom, int suite, const std::string& extensions) const {
    return handshakeMessage(ZTLS_HANDSHAKE_SERVER_HELLO,
                            bigEndian(ZTLS_VERSION_12, 2) + std::string(itsRandom) +
                                prefixed(1, sessionId) + bigEndian(suite, 2) + '\0' +
                                prefixed(2, extensions));
  }
  // A HelloRetryRequest is a ServerHello with a fixed random, and its key share is a group without
  // a key. To go on from it, set `group` to the same value, since hello13() takes its share from
  // there.
  std::string retry(int wanted = ZTLS_GROUP_X448, const std::string& more = "") const {
    return hello(asText(retryRandom()), suite13,
                 version13() + extension(ZTLS_EXTENSION_KEY_SHARE, bigEndian(wanted, 2)) + more);
  }
  std::string hello13(const std::string& more = "") const {
    const std::string share = bigEndian(group, 2) + prefixed(2, someKey());
    return hello(random, suite13, version13() + extension(ZTLS_EXTENSION_KEY_SHARE, share) + more);
  }
  // The server takes a ticket by its place in the client's list, which counts from 0.
  std::string resumingHello(int index = 0) const {
    return hello13(extension(ZTLS_EXTENSION_PRE_SHARED_KEY, bigEndian(index, 2)));
  }
  std::string hello12(const std::string& more = "") const {
    return hello(random, suite12,
                 extension(ZTLS_EXTENSION_EXTENDED_MASTER_SECRET) +
                     extension(ZTLS_EXTENSION_RENEGOTIATION_INFO, prefixed(1, "")) + more);
  }
  static std::string encryptedExtensions(const std::string& more = "") {
    return handshakeMessage(ZTLS_HANDSHAKE_ENCRYPTED_EXTENSIONS, prefixed(2, more));
  }
  // In TLS 1.3 an empty context stands before the extensions. TLS 1.2 has three plain lists
  // instead: certificate types, schemes and authorities, the last one empty here.
  std::string certificateRequest() const {
    const std::string schemes = prefixed(2, bigEndian(scheme, 2));
    return handshakeMessage(
        ZTLS_HANDSHAKE_CERTIFICATE_REQUEST,
        tls13() ? '\0' + prefixed(2, extension(ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, schemes))
                : prefixed(1, {"\1"}) + schemes + prefixed(2, ""));
  }
  // Only TLS 1.3 has the context in front and extensions behind each certificate, so with TLS 1.2
  // `more` is dropped.
  std::string certificate(const std::string& more = "") const {
    const std::string entry = prefixed(3, certificateDer());
    return handshakeMessage(
        ZTLS_HANDSHAKE_CERTIFICATE,
        tls13() ? '\0' + prefixed(3, entry + prefixed(2, more)) : prefixed(3, entry));
  }
  // The content is laid out as in RFC 8446 section 4.4.3. Its hash must cover all up to
  // Certificate, so the client must have taken that message first.
  std::string certificateVerify() const {
    const std::string content = std::string(64, ' ') + "TLS 1.3, server CertificateVerify" + '\0' +
                                Insider::transcriptHash(client_);
    return handshakeMessage(ZTLS_HANDSHAKE_CERTIFICATE_VERIFY, signature(content));
  }
  std::string keyExchange() const {
    // Curve type 3 says that a named group follows. The signature covers both randoms before these
    // parameters, the client's first, which ties the key to this one handshake.
    const std::string parameters = '\3' + bigEndian(group, 2) + prefixed(1, someKey());
    const std::string content = std::string(asText(parsed_.Random)) + random + parameters;
    return handshakeMessage(ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE, parameters + signature(content));
  }
  static std::string helloDone() { return handshakeMessage(ZTLS_HANDSHAKE_SERVER_HELLO_DONE, ""); }
  std::string finished() const { return Insider::finished(client_); }
  // The name is both nonce and ticket, so tickets with different names also lead to different
  // secrets.
  static std::string ticket(std::string_view name = "t", uint32 lifetime = 100) {
    return handshakeMessage(ZTLS_HANDSHAKE_NEW_SESSION_TICKET,
                            bigEndian(lifetime, 4) + bigEndian(0, 4) + prefixed(1, name) +
                                prefixed(2, name) + prefixed(2, ""));
  }
  static std::string keyUpdate() { return handshakeMessage(ZTLS_HANDSHAKE_KEY_UPDATE, "\1"); }

  // ---- Whole handshakes ----

  using Line = std::string (*)(const Script&);
  using Lines = std::vector<Line>;

  // The lines are functions, not ready strings, because the later ones depend on a transcript that
  // exists only once the earlier ones were sent.
  static const Lines& full13() {
    static const Lines lines = {[](const Script& s) { return s.hello13(); },
                                [](const Script& s) { return s.encryptedExtensions(); },
                                [](const Script& s) { return s.certificateRequest(); },
                                [](const Script& s) { return s.certificate(); },
                                [](const Script& s) { return s.certificateVerify(); },
                                [](const Script& s) { return s.finished(); }};
    return lines;
  }
  // Picks lines of full13() by their place: the second must stay EncryptedExtensions and the last
  // Finished.
  static const Lines& resumed13() {
    static const Lines lines = {[](const Script& s) { return s.resumingHello(); }, full13()[1],
                                full13().back()};
    return lines;
  }
  static const Lines& full12() {
    static const Lines lines = {[](const Script& s) { return s.hello12(); },
                                [](const Script& s) { return s.certificate(); },
                                [](const Script& s) { return s.keyExchange(); },
                                [](const Script& s) { return s.certificateRequest(); },
                                [](const Script& s) { return s.helloDone(); },
                                [](const Script&) { return kCipherChange; },
                                [](const Script& s) { return s.finished(); }};
    return lines;
  }

  // Whether the client took the first `count` lines.
  bool play(const Lines& lines, size_t count = SIZE_MAX) {
    // Stops at the first line that fails. With a count of 3 the client is left waiting for the
    // fourth; a count beyond the end means all lines.
    return std::all_of(lines.begin(), lines.begin() + std::min(count, lines.size()),
                       [&](Line line) { return send(line(*this)) != ZTLS_ERROR; });
  }

 private:
  // The key in the certificate and the signatures both come from this seed, which is why they
  // match.
  static constexpr uint8 kSeed[ZRT_ED25519_SEED_SIZE] = {};

  bool tls13() const { return client_.version() == ZTLS_VERSION_13; }
  // Nearly any bytes are a key on a Montgomery curve.
  std::string someKey() const { return std::string(group == ZTLS_GROUP_X448 ? 56 : 32, 9); }

  std::string signature(const std::string& content) const {
    std::string made(ZRT_ED25519_SIGNATURE_SIZE, 0);
    zrtEd25519Sign(kSeed, content.data(), content.size(), made.data());
    return bigEndian(scheme, 2) + prefixed(2, made);
  }

  static const std::string& certificateDer() {
    static const std::string der = [] {
      std::string key(ZRT_ED25519_PUBLIC_SIZE, 0);
      zrtEd25519Public(kSeed, key.data());
      return unsignedCertificate(key);
    }();
    return der;
  }

  // Not owned: the session must outlive the script.
  Session& client_;
  std::string hello_;
  ztlsclienthello parsed_;
};

}  // namespace zrt::tls
