/* TCP streams and listeners on the network engine.
 *
 * Each belongs to one worker, where all its callbacks run, one at a time. Any thread may call the
 * functions here, except those marked "worker only", which fail with ZERR_STATE elsewhere.
 *
 * Dropping references never closes anything: a stream or listener lives, and keeps its engine from
 * stopping, until it is closed. After that it may outlive the engine. */
#ifndef ZRT_TCP_H
#define ZRT_TCP_H

#include "zrt/file.h"
#include "zrt/future.h"
#include "zrt/net.h"

/* ---- Streams ---- */

typedef struct znetstream znetstream;

/* Only ever moves forward. */
typedef enum znetstreamstate {
  ZNET_STREAM_CONNECTING = 0,
  ZNET_STREAM_OPEN = 1,
  ZNET_STREAM_CLOSING = 2,
  ZNET_STREAM_CLOSED = 3
} znetstreamstate;

/* Whether a stream may hold a receive buffer while it waits for input. On this platform waiting
 * without one costs nothing, so all three modes do. */
typedef enum znetstreamreadmode {
  ZNET_STREAM_READ_ADAPTIVE = 0,
  ZNET_STREAM_READ_DIRECT = 1,
  ZNET_STREAM_READ_PROBE = 2
} znetstreamreadmode;

/* Conditions, not events: a wait for one that holds already succeeds. */
typedef enum znetstreamwait {
  ZNET_STREAM_WAIT_OPEN = 0,
  ZNET_STREAM_WAIT_READ = 1,  /* a byte is buffered */
  ZNET_STREAM_WAIT_WRITE = 2, /* there is no back pressure */
  ZNET_STREAM_WAIT_DRAIN = 3, /* nothing is queued */
  ZNET_STREAM_WAIT_CLOSE = 4
} znetstreamwait;

typedef struct znetstreamconfig {
  size_t ReadSize;  /* the most that one receive brings (default 2048) */
  size_t ReadLimit; /* reading stops while this much is buffered; >= ReadSize (default 1 MiB) */
  size_t WriteHighWater;       /* 1 to WriteLimit (default 256 KiB) */
  size_t WriteLowWater;        /* at most WriteHighWater (default 64 KiB) */
  size_t WriteLimit;           /* the most bytes accepted and not yet sent (default 1 MiB) */
  uint64 ConnectTimeout;       /* microseconds, 0 for none (default 30 s) */
  znetstreamreadmode ReadMode; /* (default ADAPTIVE) */
  bool NoDelay;                /* (default true) */
  bool KeepAlive;              /* (default false) */
} znetstreamconfig;

/* Any may be NULL. With Read the stream pushes its input; without, the owner pulls it. */
typedef struct znetstreamevents {
  void (*Open)(znetstream* pStream, ptr pData);
  /* Bytes have arrived. What the callback does not consume stays in the buffer. */
  void (*Read)(znetstream* pStream, znetbuf* pBuffer, ptr pData);
  /* The peer will send no more. The stream stays open until its owner closes it. */
  void (*End)(znetstream* pStream, ptr pData);
  /* HighWater and LowWater alternate. Only HighWater may come from inside a send. */
  void (*HighWater)(znetstream* pStream, size_t iQueued, ptr pData);
  void (*LowWater)(znetstream* pStream, size_t iQueued, ptr pData);
  /* All that was accepted has been sent. */
  void (*Drain)(znetstream* pStream, ptr pData);
  /* The last event, exactly once: OK, ERROR, TIMEOUT (of the connect) or CANCELLED (aborted, or
   * closed before it opened). The error is borrowed and may be NULL. What Read has left can still
   * be read here, and no longer. */
  void (*Close)(znetstream* pStream, znetresult eResult, const zerror* pError, ptr pData);
} znetstreamevents;

/* Each field is read on its own, so a snapshot may mix moments. */
typedef struct znetstreamstats {
  znetstreamstate State;
  uint64 ReceivedBytes;
  uint64 SentBytes;
  uint64 ReadEvents;   /* receives that brought bytes */
  uint64 WriteEvents;  /* writes that the socket took bytes of */
  uint64 SendRejected; /* sends refused by WriteLimit */
  size_t BufferedBytes;
  size_t QueuedBytes;
  size_t PeakQueuedBytes;
  bool ReadPaused;  /* also while closing */
  bool ReadBlocked; /* by ReadLimit */
  bool ReadEnded;
  bool WriteEnded;
  bool WriteBackpressured; /* between HighWater and LowWater */
} znetstreamstats;

