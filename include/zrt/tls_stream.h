/* A TLS session on a TCP stream, as one byte stream with its own events.
 *
 * A stream belongs to the worker of its TCP stream, where its events run, one at a time and never
 * from inside a call. Any thread may call the functions here, except those marked "worker only",
 * which fail with ZERR_STATE elsewhere.
 *
 * Dropping references never closes anything: a stream lives, and keeps its engine from stopping,
 * until its Close event. After that it may outlive the engine. */
#ifndef ZRT_TLS_STREAM_H
#define ZRT_TLS_STREAM_H

#include "zrt/tcp.h"
#include "zrt/tls_client.h"
#include "zrt/tls_server.h"

typedef struct ztlsstream ztlsstream;

typedef enum ztlsstreamstate {
  ZTLS_STREAM_CONNECTING = 0,
  ZTLS_STREAM_HANDSHAKE = 1,
  ZTLS_STREAM_OPEN = 2,
  ZTLS_STREAM_CLOSING = 3,
  ZTLS_STREAM_CLOSED = 4, /* a close_notify went both ways */
  ZTLS_STREAM_FAILED = 5  /* any other end, also that of a peer who just hangs up */
} ztlsstreamstate;

/* Conditions, not events: a wait for one that holds already succeeds. */
typedef enum ztlsstreamwait {
  ZTLS_STREAM_WAIT_OPEN = 0,
  ZTLS_STREAM_WAIT_READ = 1,  /* plaintext is waiting */
  ZTLS_STREAM_WAIT_WRITE = 2, /* no asynchronous send is pending, and there is room */
  ZTLS_STREAM_WAIT_DRAIN = 3, /* no asynchronous send is pending, and nothing is queued */
  ZTLS_STREAM_WAIT_END = 4,   /* the End event has come */
  ZTLS_STREAM_WAIT_CLOSE = 5
} ztlsstreamwait;

/* Start from zrtTlsStreamConfigInit. Times are microseconds, 0 for none; no limit may be 0. */
typedef struct ztlsstreamconfig {
  uint64 HandshakeTimeout; /* (default 10 s) */
  uint64 CloseTimeout;     /* how long a close goes on while the peer takes no byte (default 5 s) */
  size_t AsyncBytesLimit;  /* of unfinished asynchronous sends (default 1 MiB) */
  uint32 AsyncCountLimit;  /* of unfinished asynchronous operations (default 1024) */
  uint32 AsyncBatch; /* how many of them complete before other streams come first (default 64) */
} ztlsstreamconfig;

/* Any may be NULL. With Read the stream pushes its plaintext; without, the owner pulls it, and up
 * to the context's PlainLimit waits for that. */
typedef struct ztlsstreamevents {
  /* The handshake is complete. */
  void (*Open)(ztlsstream* pStream, ptr pData);
  /* Take the plaintext with zrtTlsStreamConsume or zrtTlsStreamRead, now or later. While any of it
   * is left the stream receives nothing, unless zrtTlsStreamReadMore asks for that. */
  void (*Read)(ztlsstream* pStream, znetbuf* pBuffer, ptr pData);
  /* The peer's close_notify has come, and the plaintext before it is consumed or the peer has hung
   * up. What is sent now still arrives, and what the Drain after it sends. Once nothing is left to
   * send, the stream closes by itself. */
  void (*End)(ztlsstream* pStream, ptr pData);
  /* There is room again after a send that was refused or cut short. */
  void (*Writable)(ztlsstream* pStream, ptr pData);
  /* All that was accepted has been sent. */
  void (*Drain)(ztlsstream* pStream, ptr pData);
  /* The last event, exactly once: OK when CLOSED, else ERROR, TIMEOUT or CANCELLED with the
   * borrowed reason. Plaintext that was left can still be read. */
  void (*Close)(ztlsstream* pStream, znetresult eResult, const zerror* pError, ptr pData);
  /* A client's session has new tickets for zrtTlsClientTakeResume. */
  void (*Ticket)(ztlsstream* pStream, ptr pData);
} ztlsstreamevents;

