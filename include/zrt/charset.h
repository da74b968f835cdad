/* Unicode: UTF-8, UTF-16 and UTF-32, conversion between them, and text indexed by scalars.
 *
 * Decoding is strict: no overlong forms, no surrogates, nothing above U+10FFFF. Sizes and offsets
 * count the units of the form at hand. An output must not overlap the input unless said otherwise,
 * and new texts end with a zero unit and are freed with zrtFree. */
#ifndef ZRT_CHARSET_H
#define ZRT_CHARSET_H

#include "zrt/memory.h"

typedef struct zutf16view {
  const uint16* Data;
  size_t Size;
} zutf16view;

typedef struct zutf32view {
  const uint32* Data;
  size_t Size;
} zutf32view;

typedef enum zutfpolicy {
  ZUTF_STRICT = 0, /* fail at the first bad sequence */
  ZUTF_REPLACE = 1 /* write U+FFFD for each */
} zutfpolicy;

typedef enum zutfstatus {
  ZUTF_OK = 0,
  ZUTF_MORE = 1, /* the input ends inside a sequence */
  ZUTF_INVALID = 2,
  ZUTF_NO_SPACE = 3,
  ZUTF_OVERFLOW = 4
} zutfstatus;

typedef struct zutfresult {
  zutfstatus Status;
  size_t Read;
  size_t Written;
  size_t Error; /* where the rejected sequence starts, or ZRT_NPOS */
} zutfresult;

/* Codes of the domain "zrt.unicode". INVALID comes with the data "offset=...". */
typedef enum zutferror { ZUTF_ERROR_INVALID = 1, ZUTF_ERROR_OVERFLOW = 2 } zutferror;

/* ---- Views and copies. The content is not checked, and a NULL text is an empty one. ---- */

ZRT_API zutf16view zrtUtf16View(const uint16* pText, size_t iSize);
ZRT_API zutf32view zrtUtf32View(const uint32* pText, size_t iSize);
ZRT_API size_t zrtUtf16Len(const uint16* pText);
ZRT_API size_t zrtUtf32Len(const uint32* pText);
ZRT_API uint16* zrtUtf16Dup(const uint16* pText);
ZRT_API uint32* zrtUtf32Dup(const uint32* pText);
ZRT_API uint16* zrtUtf16DupView(zutf16view tText);
ZRT_API uint32* zrtUtf32DupView(zutf32view tText);

/* ---- Single scalars ---- */

ZRT_API bool zrtUnicodeScalar(uint32 iValue);
/* Decode the first scalar. `pRead`, if given, receives the units to step over, for a bad sequence
 * too. Bad content sets no error. */
ZRT_API zutfstatus zrtUtf8Decode(zstrview tText, uint32* pScalar, size_t* pRead);
ZRT_API zutfstatus zrtUtf16Decode(zutf16view tText, uint32* pScalar, size_t* pRead);
/* Write up to 4 bytes or 2 units and return how many; 0 on failure. */
ZRT_API size_t zrtUtf8Encode(uint32 iScalar, char* sOutput);
ZRT_API size_t zrtUtf16Encode(uint32 iScalar, uint16* pOutput);

/* ---- Validation. Bad content shows in the result and sets no error. ---- */

/* `pError`, if given, receives the offset of the first bad sequence, or ZRT_NPOS. */
ZRT_API ZRT_NODISCARD bool zrtUtf8Valid(zstrview tText, size_t* pError);
ZRT_API ZRT_NODISCARD bool zrtUtf16Valid(zutf16view tText, size_t* pError);
ZRT_API ZRT_NODISCARD bool zrtUtf32Valid(zutf32view tText, size_t* pError);
/* The number of scalars, or ZRT_NPOS. */
ZRT_API size_t zrtUtf8Count(zstrview tText);
ZRT_API size_t zrtUtf16Count(zutf16view tText);

/* Validates UTF-8 that arrives in chunks. Offsets count from the start of the first chunk. */
typedef struct zutf8state {
  unsigned char Pending[4]; /* the open sequence at the end of the last chunk */
  size_t Total;
  size_t PendingOffset;
  size_t Error;
  uint8 PendingSize;
  bool Failed;
} zutf8state;

