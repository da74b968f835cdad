/*
 * Runs the server's side of the handshake from the first ClientHello up to the reply. Tables of
 * steps say which message may come next and which method handles it, and follow puts a table in
 * force. Each ClientHello is decoded into an Offer, turned into a Choice and answered with a
 * retry, a TLS 1.3 flight or a TLS 1.2 flight. A retry leads back to onClientHello, where retry_
 * and firstHello_ hold what the second hello is checked against.
 */
#include "zrt/tls/server/handshake.h"

namespace zrt::tls {
namespace {

// The first and the second hello differ only in their handler, as the first one has to create the
// ServerHandshake.
constexpr Step clientHello(decltype(Step::handle) handle) {
  return {
      .message = ZTLS_HANDSHAKE_CLIENT_HELLO,
      .handle = handle,
      .place = Place::kEndsRecord,
      .ifMisplaced = {"drive-tls-server", "TLS ClientHello record contains trailing data"},
      .otherwise = {"build-server-flight", "TLS server expected ClientHello as the first message"}};
}

constexpr Refusal kAfterFinished{"drive-tls-server",
                                 "TLS client Finished record contains trailing data"};
constexpr Refusal kNoKeyUpdate{"process-key-update",
                               "TLS server requires one complete KeyUpdate per record"};

constexpr Step kAtFirst[] = {clientHello(Session::handledBy<&Server::onFirstClientHello>)};

constexpr Step kAfterRetry[] = {clientHello(Session::handledBy<&ServerHandshake::onClientHello>)};

constexpr Step kTls13[] = {
    {.message = ZTLS_HANDSHAKE_FINISHED,
     .handle = Session::handledBy<&ServerHandshake::onFinished13>,
     .place = Place::kEndsRecord,
     .ifMisplaced = kAfterFinished,
     .otherwise = kNoFinished13},
};

// KeyUpdate may come any number of times, so this table stays in force. Each must fill its record
// alone, because the client's next record is under new keys.
constexpr Step kAfterTls13[] = {
    {.message = ZTLS_HANDSHAKE_KEY_UPDATE,
     .handle = Session::handledBy<&Session::onKeyUpdate>,
     .occurs = Occurs::kRepeatedly,
     .place = Place::kFillsRecord,
     .ifMisplaced = kNoKeyUpdate,
     .otherwise = kNoKeyUpdate},
};

// ChangeCipherSpec is a step of its own here, since in TLS 1.2 it marks the switch to encrypted
// records. The TLS 1.3 tables have it dropped instead.
constexpr Step kTls12[] = {
    {.message = ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE,
     .handle = Session::handledBy<&ServerHandshake::onClientKeyExchange>,
     .otherwise = {"drive-tls-server", "TLS 1.2 server expected ClientKeyExchange"}},
    {.message = kChangeCipherSpec,
     .handle = Session::handledBy<&Handshake::onChangeCipherSpec>,
     .otherwise = {"drive-tls-server", "TLS server handshake step is invalid"}},
    {.message = ZTLS_HANDSHAKE_FINISHED,
     .handle = Session::handledBy<&ServerHandshake::onFinished12>,
     .place = Place::kEndsRecord,
     .ifMisplaced = kAfterFinished,
     .otherwise = {"process-tls12-client-finished", "TLS 1.2 client Finished verification failed",
                   ZTLS_ERROR_VERIFY}},
};

// Four times what servers commonly allow, whose tickets a client may still hold.
constexpr size_t kEarlyDataLimit = 65536;

}  // namespace

Server::Server(ServerSettings settings, ContextPtr context, znetbufpool* pool, Sources& sources)
    : Session(ZTLS_SERVER, std::move(context), pool, sources), settings_(std::move(settings)) {
  follow({kAtFirst});
}

Order Server::orderAfterHandshake() const { return {kAfterTls13}; }

bool Server::onFirstClientHello(const Message& message) {
  auto* handshake = new (onHeap()) ServerHandshake(*this);
  // Ownership passes to the session before the result is tested; a failed allocation merely stores
  // null.
  handshake_.reset(handshake);
  return handshake ? handshake->onClientHello(message) : failSessionAllocation();
}

bool ServerHandshake::onClientHello(const Message& message) {
  Offer offer;
  if (!decodeOffer(message, &offer) || (retry_ && !checkAgainstFirstHello(offer))) return false;

  Choice choice;
  Chooser chooser(server_.settings_, session_.policy(), offer, retry_ ? &*retry_ : nullptr,
                  session_.sources().now());
  if (!chooser.choose(&choice)) return false;

  if (choice.suite->Version == ZTLS_VERSION_12) {
    session_.follow({kTls12});
    return adopt(offer, choice) && reply12(offer, choice);
  }
  // Early data leaves the client before it has seen any reply, so records that can't be read may
  // follow the hello. A hello without the extension sets the allowance to 0.
  session_.skipEarlyData(offer.earlyData ? kEarlyDataLimit : 0);
  if (choice.exchange.Retry) {
    session_.follow({.steps = kAfterRetry, .dropsChangeCipherSpec = true});
    // The body is copied because the second hello is compared with it after this message is gone.
    // Nothing is adopted yet: the second hello goes through the whole choice again.
    return firstHello_.append(asSpan(message.body)) && requestRetry(offer, choice);
  }
  session_.follow({.steps = kTls13, .dropsChangeCipherSpec = true});
  return adopt(offer, choice) && reply13(offer, choice);
}

// Needs retry_ to be set, and firstHello_ with it.
bool ServerHandshake::checkAgainstFirstHello(const Offer& offer) const {
  ztlsclienthello first;
  return zrtTlsClientHelloParse(bytesView(firstHello_), &first) &&
         checkSecondHello(first, offer.hello, retry_->group);
}

// Makes the choice the session's, for good.
bool ServerHandshake::adopt(const Offer& offer, const Choice& choice) {
  if (offer.hostName.Size) {
    // Allocates one byte more than the name, 13 for the 12 of "example.test", and does so first,
    // so that a failure leaves the fields below as they were.
    if (!server_.hostName_.resize(offer.hostName.Size + 1)) {
      return Call{kErrors, "build-server-flight"}.wrap(ZTLS_ERROR_HANDSHAKE,
                                                       "TLS server name allocation failed");
    }
    std::copy_n(offer.hostName.Data, offer.hostName.Size, server_.hostName_.data());
  }
  // Replaces the configured identity with the chosen one, under a new reference, since the Choice
  // ends with onClientHello.
  server_.settings_.identity.reset(zrtTlsIdentityRetain(choice.identity.get()));
  server_.cookie_ = choice.cookie;
  server_.resumed_ = choice.resumes();
  session_.setProtocol(choice.protocol);
  // The suite fixes the transcript's hash, so it is set before the hello is added.
  useSuite(*choice.suite);
  transcript_.add(offer.encoded);
  return true;
}

}  // namespace zrt::tls
