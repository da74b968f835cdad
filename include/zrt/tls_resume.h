/* What resumes a TLS 1.3 connection: a ticket with its pre-shared key and what it is bound to.
 *
 * A server makes one for each ticket that it issues, and a client for each that it receives. The
 * object never changes, so sessions and threads may share it. It is wiped when it is freed. */
#ifndef ZRT_TLS_RESUME_H
#define ZRT_TLS_RESUME_H

#include "zrt/time.h"
#include "zrt/tls.h"

typedef struct ztlsresume ztlsresume;

typedef struct ztlsresumeconfig {
  ztlsversion Version;     /* TLS 1.3 */
  ztlscipher Cipher;       /* any suite with the same hash can resume it */
  zbytesview Ticket;       /* 1 to 65535 bytes */
  zbytesview Secret;       /* as long as the suite's hash */
  zstrview ServerName;     /* up to 65530 bytes, none of them zero */
  zbytesview Protocol;     /* ALPN, up to 255 bytes */
  zbytesview PeerIdentity; /* the caller's own, up to 65535 bytes; never sent */
  uint32 Lifetime;         /* seconds, from 1 to seven days */
  uint32 AgeAdd;
  uint32 MaxEarlyData; /* only kept: early data is never used */
  ztime IssuedAt;
} ztlsresumeconfig;

/* The views live as long as the object. */
typedef struct ztlsresumeinfo {
  ztlsversion Version;
  ztlscipher Cipher;
  zbytesview Ticket;
  zbytesview Secret;
  zstrview ServerName;
  zbytesview Protocol;
  zbytesview PeerIdentity;
  uint32 Lifetime;
  uint32 AgeAdd;
  uint32 MaxEarlyData;
  ztime IssuedAt;
  ztime ExpiresAt;
} ztlsresumeinfo;

/* TLS 1.3, issued now, and all else zero. */
ZRT_API void zrtTlsResumeConfigInit(ztlsresumeconfig* pConfig);
/* Copies what the views show. */
ZRT_API ztlsresume* zrtTlsResumeCreate(const ztlsresumeconfig* pConfig);
ZRT_API ztlsresume* zrtTlsResumeRetain(const ztlsresume* pResume);
/* NULL is ignored. */
ZRT_API void zrtTlsResumeRelease(ztlsresume* pResume);

ZRT_API bool zrtTlsResumeInfo(const ztlsresume* pResume, ztlsresumeinfo* pInfo);
/* From IssuedAt up to, but not at, ExpiresAt. */
ZRT_API ZRT_NODISCARD bool zrtTlsResumeValidAt(const ztlsresume* pResume, ztime iNow);
/* The age as a ClientHello states it: milliseconds plus AgeAdd. False without an error at a time
 * when the object isn't valid. */
ZRT_API bool zrtTlsResumeTicketAge(const ztlsresume* pResume, ztime iNow, uint32* pAge);

#endif
