/* Temporary arenas: short-lived memory that is handed out by moving a pointer and taken back all at
 * once, by a reset or by the end of a scope. An arena serves one thread or coroutine at a time. */
#ifndef ZRT_TEMP_H
#define ZRT_TEMP_H

#include "zrt/error.h"

#define ZRT_TEMP_BLOCK_SIZE_DEFAULT 4096
#define ZRT_TEMP_SPILL_LIMIT_DEFAULT 2048
#define ZRT_TEMP_RETAIN_LIMIT_DEFAULT 65536

typedef struct ztempconfig {
  size_t BlockSize;   /* of a regular block; not 0 */
  size_t SpillLimit;  /* a larger request gets a block of its own; not 0 */
  size_t RetainLimit; /* the bytes of regular blocks that a reset keeps */
} ztempconfig;

typedef struct ztempblock ztempblock;

/* All zero bytes is an empty arena with the defaults. The fields are not for callers to change. */
typedef struct ztemparena {
  ztempblock* Blocks;
  ztempblock* Current;
  ztempblock* Tail;
  ztempblock* Spill; /* newest first */
  size_t BlockSize;
  size_t SpillLimit;
  size_t RetainLimit;
  size_t RetainedBytes;
  size_t CurrentBytes;
  size_t PeakBytes;
  uint64 ResetCount;
  uint64 ScopeSerial;
  uint64 ActiveScopeId;
  uint32 ScopeDepth;
  uint32 Flags; /* bit 0: initialised */
} ztemparena;

/* Where an open scope began. */
typedef struct ztempmark {
  ztemparena* Arena;
  ztempblock* Current;
  ztempblock* Spill;
  size_t Used;
  size_t CurrentBytes;
  uint64 Id;
  uint64 ParentId;
  uint32 Depth;
  bool Active;
} ztempmark;

typedef struct ztempinfo {
  size_t BlockCount;
  size_t SpillCount;
  size_t RetainedBytes;
  size_t CurrentBytes;
  size_t PeakBytes;
  uint64 ResetCount;
  uint32 ScopeDepth;
} ztempinfo;

/* For an arena that holds no blocks. A NULL configuration means the defaults. */
ZRT_API bool zrtTempInit(ztemparena* pArena, const ztempconfig* pConfig);
/* Frees every block and zeroes the arena; NULL is ignored. The Secure forms wipe the blocks first.
 */
ZRT_API void zrtTempUnit(ztemparena* pArena);
ZRT_API void zrtTempSecureUnit(ztemparena* pArena);

/* Memory aligned to 16 bytes, good until the next reset or the end of the open scope. */
ZRT_API ptr zrtTempAlloc(ztemparena* pArena, size_t iSize);
ZRT_API ptr zrtTempDup(ztemparena* pArena, const void* pData, size_t iSize);
/* A copy with a terminator. */
ZRT_API str zrtTempStr(ztemparena* pArena, zstrview tText);

/* Takes everything back. STATE while a scope is open. */
ZRT_API bool zrtTempReset(ztemparena* pArena);
ZRT_API bool zrtTempSecureReset(ztemparena* pArena);
/* Frees the blocks beyond `iRetainBytes`. STATE while anything is handed out or a scope is open. */
ZRT_API bool zrtTempTrim(ztemparena* pArena, size_t iRetainBytes);

/* Opens a scope. On failure the mark is not active. */
ZRT_API ztempmark zrtTempBegin(ztemparena* pArena);
/* Takes back what the scope handed out. STATE unless it is the innermost one; a mark that is not
 * active succeeds. */
ZRT_API bool zrtTempEnd(ztempmark* pMark);
/* End an active scope and keep a copy of some data, which may lie inside it, in the one around. */
ZRT_API ptr zrtTempEndDup(ztempmark* pMark, const void* pData, size_t iSize);
ZRT_API str zrtTempEndStr(ztempmark* pMark, zstrview tText);

ZRT_API bool zrtTempGet(const ztemparena* pArena, ztempinfo* pInfo);

/* The default arena of the calling thread, coroutine or task, which is released when that ends. */
ZRT_API ztemparena* zrtTempCurrent(void);
/* zrtTempAlloc and zrtTempReset on it. The server's callbacks should clear what they used. */
ZRT_API ptr zrtTemp(size_t iSize);
ZRT_API bool zrtTempClear(void);

#endif
