/* What every module of the runtime shares: base types, views, limits and reference counts.
 *
 * A function reports failure through its result (false, NULL, -1 or an ERROR value) and leaves the
 * details in the current error (zrt/error.h). A call that succeeds leaves that error as it was. */
#ifndef ZRT_CORE_H
#define ZRT_CORE_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

/* Marks a function that scripts may call. */
#ifdef __cplusplus
#define ZRT_API extern "C"
#else
#define ZRT_API extern
#endif

/* Marks a verdict, which a caller must look at. It follows ZRT_API. */
#ifdef __cplusplus
#define ZRT_NODISCARD [[nodiscard]]
#else
#define ZRT_NODISCARD
#endif

#define ZRT_VERSION_MAJOR 2
#define ZRT_VERSION_MINOR 0
#define ZRT_VERSION_PATCH 0
#define ZRT_VERSION_TEXT "2.0.0-dev"

ZRT_API const char* zrtVersion(void);

typedef int8_t int8;
typedef uint8_t uint8;
typedef int16_t int16;
typedef uint16_t uint16;
typedef int32_t int32;
typedef uint32_t uint32;
typedef int64_t int64;
typedef uint64_t uint64;
typedef void* ptr;
typedef char* str;        /* zero-terminated UTF-8 */
typedef const char* cstr; /* zero-terminated UTF-8 */
typedef uint8* bytes;
typedef const uint8* cbytes;

/* The position that a search returns when it finds nothing. */
#define ZRT_NPOS SIZE_MAX

typedef enum zseek { ZSEEK_START = 0, ZSEEK_CURRENT = 1, ZSEEK_END = 2 } zseek;

/* Views borrow memory, need no terminator and travel by value. Data may be NULL when Size is 0. */
typedef struct zstrview {
  cstr Data;
  size_t Size;
} zstrview;

typedef struct zbytesview {
  cbytes Data;
  size_t Size;
} zbytesview;

/* Whether `iSize` bytes at `pData` can exist: none, or not at NULL and not past the last address.
 */
static inline bool zrtMemRangeValid(const void* pData, size_t iSize) {
  return iSize == 0 || (pData != NULL && iSize <= UINTPTR_MAX - (uintptr_t)pData);
}

/* Whether two valid ranges share a byte. */
static inline bool zrtMemRangesOverlap(const void* pLeft, size_t iLeftSize, const void* pRight,
                                       size_t iRightSize) {
  return iLeftSize != 0 && iRightSize != 0 && (uintptr_t)pLeft < (uintptr_t)pRight + iRightSize &&
         (uintptr_t)pRight < (uintptr_t)pLeft + iLeftSize;
}

/* Frees the current error and the default temporary arena of every thread that is still alive. For
 * a host that has stopped all work in the runtime and will start none. Always true. */
ZRT_API bool zrtRuntimeRetireThreadStorage(void);

/* ---- Limits for untrusted input ---- */

#define ZRT_RESOURCE_LIMITS_VERSION 1u
#define ZRT_RESOURCE_ALLOW_SYMLINKS 0x1u
#define ZRT_RESOURCE_ALLOW_HARDLINKS 0x2u
#define ZRT_RESOURCE_ALLOW_DEVICE_FILES 0x4u
#define ZRT_RESOURCE_ALLOW_EXTERNAL_ENTITIES 0x8u

/* A limit of 0 means no limit. */
typedef struct zrtresourcelimits {
  uint32 iSize;
  uint32 iVersion;
  uint64 iMaxInputBytes;       /* (default 256 MiB) */
  uint64 iMaxOutputBytes;      /* (default 512 MiB) */
  uint64 iMaxItemBytes;        /* (default 256 MiB) */
  uint64 iMaxEntries;          /* (default 100,000) */
  uint64 iMaxNodes;            /* (default 1,000,000) */
  uint32 iMaxDepth;            /* (default 128) */
  uint32 iMaxCompressionRatio; /* (default 1000) */
  uint32 iFlags;               /* ZRT_RESOURCE_ALLOW_* (default none) */
  uint32 iReserved;            /* must be 0 */
} zrtresourcelimits;

