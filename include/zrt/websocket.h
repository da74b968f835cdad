/* The parts of WebSocket (RFC 6455) that need no connection: frames, Close payloads, the rules that
 * span frames, and the values of the opening handshake. Most callers want zrt/websocket_stream.h
 * and zrt/websocket_upgrade.h instead.
 *
 * Records may have any alignment. Outputs must not overlap each other or the inputs. Writers work
 * as in zrt/http.h: without an output they tell the size, and they never write a part. */
#ifndef ZRT_WEBSOCKET_H
#define ZRT_WEBSOCKET_H

#include "zrt/charset.h"
#include "zrt/http.h"

/* A client masks what it sends, and a server doesn't. */
typedef enum zwsrole { ZWS_ROLE_CLIENT = 0, ZWS_ROLE_SERVER = 1 } zwsrole;

/* ---- Frame headers. The domain of errors is "zrt.websocket.frame". ---- */

#define ZWS_OPCODES_STANDARD 0x0707u
#define ZWS_FRAME_HEAD_MAX 14
#define ZWS_MASK_SIZE 4
#define ZWS_FRAME_PAYLOAD_MAX UINT64_C(0x7FFFFFFFFFFFFFFF)

/* From 8 on they are control frames. */
typedef enum zwsopcode {
  ZWS_OPCODE_CONTINUATION = 0x0,
  ZWS_OPCODE_TEXT = 0x1,
  ZWS_OPCODE_BINARY = 0x2,
  ZWS_OPCODE_CLOSE = 0x8,
  ZWS_OPCODE_PING = 0x9,
  ZWS_OPCODE_PONG = 0xA
} zwsopcode;

typedef enum zwsframeflag {
  ZWS_FRAME_FIN = 0x1,
  ZWS_FRAME_MASKED = 0x2,
  ZWS_FRAME_RSV1 = 0x4,
  ZWS_FRAME_RSV2 = 0x8,
  ZWS_FRAME_RSV3 = 0x10
} zwsframeflag;

typedef enum zwsmaskpolicy {
  ZWS_MASK_ANY = 0,
  ZWS_MASK_REQUIRED = 1,
  ZWS_MASK_FORBIDDEN = 2
} zwsmaskpolicy;

typedef enum zwsframestatus {
  ZWS_FRAME_ERROR = -1,
  ZWS_FRAME_MORE = 0,
  ZWS_FRAME_READY = 1 /* the header is whole; the payload need not be there */
} zwsframestatus;

typedef enum zwsframeerror {
  ZWS_FRAME_ERROR_ARGUMENT = 1,
  ZWS_FRAME_ERROR_CONFIG = 2,
  ZWS_FRAME_ERROR_RSV = 3,
  ZWS_FRAME_ERROR_OPCODE = 4,
  ZWS_FRAME_ERROR_MASK = 5,
  ZWS_FRAME_ERROR_LENGTH = 6, /* ZERR_RANGE above MaxPayload, ZERR_PROTOCOL if malformed */
  ZWS_FRAME_ERROR_CONTROL = 7,
  ZWS_FRAME_ERROR_CLOSE = 8,
  ZWS_FRAME_ERROR_OUTPUT = 9
} zwsframeerror;

typedef struct zwsframeconfig {
  uint64 MaxPayload;     /* (default ZWS_FRAME_PAYLOAD_MAX, which is the most) */
  uint16 AllowedOpcodes; /* bit n allows opcode n; not 0 (default ZWS_OPCODES_STANDARD) */
  uint16 AllowedRsv;     /* ZWS_FRAME_RSV flags (default none) */
  zwsmaskpolicy Mask;    /* (default ANY) */
} zwsframeconfig;

typedef struct zwsframeerrorinfo {
  zwsframeerror Code;
  size_t Offset; /* of the header's byte that is at fault */
} zwsframeerrorinfo;

typedef struct zwsframe {
  uint32 Flags;
  uint8 Opcode;
  uint8 Mask[ZWS_MASK_SIZE];
  uint64 PayloadSize;
  size_t HeadSize; /* set by the parser, ignored by the writer */
} zwsframe;

/* The defaults named above, which a NULL configuration means too; and zeros. */
ZRT_API void zrtWsFrameConfigInit(zwsframeconfig* pConfig);
ZRT_API void zrtWsFrameInit(zwsframe* pFrame);
/* The input starts at the frame's first byte. MORE changes no output, and a bad header zeroes the
 * frame. A length must have its shortest form. `pError` may be NULL. */
ZRT_API zwsframestatus zrtWsFrameParse(zbytesview tInput, zwsframe* pFrame,
                                       const zwsframeconfig* pConfig, zwsframeerrorinfo* pError);
/* Writes the header alone, with the mask key that the frame holds. */
ZRT_API bool zrtWsFrameWrite(const zwsframe* pFrame, const zwsframeconfig* pConfig, void* pOutput,
                             size_t iCapacity, size_t* pSize);