/* Fills in the defaults named above. */
ZRT_API void zrtNetStreamConfigInit(znetstreamconfig* pConfig);

/* Starts to connect on worker `iAffinity` modulo their count; Open or Close tells how it went. The
 * configuration and the events are copied and may be NULL. The caller gets one reference. */
ZRT_API znetstream* zrtNetStreamConnect(znetengine* pEngine, const znetaddr* pRemote,
                                        uint64 iAffinity, const znetstreamconfig* pConfig,
                                        const znetstreamevents* pEvents, ptr pData);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API znetstream* zrtNetStreamRef(znetstream* pStream);
ZRT_API void zrtNetStreamDestroy(znetstream* pStream);

/* For these a NULL stream reads as CLOSED, NULL or 0, without an error. */
ZRT_API znetstreamstate zrtNetStreamState(const znetstream* pStream);
ZRT_API znetworker* zrtNetStreamWorker(const znetstream* pStream);
ZRT_API ptr zrtNetStreamData(const znetstream* pStream);
/* What failed the stream, borrowed, once it is CLOSED. */
ZRT_API const zerror* zrtNetStreamError(const znetstream* pStream);
/* Bytes received and not consumed. */
ZRT_API size_t zrtNetStreamAvailable(const znetstream* pStream);
/* Bytes accepted and not sent, the limit on them, and the room between the two. */
ZRT_API size_t zrtNetStreamPending(const znetstream* pStream);
ZRT_API size_t zrtNetStreamWriteLimit(const znetstream* pStream);
ZRT_API size_t zrtNetStreamWritable(const znetstream* pStream);

/* The local address is known from the moment the stream opens. */
ZRT_API bool zrtNetStreamLocal(const znetstream* pStream, znetaddr* pAddress);
ZRT_API bool zrtNetStreamRemote(const znetstream* pStream, znetaddr* pAddress);
ZRT_API bool zrtNetStreamStats(const znetstream* pStream, znetstreamstats* pStats);

/* Worker only. */
ZRT_API bool zrtNetStreamSetData(znetstream* pStream, ptr pData);
/* Worker only, on an open stream. NULL clears the table. A new Read sees the bytes that are already
 * buffered only with the next that arrive, and is refused while a wait for input is pending. */
ZRT_API bool zrtNetStreamSetEvents(znetstream* pStream, const znetstreamevents* pEvents, ptr pData);
/* Worker only. Borrowed for options and queries: never close it, read it or write it. */
ZRT_API znetsocket zrtNetStreamSocket(znetstream* pStream);

/* ---- Control: these return at once, and the worker carries them out ---- */

/* Input that has been received already may still be delivered. */
ZRT_API void zrtNetStreamPause(znetstream* pStream);
/* Fails with ZERR_CLOSED unless the stream is open and more input can come. */
ZRT_API bool zrtNetStreamResume(znetstream* pStream);
/* Ends the sending direction after all that was accepted. Reading goes on. */
ZRT_API bool zrtNetStreamShutdownWrite(znetstream* pStream);
/* Delivers no more input, sends all that was accepted, however long the peer takes, and closes.
 * Input that still arrives is discarded for two more seconds, so that the peer does not lose the
 * reply to a reset. Close waits for that only when the peer was seen sending. Before the stream is
 * open this cancels it, and nothing is sent. */
ZRT_API bool zrtNetStreamClose(znetstream* pStream);
/* Drops what is queued and resets the connection, also in the middle of a close. */
ZRT_API bool zrtNetStreamAbort(znetstream* pStream);

/* ---- Receiving: worker only ---- */

/* The buffered input, to look at during this callback. */
ZRT_API const znetbuf* zrtNetStreamBuffer(znetstream* pStream);
/* Take up to `iSize` buffered bytes, with and without a copy, and return how many. */
ZRT_API size_t zrtNetStreamRead(znetstream* pStream, void* pOutput, size_t iSize);
ZRT_API size_t zrtNetStreamConsume(znetstream* pStream, size_t iSize);

