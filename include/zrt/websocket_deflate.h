/* WebSocket extensions, and the one that compresses: permessage-deflate (RFC 7692). The conventions
 * of zrt/websocket.h apply. */
#ifndef ZRT_WEBSOCKET_DEFLATE_H
#define ZRT_WEBSOCKET_DEFLATE_H

#include "zrt/compress.h"
#include "zrt/websocket.h"

/* ---- Sec-WebSocket-Extensions. The domain of errors is "zrt.websocket.handshake". ---- */

/* One element of "name; a=1; b, other". It borrows the field. */
typedef struct zwsextension {
  zstrview Name;
  zstrview Parameters; /* what follows the first ';' */
} zwsextension;

/* Empty elements are skipped, but a value that isn't empty must hold an extension. */
ZRT_API zhttpnext zrtWsExtensionNext(zstrview tExtensions, size_t* pOffset,
                                     zwsextension* pExtension);
ZRT_API bool zrtWsExtensionCount(zstrview tExtensions, size_t* pCount);
/* Every value is a token, quoted or not. */
ZRT_API zhttpnext zrtWsExtensionParamNext(const zwsextension* pExtension, size_t* pOffset,
                                          zhttpparam* pParam);
ZRT_API bool zrtWsExtensionWrite(zstrview tName, zstrview tParameters, void* pOutput,
                                 size_t iCapacity, size_t* pSize);

/* ---- Negotiation. From here on the domain of errors is "zrt.websocket.deflate". ---- */

#define ZWS_DEFLATE_NAME "permessage-deflate"
#define ZWS_DEFLATE_WINDOW_MIN 8
#define ZWS_DEFLATE_WINDOW_MAX 15
#define ZWS_DEFLATE_MAX_SIZE 128 /* of a written offer or response */

/* Which parameters are present. */
typedef enum zwsdeflateflag {
  ZWS_DEFLATE_SERVER_NO_CONTEXT = 0x01,
  ZWS_DEFLATE_CLIENT_NO_CONTEXT = 0x02,
  ZWS_DEFLATE_SERVER_MAX_WINDOW = 0x04,
  ZWS_DEFLATE_CLIENT_MAX_WINDOW = 0x08,
  ZWS_DEFLATE_CLIENT_MAX_WINDOW_ANY = 0x10 /* beside that flag, in an offer: it has no value */
} zwsdeflateflag;

typedef enum zwsdeflateerror {
  ZWS_DEFLATE_ERROR_ARGUMENT = 1,
  ZWS_DEFLATE_ERROR_EXTENSION = 2,
  ZWS_DEFLATE_ERROR_PARAMETER = 3,
  ZWS_DEFLATE_ERROR_DUPLICATE = 4,
  ZWS_DEFLATE_ERROR_WINDOW = 5,
  ZWS_DEFLATE_ERROR_RESPONSE = 6,
  ZWS_DEFLATE_ERROR_OUTPUT = 7,
  ZWS_DEFLATE_ERROR_CONFIG = 8,
  ZWS_DEFLATE_ERROR_STATE = 9,
  ZWS_DEFLATE_ERROR_DATA = 10,
  ZWS_DEFLATE_ERROR_LIMIT = 11,
  ZWS_DEFLATE_ERROR_CODEC = 12
} zwsdeflateerror;

/* An offer or a response. A window is 8 to 15, and must be 15 unless its parameter has a value. */
typedef struct zwsdeflate {
  uint32 Flags;
  uint8 ServerMaxWindowBits;
  uint8 ClientMaxWindowBits;
} zwsdeflate;

/* What a response means for the messages that travel one way. */
typedef struct zwsdeflatedirection {
  uint8 WindowBits;
  bool NoContextTakeover; /* no message refers to an earlier one */
} zwsdeflatedirection;

/* No parameters. */
ZRT_API void zrtWsDeflateInit(zwsdeflate* pDeflate);
ZRT_API bool zrtWsDeflateIs(const zwsextension* pExtension);
/* Unknown and repeated parameters are refused. */
ZRT_API bool zrtWsDeflateOfferParse(const zwsextension* pExtension, zwsdeflate* pOffer);
ZRT_API bool zrtWsDeflateResponseParse(const zwsextension* pExtension, zwsdeflate* pResponse);
/* The least that accepts an offer: its two server parameters. Both may be one record. */
ZRT_API bool zrtWsDeflateAccept(const zwsdeflate* pOffer, zwsdeflate* pResponse);
ZRT_API ZRT_NODISCARD bool zrtWsDeflateResponseCheck(const zwsdeflate* pOffer,
                                                     const zwsdeflate* pResponse);
ZRT_API bool zrtWsDeflateOfferWrite(const zwsdeflate* pOffer, void* pOutput, size_t iCapacity,
                                    size_t* pSize);
