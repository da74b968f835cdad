/* Regular expressions over UTF-8 text. One search takes time linear in its text, whatever the
 * pattern. Finding, replacing or splitting at all matches makes many searches, and each may read on
 * to the end of the text before it falls back to a short match. So give a stranger's pattern only a
 * short text, or run it in a task pool.
 *
 * The syntax is RE2's, so there are no back references and no look-around, and a count in braces
 * goes up to 1,000. A group is named by (?P<name>...) or (?<name>...). Positions count bytes.
 *
 * Expressions and sets never change, and any number of threads may share them. A matcher or a
 * splitter belongs to one thread at a time, and borrows its text. Errors belong to the domain
 * "zrt.regex". The engine's own memory is not the runtime's, and is missing from its reports. */
#ifndef ZRT_REGEX_H
#define ZRT_REGEX_H

#include "zrt/error.h"
#include "zrt/string.h"

typedef enum zregexerror {
  ZREGEX_ERROR_CONFIG = 1501,
  ZREGEX_ERROR_PATTERN = 1502,
  ZREGEX_ERROR_LIMIT = 1503,
  ZREGEX_ERROR_EXECUTE = 1504,
  ZREGEX_ERROR_REPLACEMENT = 1505,
  ZREGEX_ERROR_CALLBACK = 1506
} zregexerror;

/* NONE is no failure and sets no error. */
typedef enum zregexresult { ZREGEX_ERROR = -1, ZREGEX_NONE = 0, ZREGEX_MATCH = 1 } zregexresult;

/* Where a pattern or a replacement is wrong. False for an error that names no place. */
ZRT_API bool zrtRegexErrorOffset(const zerror* pError, size_t* pOffset);

/* ---- Expressions ---- */

#define ZREGEX_PATTERN_DEFAULT (1024u * 1024u)
#define ZREGEX_CAPTURES_DEFAULT 4096u

typedef enum zregexflag {
  ZREGEX_IGNORE_CASE = 0x1, /* (?i) */
  ZREGEX_MULTILINE = 0x2,   /* (?m) */
  ZREGEX_DOT_ALL = 0x4,     /* (?s) */
  ZREGEX_UNGREEDY = 0x8     /* (?U) */
} zregexflag;

typedef struct zregexconfig {
  uint32 Flags;           /* zregexflag */
  size_t MaxPatternBytes; /* not 0 */
  size_t MaxCaptures;     /* not 0; the whole match counts as one */
  uint32 Reserved[4];     /* must be 0 */
} zregexconfig;

typedef struct zregex zregex;

