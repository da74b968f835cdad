/* HTTP/1.0 and HTTP/1.1 messages (RFC 9112): heads, body framing, chunks and trailers.
 *
 * Only the narrow syntax is accepted, since a message that two programs could read differently is
 * how requests get smuggled: no bare line feed, no folded line, no space before a colon. Nothing
 * here allocates or does I/O, and every view borrows the input. Errors have the domain "zrt.http1",
 * a zhttp1error as their code and "offset=N;line=N" as their data. Limits and error infos may be
 * NULL. */
#ifndef ZRT_HTTP1_H
#define ZRT_HTTP1_H

#include "zrt/http.h"

typedef enum zhttp1status {
  ZHTTP1_ERROR = -1,
  ZHTTP1_MORE = 0, /* call again with the same input and what has arrived since */
  ZHTTP1_READY = 1,
  ZHTTP1_FIELDS = 2 /* valid, but the array is too small: the count says what it takes */
} zhttp1status;

typedef enum zhttp1error {
  ZHTTP1_ERROR_ARGUMENT = 1,
  ZHTTP1_ERROR_HEAD_INCOMPLETE = 2,
  ZHTTP1_ERROR_HEAD_TOO_LARGE = 3,
  ZHTTP1_ERROR_START_LINE_TOO_LARGE = 4,
  ZHTTP1_ERROR_FIELD_LINE_TOO_LARGE = 5,
  ZHTTP1_ERROR_TOO_MANY_FIELDS = 6,
  ZHTTP1_ERROR_LINE_END = 7,
  ZHTTP1_ERROR_START_LINE = 8,
  ZHTTP1_ERROR_METHOD = 9,
  ZHTTP1_ERROR_TARGET = 10,
  ZHTTP1_ERROR_VERSION = 11,
  ZHTTP1_ERROR_STATUS = 12,
  ZHTTP1_ERROR_REASON = 13,
  ZHTTP1_ERROR_FIELD_NAME = 14,
  ZHTTP1_ERROR_FIELD_VALUE = 15,
  ZHTTP1_ERROR_CONTENT_LENGTH = 16,
  ZHTTP1_ERROR_CONFLICTING_CONTENT_LENGTH = 17,
  ZHTTP1_ERROR_TRANSFER_LENGTH = 18,
  ZHTTP1_ERROR_TRANSFER_ENCODING = 19,
  ZHTTP1_ERROR_UNSUPPORTED_TRANSFER_ENCODING = 20,
  ZHTTP1_ERROR_CONNECTION = 21,
  ZHTTP1_ERROR_OUTPUT_SIZE = 22,
  ZHTTP1_ERROR_REQUEST_TRANSFER_ENCODING = 23,
  ZHTTP1_ERROR_BODY_TOO_LARGE = 24,
  ZHTTP1_ERROR_BODY_INCOMPLETE = 25,
  ZHTTP1_ERROR_CHUNK_LINE_TOO_LARGE = 26,
  ZHTTP1_ERROR_CHUNK_SIZE = 27,
  ZHTTP1_ERROR_CHUNK_EXTENSION = 28,
  ZHTTP1_ERROR_CHUNK_TERMINATOR = 29,
  ZHTTP1_ERROR_TRAILER_TOO_LARGE = 30,
  ZHTTP1_ERROR_TRAILER_LINE_TOO_LARGE = 31,
  ZHTTP1_ERROR_TOO_MANY_TRAILERS = 32,
  ZHTTP1_ERROR_FORBIDDEN_TRAILER = 33,
  ZHTTP1_ERROR_UPGRADE = 34
} zhttp1error;

typedef struct zhttp1errorinfo {
  zhttp1error Code;
  size_t Offset;
  size_t Line; /* from 1; 0 where none applies */
} zhttp1errorinfo;

/* ---- Heads ---- */

typedef enum zhttpkind { ZHTTP_REQUEST = 1, ZHTTP_RESPONSE = 2 } zhttpkind;

typedef enum zhttp1flag {
  ZHTTP1_KEEP_ALIVE = 0x01, /* 1.1 without "close", or 1.0 with "keep-alive" and without "close" */
  ZHTTP1_CONNECTION_CLOSE = 0x02,
  ZHTTP1_UPGRADE = 0x04, /* Connection says "upgrade" and Upgrade names a protocol */
  ZHTTP1_CONTENT_LENGTH = 0x08,
  ZHTTP1_CHUNKED = 0x10, /* the last transfer coding is chunked */
  ZHTTP1_TRANSFER_ENCODING = 0x20,
  ZHTTP1_TRANSFER_OTHER = 0x40 /* some transfer coding is not chunked */
} zhttp1flag;