/* ---- Sending ----
 *
 * A send is accepted whole (OK) or not at all: AGAIN when it would pass WriteLimit, CLOSED after a
 * shutdown, close or abort, or ERROR. Memory that is refused stays the caller's. Memory that is
 * accepted is released exactly once, on the worker, whether it was sent or not, and perhaps before
 * the call returns.
 *
 * Bytes go out in the order in which they were accepted, also those from before the stream opened.
 * What a callback sends is gathered and written when it returns, or once 64 KiB are queued. */

/* Send and SendVec copy. */
ZRT_API znetresult zrtNetStreamSend(znetstream* pStream, const void* pData, size_t iSize);
ZRT_API znetresult zrtNetStreamSendVec(znetstream* pStream, const znetspan* pSpans, size_t iCount);
/* Borrow memory until its release procedure is called. Empty ranges stay with the caller. */
ZRT_API znetresult zrtNetStreamSendRef(znetstream* pStream, const void* pData, size_t iSize,
                                       znetreleaseproc procRelease, ptr pContext);
ZRT_API znetresult zrtNetStreamSendRefs(znetstream* pStream, const znetref* pRefs, size_t iCount);
/* Takes memory that zrtFree frees. Only NULL may have the size 0. */
ZRT_API znetresult zrtNetStreamSendTake(znetstream* pStream, ptr pData, size_t iSize);
/* Worker only. Takes the buffer's blocks and leaves it empty. */
ZRT_API znetresult zrtNetStreamSendBuffer(znetstream* pStream, znetbuf* pBuffer);
/* Has the kernel send a range of a file, which the caller may close at once. The range counts like
 * memory, so a file beyond WriteLimit goes in pieces, say from Drain. The stream fails if the file
 * shrinks meanwhile. */
ZRT_API znetresult zrtNetStreamSendFile(znetstream* pStream, zfile* pFile, uint64 iOffset,
                                        size_t iSize);

/* ---- Waiting ----
 *
 * When its condition can no longer come true, a future ends CANCELLED after an abort, FAILED with
 * the stream's error after a failure, and otherwise CLOSED, as at the end of the input. Waiting for
 * input needs a stream without a Read callback. */

ZRT_API zfuture* zrtNetStreamWaitAsync(znetstream* pStream, znetstreamwait eWait);
/* Until `iMinimum` bytes, at most ReadLimit, are buffered. */
ZRT_API zfuture* zrtNetStreamWaitAvailableAsync(znetstream* pStream, size_t iMinimum);
/* Takes 1 to `iMaxBytes` bytes (0: all there are). The value is a znetbytes that the future owns.
 */
ZRT_API zfuture* zrtNetStreamRecvAsync(znetstream* pStream, size_t iMaxBytes);

/* The same, blocking; never on the stream's own worker. `pCancel` may be NULL. A call that fails
 * has taken no bytes. The caller of Recv drops the result with zrtNetBytesDestroy. */
ZRT_API bool zrtNetStreamWait(znetstream* pStream, znetstreamwait eWait, zdeadline iDeadline,
                              zcancel* pCancel);
ZRT_API bool zrtNetStreamWaitAvailable(znetstream* pStream, size_t iMinimum, zdeadline iDeadline,
                                       zcancel* pCancel);
ZRT_API znetbytes* zrtNetStreamRecv(znetstream* pStream, size_t iMaxBytes, zdeadline iDeadline,
                                    zcancel* pCancel);

/* ---- Listeners ---- */

typedef struct znetlistener znetlistener;

typedef enum znetlistenerstate {
  ZNET_LISTENER_OPEN = 0,
  ZNET_LISTENER_CLOSING = 1,
  ZNET_LISTENER_CLOSED = 2
} znetlistenerstate;

typedef enum znetacceptdistribution {
  /* Over all workers in turn, beginning with the listener's. One that a callback has held up for
   * some milliseconds is passed over. */
  ZNET_ACCEPT_ROUND_ROBIN = 0,
  ZNET_ACCEPT_LOCAL = 1 /* all on the listener's worker */
} znetacceptdistribution;

