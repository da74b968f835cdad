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
  uint64 Declared;  /* the length field as it stands */
} znetframe;

/* A frame is LengthOffset + LengthSize + its length field + Adjustment bytes long. */
typedef struct znetlengthconfig {
  size_t LengthOffset;  /* 0 */
  size_t LengthSize;    /* 1 to 8; 4 */
  int64 Adjustment;     /* 0 */
  size_t Strip;         /* bytes before the payload; 4 */
  size_t MaxFrame;      /* 1 MiB */
  znetframeorder Order; /* big endian */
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