/* Line lengths don't count the CRLF. */
typedef struct zhttp1limits {
  size_t MaxHead;      /* at least 4 (default 65536) */
  size_t MaxStartLine; /* at least 1 (default 8192) */
  size_t MaxFieldLine; /* at least 1 (default 8192) */
  size_t MaxFields;    /* (default 100) */
} zhttp1limits;

/* Fields and FieldCapacity are the caller's. The rest is zero after ERROR and MORE. */
typedef struct zhttp1head {
  zhttpkind Kind;
  zhttpversion Version;
  uint32 Flags;
  uint16 Status;
  uint64 ContentLength;
  size_t Bytes; /* the head's length, its empty line included */
  zstrview Method;
  zstrview Target;
  zstrview Reason;
  zhttpfield* Fields;
  size_t FieldCount;
  size_t FieldCapacity;
  zhttpmethod MethodCode;
} zhttp1head;

ZRT_API void zrtHttp1LimitsInit(zhttp1limits* pLimits);
ZRT_API void zrtHttp1HeadInit(zhttp1head* pHead, zhttpfield* pFields, size_t iCapacity);

/* The input starts at the message's first byte. Bytes after the head are ignored. */
ZRT_API zhttp1status zrtHttp1RequestParse(zbytesview tInput, zhttp1head* pHead,
                                          const zhttp1limits* pLimits, zhttp1errorinfo* pError);
ZRT_API zhttp1status zrtHttp1ResponseParse(zbytesview tInput, zhttp1head* pHead,
                                           const zhttp1limits* pLimits, zhttp1errorinfo* pError);

/* The head's first field of that name, or NULL. ZERR_STATE after ZHTTP1_FIELDS. */
ZRT_API const zhttpfield* zrtHttp1Field(const zhttp1head* pHead, zstrview tName);

/* Not empty, and no space, control byte or '#'. The form is zrtHttpTargetParse's business. */
ZRT_API ZRT_NODISCARD bool zrtHttp1TargetValid(zstrview tTarget);

typedef struct zhttp1transfercoding {
  zstrview Name;
  zstrview Parameters; /* what follows the first ';', as written */
} zhttp1transfercoding;

/* One step over a Transfer-Encoding value, in which no element may be empty. */
ZRT_API zhttpnext zrtHttp1TransferCodingNext(zstrview tValue, size_t* pOffset,
                                             zhttp1transfercoding* pCoding);

/* ---- Writers ----
 *
 * They follow the writer convention of zrt/http.h, and add no field of their own. */

ZRT_API bool zrtHttp1RequestWrite(zstrview tMethod, zstrview tTarget, zhttpversion eVersion,
                                  const zhttpfield* pFields, size_t iCount, void* pOutput,
                                  size_t iCapacity, size_t* pSize);
ZRT_API bool zrtHttp1ResponseWrite(zhttpversion eVersion, uint16 iStatus, zstrview tReason,
                                   const zhttpfield* pFields, size_t iCount, void* pOutput,
                                   size_t iCapacity, size_t* pSize);
/* Only the line before a chunk's data. Extensions are empty or begin with ';'. */
ZRT_API bool zrtHttp1ChunkLineWrite(uint64 iChunkSize, zstrview tExtensions, void* pOutput,
                                    size_t iCapacity, size_t* pSize);
/* A whole chunk. Empty data writes nothing, and so never ends the body. */
ZRT_API bool zrtHttp1ChunkWrite(zbytesview tData, void* pOutput, size_t iCapacity, size_t* pSize);
/* The last chunk, with trailers that zrtHttpTrailerSectionValid accepts. */
ZRT_API bool zrtHttp1ChunkEndWrite(const zhttpfield* pTrailers, size_t iCount, void* pOutput,
                                   size_t iCapacity, size_t* pSize);

/* ---- Bodies ---- */

typedef enum zhttp1bodymode {
  ZHTTP1_BODY_NONE = 0,
  ZHTTP1_BODY_FIXED = 1,
  ZHTTP1_BODY_CHUNKED = 2,
  ZHTTP1_BODY_CLOSE = 3, /* until the connection ends */
  ZHTTP1_BODY_TUNNEL = 4 /* what follows the head is not HTTP */
} zhttp1bodymode;

typedef enum zhttp1bodystatus {
  ZHTTP1_BODY_ERROR = -1,
  ZHTTP1_BODY_MORE = 0,
  ZHTTP1_BODY_DATA = 1,
  ZHTTP1_BODY_DONE = 2,
  ZHTTP1_BODY_FIELDS =
      3 /* bind TrailerCount descriptors with zrtHttp1BodyTrailers and read again */
} zhttp1bodystatus;

