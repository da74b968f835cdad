/* The Upgrade field: "websocket, h2c/1". The conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_UPGRADE_H
#define ZRT_HTTP_UPGRADE_H

#include "zrt/http.h"

typedef struct zhttpupgradeitem {
  zstrview Protocol;
  zstrview Version; /* empty if none is written */
} zhttpupgradeitem;

/* Exactly one element. */
ZRT_API bool zrtHttpUpgradeParse(zstrview tText, zhttpupgradeitem* pItem);

/* Cursors over one value and over all Upgrade fields. Their first step checks everything. */
typedef struct zhttpupgradecursor {
  size_t Offset;
  uint8 Validated;
} zhttpupgradecursor;

typedef struct zhttpupgradefieldcursor {
  size_t Field;
  size_t Offset;
  uint8 Validated;
} zhttpupgradefieldcursor;

ZRT_API void zrtHttpUpgradeCursorInit(zhttpupgradecursor* pCursor);
ZRT_API void zrtHttpUpgradeFieldCursorInit(zhttpupgradefieldcursor* pCursor);
ZRT_API zhttpnext zrtHttpUpgradeNext(zstrview tValue, zhttpupgradecursor* pCursor,
                                     zhttpupgradeitem* pItem);
ZRT_API zhttpnext zrtHttpUpgradeFieldNext(const zhttpfield* pFields, size_t iCount,
                                          zhttpupgradefieldcursor* pCursor,
                                          zhttpupgradeitem* pItem);

/* Check a whole value; bad syntax is ZERR_VALUE for both. */
ZRT_API ZRT_NODISCARD bool zrtHttpUpgradeValid(zstrview tValue);
ZRT_API bool zrtHttpUpgradeCount(zstrview tValue, size_t* pCount);

/* At least one item is required. */
ZRT_API bool zrtHttpUpgradeWrite(const zhttpupgradeitem* pItems, size_t iCount, void* pOutput,
                                 size_t iCapacity, size_t* pSize);
ZRT_API bool zrtHttpUpgradeElementWrite(const zhttpupgradeitem* pItem, void* pOutput,
                                        size_t iCapacity, size_t* pSize);
ZRT_API str zrtHttpUpgradeBuild(const zhttpupgradeitem* pItems, size_t iCount, size_t* pSize);

#endif