ZRT_API void zrtRegexConfigInit(zregexconfig* pConfig);
ZRT_API zregex* zrtRegexCompile(zstrview tPattern);
ZRT_API zregex* zrtRegexCompileConfig(zstrview tPattern, const zregexconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtRegexValid(zstrview tPattern);
ZRT_API zregex* zrtRegexRef(zregex* pRegex);
/* NULL is ignored. */
ZRT_API void zrtRegexRelease(zregex* pRegex);

/* A zero-terminated copy, which lasts as long as the expression. */
ZRT_API zstrview zrtRegexPattern(const zregex* pRegex);
ZRT_API uint32 zrtRegexFlags(const zregex* pRegex);
/* Capture 0 is the whole match. It and unnamed groups have the empty name. */
ZRT_API size_t zrtRegexCaptureCount(const zregex* pRegex);
ZRT_API bool zrtRegexCaptureName(const zregex* pRegex, size_t iIndex, zstrview* pName);
/* The first capture of that name, or ZRT_NPOS without an error. */
ZRT_API size_t zrtRegexCaptureIndex(const zregex* pRegex, zstrview tName);

/* Whether it matches somewhere in the text, or in the Full forms all of it. */
ZRT_API zregexresult zrtRegexTest(const zregex* pRegex, zstrview tText);
ZRT_API zregexresult zrtRegexFullTest(const zregex* pRegex, zstrview tText);
/* The same for a pattern that is compiled for this one call. */
ZRT_API zregexresult zrtRegexMatch(zstrview tPattern, zstrview tText);
ZRT_API zregexresult zrtRegexFullMatch(zstrview tPattern, zstrview tText);

/* The pattern that matches just this text, which must be UTF-8. Sizes don't count the terminator,
 * but a capacity must. The output may be NULL to ask for the size, or the text itself. */
ZRT_API bool zrtRegexEscapeSize(zstrview tText, size_t* pSize);
ZRT_API bool zrtRegexEscapeWrite(zstrview tText, char* sOutput, size_t iCapacity, size_t* pSize);
/* For zrtFree. `pSize` may be NULL. */
ZRT_API str zrtRegexEscape(zstrview tText, size_t* pSize);

/* ---- Searching ---- */

typedef struct zregexspan {
  size_t Begin;
  size_t End;
} zregexspan;

typedef struct zregexcapture {
  bool Matched; /* the group took part, if only with an empty text */
  zregexspan Span;
  zstrview Text;
} zregexcapture;

typedef struct zregexmatcher zregexmatcher;

/* It keeps the expression alive. */
ZRT_API zregexmatcher* zrtRegexMatcherCreate(const zregex* pRegex);
ZRT_API void zrtRegexMatcherFree(zregexmatcher* pMatcher);

/* Find takes the first match from `iStart` on, and At only one that begins there. ^ and \b see the
 * bytes before it. */
ZRT_API zregexresult zrtRegexMatcherFind(zregexmatcher* pMatcher, zstrview tText, size_t iStart);
ZRT_API zregexresult zrtRegexMatcherAt(zregexmatcher* pMatcher, zstrview tText, size_t iStart);
ZRT_API zregexresult zrtRegexMatcherFull(zregexmatcher* pMatcher, zstrview tText);
/* After Find or Next: searches on from the match's end, or one character behind an empty match. */
ZRT_API zregexresult zrtRegexMatcherNext(zregexmatcher* pMatcher);

ZRT_API bool zrtRegexMatcherMatched(const zregexmatcher* pMatcher);
ZRT_API zstrview zrtRegexMatcherText(const zregexmatcher* pMatcher);
/* ZERR_STATE unless the last search has matched. */
ZRT_API bool zrtRegexMatcherCapture(const zregexmatcher* pMatcher, size_t iIndex,
                                    zregexcapture* pCapture);
ZRT_API bool zrtRegexMatcherCaptureNamed(const zregexmatcher* pMatcher, zstrview tName,
                                         zregexcapture* pCapture);

/* ---- Replacing ----
 *
 * In a replacement $1 and ${name} stand for captures, and $$ for a dollar sign. */

/* A new text for zrtFree, with all matches replaced, or only the first. */
ZRT_API str zrtRegexReplace(const zregex* pRegex, zstrview tText, zstrview tReplacement);
ZRT_API str zrtRegexReplaceFirst(const zregex* pRegex, zstrview tText, zstrview tReplacement);

/* Appends what takes the place of the matcher's match; false fails the whole call. */
typedef bool (*zregexreplacefn)(const zregexmatcher* pMatcher, zstrbuf* pOutput, ptr pUserData);

/* Append the text with up to `iLimit` matches replaced, or on failure nothing. The texts may lie in
 * the output. `pCount` may be NULL. */
ZRT_API bool zrtRegexReplaceTo(const zregex* pRegex, zstrview tText, zstrview tReplacement,
                               size_t iLimit, zstrbuf* pOutput, size_t* pCount);
ZRT_API bool zrtRegexReplaceFuncTo(const zregex* pRegex, zstrview tText, size_t iLimit,
                                   zregexreplacefn procReplace, ptr pUserData, zstrbuf* pOutput,
                                   size_t* pCount);

/* ---- Splitting ---- */

/* The fields between the matches, the empty ones too, for zrtStrListFree. */
ZRT_API zstrlist* zrtRegexSplit(const zregex* pRegex, zstrview tText);

typedef enum zregexsplitflag {
  ZREGEX_SPLIT_CAPTURES = 0x1, /* each separator's groups follow the field before it */
  ZREGEX_SPLIT_SKIP_EMPTY = 0x2
} zregexsplitflag;

typedef struct zregexsplitconfig {
  size_t Limit;       /* the most separators to use (default SIZE_MAX) */
  uint32 Flags;       /* zregexsplitflag */
  uint32 Reserved[4]; /* must be 0 */
} zregexsplitconfig;

typedef struct zregexsplitpart {
  zstrview Text;
  size_t Capture; /* ZRT_NPOS for a field */
  bool Matched;   /* false for a group that took no part */
} zregexsplitpart;

typedef struct zregexsplitter zregexsplitter;

ZRT_API void zrtRegexSplitConfigInit(zregexsplitconfig* pConfig);
ZRT_API zregexsplitter* zrtRegexSplitterCreate(const zregex* pRegex, zstrview tText,
                                               const zregexsplitconfig* pConfig);
/* MATCH with a part, NONE at the end. */
ZRT_API zregexresult zrtRegexSplitterNext(zregexsplitter* pSplitter, zregexsplitpart* pPart);
ZRT_API void zrtRegexSplitterFree(zregexsplitter* pSplitter);

/* ---- Sets: which of many expressions match a text ---- */

typedef struct zregexset zregexset;

/* Each expression keeps its own flags, and the set keeps it alive. */
ZRT_API zregexset* zrtRegexSetCreate(zregex* const* pRegexes, size_t iCount);
ZRT_API zregexset* zrtRegexSetCompile(const zstrview* pPatterns, size_t iCount);
ZRT_API zregexset* zrtRegexSetCompileConfig(const zstrview* pPatterns, size_t iCount,
                                            const zregexconfig* pConfig);
/* Which pattern didn't compile. The error's cause says why. */
ZRT_API bool zrtRegexSetErrorIndex(const zerror* pError, size_t* pIndex);
ZRT_API zregexset* zrtRegexSetRef(zregexset* pSet);
ZRT_API void zrtRegexSetRelease(zregexset* pSet);
ZRT_API size_t zrtRegexSetCount(const zregexset* pSet);
/* Borrowed. */
ZRT_API zregex* zrtRegexSetRegex(const zregexset* pSet, size_t iIndex);
/* Whether any of them matches. */
ZRT_API zregexresult zrtRegexSetTest(const zregexset* pSet, zstrview tText);

typedef struct zregexsetmatcher zregexsetmatcher;

ZRT_API zregexsetmatcher* zrtRegexSetMatcherCreate(const zregexset* pSet);
ZRT_API void zrtRegexSetMatcherFree(zregexsetmatcher* pMatcher);
/* From the start of the text this is one pass; from elsewhere one for each expression. */
ZRT_API zregexresult zrtRegexSetMatcherMatch(zregexsetmatcher* pMatcher, zstrview tText,
                                             size_t iStart);
/* The hits of the last match, by ascending index; ZERR_STATE before any. No index is ZRT_NPOS. */
ZRT_API size_t zrtRegexSetMatcherCount(const zregexsetmatcher* pMatcher);
ZRT_API size_t zrtRegexSetMatcherIndex(const zregexsetmatcher* pMatcher, size_t iHit);
ZRT_API size_t zrtRegexSetMatcherFirst(const zregexsetmatcher* pMatcher);
ZRT_API bool zrtRegexSetMatcherMatched(const zregexsetmatcher* pMatcher, size_t iPattern);

#endif