/* ---- Making streams ----
 *
 * The caller gets one reference. The stream's configuration and its events are copied and may be
 * NULL. The TCP stream's WriteLimit must be at least the SendLimit of the session's context. */

/* Fills in the defaults named above. */
ZRT_API void zrtTlsStreamConfigInit(ztlsstreamconfig* pConfig);

/* Starts to connect, as zrtNetStreamConnect does, and then shakes hands as a client. Open or Close
 * tells how it went. For a host name there is zrt/tls_dial.h. */
ZRT_API ztlsstream* zrtTlsStreamConnect(znetengine* pEngine, const znetaddr* pRemote,
                                        uint64 iAffinity, const znetstreamconfig* pTransport,
                                        const ztlsclientconfig* pTls,
                                        const ztlsstreamconfig* pConfig,
                                        const ztlsstreamevents* pEvents, ptr pData);
/* Worker only. Runs a session, of either role and not yet driven, on an open TCP stream. Success
 * takes over the session, a reference to the TCP stream, and its events and data; a failure changes
 * nothing. Input that the TCP stream has buffered goes to the session. */
ZRT_API bool zrtTlsStreamAttach(znetstream* pTransport, ztlssession* pSession,
                                const ztlsstreamconfig* pConfig, const ztlsstreamevents* pEvents,
                                ptr pData, ztlsstream** ppStream);
/* The same with a new client session. */
ZRT_API bool zrtTlsStreamClient(znetstream* pTransport, const ztlsclientconfig* pTls,
                                const ztlsstreamconfig* pConfig, const ztlsstreamevents* pEvents,
                                ptr pData, ztlsstream** ppStream);
/* The same with a new server session, inside a TCP listener's Accept, which must return this
 * result. */
ZRT_API bool zrtTlsStreamAccept(znetstream* pTransport, const ztlsserverconfig* pTls,
                                const ztlsstreamconfig* pConfig, const ztlsstreamevents* pEvents,
                                ptr pData, ztlsstream** ppStream);

/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API ztlsstream* zrtTlsStreamRef(ztlsstream* pStream);
ZRT_API void zrtTlsStreamDestroy(ztlsstream* pStream);

/* ---- Queries ---- */

/* FAILED, with an error, for NULL. For the others a NULL stream reads as NULL or 0. */
ZRT_API ztlsstreamstate zrtTlsStreamState(const ztlsstream* pStream);
ZRT_API ptr zrtTlsStreamData(const ztlsstream* pStream);
/* The first thing that went wrong, borrowed, once the stream is FAILED. */
ZRT_API const zerror* zrtTlsStreamError(const ztlsstream* pStream);
/* Plaintext that is waiting to be consumed, and ciphertext that is waiting to be sent. */
ZRT_API size_t zrtTlsStreamAvailable(const ztlsstream* pStream);
ZRT_API size_t zrtTlsStreamPending(const ztlsstream* pStream);
/* Borrowed, for its addresses, worker and statistics. Its events and data are this stream's. */
ZRT_API znetstream* zrtTlsStreamTransport(const ztlsstream* pStream);
/* Worker only. Borrowed, for queries, tickets and key updates; what those queue is sent. */
ZRT_API ztlssession* zrtTlsStreamSession(ztlsstream* pStream);

/* Worker only, on an open stream without a WebSocket on top. NULL clears the table. Plaintext that
 * is waiting is not announced again. Refused while a ReadMore is pending, and a new Read while a
 * wait for plaintext is. */
ZRT_API bool zrtTlsStreamSetEvents(ztlsstream* pStream, const ztlsstreamevents* pEvents, ptr pData);

/* ---- Ending: these return at once, and the worker carries them out ---- */