ZRT_API bool zrtWsDeflateResponseWrite(const zwsdeflate* pResponse, void* pOutput, size_t iCapacity,
                                       size_t* pSize);
/* For what an endpoint of this role sends, or else receives. */
ZRT_API bool zrtWsDeflateDirection(const zwsdeflate* pResponse, zwsrole eRole, bool bSend,
                                   zwsdeflatedirection* pDirection);

/* ---- Transforming messages ----
 *
 * A message is Begin, any number of writes, and End; one that is not compressed passes unchanged.
 * Output works as in zrt/compress.h. After a failure only Reset or Abort helps, and Reset is
 * refused inside a message that has not failed. The memory for compressing, about 300 KB, and for
 * decompressing, about 70 KB, is taken with the first compressed message. */

#define ZWS_INFLATE_OUTPUT_DEFAULT 67108864u

typedef bool (*zwsoutputproc)(zbytesview tData, ptr pUserData);

typedef struct zwsinflater zwsinflater;

typedef struct zwsinflaterconfig {
  uint64 OutputLimit;     /* of each message (default 64 MiB) */
  uint8 WindowBits;       /* (default 15) */
  bool NoContextTakeover; /* (default false) */
  bool Retain; /* keeps that memory between messages even without context (default false) */
} zwsinflaterconfig;

/* Init fills in the defaults named above, which NULL means too. */
ZRT_API void zrtWsInflaterConfigInit(zwsinflaterconfig* pConfig);
ZRT_API bool zrtWsInflaterConfigApply(zwsinflaterconfig* pConfig,
                                      const zwsdeflatedirection* pDirection);
ZRT_API zwsinflater* zrtWsInflaterCreate(const zwsinflaterconfig* pConfig);
ZRT_API bool zrtWsInflaterReset(zwsinflater* pInflater, const zwsinflaterconfig* pConfig);
/* Accepts NULL. */
ZRT_API void zrtWsInflaterDestroy(zwsinflater* pInflater);
ZRT_API bool zrtWsInflaterBegin(zwsinflater* pInflater, bool bCompressed);
ZRT_API bool zrtWsInflaterWrite(zwsinflater* pInflater, zbytesview tInput, zwsoutputproc procOutput,
                                ptr pUserData);
ZRT_API bool zrtWsInflaterEnd(zwsinflater* pInflater, zwsoutputproc procOutput, ptr pUserData);
/* The output of the current message so far, or of the last one; 0 for NULL. */
ZRT_API uint64 zrtWsInflaterSize(const zwsinflater* pInflater);

typedef struct zwsdeflater zwsdeflater;

typedef struct zwsdeflaterconfig {
  uint64 OutputLimit;        /* of each message (default unlimited) */
  int32 Level;               /* 0 to 10 (default 6) */
  zdeflatestrategy Strategy; /* (default ZDEFLATE_STRATEGY_DEFAULT) */
  uint8 WindowBits;          /* this and the rest as in zwsinflaterconfig */
  bool NoContextTakeover;
  bool Retain;
} zwsdeflaterconfig;

/* Each is the counterpart of a function above. The caller sets RSV1 in the first frame of a
 * compressed message. */
ZRT_API void zrtWsDeflaterConfigInit(zwsdeflaterconfig* pConfig);
ZRT_API bool zrtWsDeflaterConfigApply(zwsdeflaterconfig* pConfig,
                                      const zwsdeflatedirection* pDirection);
ZRT_API zwsdeflater* zrtWsDeflaterCreate(const zwsdeflaterconfig* pConfig);
ZRT_API bool zrtWsDeflaterReset(zwsdeflater* pDeflater, const zwsdeflaterconfig* pConfig);
ZRT_API void zrtWsDeflaterDestroy(zwsdeflater* pDeflater);
ZRT_API bool zrtWsDeflaterBegin(zwsdeflater* pDeflater, bool bCompressed);
ZRT_API bool zrtWsDeflaterWrite(zwsdeflater* pDeflater, zbytesview tInput, zwsoutputproc procOutput,
                                ptr pUserData);
ZRT_API bool zrtWsDeflaterEnd(zwsdeflater* pDeflater, zwsoutputproc procOutput, ptr pUserData);
ZRT_API uint64 zrtWsDeflaterSize(const zwsdeflater* pDeflater);

/* Puts out all of the message so far, as for the end of a fragment. */
ZRT_API bool zrtWsDeflaterFlush(zwsdeflater* pDeflater, zwsoutputproc procOutput, ptr pUserData);
/* Drops the current message and the history. Call it whenever a compressed message was not sent,
 * or later ones would refer to what the peer never saw. */
ZRT_API bool zrtWsDeflaterAbort(zwsdeflater* pDeflater);
/* The most output of one write and the Flush or End after it. */
ZRT_API bool zrtWsDeflaterBound(size_t iInputSize, size_t* pOutputSize);

#endif
