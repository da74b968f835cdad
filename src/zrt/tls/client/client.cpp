/*
 * Creates TLS client sessions, keeps the tickets that the server sends them, and implements the
 * public client functions. Creation reads the configuration, checks it against the context's
 * policy and then starts the handshake. After the handshake, onTicket turns each usable ticket
 * into a resume object and queues it, and takeTicket hands out the oldest. The public getters
 * first pass the handle through checkedClient, which checks its role, and return zero, false or
 * null if it fails.
 */
#include "zrt/tls/client/client.h"

#include "zrt/crypto_hash.h"
#include "zrt/tls/message/extensions.h"
#include "zrt/tls/role_texts.h"

namespace zrt::tls {
namespace {

constexpr cstr kNotVerified = "TLS session is not a verified client";
constexpr cstr kNotResumable = "TLS session is not a resumable client";

// The client, or null with an error.
template <class Handle>
auto checkedClient(Handle* handle, const Call& call, cstr ifOtherRole) {
  using Result = std::conditional_t<std::is_const_v<Handle>, const Client*, Client*>;
  if (!handle) return Result(call.refuse(kClientTexts.isNull));
  // The role has to be known before the cast, because a session of the other role is not a Client.
  if (Session::of(handle)->role() == ZTLS_CLIENT) return static_cast<Result>(handle);
  return Result(call.fail(ZERR_STATE, ZTLS_ERROR_STATE, ifOtherRole));
}

}  // namespace

Client* createClient(const ztlsclientconfig& config, znetbufpool* pool, Sources& sources) {
  ClientSettings settings;
  if (!readSettings(config, sources.now(), &settings)) return nullptr;
  ContextPtr context = contextOrDefault(config.Context);
  if (!context || !checkClientPolicy(context->policy, settings)) return nullptr;
  Owned<Client> client(new (onHeap())
                           Client(std::move(settings), std::move(context), pool, sources));
  if (!client) return failSessionAllocation();
  // If the start fails, the owner deletes the client on return. Otherwise the caller takes it
  // over.
  return client->start() ? client.release() : nullptr;
}

ResumePtr Client::makeResume(const ztlssessionticket& ticket) const {
  uint8 fingerprint[ZRT_SHA256_SIZE];
  // A resumed handshake brings no certificates, so there is nothing to hash. The identity is then
  // taken over from the ticket that was used, and the fingerprint stays unset and unread.
  if (!resumed_) zrtSha256(certificates()[0].Raw.Data, certificates()[0].Raw.Size, fingerprint);
  // The nonce gives each ticket its own secret, though all of them come from the same resumption
  // secret.
  const Digest secret = ticketSecret(hashOf(*suite()), resumptionSecret_, asSpan(ticket.Nonce));
  auto earlyData = Extensions(ticket.Extensions).find(ZTLS_EXTENSION_EARLY_DATA);
  const ztlsresumeconfig config{
      .Version = ZTLS_VERSION_13,
      .Cipher = suite()->Cipher,
      .Ticket = ticket.Ticket,
      .Secret = bytesView(secret),
      .ServerName = viewOf(settings_.verifyName),
      .Protocol = bytesView(protocol()),
      .PeerIdentity = resumed_ ? settings_.ticket->info.PeerIdentity : bytesView(fingerprint),
      .Lifetime = ticket.Lifetime,
      .AgeAdd = ticket.AgeAdd,
      .MaxEarlyData = earlyData ? ByteReader(earlyData->Data).u32() : 0,
      .IssuedAt = sources().now()};
  return ResumePtr(zrtTlsResumeCreate(&config));
}

// Only a malformed ticket is an error. One that can't be kept is counted as dropped, and the
// connection goes on.
bool Client::onTicket(const Message& message) {
  ztlssessionticket ticket;
  if (!zrtTlsSessionTicketParse(ZTLS_VERSION_13, message.body, &ticket)) return false;
  // A lifetime of 0 means that the ticket must not be used, so it enters neither counter.
  if (ticket.Lifetime == 0) return true;

  IsolateError notWorthTheConnection;  // Only memory can be lacking.
  ResumePtr resume = settings_.resumeLimit ? makeResume(ticket) : nullptr;
  // Room is made only once the new object exists, so a failed creation costs no older ticket. With
  // a limit of 2 and A and B queued, C pushes out A: three queued ever, one dropped, and B is now
  // the oldest.
  if (resume && tickets_.size() == settings_.resumeLimit) {
    takeTicket();
    ++ticketsDropped_;
  }
  const bool kept = resume && tickets_.push(std::move(resume));
  ++(kept ? ticketsQueued_ : ticketsDropped_);
  return true;
}

ResumePtr Client::takeTicket() {
  if (tickets_.empty()) return nullptr;
  ResumePtr oldest = std::move(tickets_[0]);
  tickets_.erase(tickets_.begin());
  return oldest;
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

void zrtTlsClientConfigInit(ztlsclientconfig* config) {
  constexpr Call kInit{kErrors, "init-tls-client-config"};
  if (!config) return void(kInit.refuse("TLS client config is null"));
  *config = {.ResumeLimit = ZTLS_CLIENT_RESUME_LIMIT_DEFAULT};
}

ztlssession* zrtTlsClientCreate(const ztlsclientconfig* config, znetbufpool* pool) {
  return createClient(config ? *config : ztlsclientconfig{}, pool, Sources::system());
}

ztlsresult zrtTlsClientDrive(ztlssession* session) { return driveAs(ZTLS_CLIENT, session); }

ztlsresult zrtTlsClientKeyUpdate(ztlssession* session, ztlskeyupdate request) {
  return updateKeysAs(ZTLS_CLIENT, session, request);
}

size_t zrtTlsClientCertificateCount(const ztlssession* session) {
  const Client* client =
      checkedClient(session, {kErrors, "count-tls-client-certificates"}, kNotVerified);
  return client ? client->certificates().size() : 0;
}

const zx509cert* zrtTlsClientCertificate(const ztlssession* session, size_t index) {
  constexpr Call kGet{kErrors, "get-tls-client-certificate"};
  const Client* client = checkedClient(session, kGet, kNotVerified);
  if (!client) return nullptr;
  // A resumed session has no certificates, nor has one whose chain is not yet verified. That is an
  // error of state, whatever the index.
  if (client->certificates().empty()) {
    return kGet.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                     "TLS client has no certificate from a full verified handshake");
  }
  if (index >= client->certificates().size()) {
    return kGet.fail(ZERR_RANGE, ZTLS_ERROR_ARGUMENT,
                     "TLS client certificate index is out of range");
  }
  // Points into the session, which keeps ownership.
  return &client->certificates()[index];
}

bool zrtTlsClientResumed(const ztlssession* session) {
  const Client* client = checkedClient(session, {kErrors, "get-tls-client-resumed"}, kNotResumable);
  return client && client->resumed();
}

size_t zrtTlsClientResumeCount(const ztlssession* session) {
  const Client* client =
      checkedClient(session, {kErrors, "count-tls-client-resume"}, kNotResumable);
  return client ? client->ticketCount() : 0;
}

uint64 zrtTlsClientResumeDropped(const ztlssession* session) {
  const Client* client =
      checkedClient(session, {kErrors, "get-tls-client-resume-dropped"}, kNotResumable);
  return client ? client->ticketsDropped() : 0;
}

ztlsresume* zrtTlsClientTakeResume(ztlssession* session) {
  Client* client = checkedClient(session, {kErrors, "take-tls-client-resume"}, kNotResumable);
  // The caller owns the result. An empty queue gives null too, without an error from here.
  return client ? client->takeTicket().release() : nullptr;
}