/* Masks or unmasks, in place, the piece that lies at `iOffset` in its payload. */
ZRT_API bool zrtWsMask(void* pData, size_t iSize, const uint8* pKey, uint64 iOffset);

/* ---- Close payloads. The domain of errors is "zrt.websocket.close". ---- */

#define ZWS_CLOSE_PAYLOAD_MAX 125
#define ZWS_CLOSE_REASON_MAX 123

/* NO_STATUS, ABNORMAL and TLS describe what happened locally, and are never sent. */
typedef enum zwsclosecode {
  ZWS_CLOSE_NORMAL = 1000,
  ZWS_CLOSE_GOING_AWAY = 1001,
  ZWS_CLOSE_PROTOCOL = 1002,
  ZWS_CLOSE_UNSUPPORTED = 1003,
  ZWS_CLOSE_NO_STATUS = 1005,
  ZWS_CLOSE_ABNORMAL = 1006,
  ZWS_CLOSE_INVALID_DATA = 1007,
  ZWS_CLOSE_POLICY = 1008,
  ZWS_CLOSE_TOO_BIG = 1009,
  ZWS_CLOSE_EXTENSION_REQUIRED = 1010,
  ZWS_CLOSE_INTERNAL = 1011,
  ZWS_CLOSE_RESTART = 1012,
  ZWS_CLOSE_TRY_AGAIN = 1013,
  ZWS_CLOSE_BAD_GATEWAY = 1014,
  ZWS_CLOSE_TLS = 1015
} zwsclosecode;

typedef enum zwscloseerror {
  ZWS_CLOSE_ERROR_ARGUMENT = 1,
  ZWS_CLOSE_ERROR_SIZE = 2,
  ZWS_CLOSE_ERROR_CODE = 3,
  ZWS_CLOSE_ERROR_UTF8 = 4,
  ZWS_CLOSE_ERROR_OUTPUT = 5
} zwscloseerror;

typedef struct zwsclose {
  uint16 Code;     /* 0 for the empty payload */
  zstrview Reason; /* UTF-8; borrows the payload */
} zwsclose;

/* Whether a code may travel: 1000 to 1003, 1007 to 1014, and 3000 to 4999. */
ZRT_API ZRT_NODISCARD bool zrtWsCloseCodeValid(uint16 iCode);
ZRT_API bool zrtWsCloseParse(zbytesview tPayload, zwsclose* pClose);
/* The code 0 without a reason gives the empty payload. The output may overlap the reason. */
ZRT_API bool zrtWsCloseWrite(uint16 iCode, zstrview tReason, void* pOutput, size_t iCapacity,
                             size_t* pSize);

/* ---- Received messages. The domain of errors is "zrt.websocket.message". ----
 *
 * Checks the order of fragments, the place of RSV bits, a message's size and UTF-8, and Close
 * payloads, without holding any payload. */

#define ZWS_MESSAGE_SIZE_SAFE_DEFAULT 16777216u

typedef enum zwsmessageflag {
  ZWS_MESSAGE_BEGIN = 0x1,
  ZWS_MESSAGE_END = 0x2,
  ZWS_MESSAGE_CONTROL = 0x4,
  ZWS_MESSAGE_EXTENDED = 0x8,   /* an RSV bit is in effect, so an extension decodes the payload */
  ZWS_MESSAGE_COMPRESSED = 0x10 /* only a zwsstream sets this */
} zwsmessageflag;

typedef enum zwsmessageerror {
  ZWS_MESSAGE_ERROR_ARGUMENT = 1,
  ZWS_MESSAGE_ERROR_CONFIG = 2,
  ZWS_MESSAGE_ERROR_STATE = 3,
  ZWS_MESSAGE_ERROR_OPCODE = 4,
  ZWS_MESSAGE_ERROR_FRAGMENT = 5,
  ZWS_MESSAGE_ERROR_RSV = 6,
  ZWS_MESSAGE_ERROR_PAYLOAD = 7,
  ZWS_MESSAGE_ERROR_SIZE = 8,
  ZWS_MESSAGE_ERROR_UTF8 = 9,
  ZWS_MESSAGE_ERROR_CLOSE = 10
} zwsmessageerror;

typedef struct zwsmessageconfig {
  size_t MaxSize;  /* after an extension has decoded it (default SIZE_MAX) */
  uint16 FirstRsv; /* the ZWS_FRAME_RSV flags that each sort of frame may have (default none) */
  uint16 ContinuationRsv;
  uint16 ControlRsv;
  bool ValidateText; /* (default true) */
} zwsmessageconfig;

/* What a frame is to its message. A control frame is a message of its own. */
typedef struct zwsmessageinfo {
  uint32 Flags;
  uint16 Rsv;   /* its own and those of the message's first frame */
  uint8 Opcode; /* the message's */
  uint8 FrameOpcode;
  uint64 PayloadSize; /* the frame's, on the wire */
  size_t Offset;      /* the message's bytes before this frame */
} zwsmessageinfo;

