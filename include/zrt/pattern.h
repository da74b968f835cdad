/* Patterns for paths and the like. A set of them compiles into a program that picks the best one
 * for a text in a single pass, without allocating.
 *
 * A pattern is separators ("/" unless configured) and the fields between them:
 *   users        just that; "{{" and "}}" stand for one brace
 *   v{n}.json    a field that has these ends and something between, which is captured
 *   {id}         any field that isn't empty
 *   {*rest}      as the last field only: all the rest of the text, even nothing
 * Where several patterns match, the first field in which they differ decides, in this order, and
 * among fields with fixed ends the longer ends win. Bytes are compared as they are, so cut off a
 * target's query first, and decode percent signs in the captures afterwards.
 *
 * A program never changes, and any number of threads may share it. Errors belong to the domain
 * "zrt.pattern". */
#ifndef ZRT_PATTERN_H
#define ZRT_PATTERN_H

#include "zrt/error.h"

typedef enum zpatternerror {
  ZPATTERN_ERROR_CONFIG = 1601,
  ZPATTERN_ERROR_PATTERN = 1602,
  ZPATTERN_ERROR_LIMIT = 1603,
  ZPATTERN_ERROR_CONFLICT = 1604,
  ZPATTERN_ERROR_CAPACITY = 1605
} zpatternerror;

/* NONE is no failure and sets no error. */
typedef enum zpatternresult {
  ZPATTERN_ERROR = -1,
  ZPATTERN_NONE = 0,
  ZPATTERN_MATCH = 1
} zpatternresult;

/* The byte of a pattern, and the pattern of a batch, that an error is about, if it names one. */
ZRT_API bool zrtPatternErrorOffset(const zerror* pError, size_t* pOffset);
ZRT_API bool zrtPatternErrorPattern(const zerror* pError, size_t* pIndex);

#define ZPATTERN_PATTERN_DEFAULT (1024u * 1024u)
#define ZPATTERN_PATTERNS_DEFAULT 100000u
#define ZPATTERN_CAPTURES_DEFAULT 256u
#define ZPATTERN_STATES_DEFAULT 1000000u
#define ZPATTERN_COMPILED_DEFAULT (512u * 1024u * 1024u)

/* No limit may be 0. */
typedef struct zpatternconfig {
  uint32 Flags;        /* must be 0 */
  zstrview Separators; /* a set of bytes, without braces; may be empty; copied */
  size_t MaxPatternBytes;
  size_t MaxPatterns;
  size_t MaxCaptures; /* of one pattern */
  size_t MaxStates;
  size_t MaxCompiledBytes; /* at least 152 */
  uint32 Reserved[4];      /* must be 0 */
} zpatternconfig;

ZRT_API void zrtPatternConfigInit(zpatternconfig* pConfig);

/* ---- One pattern, not compiled ---- */

/* The captures borrow the text. `*pCount` is how many the pattern has, match or not. */
ZRT_API zpatternresult zrtPatternExtract(zstrview tPattern, zstrview tText, zstrview* pCaptures,
                                         size_t iCapacity, size_t* pCount);
ZRT_API zpatternresult zrtPatternExtractConfig(zstrview tPattern, zstrview tText,
                                               const zpatternconfig* pConfig, zstrview* pCaptures,
                                               size_t iCapacity, size_t* pCount);

/* ---- Programs ---- */

typedef uint64 zpatternid;
#define ZPATTERN_ID_INVALID ((zpatternid)0)

typedef struct zpatternspec {
  zstrview Pattern; /* copied */
  ptr Value;        /* the caller's; comes back with a match */
  int32 Priority; /* the higher wins among patterns that differ only in names; a tie is an error */
  uint32 Flags;   /* must be 0 */
} zpatternspec;

typedef struct zpattern zpattern;

ZRT_API zpattern* zrtPatternCompile(zstrview tPattern);
ZRT_API zpattern* zrtPatternCompileConfig(zstrview tPattern, const zpatternconfig* pConfig);
ZRT_API zpattern* zrtPatternCompileMany(const zpatternspec* pSpecs, size_t iCount);
ZRT_API zpattern* zrtPatternCompileManyConfig(const zpatternspec* pSpecs, size_t iCount,
                                              const zpatternconfig* pConfig);