ZRT_API void zrtUtf8StateInit(zutf8state* pState);
/* MORE while a sequence is open, which is INVALID after the final chunk. A failure is lasting. */
ZRT_API zutfstatus zrtUtf8StateFeed(zutf8state* pState, zstrview tChunk, bool bFinal);
/* The offset of the first bad sequence, or ZRT_NPOS. */
ZRT_API size_t zrtUtf8StateError(const zutf8state* pState);

/* ---- Conversion between the forms ---- */

/* Convert as many whole scalars as fit, without a terminator. NO_SPACE is no error: go on from
 * `Read`. A NULL target with capacity 0 measures. */
ZRT_API zutfresult zrtUtf8To16Buffer(zstrview tSource, uint16* pTarget, size_t iCapacity,
                                     zutfpolicy ePolicy);
ZRT_API zutfresult zrtUtf8To32Buffer(zstrview tSource, uint32* pTarget, size_t iCapacity,
                                     zutfpolicy ePolicy);
ZRT_API zutfresult zrtUtf16To8Buffer(zutf16view tSource, char* sTarget, size_t iCapacity,
                                     zutfpolicy ePolicy);
ZRT_API zutfresult zrtUtf16To32Buffer(zutf16view tSource, uint32* pTarget, size_t iCapacity,
                                      zutfpolicy ePolicy);
ZRT_API zutfresult zrtUtf32To8Buffer(zutf32view tSource, char* sTarget, size_t iCapacity,
                                     zutfpolicy ePolicy);
ZRT_API zutfresult zrtUtf32To16Buffer(zutf32view tSource, uint16* pTarget, size_t iCapacity,
                                      zutfpolicy ePolicy);

/* Convert into a new text. `pSize`, if given, receives its units. */
ZRT_API uint16* zrtUtf8ViewTo16(zstrview tSource, zutfpolicy ePolicy, size_t* pSize);
ZRT_API uint32* zrtUtf8ViewTo32(zstrview tSource, zutfpolicy ePolicy, size_t* pSize);
ZRT_API str zrtUtf16ViewTo8(zutf16view tSource, zutfpolicy ePolicy, size_t* pSize);
ZRT_API uint32* zrtUtf16ViewTo32(zutf16view tSource, zutfpolicy ePolicy, size_t* pSize);
ZRT_API str zrtUtf32ViewTo8(zutf32view tSource, zutfpolicy ePolicy, size_t* pSize);
ZRT_API uint16* zrtUtf32ViewTo16(zutf32view tSource, zutfpolicy ePolicy, size_t* pSize);

/* The same, strictly, for a source that ends with a zero unit. NULL is an empty source. */
ZRT_API uint16* zrtUtf8To16(cstr sSource, size_t* pSize);
ZRT_API uint32* zrtUtf8To32(cstr sSource, size_t* pSize);
ZRT_API str zrtUtf16To8(const uint16* pSource, size_t* pSize);
ZRT_API uint32* zrtUtf16To32(const uint16* pSource, size_t* pSize);
ZRT_API str zrtUtf32To8(const uint32* pSource, size_t* pSize);
ZRT_API uint16* zrtUtf32To16(const uint32* pSource, size_t* pSize);

/* ---- Encodings: the forms as bytes in a given order ---- */

typedef enum zencoding {
  ZENCODING_UNKNOWN = 0,
  ZENCODING_UTF8 = 1,
  ZENCODING_UTF16_LE = 2,
  ZENCODING_UTF16_BE = 3,
  ZENCODING_UTF32_LE = 4,
  ZENCODING_UTF32_BE = 5
} zencoding;

typedef struct zencodingguess {
  zencoding Encoding;
  size_t BomSize;
  uint8 Confidence; /* from 0 for no conclusion to 100 for a byte-order mark */
} zencodingguess;

/* 1, 2 or 4 bytes; 0 for anything but the five encodings. */
ZRT_API size_t zrtEncodingUnitSize(zencoding eEncoding);
/* The encoding that a leading byte-order mark names. `pSize`, if given, receives its length. */
ZRT_API zencoding zrtEncodingBom(zbytesview tData, size_t* pSize);
/* Returns the mark's length, or 0 on failure. A NULL target with capacity 0 measures. */
ZRT_API size_t zrtEncodingWriteBom(zencoding eEncoding, bytes pTarget, size_t iCapacity);
ZRT_API zencodingguess zrtEncodingGuess(zbytesview tData);
/* A mark in the source is converted like any scalar, not dropped. `pSize`, if given, receives the
 * bytes of the result without its terminator. */
