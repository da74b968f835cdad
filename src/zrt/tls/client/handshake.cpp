/*
 * Runs the client's side of the handshake. Tables of steps say which message may come next, which
 * method handles it and how anything else is refused. Client::start creates the handshake, which
 * draws its random values and sends the ClientHello. onServerHello checks the answer and picks the
 * table for the rest: TLS 1.2, full 1.3 or resumed 1.3. Handlers add messages to the transcript in
 * the order of the wire, since later signatures and Finished values cover it.
 */
#include "zrt/tls/client/handshake.h"

#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr cstr kDrive = "drive-tls-client";

template <auto kMethod>
constexpr Step once(int message, Refusal otherwise) {
  return {.message = message, .handle = Session::handledBy<kMethod>, .otherwise = otherwise};
}
// Has no refusal of its own. If another message comes instead, the step after it decides.
template <auto kMethod>
constexpr Step optionally(int message) {
  return {.message = message, .handle = Session::handledBy<kMethod>, .occurs = Occurs::kOptionally};
}
// Finished must end its record, because what the server sends next in TLS 1.3 is protected with
// other keys.
template <auto kMethod>
constexpr Step finished(Refusal otherwise) {
  return {.message = ZTLS_HANDSHAKE_FINISHED,
          .handle = Session::handledBy<kMethod>,
          .place = Place::kEndsRecord,
          .ifMisplaced = {kDrive, "TLS server Finished record contains trailing handshake data"},
          .otherwise = otherwise};
}

// ---- The order of the server's messages ----

constexpr Step kEncryptedExtensions = once<&ClientHandshake::onEncryptedExtensions>(
    ZTLS_HANDSHAKE_ENCRYPTED_EXTENSIONS,
    {kDrive, "TLS client expected EncryptedExtensions after ServerHello"});
// Used by both versions, unlike the other steps that have a name.
constexpr Step kCertificate = once<&ClientHandshake::onCertificate>(
    ZTLS_HANDSHAKE_CERTIFICATE,
    {kDrive, "TLS client expected Certificate after EncryptedExtensions"});
constexpr Step kFinished13 = finished<&ClientHandshake::onFinished13>(
    {kDrive, "TLS client expected Finished after server authentication"});

constexpr Step kAfterHello[] = {
    once<&ClientHandshake::onServerHello>(
        ZTLS_HANDSHAKE_SERVER_HELLO,
        {kDrive, "TLS client expected ServerHello as the first server message"}),
};

constexpr Step kFull13[] = {
    kEncryptedExtensions,
    optionally<&ClientHandshake::onCertificateRequest13>(ZTLS_HANDSHAKE_CERTIFICATE_REQUEST),
    kCertificate,
    once<&ClientHandshake::onCertificateVerify>(
        ZTLS_HANDSHAKE_CERTIFICATE_VERIFY,
        {kDrive, "TLS client expected CertificateVerify after Certificate"}),
    kFinished13,
};

// The ticket's secret authenticates the server, so no certificate messages are allowed.
constexpr Step kResumed13[] = {kEncryptedExtensions, kFinished13};

// Both messages may come any number of times or not at all. The last row holds the refusal for
// everything else. A KeyUpdate must have a record to itself, since the keys change right after it.
constexpr Step kAfterTls13[] = {
    {.message = ZTLS_HANDSHAKE_NEW_SESSION_TICKET,
     .handle = Session::handledBy<&Client::onTicket>,
     .occurs = Occurs::kRepeatedly},
    {.message = ZTLS_HANDSHAKE_KEY_UPDATE,
     .handle = Session::handledBy<&Session::onKeyUpdate>,
     .occurs = Occurs::kRepeatedly,
     .place = Place::kFillsRecord,
     .ifMisplaced = {"process-key-update", "TLS KeyUpdate is not aligned to a record boundary"},
     .otherwise = {kDrive, "TLS client received an unsupported post-handshake message"}},
};

// ChangeCipherSpec is not a handshake message in TLS, but it has a step here so that Finished
// can't come before it.
constexpr Step kTls12[] = {
    kCertificate,
    once<&ClientHandshake::onServerKeyExchange>(
        ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE,
        {"drive-tls12-client", "TLS 1.2 client expected ServerKeyExchange"}),
    optionally<&ClientHandshake::onCertificateRequest12>(ZTLS_HANDSHAKE_CERTIFICATE_REQUEST),
    once<&ClientHandshake::onServerHelloDone>(ZTLS_HANDSHAKE_SERVER_HELLO_DONE, kNoServerHelloDone),
    once<&Handshake::onChangeCipherSpec>(
        kChangeCipherSpec,
        {kDrive, "TLS client handshake step is not implemented", ZTLS_ERROR_INTERNAL}),
    finished<&ClientHandshake::onFinished12>({"process-tls12-server-finished",
                                              "TLS 1.2 server Finished verification failed",
                                              ZTLS_ERROR_VERIFY}),
};

