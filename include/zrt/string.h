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

/* Format as printf does, but refuse %n. */
ZRT_API str zrtFormat(cstr sFormat, ...);
ZRT_API str zrtFormatV(cstr sFormat, va_list tArguments);

/* ---- String buffers ----
 *
 * The holder owns Data, and Data[Size] is 0 unless Data is NULL. A zeroed record is an empty
 * buffer. A call that fails changes nothing. What is appended may be part of the buffer's own
 * contents. */

typedef struct zstrbuf {
  char* Data;
  size_t Size;
  size_t Capacity; /* without the terminator */
} zstrbuf;

ZRT_API void zrtStrBufInit(zstrbuf* pBuffer);
/* Leaves an empty buffer. NULL is ignored. */
ZRT_API void zrtStrBufFree(zstrbuf* pBuffer);
/* Keeps the capacity. */
ZRT_API void zrtStrBufClear(zstrbuf* pBuffer);
ZRT_API zstrview zrtStrBufView(const zstrbuf* pBuffer);
/* Whether the fields agree; if not, every call fails with STATE. */
ZRT_API ZRT_NODISCARD bool zrtStrBufValid(const zstrbuf* pBuffer);
/* Tells whether the view borrows the contents, and from which offset. Fails for a view that starts
 * in the buffer's block without lying inside the contents. */
ZRT_API bool zrtStrBufAlias(const zstrbuf* pBuffer, zstrview tText, bool* pAlias, size_t* pOffset);
ZRT_API bool zrtStrBufReserve(zstrbuf* pBuffer, size_t iCapacity);
/* New bytes are zero. */
ZRT_API bool zrtStrBufResize(zstrbuf* pBuffer, size_t iSize);
ZRT_API bool zrtStrBufAppend(zstrbuf* pBuffer, zstrview tText);
ZRT_API bool zrtStrBufAppendByte(zstrbuf* pBuffer, char iByte);
ZRT_API bool zrtStrBufAppendRepeat(zstrbuf* pBuffer, zstrview tText, size_t iCount);
ZRT_API bool zrtStrBufAppendFormat(zstrbuf* pBuffer, cstr sFormat, ...);
ZRT_API bool zrtStrBufAppendFormatV(zstrbuf* pBuffer, cstr sFormat, va_list tArguments);
/* zrtStrBufAppend in the shape of a sink procedure, whose context is the buffer. */
ZRT_API bool zrtStrBufAppendSink(ptr pBuffer, const zstrview* pText);
/* Hands the text to the caller, who frees it with zrtFree, and leaves an empty buffer. */
ZRT_API str zrtStrBufTake(zstrbuf* pBuffer);

/* ---- Splitting ----
 *
 * An iterator borrows the text and allocates nothing. Next returns false, without an error, after
 * the last piece. */

/* n separators give n + 1 pieces, which may be empty. An empty separator never matches. */
typedef struct zstrsplit {
  zstrview Text;
  zstrview Separator;
  size_t Position;
  uint32 State;
  bool Done;
} zstrsplit;

/* LF, CR LF and CR end a line; the end of the last line starts no further one. */
typedef struct zstrlines {
  zstrview Text;
  size_t Position;
  uint32 State;
  bool Done;
} zstrlines;

/* The runs of bytes that are not whitespace. */
typedef struct zstrfields {
  zstrview Text;
  size_t Position;
  uint32 State;
  bool Done;
} zstrfields;

ZRT_API bool zrtStrSplitInit(zstrsplit* pSplit, zstrview tText, zstrview tSeparator);
ZRT_API bool zrtStrSplitNext(zstrsplit* pSplit, zstrview* pPiece);
ZRT_API bool zrtStrLinesInit(zstrlines* pLines, zstrview tText);
ZRT_API bool zrtStrLinesNext(zstrlines* pLines, zstrview* pLine);
ZRT_API bool zrtStrFieldsInit(zstrfields* pFields, zstrview tText);
ZRT_API bool zrtStrFieldsNext(zstrfields* pFields, zstrview* pField);

/* Zero-terminated copies of pieces, in one block with this record. An empty view follows the last
 * item. */
typedef struct zstrlist {
  size_t Count;
  zstrview* Items;
  size_t DataSize; /* the room for the copies and their terminators */
} zstrlist;

/* All pieces at once, to be freed with zrtStrListFree. */
ZRT_API zstrlist* zrtStrSplit(zstrview tText, zstrview tSeparator);
ZRT_API zstrlist* zrtStrSplitLines(zstrview tText);
ZRT_API zstrlist* zrtStrFields(zstrview tText);
/* A list of empty views, for zrtStrListWrite to fill. */
ZRT_API zstrlist* zrtStrListAlloc(size_t iCount, size_t iDataSize);
/* Copies the piece to `*pOffset` of the list's room, which starts at 0, and steps over it. */
ZRT_API bool zrtStrListWrite(zstrlist* pList, size_t iIndex, zstrview tPiece, size_t* pOffset);
ZRT_API void zrtStrListFree(zstrlist* pList);

/* ---- Wildcards ---- */

typedef enum zstrglobflag { ZSTR_GLOB_CASE_ASCII = 0x1 } zstrglobflag;

/* Whether the whole text matches: * is any scalars, ? any one, [a-z] one of a set, [!a-z] or [^a-z]
 * one outside it, and a backslash takes the next scalar literally. Both must be UTF-8. A mismatch
 * sets no error; a bad pattern does, with the offset of the mistake. */
ZRT_API bool zrtStrGlob(zstrview tText, zstrview tPattern, uint32 iFlags);

#endif