ZRT_API bytes zrtTranscode(zbytesview tSource, zencoding eSource, zencoding eTarget,
                           zutfpolicy ePolicy, bool bWriteBom, size_t* pSize);

/* ---- UTF-8 text by scalars ----
 *
 * Indexes, counts and widths are in scalars, a set is the scalars of a text, and resulting views
 * borrow the text. Bad UTF-8 is an error that names its byte offset; Offset, Index, At and Slice
 * see only as much of the text as they walk over. A size that can't be given is ZRT_NPOS. */

/* From an index to a byte offset and back. The end of the text is a valid place. */
ZRT_API size_t zrtUtf8Offset(zstrview tText, size_t iIndex);
ZRT_API size_t zrtUtf8Index(zstrview tText, size_t iOffset);
ZRT_API bool zrtUtf8At(zstrview tText, size_t iIndex, uint32* pScalar);
/* Both bounds are clamped to the text. */
ZRT_API bool zrtUtf8Slice(zstrview tText, size_t iStart, size_t iCount, zstrview* pSlice);

/* Clamped too. A negative start counts from the end, and a negative count reaches to the end. */
ZRT_API bool zrtUtf8Range(zstrview tText, int64 iStart, int64 iCount, zstrview* pRange);
ZRT_API str zrtUtf8Substr(zstrview tText, int64 iStart, int64 iCount);
ZRT_API str zrtUtf8Remove(zstrview tText, int64 iStart, int64 iCount);
ZRT_API str zrtUtf8Insert(zstrview tText, int64 iPosition, zstrview tPart);

/* Finding nothing sets no error, a start beyond the end does. "Case" folds only A to Z. */
ZRT_API size_t zrtUtf8Find(zstrview tText, zstrview tPart, size_t iStart);
ZRT_API size_t zrtUtf8CaseFind(zstrview tText, zstrview tPart, size_t iStart);
ZRT_API size_t zrtUtf8RFind(zstrview tText, zstrview tPart);
ZRT_API size_t zrtUtf8CaseRFind(zstrview tText, zstrview tPart);
ZRT_API bool zrtUtf8ContainsAny(zstrview tText, zstrview tSet);

/* Like their namesakes in zrt/string.h, in place included. */
ZRT_API bool zrtUtf8TrimLeftSet(zstrview tText, zstrview tSet, zstrview* pTrimmed);
ZRT_API bool zrtUtf8TrimRightSet(zstrview tText, zstrview tSet, zstrview* pTrimmed);
ZRT_API bool zrtUtf8TrimSet(zstrview tText, zstrview tSet, zstrview* pTrimmed);
ZRT_API str zrtUtf8Filter(zstrview tText, zstrview tSet);
ZRT_API bool zrtUtf8FilterTo(zstrview tText, zstrview tSet, char* sOutput, size_t iCapacity,
                             size_t* pSize);
ZRT_API str zrtUtf8Reverse(zstrview tText);
ZRT_API bool zrtUtf8ReverseTo(zstrview tText, char* sOutput, size_t iCapacity);
ZRT_API str zrtUtf8PadLeft(zstrview tText, size_t iWidth, zstrview tFill);
ZRT_API str zrtUtf8PadRight(zstrview tText, size_t iWidth, zstrview tFill);
ZRT_API str zrtUtf8PadCenter(zstrview tText, size_t iWidth, zstrview tFill);

/* The fewest insertions, deletions and substitutions between two texts. Above the limit (ZRT_NPOS
 * for none) it is ZRT_NPOS without an error. The time grows with the length times the limit. */
ZRT_API size_t zrtUtf8Distance(zstrview tLeft, zstrview tRight, size_t iLimit);
/* 1 minus the distance over the longer length; -1 on failure. */
ZRT_API double zrtUtf8Similarity(zstrview tLeft, zstrview tRight);

#endif
