/* The server's side of a TLS session (zrt/tls_session.h).
 *
 * It speaks TLS 1.3, and TLS 1.2 with ECDHE, an AEAD suite and the extended master secret. It asks
 * for no client certificate, never renegotiates, and skips early data. Only TLS 1.3 resumes, with
 * tickets that the host issues and keeps. */
#ifndef ZRT_TLS_SERVER_H
#define ZRT_TLS_SERVER_H

#include "zrt/tls_identity.h"
#include "zrt/tls_resume.h"
#include "zrt/tls_session.h"

#define ZTLS_SERVER_PROTOCOL_NONE SIZE_MAX
#define ZTLS_SERVER_TICKET_LIFETIME_DEFAULT 86400u /* seconds */
#define ZTLS_SERVER_TICKET_SIZE_DEFAULT 32u
#define ZTLS_SERVER_RESUME_AGE_TOLERANCE_DEFAULT 10000u /* milliseconds */

/* ---- Callbacks. They run inside Drive, keep no view, and don't call the session. ---- */

/* Each is empty if the client sent none. */
typedef struct ztlsserverrequest {
  zbytesview ServerName;
  zbytesview Protocols; /* the data of the ALPN extension, as zrtTlsProtocols reads it */
} ztlsserverrequest;

/* Comes filled with what the server would choose by itself. */
typedef struct ztlsserverchoice {
  const ztlsidentity* Identity; /* borrowed: the session retains it right after the call */
  size_t Protocol;              /* an index into the configuration's, or NONE */
  uint64 Cookie;                /* the host's own, for zrtTlsServerCookie */
} ztlsserverchoice;

/* Called for each ClientHello, so twice after a HelloRetryRequest. False refuses the client. */
typedef bool (*ztlsserverselectproc)(ptr pContext, const ztlsserverrequest* pRequest,
                                     ztlsserverchoice* pChoice);

typedef struct ztlsserverresumerequest {
  zbytesview ServerName;
  zbytesview Protocols;
  zbytesview Ticket;
  uint32 Age; /* as sent, with AgeAdd in it */
} ztlsserverresumerequest;

/* Looks a ticket up, and returns it borrowed, or NULL. The server checks that it is still valid and
 * belongs to this name and protocol, and otherwise goes on without it. */
typedef const ztlsresume* (*ztlsserverresumeproc)(ptr pContext,
                                                  const ztlsserverresumerequest* pRequest);

/* ---- Sessions ---- */

/* Identity or Select must be set. The callbacks' contexts must live until the ServerHello is
 * queued or the session has failed. */
typedef struct ztlsserverconfig {
  const ztlscontext* Context;   /* retained; NULL for the defaults */
  const ztlsidentity* Identity; /* retained */
  const zstrview* Protocols;    /* ALPN names, the most wanted first; copied */
  size_t ProtocolCount;
  ztlsserverselectproc Select;
  ptr SelectContext;
  bool RequireProtocol; /* refuse a client with which no protocol is agreed */
  ztlsserverresumeproc Resume;
  ptr ResumeContext;
  uint32 ResumeAgeTolerance; /* how far the two sides' ages of a ticket may differ */
} ztlsserverconfig;

ZRT_API void zrtTlsServerConfigInit(ztlsserverconfig* pConfig);
/* A session that waits for a ClientHello. Its queues draw on the pool, which may be NULL. */
ZRT_API ztlssession* zrtTlsServerCreate(const ztlsserverconfig* pConfig, znetbufpool* pPool);

/* Processes what was fed. OK means progress, and that another call may make more: it stops at the
 * context's budgets and at the end of the handshake. With AGAIN, zrtTlsSessionWait says what is
 * missing. After ERROR, send what is in the send queue, which ends with an alert, and hang up. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsServerDrive(ztlssession* pSession);
/* Moves on to the next write key of a READY TLS 1.3 session. A session also does that by itself
 * before a key is worn out, in both directions. */
ZRT_API ztlsresult zrtTlsServerKeyUpdate(ztlssession* pSession, ztlskeyupdate eRequest);

/* The name that the client asked for, which lives as long as the session and is followed by a zero.
 * False without an error for none. */
ZRT_API bool zrtTlsServerName(const ztlssession* pSession, zbytesview* pName);
ZRT_API bool zrtTlsServerCookie(const ztlssession* pSession, uint64* pCookie);
ZRT_API bool zrtTlsServerResumed(const ztlssession* pSession);

/* Sends a ticket on a READY TLS 1.3 session and hands the caller the object that its Resume
 * callback is to return for it. The ticket is a name without a meaning, and must fit one record.
 * No result harms the session. */
ZRT_API ztlsresult zrtTlsServerTicket(ztlssession* pSession, zbytesview tTicket, uint32 iLifetime,
                                      ztlsresume** ppResume);
/* With a random ticket of the default size and lifetime. */
ZRT_API ztlsresult zrtTlsServerTicketNew(ztlssession* pSession, ztlsresume** ppResume);

#endif