ZRT_API zpattern* zrtPatternRef(zpattern* pProgram);
/* NULL is ignored. */
ZRT_API void zrtPatternRelease(zpattern* pProgram);

/* Without a match its PatternIndex is ZRT_NPOS, and the rest zero. */
typedef struct zpatternmatch {
  zpatternid Id;
  size_t PatternIndex;
  ptr Value;
  size_t CaptureCount;
} zpatternmatch;

ZRT_API zpatternresult zrtPatternTest(const zpattern* pProgram, zstrview tText);
ZRT_API zpatternresult zrtPatternLookup(const zpattern* pProgram, zstrview tText,
                                        zpatternmatch* pMatch);
/* The captures borrow the text. Too little room for them is an error, with `*pMatch` filled in. */
ZRT_API zpatternresult zrtPatternMatch(const zpattern* pProgram, zstrview tText,
                                       zstrview* pCaptures, size_t iCapacity,
                                       zpatternmatch* pMatch);

/* Views of a program last as long as it does. */
ZRT_API size_t zrtPatternCount(const zpattern* pProgram);
/* The size of its tables, as MaxCompiledBytes counts it. */
ZRT_API size_t zrtPatternCompiledBytes(const zpattern* pProgram);
ZRT_API size_t zrtPatternMaxCaptureCount(const zpattern* pProgram);
/* Each once, ascending. */
ZRT_API zstrview zrtPatternSeparators(const zpattern* pProgram);

ZRT_API zpatternid zrtPatternId(const zpattern* pProgram, size_t iPattern);
ZRT_API ptr zrtPatternValue(const zpattern* pProgram, size_t iPattern);
ZRT_API zstrview zrtPatternSource(const zpattern* pProgram, size_t iPattern);
ZRT_API size_t zrtPatternCaptureCount(const zpattern* pProgram, size_t iPattern);
ZRT_API bool zrtPatternCaptureName(const zpattern* pProgram, size_t iPattern, size_t iCapture,
                                   zstrview* pName);
/* ZRT_NPOS, without an error, for a name that the pattern lacks. */
ZRT_API size_t zrtPatternCaptureIndex(const zpattern* pProgram, size_t iPattern, zstrview tName);

/* ---- A changing set of patterns, for one thread at a time. A call that fails changes nothing. */

typedef struct zpatternbuilder zpatternbuilder;

ZRT_API zpatternbuilder* zrtPatternBuilderCreate(void);
ZRT_API zpatternbuilder* zrtPatternBuilderCreateConfig(const zpatternconfig* pConfig);
ZRT_API void zrtPatternBuilderFree(zpatternbuilder* pBuilder);
ZRT_API bool zrtPatternBuilderReserve(zpatternbuilder* pBuilder, size_t iCapacity);
ZRT_API size_t zrtPatternBuilderCount(const zpatternbuilder* pBuilder);
/* Starts at 1 and grows with each change. */
ZRT_API uint64 zrtPatternBuilderVersion(const zpatternbuilder* pBuilder);
/* Whether this version has yet to be compiled. */
ZRT_API bool zrtPatternBuilderDirty(const zpatternbuilder* pBuilder);

ZRT_API zpatternid zrtPatternBuilderAdd(zpatternbuilder* pBuilder, const zpatternspec* pSpec);
/* `pIds` may be NULL. */
ZRT_API bool zrtPatternBuilderAddMany(zpatternbuilder* pBuilder, const zpatternspec* pSpecs,
                                      size_t iCount, zpatternid* pIds);
/* Set keeps the id and the place in the order. For an id that names nothing any more, Set and
 * Remove are false without an error. */
ZRT_API bool zrtPatternBuilderSet(zpatternbuilder* pBuilder, zpatternid iId,
                                  const zpatternspec* pSpec);
ZRT_API bool zrtPatternBuilderRemove(zpatternbuilder* pBuilder, zpatternid iId);
ZRT_API void zrtPatternBuilderClear(zpatternbuilder* pBuilder);

/* A new reference to the program of the patterns, in the order in which they were added. It is
 * compiled again only after a change. */
ZRT_API zpattern* zrtPatternBuilderCompile(zpatternbuilder* pBuilder);

#endif