typedef struct zwsmessageerrorinfo {
  zwsmessageerror Code;
  uint16 CloseCode; /* what to tell the peer; 0 if the fault is not its */
  size_t Offset;    /* in the message, or ZRT_NPOS */
} zwsmessageerrorinfo;

/* Holds no resources. Callers may read the members. */
typedef struct zwsmessagestate {
  zwsmessageconfig Config;
  zutf8state Utf8;
  zutf8state CloseUtf8;
  size_t Size;      /* decoded bytes of the message so far */
  size_t FrameSize; /* and of the frame */
  uint64 FramePayloadSize;
  uint32 MessageRsv;
  uint32 FrameRsv;
  uint8 Opcode;
  uint8 FrameOpcode;
  uint8 CloseHead[2];
  uint8 CloseHeadSize;
  bool Fragmented; /* a continuation is due */
  bool FrameActive;
  bool FrameFinal;
  bool Initialized;
  bool Failed; /* after this or a Close frame, nothing is accepted until a reset */
  bool Closed;
} zwsmessagestate;

/* The defaults named above, which NULL means too, and the same with a MaxSize of 16 MiB. */
ZRT_API void zrtWsMessageConfigInit(zwsmessageconfig* pConfig);
ZRT_API void zrtWsMessageConfigInitSafe(zwsmessageconfig* pConfig);
ZRT_API bool zrtWsMessageInit(zwsmessagestate* pState, const zwsmessageconfig* pConfig);
/* Keeps the configuration. */
ZRT_API void zrtWsMessageReset(zwsmessagestate* pState);
/* For each frame: its header, its payload unmasked and decoded, in any pieces, and its end. A
 * failure changes nothing but Failed, and a bad argument or a call out of turn not even that.
 * `pError` may be NULL. */
ZRT_API bool zrtWsMessageFrameBegin(zwsmessagestate* pState, const zwsframe* pFrame,
                                    zwsmessageinfo* pInfo, zwsmessageerrorinfo* pError);
ZRT_API bool zrtWsMessagePayload(zwsmessagestate* pState, zbytesview tChunk,
                                 zwsmessageerrorinfo* pError);
ZRT_API bool zrtWsMessageFrameEnd(zwsmessagestate* pState, zwsmessageerrorinfo* pError);

/* ---- Values of the handshake. The domain of errors is "zrt.websocket.handshake". ---- */

#define ZWS_VERSION 13
#define ZWS_KEY_BYTES 16
#define ZWS_KEY_SIZE 24
#define ZWS_KEY_CAPACITY 25
#define ZWS_ACCEPT_SIZE 28
#define ZWS_ACCEPT_CAPACITY 29

typedef enum zwshandshakeerror {
  ZWS_HANDSHAKE_ERROR_ARGUMENT = 1,
  ZWS_HANDSHAKE_ERROR_KEY = 2,
  ZWS_HANDSHAKE_ERROR_ACCEPT = 3,
  ZWS_HANDSHAKE_ERROR_PROTOCOL = 4,
  ZWS_HANDSHAKE_ERROR_EXTENSION = 5,
  ZWS_HANDSHAKE_ERROR_METHOD = 6,
  ZWS_HANDSHAKE_ERROR_VERSION = 7,
  ZWS_HANDSHAKE_ERROR_HOST = 8,
  ZWS_HANDSHAKE_ERROR_UPGRADE = 9,
  ZWS_HANDSHAKE_ERROR_CONNECTION = 10,
  ZWS_HANDSHAKE_ERROR_BODY = 11,
  ZWS_HANDSHAKE_ERROR_STATUS = 12,
  ZWS_HANDSHAKE_ERROR_FIELD = 13,
  ZWS_HANDSHAKE_ERROR_OUTPUT = 14,
  ZWS_HANDSHAKE_ERROR_RANDOM = 15
} zwshandshakeerror;

/* Sec-WebSocket-Key and Sec-WebSocket-Accept. They are written with a zero behind them, and read
 * with any spaces and tabs around them. The tests, here and below, set no error. */
ZRT_API bool zrtWsKeyGenerate(char* sOutput, size_t iCapacity);
ZRT_API ZRT_NODISCARD bool zrtWsKeyValid(zstrview tKey);
ZRT_API bool zrtWsAccept(zstrview tKey, char* sOutput, size_t iCapacity);
ZRT_API ZRT_NODISCARD bool zrtWsAcceptValid(zstrview tKey, zstrview tAccept);

/* Sec-WebSocket-Protocol: "chat, v2.chat". Names are tokens and compared with their case. A valid
 * list has no empty element and no name twice, and may be empty. */
ZRT_API zhttpnext zrtWsProtocolNext(zstrview tList, size_t* pOffset, zstrview* pProtocol);
ZRT_API ZRT_NODISCARD bool zrtWsProtocolsValid(zstrview tList);
ZRT_API bool zrtWsProtocolsHas(zstrview tList, zstrview tProtocol);
/* The client's first name that the server has too; success with an empty view if there is none. */
ZRT_API bool zrtWsProtocolSelect(zstrview tClient, zstrview tServer, zstrview* pProtocol);

#endif
