/* Finding the next frame at the head of a network buffer, without copying or consuming it. */
#ifndef ZRT_NET_FRAME_H
#define ZRT_NET_FRAME_H

#include "zrt/net_buffer.h"

typedef enum znetframestatus {
  ZNET_FRAME_ERROR = -1,
  ZNET_FRAME_MORE = 0, /* the frame has not arrived whole */
  ZNET_FRAME_READY = 1
} znetframestatus;

typedef enum znetframeorder {
  ZNET_FRAME_BIG_ENDIAN = 0,
  ZNET_FRAME_LITTLE_ENDIAN = 1
} znetframeorder;

/* Offsets count from the head of the buffer. */
typedef struct znetframe {
  size_t PayloadOffset;
  size_t PayloadSize;
  size_t FrameSize; /* what to consume afterwards */
  uint64 Declared;  /* the length field as it stands, or a line's length without its delimiter */
} znetframe;

/* Copies up to `iCapacity` bytes of the payload and returns how many. */
ZRT_API size_t zrtNetFrameCopy(const znetbuf* pInput, const znetframe* pFrame, void* pOutput,
                               size_t iCapacity);
/* Drops the whole frame. Both fail for a frame that does not lie within the input. */
ZRT_API bool zrtNetFrameConsume(znetbuf* pInput, const znetframe* pFrame);

/* ---- Lines ---- */

typedef struct znetlineconfig {
  zbytesview Delimiter;  /* not empty, and borrowed by the framer (default LF) */
  size_t MaxPayload;     /* without the delimiter (default 8192) */
  bool IncludeDelimiter; /* in the payload (default false) */
} znetlineconfig;

/* Remembers how far it has searched, and needs no end. */
typedef struct znetlineframer {
  znetlineconfig Config;
  const znetbuf* Input;
  const znetblock* Cursor;
  size_t CursorOffset;
  size_t Search;
  size_t PreviousSize;
  uint32 Guard;
} znetlineframer;

/* Fills in the defaults named above. */
ZRT_API void zrtNetLineConfigInit(znetlineconfig* pConfig);
ZRT_API bool zrtNetLineInit(znetlineframer* pFramer, const znetlineconfig* pConfig);
/* After MORE the framer points into the buffer. Until the next call that may only be appended to;
 * after any other change, a pull-up too, reset the framer first. */
ZRT_API znetframestatus zrtNetLineNext(znetlineframer* pFramer, const znetbuf* pInput,
                                       znetframe* pFrame);
ZRT_API bool zrtNetLineReset(znetlineframer* pFramer);

/* ---- Frames that carry their length ---- */

/* A frame is LengthOffset + LengthSize + its length field + Adjustment bytes long. */
typedef struct znetlengthconfig {
  size_t LengthOffset;  /* (default 0) */
  size_t LengthSize;    /* 1 to 8 (default 4) */
  int64 Adjustment;     /* (default 0) */
  size_t Strip;         /* bytes before the payload (default 4) */
  size_t MaxFrame;      /* (default 1 MiB) */
  znetframeorder Order; /* (default big endian) */
} znetlengthconfig;

/* Keeps nothing between calls and needs no end. */
typedef struct znetlengthframer {
  znetlengthconfig Config;
  uint32 Guard;
} znetlengthframer;

/* Fills in the defaults named above. */
ZRT_API void zrtNetLengthConfigInit(znetlengthconfig* pConfig);
ZRT_API bool zrtNetLengthInit(znetlengthframer* pFramer, const znetlengthconfig* pConfig);
/* A frame above MaxFrame fails as soon as its length field is there. */
ZRT_API znetframestatus zrtNetLengthNext(const znetlengthframer* pFramer, const znetbuf* pInput,
                                         znetframe* pFrame);

#endif
