/*
 * Creates server sessions and carries out the C calls on them. The getters and the ticket calls
 * pass through one check of handle, arguments and role before they touch the server. Issuing a
 * ticket does the most: it draws random bytes, derives a secret from the session's own, records
 * what the ticket stands for and sends it to the client. That record goes to the caller, whose
 * lookup callback can return it when a client comes back with the ticket.
 */
#include "zrt/tls/server/server.h"

#include "zrt/tls/resume.h"
#include "zrt/tls/role_texts.h"

namespace zrt::tls {
namespace {

constexpr Call kIssue{kErrors, "issue-tls-server-ticket"};

// The server, or null with an error. `complete` says whether the call's other arguments are there.
template <class Handle>
auto checkedServer(Handle* handle, bool complete, const Call& call, cstr ifNull) {
  using Result = std::conditional_t<std::is_const_v<Handle>, const Server*, Server*>;
  // Comes first because the role can only be read from a handle that isn't null.
  if (!handle || !complete) return Result(call.refuse(ifNull));
  if (Session::of(handle)->role() != ZTLS_SERVER)
    return Result(call.refuse(kServerTexts.hasOtherRole));
  // The cast relies on the role check above.
  return static_cast<Result>(handle);
}

// The state is checked before the version, so an unfinished session is reported as not ready and
// not as having the wrong version.
bool checkCanIssue(const Session& session, zbytesview ticket, uint32 lifetime) {
  if (session.state() != ZTLS_STATE_READY) {
    return kIssue.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                       "TLS server session is not ready to issue a ticket");
  }
  if (session.version() != ZTLS_VERSION_13) {
    return kIssue.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_VERSION,
                       "TLS session tickets require a TLS 1.3 session");
  }
  // The ticket's length travels in 16 bits. A lifetime of zero is refused, as it would tell the
  // client to discard the ticket at once.
  return (ticket.Data && ticket.Size && ticket.Size <= UINT16_MAX && lifetime &&
          lifetime <= ZTLS13_TICKET_LIFETIME_MAX) ||
         kIssue.fail(ZERR_VALUE, ZTLS_ERROR_RESUME, "TLS server ticket or lifetime is invalid");
}

}  // namespace

Server* createServer(const ztlsserverconfig& config, znetbufpool* pool, Sources& sources) {
  ServerSettings settings;
  if (!readSettings(config, &settings)) return nullptr;
  ContextPtr context = contextOrDefault(config.Context);
  if (!context || !checkServerPolicy(context->policy)) return nullptr;
  auto* server = new (onHeap()) Server(std::move(settings), std::move(context), pool, sources);
  // The allocation gives null instead of throwing, and that is turned into an error here.
  return server ? server : failSessionAllocation();
}