/* Sends all that was accepted and then a close_notify, and waits for the peer's. That may take as
 * long as the peer goes on reading. Plaintext is still delivered meanwhile; but when a Read
 * callback lets it pile up to the context's PlainLimit, it and all that follows are dropped. Before
 * the handshake is complete this cancels the stream. */
ZRT_API bool zrtTlsStreamClose(ztlsstream* pStream);
/* Drops what is queued and resets the connection, also in the middle of a close. */
ZRT_API bool zrtTlsStreamAbort(ztlsstream* pStream);

/* ---- Receiving: worker only ---- */

/* The waiting plaintext, to look at during this callback. */
ZRT_API const znetbuf* zrtTlsStreamBuffer(ztlsstream* pStream);
/* Makes the first `iSize` bytes one span, which is good until the plaintext changes. False without
 * an error when there are fewer. */
ZRT_API bool zrtTlsStreamPullup(ztlsstream* pStream, size_t iSize, znetspan* pSpan);
/* Copies and consumes. With nothing to read: CLOSED after the peer's close_notify, else AGAIN. */
ZRT_API ztlsresult zrtTlsStreamRead(ztlsstream* pStream, void* pOutput, size_t iCapacity,
                                    size_t* pRead);
/* Exactly `iSize` bytes, or fails. */
ZRT_API bool zrtTlsStreamConsume(ztlsstream* pStream, size_t iSize);
/* Keeps what a Read has brought, and asks for another Read when there is more. What is kept must
 * leave 16384 bytes of the context's PlainLimit free. */
ZRT_API bool zrtTlsStreamReadMore(ztlsstream* pStream);

/* ---- Sending: worker only ----
 *
 * A send takes whole records up to the context's SendLimit, so OK may come with a short count. It
 * returns AGAIN when there is no room at all, and Writable follows either. What a callback sends is
 * written together when it returns. */

ZRT_API ztlsresult zrtTlsStreamSend(ztlsstream* pStream, const void* pData, size_t iSize,
                                    size_t* pWritten);
/* The spans share records, as if they were one. */
ZRT_API ztlsresult zrtTlsStreamSendVec(ztlsstream* pStream, const znetspan* pSpans, size_t iCount,
                                       size_t* pWritten);
/* The bytes on the wire for one send of `iPlainSize` bytes on an open stream. */
ZRT_API bool zrtTlsStreamSendBound(ztlsstream* pStream, size_t iPlainSize, size_t* pBound);

/* ---- Futures ----
 *
 * An operation beyond the configuration's limits is refused with ZERR_AGAIN. One that can no longer
 * succeed ends CANCELLED after an abort, FAILED with the stream's error after a failure, and
 * otherwise CLOSED. Waiting for plaintext needs a stream without a Read callback. */

/* These copy, may come before the stream is open, and are sent whole and in order, also ahead of a
 * later close. The future resolves when all is sealed. A send that has begun can't be cancelled.
 * Drop the futures that you don't need: small sends are then joined, and count as one operation.
 * While one is pending, don't use the sends above, which would go out ahead of it or inside it. */
ZRT_API zfuture* zrtTlsStreamSendAsync(ztlsstream* pStream, const void* pData, size_t iSize);
ZRT_API zfuture* zrtTlsStreamSendVecAsync(ztlsstream* pStream, const znetspan* pSpans,
                                          size_t iCount);
/* Takes 1 to `iMaxBytes` bytes (0: all there are). The value is a znetbytes of the future's. */
ZRT_API zfuture* zrtTlsStreamRecvAsync(ztlsstream* pStream, size_t iMaxBytes);
ZRT_API zfuture* zrtTlsStreamWaitAsync(ztlsstream* pStream, ztlsstreamwait eWait);
/* What counts against AsyncBytesLimit and AsyncCountLimit now. */
ZRT_API size_t zrtTlsStreamAsyncBytes(const ztlsstream* pStream);
ZRT_API uint32 zrtTlsStreamAsyncCount(const ztlsstream* pStream);

#endif
