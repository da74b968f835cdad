/* One TLS connection as a state machine without I/O.
 *
 * Its owner feeds it the ciphertext that arrives, calls the role's Drive (zrt/tls_server.h,
 * zrt/tls_client.h), and sends what then stands in the send queue. Once the session is READY the
 * application writes to it and reads from its plain queue. zrt/tls_stream.h does all that for a TCP
 * connection.
 *
 * The three queues have the limits of the session's context. What doesn't fit is refused with
 * AGAIN, which sets no error and changes nothing. Plaintext is wiped as it is consumed.
 *
 * A session belongs to one thread at a time. A NULL session is an ARGUMENT error. */
#ifndef ZRT_TLS_SESSION_H
#define ZRT_TLS_SESSION_H

#include "zrt/net_buffer.h"
#include "zrt/tls.h"

typedef struct ztlssession ztlssession;

typedef enum ztlsstate {
  ZTLS_STATE_NEW = 0, /* never seen: a session is created with its handshake under way */
  ZTLS_STATE_HANDSHAKE = 1,
  ZTLS_STATE_READY = 2,
  ZTLS_STATE_CLOSING = 3, /* a close_notify was sent or received */
  ZTLS_STATE_CLOSED = 4,  /* it went both ways, and the send queue is empty */
  ZTLS_STATE_FAILED = 5   /* the send queue may still hold an alert, and the plain queue data */
} ztlsstate;

/* What a session waits for, as bits. */
typedef enum ztlswait {
  ZTLS_WAIT_NONE = 0,
  ZTLS_WAIT_INPUT = 1,       /* feed it, and drive again */
  ZTLS_WAIT_OUTPUT = 2,      /* empty the send queue */
  ZTLS_WAIT_APPLICATION = 4, /* read from the plain queue, and drive again */
  ZTLS_WAIT_IDENTITY = 8,    /* reserved */
  ZTLS_WAIT_VERIFY = 16      /* reserved */
} ztlswait;

/* In any state. NULL is ignored. */
ZRT_API void zrtTlsSessionDestroy(ztlssession* pSession);

/* ---- Queries ---- */

ZRT_API ztlsrole zrtTlsSessionRole(const ztlssession* pSession);
/* FAILED for NULL. */
ZRT_API ztlsstate zrtTlsSessionState(const ztlssession* pSession);
/* Both are 0 until they are negotiated. */
ZRT_API ztlsversion zrtTlsSessionVersion(const ztlssession* pSession);
ZRT_API ztlscipher zrtTlsSessionCipher(const ztlssession* pSession);
/* The bits of ztlswait. */
ZRT_API uint32 zrtTlsSessionWait(const ztlssession* pSession);
/* Borrowed. */
ZRT_API const ztlscontext* zrtTlsSessionContext(const ztlssession* pSession);
/* The ALPN protocol, which lives as long as the session. False without an error for none. */
ZRT_API bool zrtTlsSessionProtocol(const ztlssession* pSession, zbytesview* pProtocol);
/* The last alert received. False without an error for none. */
ZRT_API bool zrtTlsSessionPeerAlert(const ztlssession* pSession, ztlsalertlevel* pLevel,
                                    ztlsalert* pAlert);

/* ---- Ciphertext in. Unless the result is OK, what was offered stays the caller's. ---- */

ZRT_API size_t zrtTlsSessionFeedSize(const ztlssession* pSession);
/* Copies. */
ZRT_API ztlsresult zrtTlsSessionFeed(ztlssession* pSession, const void* pData, size_t iSize);
/* At least one byte without a copy: memory that stays until it is consumed or the session ends,
 * memory that the session frees with zrtFree, and memory that it gives back. None is written to. */
ZRT_API ztlsresult zrtTlsSessionFeedBorrow(ztlssession* pSession, const void* pData, size_t iSize);
ZRT_API ztlsresult zrtTlsSessionFeedTake(ztlssession* pSession, ptr pData, size_t iSize);
ZRT_API ztlsresult zrtTlsSessionFeedRef(ztlssession* pSession, const void* pData, size_t iSize,
                                        znetreleaseproc procRelease, ptr pContext);
/* Moves all the buffer's blocks. */
ZRT_API ztlsresult zrtTlsSessionFeedBuffer(ztlssession* pSession, znetbuf* pBuffer);
/* The transport has ended. Call it when Drive has processed all that was fed: unless the peer's
 * close_notify was among that, the session fails with ZTLS_ERROR_TRUNCATED. */
ZRT_API ztlsresult zrtTlsSessionEof(ztlssession* pSession);

/* ---- Ciphertext out. Spans are good until the queue changes. ---- */

ZRT_API size_t zrtTlsSessionSendSize(const ztlssession* pSession);
ZRT_API size_t zrtTlsSessionSendSpanCount(const ztlssession* pSession);
/* False without an error when the queue is empty. */
ZRT_API bool zrtTlsSessionSendFront(const ztlssession* pSession, znetspan* pSpan);
ZRT_API size_t zrtTlsSessionSendSpans(const ztlssession* pSession, znetspan* pSpans,
                                      size_t iCapacity);
/* Drops what the transport has taken. An answer that had found no room may enter the queue now. */
ZRT_API bool zrtTlsSessionSendConsume(ztlssession* pSession, size_t iSize);

/* ---- Plaintext ---- */

ZRT_API size_t zrtTlsSessionPlainSize(const ztlssession* pSession);
ZRT_API size_t zrtTlsSessionPlainSpanCount(const ztlssession* pSession);
ZRT_API bool zrtTlsSessionPlainFront(const ztlssession* pSession, znetspan* pSpan);
ZRT_API size_t zrtTlsSessionPlainSpans(const ztlssession* pSession, znetspan* pSpans,
                                       size_t iCapacity);
ZRT_API bool zrtTlsSessionPlainConsume(ztlssession* pSession, size_t iSize);
/* Copies and consumes, in any state, and never drives. With nothing to read it returns CLOSED after
 * the peer's close_notify and else AGAIN, even when the session has failed. */
ZRT_API ztlsresult zrtTlsSessionRead(ztlssession* pSession, void* pOutput, size_t iCapacity,
                                     size_t* pRead);
/* Seals as many whole records as fit the send queue, so OK may come with a short count. AGAIN if
 * none fits, CLOSED after a close_notify. */
ZRT_API ztlsresult zrtTlsSessionWrite(ztlssession* pSession, const void* pData, size_t iSize,
                                      size_t* pWritten);

/* Queues a close_notify, once the handshake is over. AGAIN if there is no room for it or it was
 * queued before, as it is in answer to the peer's. */
ZRT_API ztlsresult zrtTlsSessionClose(ztlssession* pSession);

#endif
