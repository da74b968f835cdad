/* Escaping UTF-8 text for HTML. */
#ifndef ZRT_HTML_H
#define ZRT_HTML_H

#include "zrt/memory.h"

typedef enum zhtmlescapemode {
  ZHTML_ESCAPE_TEXT = 0,     /* escapes & < > */
  ZHTML_ESCAPE_ATTRIBUTE = 1 /* and both quotes; safe only for a value that stands in quotes */
} zhtmlescapemode;

/* Codes of the domain "zrt.html". */
typedef enum zhtmlerror { ZHTML_ERROR_MODE = 1, ZHTML_ERROR_UTF8 = 2 } zhtmlerror;

/* The escaped length, without a terminator. */
ZRT_API bool zrtHtmlEscapeSize(zstrview tText, zhtmlescapemode eMode, size_t* pSize);
/* Needs room for a terminator too; with too little it fails with RANGE and writes only `*pSize`.
 * The output may start where the text starts, and must not overlap it otherwise. */
ZRT_API bool zrtHtmlEscapeWrite(zstrview tText, zhtmlescapemode eMode, char* sOutput,
                                size_t iCapacity, size_t* pSize);
/* A new string, freed with zrtFree. `pSize` may be NULL. */
ZRT_API str zrtHtmlEscape(zstrview tText, zhtmlescapemode eMode, size_t* pSize);

#endif
