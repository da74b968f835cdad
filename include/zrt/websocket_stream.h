/* One WebSocket connection, in either role, on a stream whose HTTP upgrade is done.
 *
 * It answers pings, does the closing handshake, and ends the connection with the fitting status
 * code when the peer breaks the protocol. Its events run on the transport's worker, one at a time.
 * Any thread may call the functions here, except those marked "worker only", which fail with
 * ZERR_STATE elsewhere. The domain of errors is "zrt.websocket.stream". */
#ifndef ZRT_WEBSOCKET_STREAM_H
#define ZRT_WEBSOCKET_STREAM_H

#include "zrt/tls_stream.h"
#include "zrt/websocket_deflate.h"

#define ZWS_STREAM_MESSAGE_LIMIT_DEFAULT 1048576u
#define ZWS_STREAM_FRAME_LIMIT_DEFAULT 1048576u
#define ZWS_STREAM_SEND_LIMIT_DEFAULT 1048576u
#define ZWS_STREAM_CONTROL_RESERVE_DEFAULT 512u
#define ZWS_STREAM_CLOSE_TIMEOUT_DEFAULT 5000000u

typedef struct zwsstream zwsstream;

/* Only ever moves forward. */
typedef enum zwsstreamstate {
  ZWS_STREAM_OPEN = 0,
  ZWS_STREAM_CLOSING = 1, /* sends no more, but delivers messages until the peer's Close */
  ZWS_STREAM_CLOSED = 2
} zwsstreamstate;

typedef enum zwsstreamerror {
  ZWS_STREAM_ERROR_ARGUMENT = 1,
  ZWS_STREAM_ERROR_CONFIG = 2,
  ZWS_STREAM_ERROR_MEMORY = 3,
  ZWS_STREAM_ERROR_STATE = 4,
  ZWS_STREAM_ERROR_FRAME = 5,
  ZWS_STREAM_ERROR_MESSAGE = 6,
  ZWS_STREAM_ERROR_RANDOM = 7,
  ZWS_STREAM_ERROR_SEND = 8,
  ZWS_STREAM_ERROR_LIMIT = 9,
  ZWS_STREAM_ERROR_TRANSPORT = 10,
  ZWS_STREAM_ERROR_TIMEOUT = 11
} zwsstreamerror;

typedef struct zwsstreamconfig {
  zwsrole Role;        /* (default SERVER) */
  zstrview Protocol;   /* the subprotocol, which is copied (default none) */
  size_t MessageLimit; /* of a message either way, uncompressed; not 0 (default 1 MiB) */
  uint64 FrameLimit;   /* of a frame's payload either way; not 0 (default 1 MiB) */
  size_t SendLimit;    /* of bytes waiting to be sent, the transport's included (default 1 MiB) */
  /* The part of SendLimit that messages leave free. It must hold three control frames of the
   * largest size: 381 bytes for a server, 393 for a client, and more over TLS (default 512) */
  size_t ControlReserve;
  /* Microseconds that closing may go on without the peer taking a byte; 0 for ever (default 5 s) */
  uint64 CloseTimeout;
  bool AutoPong;              /* (default true) */
  zwsdeflate Deflate;         /* the negotiated response */
  zwsinflaterconfig Inflater; /* windows and context of these two are taken from Deflate */
  zwsdeflaterconfig Deflater;
  bool DeflateEnabled; /* (default false) */
} zwsstreamconfig;

typedef enum zwsstreamcloseflag {
  ZWS_STREAM_CLOSE_SENT = 0x1,
  ZWS_STREAM_CLOSE_RECEIVED = 0x2,
  ZWS_STREAM_CLOSE_CLEAN = 0x4, /* both of those, and the transport's result is OK */
  ZWS_STREAM_CLOSE_REMOTE = 0x8 /* ours was the reply */
} zwsstreamcloseflag;

/* A code is 0 where there was no Close frame, or an empty one. */
typedef struct zwsstreamclose {
  uint32 Flags;
  znetresult Transport; /* OK until the transport has closed */
  uint16 LocalCode;
  uint16 RemoteCode;
  zstrview Reason; /* the peer's; good as long as the stream */
} zwsstreamclose;

/* Any may be NULL. What they are given is good only during the call. */
typedef struct zwsstreamevents {
  /* A message is never assembled: it comes in pieces of any size, unmasked and decompressed. Only
   * MessageEnd says that it was whole and valid. */
  void (*MessageBegin)(zwsstream* pWs, const zwsmessageinfo* pInfo, ptr pData);
  void (*MessageData)(zwsstream* pWs, zbytesview tChunk, ptr pData);
  void (*MessageEnd)(zwsstream* pWs, ptr pData);
  /* After the automatic Pong. */
  void (*Ping)(zwsstream* pWs, zbytesview tPayload, ptr pData);
  void (*Pong)(zwsstream* pWs, zbytesview tPayload, ptr pData);
  /* These two alternate. Backpressure may come from inside a send. */
  void (*Backpressure)(zwsstream* pWs, size_t iPending, ptr pData);
  void (*Writable)(zwsstream* pWs, size_t iPending, ptr pData);
  /* All that was accepted has been sent. */
  void (*Drain)(zwsstream* pWs, ptr pData);
  /* At most once, when the stream fails. */
  void (*Error)(zwsstream* pWs, const zerror* pError, ptr pData);
  /* The last event, exactly once, when the transport has closed. */
  void (*Close)(zwsstream* pWs, const zwsstreamclose* pClose, ptr pData);
} zwsstreamevents;