typedef struct zhttp1bodyplan {
  zhttp1bodymode Mode;
  uint64 Length; /* for FIXED */
} zhttp1bodyplan;

typedef struct zhttp1bodylimits {
  uint64 MaxBody;        /* decoded bytes (default no limit) */
  size_t MaxChunkLine;   /* (default 8192) */
  size_t MaxTrailer;     /* for the section without its last LF (default 16384) */
  size_t MaxTrailerLine; /* (default 8192) */
  size_t MaxTrailers;    /* (default 100) */
} zhttp1bodylimits;

/* The reader of one body. Its members may be read; only the functions below change them. */
typedef struct zhttp1body {
  zhttp1bodymode Mode;
  uint64 Remaining; /* of the fixed body, or of the current chunk */
  uint64 Received;  /* data bytes delivered */
  uint64 WireBytes; /* bytes consumed, framing included */
  zhttpfield* Trailers;
  size_t TrailerCount;
  size_t TrailerCapacity;
  zhttp1bodylimits Limits;
  uint64 ChunkSize;
  size_t ChunkLineBytes;
  uint32 State;
} zhttp1body;

ZRT_API void zrtHttp1BodyLimitsInit(zhttp1bodylimits* pLimits);

/* How a body is delimited (RFC 9112 section 6.3). Both lengths at once are refused. */
ZRT_API bool zrtHttp1RequestBodyPlan(const zhttp1head* pHead, zhttp1bodyplan* pPlan);
ZRT_API bool zrtHttp1ResponseBodyPlan(const zhttp1head* pHead, zstrview tRequestMethod,
                                      zhttp1bodyplan* pPlan);

ZRT_API bool zrtHttp1BodyInit(zhttp1body* pBody, const zhttp1bodyplan* pPlan, zhttpfield* pTrailers,
                              size_t iCapacity, const zhttp1bodylimits* pLimits);
ZRT_API bool zrtHttp1BodyTrailers(zhttp1body* pBody, zhttpfield* pTrailers, size_t iCapacity);

/* Decodes up to one piece of data. The input starts at the first byte not yet consumed; `bEnd` says
 * that the connection ended after it. Whatever the result, the caller drops `*pConsumed` bytes.
 * Trailers are consumed only as a whole, so after MORE some input may be left, to be presented
 * again in one piece with what follows. After an error every read fails. */
ZRT_API zhttp1bodystatus zrtHttp1BodyRead(zhttp1body* pBody, zbytesview tInput, bool bEnd,
                                          size_t* pConsumed, zbytesview* pData,
                                          zhttp1errorinfo* pError);
ZRT_API bool zrtHttp1BodyDone(const zhttp1body* pBody);

/* A trailer section with its empty line. Forbidden names are returned like any others. */
ZRT_API zhttp1status zrtHttp1TrailersParse(zbytesview tInput, zhttpfield* pTrailers,
                                           size_t iCapacity, const zhttp1bodylimits* pLimits,
                                           size_t* pBytes, size_t* pCount, zhttp1errorinfo* pError);

/* ---- Whole messages in one buffer ---- */

typedef struct zhttp1message {
  zhttp1head Head;
  zhttp1bodyplan Plan;
  zhttp1bodylimits Limits;
  zbytesview Wire; /* exactly the first message of the input */
  zhttpfield* Trailers;
  size_t TrailerCount;
  size_t TrailerCapacity;
  size_t BodyBytes; /* decoded */
} zhttp1message;

ZRT_API void zrtHttp1MessageInit(zhttp1message* pMessage, zhttpfield* pFields,
                                 size_t iFieldCapacity, zhttpfield* pTrailers,
                                 size_t iTrailerCapacity);
ZRT_API zhttp1status zrtHttp1RequestMessageParse(zbytesview tInput, bool bEnd,
                                                 zhttp1message* pMessage,
                                                 const zhttp1limits* pHeadLimits,
                                                 const zhttp1bodylimits* pBodyLimits,
                                                 zhttp1errorinfo* pError);
ZRT_API zhttp1status zrtHttp1ResponseMessageParse(zbytesview tInput, bool bEnd,
                                                  zstrview tRequestMethod, zhttp1message* pMessage,
                                                  const zhttp1limits* pHeadLimits,
                                                  const zhttp1bodylimits* pBodyLimits,
                                                  zhttp1errorinfo* pError);
/* The body in place. A chunked one has no such view and reads as empty: copy it. */
ZRT_API zbytesview zrtHttp1MessageBodyView(const zhttp1message* pMessage);
/* A writer of the decoded body. */
ZRT_API bool zrtHttp1MessageBodyCopy(const zhttp1message* pMessage, void* pOutput, size_t iCapacity,
                                     size_t* pSize);

#endif
