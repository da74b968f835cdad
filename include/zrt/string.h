/* Strings: reading through views, making new strings, building, splitting and matching.
 *
 * Everything here but zrtStrGlob works on bytes; zrt/charset.h has the forms that count Unicode
 * scalars. "Case" folds only A to Z, and whitespace is 0x09 to 0x0D and the space. A view with a
 * NULL Data and a Size is refused with an ARGUMENT error and the result false, 0, ZRT_NPOS, NULL or
 * the empty view. */
#ifndef ZRT_STRING_H
#define ZRT_STRING_H

#include <stdarg.h>

#include "zrt/memory.h"

/* Views of string literals: INIT in initialisers, LITERAL in expressions. */
/* clang-format off */
#define ZRT_STR_INIT(sText) {(sText), sizeof(sText) - 1}
#define ZRT_BYTES_INIT(sText) {(cbytes)(sText), sizeof(sText) - 1}
/* clang-format on */
#ifdef __cplusplus
#define ZRT_STR_LITERAL(sText) (zstrview ZRT_STR_INIT(sText))
#define ZRT_BYTES_LITERAL(sText) (zbytesview ZRT_BYTES_INIT(sText))
#else
#define ZRT_STR_LITERAL(sText) ((zstrview)ZRT_STR_INIT(sText))
#define ZRT_BYTES_LITERAL(sText) ((zbytesview)ZRT_BYTES_INIT(sText))
#endif

/* Codes of the domain "zrt.string". */
typedef enum zstrerror { ZSTR_ERROR_FORMAT = 1, ZSTR_ERROR_PATTERN = 2 } zstrerror;

/* ---- Views. Nothing is allocated, and resulting views borrow the text. ---- */

/* NULL gives the empty view. */
ZRT_API zstrview zrtStrView(cstr sText);
ZRT_API zstrview zrtStrViewN(cstr sText, size_t iSize);
/* An invalid view counts as empty, but not as blank. */
ZRT_API bool zrtStrEmpty(zstrview tText);
ZRT_API bool zrtStrBlank(zstrview tText);

/* -1, 0 or 1, by unsigned bytes. */
ZRT_API int zrtStrCompare(zstrview tLeft, zstrview tRight);
ZRT_API int zrtStrCaseCompare(zstrview tLeft, zstrview tRight);
ZRT_API bool zrtStrEqual(zstrview tLeft, zstrview tRight);
ZRT_API bool zrtStrCaseEqual(zstrview tLeft, zstrview tRight);

/* The first position from `iStart` on, or ZRT_NPOS. An empty part is found wherever one looks. */
ZRT_API size_t zrtStrFind(zstrview tText, zstrview tPart, size_t iStart);
ZRT_API size_t zrtStrCaseFind(zstrview tText, zstrview tPart, size_t iStart);
ZRT_API size_t zrtStrFindByte(zstrview tText, unsigned char iByte, size_t iStart);
ZRT_API size_t zrtStrFindAny(zstrview tText, zstrview tSet, size_t iStart);
/* The last position, or ZRT_NPOS. */
ZRT_API size_t zrtStrRFind(zstrview tText, zstrview tPart);
ZRT_API size_t zrtStrCaseRFind(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrContains(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrCaseContains(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrContainsAny(zstrview tText, zstrview tSet);
/* Occurrences that don't overlap; 0 for an empty part. */
ZRT_API size_t zrtStrCount(zstrview tText, zstrview tPart);
ZRT_API size_t zrtStrCaseCount(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrStarts(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrCaseStarts(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrEnds(zstrview tText, zstrview tPart);
ZRT_API bool zrtStrCaseEnds(zstrview tText, zstrview tPart);

/* Cut around the first or last separator. Without one: false, and the whole text comes before. The
 * outputs may be NULL. */
ZRT_API bool zrtStrCut(zstrview tText, zstrview tSeparator, zstrview* pBefore, zstrview* pAfter);
ZRT_API bool zrtStrRCut(zstrview tText, zstrview tSeparator, zstrview* pBefore, zstrview* pAfter);
/* Without a match: false, and the rest is the whole text. `pRest` may be NULL. */
ZRT_API bool zrtStrCutPrefix(zstrview tText, zstrview tPrefix, zstrview* pRest);
ZRT_API bool zrtStrCutSuffix(zstrview tText, zstrview tSuffix, zstrview* pRest);
/* Both bounds are clamped to the text. */
ZRT_API zstrview zrtStrSlice(zstrview tText, size_t iStart, size_t iCount);

/* Drop whitespace, or the bytes of a set. */
ZRT_API zstrview zrtStrTrimLeft(zstrview tText);
ZRT_API zstrview zrtStrTrimRight(zstrview tText);
ZRT_API zstrview zrtStrTrim(zstrview tText);
ZRT_API zstrview zrtStrTrimLeftSet(zstrview tText, zstrview tSet);
ZRT_API zstrview zrtStrTrimRightSet(zstrview tText, zstrview tSet);
ZRT_API zstrview zrtStrTrimSet(zstrview tText, zstrview tSet);

/* ---- New strings: zero-terminated, freed with zrtFree, NULL only on failure ---- */

/* NULL is copied as the empty string. */
ZRT_API str zrtStrDup(cstr sText);
ZRT_API str zrtStrDupN(cstr sText, size_t iSize);
ZRT_API str zrtStrDupView(zstrview tText);
ZRT_API str zrtStrConcat(zstrview tLeft, zstrview tRight);
ZRT_API str zrtStrJoin(zstrview tSeparator, const zstrview* pItems, size_t iCount);
ZRT_API str zrtStrRepeat(zstrview tText, size_t iCount);
/* Replaces what zrtStrCount counts. */
ZRT_API str zrtStrReplace(zstrview tText, zstrview tPart, zstrview tReplacement);
/* Positions and counts are clamped to the text. */
ZRT_API str zrtStrInsert(zstrview tText, size_t iPosition, zstrview tPart);
ZRT_API str zrtStrRemove(zstrview tText, size_t iPosition, size_t iCount);
ZRT_API str zrtStrReverseBytes(zstrview tText);
ZRT_API str zrtStrLower(zstrview tText);
ZRT_API str zrtStrUpper(zstrview tText);
/* The text without the bytes of the set. */
ZRT_API str zrtStrFilter(zstrview tText, zstrview tSet);
/* Pad to `iWidth` bytes with a repeated fill, a space if that is empty; they never shorten.
 * Centring puts the larger half behind the text. */
ZRT_API str zrtStrPadLeft(zstrview tText, size_t iWidth, zstrview tFill);
ZRT_API str zrtStrPadRight(zstrview tText, size_t iWidth, zstrview tFill);
ZRT_API str zrtStrPadCenter(zstrview tText, size_t iWidth, zstrview tFill);

/* The same into an output that needs room for a terminator too (else RANGE). It may start where the
 * text starts, and must not overlap it otherwise. */
ZRT_API bool zrtStrReverseBytesTo(zstrview tText, char* sOutput, size_t iCapacity);
ZRT_API bool zrtStrLowerTo(zstrview tText, char* sOutput, size_t iCapacity);
ZRT_API bool zrtStrUpperTo(zstrview tText, char* sOutput, size_t iCapacity);
/* `*pSize` receives the length, also when the output is too small, or NULL with capacity 0. */
ZRT_API bool zrtStrFilterTo(zstrview tText, zstrview tSet, char* sOutput, size_t iCapacity,
                            size_t* pSize);

#endif