// In TLS 1.3 a ChangeCipherSpec has no meaning and is sent only for the sake of middleboxes, so it
// is dropped. In 1.2 it is a step of its own and must be seen.
Order orderAfter(const Answer& answer) {
  if (answer.suite->Version == ZTLS_VERSION_12) return {kTls12};
  if (answer.resumes) return {.steps = kResumed13, .dropsChangeCipherSpec = true};
  return {.steps = kFull13, .dropsChangeCipherSpec = true};
}

Failed failToDraw() {
  return Call{kErrors, "start-tls-client"}.wrap(ZTLS_ERROR_HANDSHAKE,
                                                "TLS client random or key share generation failed");
}

}  // namespace

Order Client::orderAfterHandshake() const { return {kAfterTls13}; }

bool Client::start() {
  auto* handshake = new (onHeap()) ClientHandshake(*this);
  // The session owns the handshake from here on, even if the start fails.
  handshake_.reset(handshake);
  return handshake ? handshake->start() : failSessionAllocation();
}

ClientHandshake::ClientHandshake(Client& client)
    : Handshake(client),
      client_(client),
      offer_{client.settings_, *client.context(), clientRandom_, share_} {
  // Stays null without a ticket, and Check::psk then refuses any PSK that the server selects.
  if (client.settings_.ticket) offer_.ticket = &client.settings_.ticket->info;
}

bool ClientHandshake::start() {
  Sources& sources = session_.sources();
  // Drawn here and not in sendHello, because a second hello after a retry must repeat both values.
  if (!sources.random(clientRandom_) || !sources.random(offer_.sessionId)) return failToDraw();
  // The first group of the policy is a guess at what the server supports. If it is wrong, the
  // server can ask for another with a retry.
  return sendHello(session_.policy().Groups[0], {});
}

bool ClientHandshake::sendHello(uint16 group, zbytesview cookie) {
  // The share must exist before the hello is encoded, since its public key goes into it.
  if (!share_.generate(group, session_.sources())) return failToDraw();
  if (!offer_.encode(cookie, transcript_, &hello_)) return false;
  session_.follow({kAfterHello, offer_.hasVersion(ZTLS_VERSION_13)});
  // The encoded hello starts with a message header. The flight is given the type and the size
  // separately, so only the body is passed on.
  const ByteSpan body = ByteSpan(hello_).subspan(kMessageHeaderSize);
  Flight flight(session_, transcript_, "build-client-hello");
  return flight.add(ZTLS_HANDSHAKE_CLIENT_HELLO, body.size(), copying(body)) &&
         flight.send("TLS send limit cannot hold the ClientHello");
}

bool ClientHandshake::onServerHello(const Message& message) {
  ztlsserverhello hello;
  Answer answer;
  // The answer is a local, and nothing in the session changes until all checks have passed.
  if (!zrtTlsServerHelloParse(message.body, &hello) || !checkServerHello(offer_, hello, &answer)) {
    return false;
  }
  // The step can't demand this, since in TLS 1.2 the certificate may follow in the same record.
  const bool tls13 = answer.suite->Version == ZTLS_VERSION_13;
  // Everything after a TLS 1.3 ServerHello is encrypted, so plaintext behind it in the same record
  // can't be valid. This also covers a retry, which is handled only afterwards.
  if (tls13 && !message.endsRecord) {
    return Refusal{kDrive, "TLS ServerHello record contains trailing handshake data"}.raise();
  }
  if (hello.Retry) return retry(message, answer);

  // The suite comes first because it determines the hash of the transcript. That is also why the
  // first ClientHello is added only now. After a retry it must not be added here again.
  useSuite(*answer.suite);
  if (!offer_.retrySuite) transcript_.add(hello_);
  transcript_.add(message.encoded);
  std::ranges::copy(asSpan(hello.Random), serverRandom_.begin());
  // Empty in TLS 1.3, where the protocol comes later with EncryptedExtensions.
  session_.setProtocol(asSpan(answer.protocol));
  session_.follow(orderAfter(answer));
  return !tls13 || enterTls13(answer);
}

bool ClientHandshake::onCertificate(const Message& message) {
  const ClientSettings& settings = client_.settings_;
  // Read into a local and moved to the client only after the verifier has accepted it, so that the
  // public functions never show an unverified chain.
  ServerChain chain;
  if (!chain.read(session_.version(), message.body) ||
      !zrtTlsVerifierVerify(settings.verifier.get(), ZTLS_SERVER, viewOf(settings.verifyName),
                            chain.certificates().data(), chain.certificates().size())) {
    return false;
  }
  client_.chain_ = std::move(chain);
  // CertificateVerify signs the transcript up to and including this message.
  transcript_.add(message.encoded);
  return true;
}

bool ClientHandshake::declineCertificateRequest(Flight& flight) const {
  // The list is begun and left empty, which tells the server that the client has no certificate.
  // Without a request nothing is written, and that counts as success.
  auto write = [&](ByteWriter& out) { auto none = beginCertificates(out, session_.version()); };
  return !certificateRequested_ || flight.write(ZTLS_HANDSHAKE_CERTIFICATE, write);
}

}  // namespace zrt::tls
