/* Identifiers that sort by the microsecond of their making, as bytes and as URL-safe text alike. */
#ifndef ZRT_ZID_H
#define ZRT_ZID_H

#include "zrt/memory.h"
#include "zrt/time.h"

#define ZID_BINARY_SIZE 24
#define ZID_TEXT_SIZE 32
#define ZID_TEXT_CAPACITY 33

/* The time, big-endian and with its sign bit inverted, then 16 secure random bytes. */
typedef struct zid {
  uint8 Data[ZID_BINARY_SIZE];
} zid;

/* An initialiser. */
/* clang-format off */
#define ZID_ZERO {{0}}
/* clang-format on */

/* Codes of the domain "zrt.zid". */
typedef enum ziderror { ZID_ERROR_FORMAT = 1 } ziderror;

ZRT_API bool zrtZidMake(zid* pZid);
ZRT_API bool zrtZidMakeMany(zid* pZids, size_t iCount);

/* New strings, freed with zrtFree. */
ZRT_API str zrtZidMakeString(void);
ZRT_API str zrtZidFormat(const zid* pZid);
/* Needs ZID_TEXT_CAPACITY bytes, else it fails with RANGE and leaves an empty string. */
ZRT_API bool zrtZidWrite(const zid* pZid, char* sOutput, size_t iCapacity);
/* Leaves the output alone when it fails. */
ZRT_API bool zrtZidParse(zstrview tText, zid* pZid);
/* Where in the text an error of zrtZidParse arose. False for any other error. */
ZRT_API bool zrtZidErrorOffset(const zerror* pError, size_t* pOffset);

ZRT_API bool zrtZidTime(const zid* pZid, ztime* pTime);
/* -1, 0 or 1. */
ZRT_API int zrtZidCompare(const zid* pLeft, const zid* pRight);
ZRT_API bool zrtZidEqual(const zid* pLeft, const zid* pRight);
ZRT_API bool zrtZidIsZero(const zid* pZid);

#endif