/* Fills in the defaults named above. Valid is false for NULL. */
ZRT_API void zrtWsStreamConfigInit(zwsstreamconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtWsStreamConfigValid(const zwsstreamconfig* pConfig);

/* Worker only. Takes over an open stream's events and, on success, the caller's reference to it.
 * `iPrefix` buffered bytes, the HTTP head, are dropped; what follows them is read as frames once
 * the caller has returned. Configuration and events are copied and may be NULL. The caller gets one
 * reference. */
ZRT_API zwsstream* zrtWsStreamAttach(znetstream* pTcp, size_t iPrefix,
                                     const zwsstreamconfig* pConfig, const zwsstreamevents* pEvents,
                                     ptr pData);
ZRT_API zwsstream* zrtWsStreamAttachTls(ztlsstream* pTls, size_t iPrefix,
                                        const zwsstreamconfig* pConfig,
                                        const zwsstreamevents* pEvents, ptr pData);
/* Add and drop a reference, which never closes anything. Destroy accepts NULL. */
ZRT_API zwsstream* zrtWsStreamRef(zwsstream* pWs);
ZRT_API void zrtWsStreamDestroy(zwsstream* pWs);

/* For these a NULL stream reads as CLOSED, SERVER, NULL, empty or 0, without an error. */
ZRT_API zwsstreamstate zrtWsStreamState(const zwsstream* pWs);
ZRT_API zwsrole zrtWsStreamRole(const zwsstream* pWs);
ZRT_API zstrview zrtWsStreamProtocol(const zwsstream* pWs);
ZRT_API znetworker* zrtWsStreamWorker(const zwsstream* pWs);
/* The stream's first error, borrowed. */
ZRT_API const zerror* zrtWsStreamError(const zwsstream* pWs);
/* The bytes that wait to be sent, and the room that a message and its header have now. */
ZRT_API size_t zrtWsStreamPending(const zwsstream* pWs);
ZRT_API size_t zrtWsStreamWritable(const zwsstream* pWs);
ZRT_API bool zrtWsStreamPaused(const zwsstream* pWs);

/* Whether compression was negotiated, and if so, how. */
ZRT_API bool zrtWsStreamDeflate(const zwsstream* pWs, zwsdeflate* pDeflate);
ZRT_API bool zrtWsStreamCloseInfo(const zwsstream* pWs, zwsstreamclose* pClose);

/* The transport if it is of that kind, until after the Close event: borrowed, on the worker only,
 * or with a reference for the caller. */
ZRT_API znetstream* zrtWsStreamTcp(zwsstream* pWs);
ZRT_API znetstream* zrtWsStreamTcpRef(zwsstream* pWs);
ZRT_API ztlsstream* zrtWsStreamTls(zwsstream* pWs);
ZRT_API ztlsstream* zrtWsStreamTlsRef(zwsstream* pWs);

/* ---- Control ---- */

/* Holds back the events of an OPEN stream after the current piece. Closing resumes it. */
ZRT_API void zrtWsStreamPause(zwsstream* pWs);
ZRT_API bool zrtWsStreamResume(zwsstream* pWs);
/* Worker only. Sends Close behind all that was accepted, and waits for the peer's. The code 0
 * without a reason sends an empty one. CLOSED unless the stream is OPEN. */
ZRT_API znetresult zrtWsStreamClose(zwsstream* pWs, uint16 iCode, zstrview tReason);
/* Resets the connection, and delivers no more messages. False once the stream is CLOSED. */
ZRT_API bool zrtWsStreamAbort(zwsstream* pWs);

/* ---- Sending: worker only ----
 *
 * A message leaves as one frame, and is accepted whole (OK) or not at all: AGAIN when there is no
 * room now, so wait for Writable; CLOSED unless the stream is OPEN; ERROR on another thread, for a
 * text that is not UTF-8 and for what could never fit. The opcode is TEXT or BINARY. */

/* These copy. */
ZRT_API znetresult zrtWsStreamSend(zwsstream* pWs, zwsopcode eOpcode, zbytesview tPayload);
ZRT_API znetresult zrtWsStreamText(zwsstream* pWs, zstrview tText);
ZRT_API znetresult zrtWsStreamBinary(zwsstream* pWs, zbytesview tPayload);
/* These need DeflateEnabled. */
ZRT_API znetresult zrtWsStreamSendCompressed(zwsstream* pWs, zwsopcode eOpcode,
                                             zbytesview tPayload);
ZRT_API znetresult zrtWsStreamTextCompressed(zwsstream* pWs, zstrview tText);
ZRT_API znetresult zrtWsStreamBinaryCompressed(zwsstream* pWs, zbytesview tPayload);
/* These borrow at least one byte until the release procedure is called, which happens only after
 * OK, and perhaps before the call returns. A server on plain TCP makes no copy. */
ZRT_API znetresult zrtWsStreamSendRef(zwsstream* pWs, zwsopcode eOpcode, const znetref* pRef);
ZRT_API znetresult zrtWsStreamTextRef(zwsstream* pWs, const znetref* pRef);
ZRT_API znetresult zrtWsStreamBinaryRef(zwsstream* pWs, const znetref* pRef);
/* The same for memory that zrtFree frees. */
ZRT_API znetresult zrtWsStreamSendTake(zwsstream* pWs, zwsopcode eOpcode, ptr pData, size_t iSize);
ZRT_API znetresult zrtWsStreamTextTake(zwsstream* pWs, ptr pData, size_t iSize);
ZRT_API znetresult zrtWsStreamBinaryTake(zwsstream* pWs, ptr pData, size_t iSize);
/* Up to 125 bytes. They may use a part of ControlReserve, and raise no Backpressure. */
ZRT_API znetresult zrtWsStreamPing(zwsstream* pWs, zbytesview tPayload);
ZRT_API znetresult zrtWsStreamPong(zwsstream* pWs, zbytesview tPayload);

#endif