ztlsresult Server::issueTicket(zbytesview ticket, uint32 lifetime, ztlsresume** output) {
  if (!checkCanIssue(*this, ticket, lifetime)) return ZTLS_ERROR;
  // Four bytes become the AgeAdd that hides the ticket's age, and the other eight the nonce that
  // gives each ticket its own secret.
  uint8 random[12];
  if (!sources().random(random)) {
    return kIssue.wrap(ZTLS_ERROR_HANDSHAKE, "TLS server ticket secret derivation failed")
        .as(ZTLS_ERROR);
  }
  ByteReader drawn(ByteSpan{random});
  const ztlssessionticket message{ZTLS_VERSION_13, lifetime, drawn.u32(), bytesView(drawn.rest()),
                                  ticket};
  const size_t size = zrtTlsSessionTicketSize(&message);
  // checkCanIssue() lets through tickets of up to 65535 bytes, but the message with its header has
  // to fit in one record. Checked before anything is derived or sent.
  if (kMessageHeaderSize + size > kMaxContent) {
    return kIssue
        .fail(ZERR_RANGE, ZTLS_ERROR_RECORD_SIZE, "TLS protected record exceeds its version limit")
        .as(ZTLS_ERROR);
  }

  const Digest secret = ticketSecret(hashOf(*suite()), resumptionSecret_, asSpan(message.Nonce));
  // Holds what Chooser::isUsable() later compares with a new ClientHello: the suite's hash,
  // ticket, name, protocol and age.
  const ztlsresumeconfig config{.Version = ZTLS_VERSION_13,
                                .Cipher = suite()->Cipher,
                                .Ticket = ticket,
                                .Secret = bytesView(secret),
                                .ServerName = strView(asText(bytesView(hostName()))),
                                .Protocol = bytesView(protocol()),
                                .Lifetime = lifetime,
                                .AgeAdd = message.AgeAdd,
                                .IssuedAt = sources().now()};
  // Created before the message is sent, so that a failure here can't leave the client with a
  // ticket the server has no record of.
  ResumePtr resume(zrtTlsResumeCreate(&config));
  if (!resume) return ZTLS_ERROR;
  ztlsresult result = sendMessage(ZTLS_HANDSHAKE_NEW_SESSION_TICKET, size, [&](bytes body) {
    return zrtTlsSessionTicketEncode(&message, body, size);
  });
  // The caller owns the state from here on. If sending failed, it is released with `resume` and
  // the output isn't set.
  if (result == ZTLS_OK) *output = resume.release();
  return result;
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

void zrtTlsServerConfigInit(ztlsserverconfig* config) {
  if (!config)
    return void(Call{kErrors, "init-tls-server-config"}.refuse("TLS server config is null"));
  *config = {.ResumeAgeTolerance = ZTLS_SERVER_RESUME_AGE_TOLERANCE_DEFAULT};
}

ztlssession* zrtTlsServerCreate(const ztlsserverconfig* config, znetbufpool* pool) {
  // A null config counts as one of zeros, without the default tolerance that
  // zrtTlsServerConfigInit() would set.
  return createServer(config ? *config : ztlsserverconfig{}, pool, Sources::system());
}

ztlsresult zrtTlsServerDrive(ztlssession* session) { return driveAs(ZTLS_SERVER, session); }

ztlsresult zrtTlsServerKeyUpdate(ztlssession* session, ztlskeyupdate request) {
  return updateKeysAs(ZTLS_SERVER, session, request);
}

bool zrtTlsServerName(const ztlssession* session, zbytesview* name) {
  const Server* server = checkedServer(session, name, {kErrors, "get-tls-server-name"},
                                       "TLS server session or name output is null");
  // A client that sent no name gives false as well, but no error is raised here and the output
  // stays as it was.
  if (!server || server->hostName().empty()) return false;
  *name = bytesView(server->hostName());
  return true;
}

bool zrtTlsServerCookie(const ztlssession* session, uint64* cookie) {
  const Server* server = checkedServer(session, cookie, {kErrors, "get-tls-server-cookie"},
                                       "TLS server session or cookie output is null");
  if (server) *cookie = server->cookie();
  return server;
}

bool zrtTlsServerResumed(const ztlssession* session) {
  const Server* server =
      checkedServer(session, true, {kErrors, "get-tls-server-resumed"}, kServerTexts.isNull);
  // False can mean a full handshake or a refused call; only the latter raises an error.
  return server && server->resumed();
}

ztlsresult zrtTlsServerTicket(ztlssession* session, zbytesview ticket, uint32 lifetime,
                              ztlsresume** resume) {
  // Cleared before any check, so that the caller finds null after every kind of failure.
  if (resume) *resume = nullptr;
  Server* server =
      checkedServer(session, resume, kIssue, "TLS server ticket session or output is null");
  return server ? server->issueTicket(ticket, lifetime, resume) : ZTLS_ERROR;
}

ztlsresult zrtTlsServerTicketNew(ztlssession* session, ztlsresume** resume) {
  // Has its own check because the output is written before zrtTlsServerTicket() could refuse it.
  if (!resume) {
    return Call{kErrors, "issue-new-tls-server-ticket"}
        .refuse("TLS server ticket output is null")
        .as(ZTLS_ERROR);
  }
  *resume = nullptr;
  crypto::SecretBytes<ZTLS_SERVER_TICKET_SIZE_DEFAULT> ticket{};
  // A null session draws nothing and is left for zrtTlsServerTicket() to refuse. That call also
  // checks role and state, so for a session it turns down the random bytes were drawn in vain.
  if (session && !Session::of(session)->sources().random(ticket)) return ZTLS_ERROR;
  return zrtTlsServerTicket(session, bytesView(ticket), ZTLS_SERVER_TICKET_LIFETIME_DEFAULT,
                            resume);
}
