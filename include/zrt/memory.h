/* The runtime's heap. Blocks are aligned to 16 bytes and may be freed on any thread.
 *
 * A failed allocation returns NULL with the MEMORY error, or RANGE for a size that overflows.
 * Misuse is reported too (zrt/memory_debug.h): a pointer that is no block of this heap with
 * ARGUMENT, a freed block or one written past its ends with STATE. */
#ifndef ZRT_MEMORY_H
#define ZRT_MEMORY_H

#include "zrt/error.h"

/* The block is filled with 0xCD. A size of 0 gives a block too. */
ZRT_API ptr zrtMalloc(size_t iSize);
ZRT_API ptr zrtCalloc(size_t iCount, size_t iSize);
/* NULL allocates; a size of 0 frees and returns NULL. On failure the old block stays. */
ZRT_API ptr zrtRealloc(ptr pBlock, size_t iSize);
/* NULL is ignored. */
ZRT_API void zrtFree(ptr pBlock);
ZRT_API ptr zrtMemDup(const void* pSource, size_t iSize);

/* The same with the caller's place in the source, by which the memory debugger names the block. */
ZRT_API ptr zrtMallocAt(size_t iSize, cstr sFile, uint32 iLine);
ZRT_API ptr zrtCallocAt(size_t iCount, size_t iSize, cstr sFile, uint32 iLine);
ZRT_API ptr zrtReallocAt(ptr pBlock, size_t iSize, cstr sFile, uint32 iLine);
ZRT_API void zrtFreeAt(ptr pBlock, cstr sFile, uint32 iLine);
ZRT_API ptr zrtMemDupAt(const void* pSource, size_t iSize, cstr sFile, uint32 iLine);

/* Zeroes memory in a way that no optimiser removes. */
ZRT_API void zrtSecureZero(ptr pData, size_t iSize);

/* Where the heap and the temporary arenas get their memory: by default, from the C library. The
 * procedures run on any thread and must not call the runtime. */
typedef struct zallocator {
  ptr Context;
  ptr (*Alloc)(ptr pContext, size_t iSize);
  ptr (*Realloc)(ptr pContext, ptr pBlock, size_t iSize);
  void (*Free)(ptr pContext, ptr pBlock);
} zallocator;

/* Copies a record with all three procedures. STATE once anything has been allocated. */
ZRT_API bool zrtSetAllocator(const zallocator* pAllocator);
ZRT_API void zrtGetAllocator(zallocator* pAllocator);

#ifndef ZRT_DECLARATIONS
#define zrtMalloc(iSize) zrtMallocAt(iSize, __FILE__, __LINE__)
#define zrtCalloc(iCount, iSize) zrtCallocAt(iCount, iSize, __FILE__, __LINE__)
#define zrtRealloc(pBlock, iSize) zrtReallocAt(pBlock, iSize, __FILE__, __LINE__)
#define zrtFree(pBlock) zrtFreeAt(pBlock, __FILE__, __LINE__)
#define zrtMemDup(pSource, iSize) zrtMemDupAt(pSource, iSize, __FILE__, __LINE__)
#endif

#endif
