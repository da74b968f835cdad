/* The TE field: the transfer codings that a client accepts, and whether it reads trailers. The
 * conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_TE_H
#define ZRT_HTTP_TE_H

#include "zrt/http.h"

typedef enum zhttptecodingflag {
  ZHTTP_TE_CODING_NONE = 0,
  ZHTTP_TE_CODING_TRAILERS = 0x1,
  ZHTTP_TE_CODING_HAS_PARAMETERS = 0x2,
  ZHTTP_TE_CODING_HAS_WEIGHT = 0x4
} zhttptecodingflag;

typedef struct zhttptecoding {
  zstrview Element;
  zstrview Coding;
  zstrview Parameters; /* between the first ';' and the weight */
  size_t ParameterCount;
  uint16 Quality;
  uint32 Flags;
} zhttptecoding;

typedef enum zhttpteflag {
  ZHTTP_TE_NONE = 0,
  ZHTTP_TE_PRESENT = 0x1,
  ZHTTP_TE_ACCEPTS_TRAILERS = 0x2,
  ZHTTP_TE_HAS_TRANSFER_CODINGS = 0x4
} zhttpteflag;

typedef struct zhttpteinfo {
  size_t FieldCount;
  size_t CodingCount;
  size_t TransferCodingCount; /* the members other than "trailers" */
  uint32 Flags;
} zhttpteinfo;

/* Exactly one member. */
ZRT_API bool zrtHttpTeCodingParse(zstrview tElement, zhttptecoding* pItem);

/* Cursors over one value and over all TE fields. Their first step checks everything. */
typedef struct zhttptecursor {
  size_t Offset;
  uint8 Validated;
} zhttptecursor;

typedef struct zhttptefieldcursor {
  size_t Field;
  size_t Offset;
  uint8 Validated;
} zhttptefieldcursor;

ZRT_API void zrtHttpTeCursorInit(zhttptecursor* pCursor);
ZRT_API void zrtHttpTeFieldCursorInit(zhttptefieldcursor* pCursor);
ZRT_API zhttpnext zrtHttpTeNext(zstrview tValue, zhttptecursor* pCursor, zhttptecoding* pItem);
ZRT_API zhttpnext zrtHttpTeFieldNext(const zhttpfield* pFields, size_t iCount,
                                     zhttptefieldcursor* pCursor, zhttptecoding* pItem);

/* Check a whole value; bad syntax is ZERR_VALUE for both. */
ZRT_API ZRT_NODISCARD bool zrtHttpTeValid(zstrview tValue);
ZRT_API bool zrtHttpTeCount(zstrview tValue, size_t* pCount);

ZRT_API bool zrtHttpTeParse(const zhttpfield* pFields, size_t iCount, zhttpteinfo* pInfo);
/* The highest quality given to a coding, which isn't "trailers"; 0 if none, and on failure. */
ZRT_API uint16 zrtHttpTeQuality(const zhttpfield* pFields, size_t iCount, zstrview tCoding);
/* ITEM for yes, END for no. */
ZRT_API zhttpnext zrtHttpTeAcceptsTrailers(const zhttpfield* pFields, size_t iCount);

#endif
