/* Counters of memory traffic, for the whole process. They are off at the start and stop at
 * UINT64_MAX. */
#ifndef ZRT_MEMORY_STATS_H
#define ZRT_MEMORY_STATS_H

#include "zrt/memory.h"

/* Blocks up to the cutoff are pooled: class c holds sizes up to (c + 1) times the step. */
#define ZRT_MEM_STATS_CLASS_STEP 16
#define ZRT_MEM_STATS_CLASS_CUTOFF 1024
#define ZRT_MEM_STATS_CLASS_COUNT 64

typedef struct zmemstats {
  bool Enabled;
  uint32 ClassStep;
  uint32 ClassCutoff;
  uint32 ClassCount;

  /* What callers asked for, failed calls included. */
  uint64 MallocCalls, MallocBytes;
  uint64 CallocCalls, CallocBytes;
  uint64 ReallocCalls, ReallocBytes;
  uint64 MemDupCalls, MemDupBytes;
  uint64 FreeCalls;

  /* What the arenas and the heap handed out and took back, in requested bytes. */
  uint64 TempCalls, TempBytes;
  uint64 BlockAllocCalls, BlockAllocBytes;
  uint64 BlockFreeCalls, BlockFreeBytes;
  uint64 PooledAllocCalls, PooledAllocBytes;
  uint64 DirectAllocCalls, DirectAllocBytes;

  /* What the allocator behind them (zallocator) saw. */
  uint64 BackingAllocCalls, BackingAllocBytes;
  uint64 BackingReallocCalls, BackingReallocBytes;
  uint64 BackingFreeCalls;

  uint64 ClassCalls[ZRT_MEM_STATS_CLASS_COUNT];
  uint64 ClassBytes[ZRT_MEM_STATS_CLASS_COUNT];
} zmemstats;

ZRT_API void zrtMemStatsEnable(bool bEnable);
ZRT_API bool zrtMemStatsEnabled(void);
ZRT_API void zrtMemStatsReset(void);
/* The counters of one instant. */
ZRT_API void zrtMemStatsGet(zmemstats* pStats);

#endif
