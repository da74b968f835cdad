/* The memory debugger: live blocks by site, misuse, recent events and injected failures.
 *
 * It records from the start of the process. Threads keep their own books, which are added up when
 * they are read. So counts are exact while no other thread allocates, but peaks that several
 * threads reached together, and the order of events that different threads recorded at about the
 * same time, are approximate. */
#ifndef ZRT_MEMORY_DEBUG_H
#define ZRT_MEMORY_DEBUG_H

#include "zrt/memory.h"

/* How many of the latest events are kept. */
#define ZRT_MEMDEBUG_EVENT_LIMIT 512

typedef enum zmemdebugeventkind {
  ZMEMDEBUG_ALLOC = 1,
  ZMEMDEBUG_FREE = 2,
  ZMEMDEBUG_REALLOC = 3,
  ZMEMDEBUG_DOUBLE_FREE = 4,
  ZMEMDEBUG_INVALID_FREE = 5,
  ZMEMDEBUG_OVERFLOW = 6,
  ZMEMDEBUG_UNDERFLOW = 7,
  ZMEMDEBUG_USE_AFTER_FREE = 8,
  ZMEMDEBUG_TEMP_ALLOC = 9,
  ZMEMDEBUG_TEMP_REWIND = 10,
  ZMEMDEBUG_TEMP_RESET = 11
} zmemdebugeventkind;

typedef struct zmemdebugevent {
  zmemdebugeventkind Kind;
  uint64 Sequence; /* from 1 */
  ptr Address;     /* NULL for temporary memory */
  size_t Size;
  cstr File; /* NULL when the site is unknown */
  uint32 Line;
} zmemdebugevent;

typedef struct zmemdebugallocation {
  ptr Address;
  size_t Size;
  cstr File;
  uint32 Line;
} zmemdebugallocation;

typedef struct zmemdebugsnapshot {
  bool Enabled;
  size_t LiveCount;
  size_t LiveBytes;
  size_t PeakCount;
  size_t PeakBytes;
  size_t QuarantineCount; /* freed blocks above 1024 bytes that are held back: at most 256 */
  size_t QuarantineBytes; /* at most 64 MiB */
  uint64 AllocCount;
  uint64 FreeCount;
  uint64 ReallocCount;
  uint64 DoubleFreeCount;
  uint64 InvalidFreeCount;
  uint64 OverflowCount;
  uint64 UnderflowCount;
  uint64 UseAfterFreeCount;
  size_t TempCurrentBytes;
  size_t TempPeakBytes;
  uint64 TempResetCount;
  size_t EventCount; /* of those kept */
} zmemdebugsnapshot;

/* Visitors and writers see copies and may allocate. False stops them. */
typedef bool (*zmemdebugvisitor)(const zmemdebugevent* pEvent, ptr pUserData);
typedef bool (*zmemdebugallocationvisitor)(const zmemdebugallocation* pAllocation, ptr pUserData);
typedef bool (*zmemdebugwriteproc)(zbytesview tData, ptr pUserData);

typedef enum zmemdebugreportformat {
  ZMEMDEBUG_REPORT_TEXT = 1,
  ZMEMDEBUG_REPORT_JSON = 2
} zmemdebugreportformat;

/* "alloc", "double_free" and so on; "unknown" for another value. */
ZRT_API cstr zrtMemDebugEventName(zmemdebugeventkind eKind);

/* Switch recording, and forget all that was recorded. Both are for a moment when no other thread
 * allocates, and fail with STATE while any block or temporary memory is live. */
ZRT_API bool zrtMemDebugEnable(bool bEnable);
ZRT_API bool zrtMemDebugReset(void);
ZRT_API bool zrtMemDebugEnabled(void);

/* Lets `iCount` more heap allocations of the calling thread succeed and the next one fail, once. */
ZRT_API bool zrtMemDebugFailAfter(uint64 iCount);
ZRT_API void zrtMemDebugFailClear(void);
ZRT_API bool zrtMemDebugFailTriggered(void);

ZRT_API void zrtMemDebugSnapshot(zmemdebugsnapshot* pSnapshot);
/* Visit the kept events, oldest first, and the live blocks. They return the number of calls. */
ZRT_API size_t zrtMemDebugVisit(zmemdebugvisitor procVisit, ptr pUserData);
ZRT_API size_t zrtMemDebugVisitLive(zmemdebugallocationvisitor procVisit, ptr pUserData);
/* Writes the counters, the live blocks and the events. A writer that fails without an error of its
 * own leaves STATE. */
ZRT_API bool zrtMemDebugReport(zmemdebugreportformat eFormat, zmemdebugwriteproc procWrite,
                               ptr pUserData);

#endif
