/* TLS sessions in the client's role. zrt/tls_session.h says how a session is fed and drained.
 *
 * The client speaks TLS 1.3 and 1.2, the latter only with the extended master secret and without
 * resumption. It has no certificate, and says so to a server that asks for one. */
#ifndef ZRT_TLS_CLIENT_H
#define ZRT_TLS_CLIENT_H

#include "zrt/tls_resume.h"
#include "zrt/tls_session.h"
#include "zrt/tls_verify.h"

#define ZTLS_CLIENT_RESUME_LIMIT_DEFAULT 4u
#define ZTLS_CLIENT_RESUME_LIMIT_MAX 64u

/* The session retains the objects and copies the texts. */
typedef struct ztlsclientconfig {
  const ztlscontext* Context; /* NULL for the defaults */
  zstrview ServerName;        /* sent to the server; empty for none, as for an IP address */
  zstrview VerifyName;        /* what the certificate must be for; empty for ServerName */
  const zstrview* Protocols;  /* ALPN, the most preferred first */
  size_t ProtocolCount;
  const ztlsverifier* Verifier; /* may be NULL only with ResumeOnly */
  /* A ticket to offer. It must be valid now, for the name that is verified, and for one of the
   * protocols. Where names or protocols are left out, they are the ticket's. */
  const ztlsresume* Resume;
  size_t ResumeLimit; /* how many new tickets wait to be taken, at most; 0 asks for none */
  bool ResumeOnly;    /* fail if the server doesn't take the ticket */
} ztlsclientconfig;

ZRT_API void zrtTlsClientConfigInit(ztlsclientconfig* pConfig);
/* The ClientHello is then in the send queue. `pPool` may be NULL. */
ZRT_API ztlssession* zrtTlsClientCreate(const ztlsclientconfig* pConfig, znetbufpool* pPool);

/* Works on what was fed: ZTLS_OK if it got further, ZTLS_AGAIN if not. zrtTlsSessionWait then says
 * what is needed, and no reason at all means to drive again. The verifier runs inside this call. A
 * failure leaves the session FAILED, with an alert in its send queue. */
ZRT_API ZRT_NODISCARD ztlsresult zrtTlsClientDrive(ztlssession* pSession);
/* TLS 1.3 only. ZTLS_AGAIN while the send queue is full. */
ZRT_API ztlsresult zrtTlsClientKeyUpdate(ztlssession* pSession, ztlskeyupdate eRequest);

/* The chain that the verifier accepted, the server's own certificate first. It lives as long as the
 * session. A resumed connection has none. */
ZRT_API size_t zrtTlsClientCertificateCount(const ztlssession* pSession);
ZRT_API const zx509cert* zrtTlsClientCertificate(const ztlssession* pSession, size_t iIndex);

/* Whether the server took the ticket. */
ZRT_API bool zrtTlsClientResumed(const ztlssession* pSession);
/* Tickets that wait, and tickets that were lost for lack of room, the oldest going first. */
ZRT_API size_t zrtTlsClientResumeCount(const ztlssession* pSession);
ZRT_API uint64 zrtTlsClientResumeDropped(const ztlssession* pSession);
/* The oldest ticket, for the caller to release; NULL without an error if there is none. Its
 * PeerIdentity is the SHA-256 of the certificate that the server last proved itself with. */
ZRT_API ztlsresume* zrtTlsClientTakeResume(ztlssession* pSession);

#endif
