/* What TLS sessions prefer and how much they may hold. A context is made once from both, never
 * changes, and may be shared by any number of sessions and threads. */
#ifndef ZRT_TLS_CONTEXT_H
#define ZRT_TLS_CONTEXT_H

#include "zrt/tls_registry.h"

/* What a server does when the client sent no key share for the group that it likes best. */
typedef enum ztlskeysharepolicy {
  ZTLS_KEY_SHARE_PREFER_GROUP = 0, /* ask for one, at the price of a round trip */
  ZTLS_KEY_SHARE_PREFER_READY = 1  /* take a later group that has a share, if there is one */
} ztlskeysharepolicy;

/* Borrowed lists, the most preferred first, of supported values without repeats. Every version
 * needs a suite, and every suite and scheme a version. Groups and signatures may be empty. */
typedef struct ztlspolicy {
  const ztlsversion* Versions;
  size_t VersionCount;
  const ztlscipher* Ciphers;
  size_t CipherCount;
  const uint16* Groups;
  size_t GroupCount;
  const ztlssignature* Signatures;
  size_t SignatureCount;
  ztlskeysharepolicy KeySharePolicy;
} ztlspolicy;

/* All that is supported, beginning with TLS 1.3, AES-128-GCM, X25519 and Ed25519; PREFER_READY. */
ZRT_API void zrtTlsPolicyInit(ztlspolicy* pPolicy);
ZRT_API bool zrtTlsPolicyValid(const ztlspolicy* pPolicy);

#define ZTLS_FEED_LIMIT_DEFAULT 262144u
#define ZTLS_SEND_LIMIT_DEFAULT 262144u
#define ZTLS_PLAIN_LIMIT_DEFAULT 262144u
#define ZTLS_HANDSHAKE_LIMIT_DEFAULT 1048576u
#define ZTLS_DRIVE_RECORD_BUDGET_DEFAULT 64u
#define ZTLS_DRIVE_HANDSHAKE_BUDGET_DEFAULT 64u

/* Upper bounds for one session; nothing is allocated ahead. */
typedef struct ztlslimits {
  size_t FeedLimit;       /* received records not yet opened; at least 18437 bytes */
  size_t SendLimit;       /* records not yet taken for sending; at least 18437 bytes */
  size_t PlainLimit;      /* plaintext not yet read; at least 16384 bytes */
  size_t HandshakeLimit;  /* one handshake message with its header; 4 to 16777219 bytes */
  uint32 RecordBudget;    /* records that one drive handles before it yields; at least 1 */
  uint32 HandshakeBudget; /* handshake messages likewise */
} ztlslimits;

ZRT_API void zrtTlsLimitsInit(ztlslimits* pLimits);
ZRT_API bool zrtTlsLimitsValid(const ztlslimits* pLimits);

typedef struct ztlscontextconfig {
  const ztlspolicy* Policy; /* NULL for the default */
  ztlslimits Limits;
} ztlscontextconfig;

typedef struct ztlscontext ztlscontext;

ZRT_API void zrtTlsContextConfigInit(ztlscontextconfig* pConfig);
/* Copies the policy with its lists. NULL stands for the defaults. */
ZRT_API ztlscontext* zrtTlsContextCreate(const ztlscontextconfig* pConfig);
ZRT_API ztlscontext* zrtTlsContextRetain(const ztlscontext* pContext);
/* NULL is ignored. */
ZRT_API void zrtTlsContextRelease(ztlscontext* pContext);
/* Both live as long as the context. */
ZRT_API const ztlspolicy* zrtTlsContextPolicy(const ztlscontext* pContext);
ZRT_API const ztlslimits* zrtTlsContextLimits(const ztlscontext* pContext);

#endif
