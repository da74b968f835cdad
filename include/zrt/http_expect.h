/* The Expect field. The conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_EXPECT_H
#define ZRT_HTTP_EXPECT_H

#include "zrt/http.h"

typedef enum zhttpexpectflag {
  ZHTTP_EXPECT_BARE = 0,
  ZHTTP_EXPECT_HAS_VALUE = 0x1,
  ZHTTP_EXPECT_VALUE_QUOTED = 0x2,
  ZHTTP_EXPECT_HAS_PARAMETERS = 0x4
} zhttpexpectflag;

typedef struct zhttpexpectation {
  zstrview Element;
  zstrview Name;
  zstrview Value;      /* as written, quotes included */
  zstrview Parameters; /* from the first ';' on */
  uint32 Flags;
} zhttpexpectation;

typedef enum zhttpexpectresult {
  ZHTTP_EXPECT_ERROR = -1,
  ZHTTP_EXPECT_NONE = 0,
  ZHTTP_EXPECT_CONTINUE = 1, /* nothing but a bare 100-continue */
  ZHTTP_EXPECT_UNSUPPORTED = 2
} zhttpexpectresult;

/* Exactly one element. */
ZRT_API bool zrtHttpExpectationParse(zstrview tElement, zhttpexpectation* pItem);

/* Cursors over one value and over all Expect fields. Their first step checks everything. */
typedef struct zhttpexpectcursor {
  size_t Offset;
  uint8 Validated;
} zhttpexpectcursor;

typedef struct zhttpexpectfieldcursor {
  size_t Field;
  size_t Offset;
  uint8 Validated;
} zhttpexpectfieldcursor;

ZRT_API void zrtHttpExpectCursorInit(zhttpexpectcursor* pCursor);
ZRT_API void zrtHttpExpectFieldCursorInit(zhttpexpectfieldcursor* pCursor);
ZRT_API zhttpnext zrtHttpExpectNext(zstrview tValue, zhttpexpectcursor* pCursor,
                                    zhttpexpectation* pItem);
ZRT_API zhttpnext zrtHttpExpectFieldNext(const zhttpfield* pFields, size_t iCount,
                                         zhttpexpectfieldcursor* pCursor, zhttpexpectation* pItem);

/* Check a whole value; bad syntax is ZERR_VALUE for both. */
ZRT_API ZRT_NODISCARD bool zrtHttpExpectValid(zstrview tValue);
ZRT_API bool zrtHttpExpectCount(zstrview tValue, size_t* pCount);

/* What a request with these fields expects. */
ZRT_API zhttpexpectresult zrtHttpExpectFields(const zhttpfield* pFields, size_t iCount);

#endif