typedef struct znetlistenconfig {
  znetaddr Address;         /* (default 0.0.0.0, port 0) */
  znetstreamconfig Stream;  /* of the accepted streams */
  uint64 Affinity;          /* picks the listener's worker (default 0) */
  uint32 AcceptConcurrency; /* 1 to 1024; on this platform one accept takes all (default 16) */
  uint32 AcceptQueueLimit;  /* streams waiting to be pulled, at least 1 (default 256) */
  int32 Backlog;            /* at least 1 (default 256) */
  znetacceptdistribution Distribution; /* (default ROUND_ROBIN) */
  bool ReuseAddress;                   /* (default false) */
  bool ReusePort;                      /* (default false) */
  bool ExclusiveAddress;               /* rules out the two above (default true) */
  bool IPv6Only;                       /* (default false) */
} znetlistenconfig;

/* Any may be NULL. With Accept the listener pushes its streams; without, the owner pulls them. */
typedef struct znetlistenerevents {
  /* Runs on the new stream's worker, so on several at once, before that stream's Open. True takes
   * over one reference; false resets the connection without any event. */
  bool (*Accept)(znetlistener* pListener, znetstream* pStream, ptr pData);
  /* A connection could not be accepted. The listener goes on, after a pause of 10 ms to 1 s unless
   * only that connection was at fault. Of several errors in quick succession only the last may be
   * told. The error is borrowed. */
  void (*Error)(znetlistener* pListener, const zerror* pError, ptr pData);
  /* The last event, exactly once, after every Accept has returned. */
  void (*Close)(znetlistener* pListener, ptr pData);
} znetlistenerevents;

typedef struct znetlistenerstats {
  znetlistenerstate State;
  uint64 Accepted;
  uint64 Rejected; /* by Accept, or by a full queue */
  uint64 Errors;
  uint32 ActiveAccepts;    /* workers that wait for clients */
  uint32 ActiveDispatches; /* streams on the way to their worker */
  uint32 QueuedAccepts;
  uint32 PeakQueuedAccepts;
  uint32 AcceptWaiters;
} znetlistenerstats;

/* Fills in the defaults named above. */
ZRT_API void zrtNetListenConfigInit(znetlistenconfig* pConfig);

/* Binds and listens before it returns. The three records are copied and may be NULL. Accepted
 * streams start with `pStreamEvents` and NULL data. The caller gets one reference. */
ZRT_API znetlistener* zrtNetListen(znetengine* pEngine, const znetlistenconfig* pConfig,
                                   const znetlistenerevents* pEvents,
                                   const znetstreamevents* pStreamEvents, ptr pData);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API znetlistener* zrtNetListenerRef(znetlistener* pListener);
ZRT_API void zrtNetListenerDestroy(znetlistener* pListener);
/* Stops accepting and aborts the streams that nobody has pulled. May be called again. */
ZRT_API bool zrtNetListenerClose(znetlistener* pListener);

/* For these a NULL listener reads as CLOSED or NULL, without an error. */
ZRT_API znetlistenerstate zrtNetListenerState(const znetlistener* pListener);
ZRT_API znetworker* zrtNetListenerWorker(const znetlistener* pListener);
ZRT_API ptr zrtNetListenerData(const znetlistener* pListener);

/* The bound address, with the port that the system chose. */
ZRT_API bool zrtNetListenerLocal(const znetlistener* pListener, znetaddr* pAddress);
ZRT_API bool zrtNetListenerStats(const znetlistener* pListener, znetlistenerstats* pStats);

/* The oldest waiting stream with its reference, or NULL without an error when there is none. Fails
 * while an accept future is pending. */
ZRT_API znetstream* zrtNetListenerAccept(znetlistener* pListener);
/* The value is a stream of which the future owns a reference; whoever asked must close it. The
 * future ends CLOSED with the listener. */
ZRT_API zfuture* zrtNetListenerAcceptAsync(znetlistener* pListener);
/* The same, blocking; never on the listener's own worker. The caller gets a reference. */
ZRT_API znetstream* zrtNetListenerAcceptWait(znetlistener* pListener, zdeadline iDeadline,
                                             zcancel* pCancel);

#endif