/* Fills in the defaults named above. NULL is ignored. */
ZRT_API void zrtResourceLimitsInit(zrtresourcelimits* pLimits);

/* ---- Progress of long operations ---- */

#define ZRT_PROGRESS_VERSION 1u
#define ZRT_PROGRESS_TOTAL_KNOWN 1u
#define ZRT_PROGRESS_FINAL 2u

typedef struct zrtprogress {
  uint32 iSize;
  uint32 iVersion;
  uint32 iFlags;
  uint32 iReserved;
  uint64 iInputBytes;
  uint64 iTotalInputBytes;
  uint64 iOutputBytes;
} zrtprogress;

/* Runs on the operation's thread and must not keep the record. False asks to cancel. */
typedef bool (*zrtprogressproc)(const zrtprogress* pProgress, ptr pUserData);

/* Calls the procedure, if there is one, and returns whether to go on. */
static inline bool zrtProgressReport(zrtprogressproc procReport, ptr pUserData, uint64 iInputBytes,
                                     uint64 iTotalInputBytes, uint64 iOutputBytes, uint32 iFlags) {
  zrtprogress tProgress = {sizeof(zrtprogress), ZRT_PROGRESS_VERSION, iFlags,      0,
                           iInputBytes,         iTotalInputBytes,     iOutputBytes};
  return procReport == NULL || procReport(&tProgress, pUserData);
}

/* ---- Ownership scopes and reference counts ----
 *
 * The strong count of a shared object changes only inside a mutation scope. A freeze succeeds when
 * no mutation is under way and then holds back those of all other threads, so that its holder sees
 * the graph of shared objects at rest. Enter a scope before taking a lock, and never wait for
 * another thread inside one. */

/* Lives on the caller's stack, starts zeroed and is never copied. */
typedef struct zrtownershipscope {
  struct zrtownershipscope* Self;
  struct zrtownershipscope* Parent; /* the freeze that a nested mutation belongs to */
  uint64 Thread;
  size_t Children; /* mutations open under this freeze */
  uint32 Mode;     /* 0 inactive, 1 mutation, 2 freeze, 3 mutation under the thread's own freeze */
} zrtownershipscope;

/* Waits while another thread holds a freeze. Scopes of one thread nest. */
ZRT_API bool zrtOwnershipMutationBegin(zrtownershipscope* pScope);
/* Never waits: false without an error while a mutation or another freeze is active. */
ZRT_API bool zrtOwnershipFreezeTryBegin(zrtownershipscope* pScope);
/* Ends a scope on the thread that began it. A freeze ends only after its nested mutations. */
ZRT_API bool zrtOwnershipScopeEnd(zrtownershipscope* pScope);

/* Both return the new count, or -1 without an error for NULL and for a count that is not live. A
 * count of INT32_MAX marks an immortal object and is not retained. Neither enters a scope. */
ZRT_API int32 zrtRefRetain(volatile int32* pCount);
ZRT_API int32 zrtRefRelease(volatile int32* pCount);
/* The same inside a mutation scope, for an object whose first field is its count. The first returns
 * the object or NULL. */
ZRT_API ptr zrtRefRetainScoped(ptr pObject);
ZRT_API int32 zrtRefReleaseScoped(ptr pObject);

/* ---- How a shared object describes itself to an inspector ---- */

/* One object of the graph. The empty reference is {NULL, NULL}. */
typedef struct zrtownershipref {
  const void* Data;
  const struct zrtownershipops* Ops;
} zrtownershipref;

typedef bool (*zrtownershipvisitor)(zrtownershipref tReference, ptr pContext);
/* Reports each strong reference that the object holds, once for each slot. */
typedef bool (*zrtownershiptrace)(const void* pData, zrtownershipvisitor procVisit, ptr pContext);

/* Either may refuse, with false, an object that is not at rest. */
typedef struct zrtownershipops {
  bool (*Count)(const void* pData, size_t* pCount); /* the strong references to the object */
  zrtownershiptrace Trace;
} zrtownershipops;

#endif
