/* The runtime's heap. Blocks are aligned to 16 bytes and may be freed on any thread. */
#ifndef ZRT_MEMORY_H
#define ZRT_MEMORY_H

#include "zrt/error.h"

ZRT_API ptr zrtMalloc(size_t iSize);
ZRT_API ptr zrtCalloc(size_t iCount, size_t iSize);
ZRT_API ptr zrtRealloc(ptr pBlock, size_t iSize);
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

#ifndef ZRT_DECLARATIONS
#define zrtMalloc(iSize) zrtMallocAt(iSize, __FILE__, __LINE__)
#define zrtCalloc(iCount, iSize) zrtCallocAt(iCount, iSize, __FILE__, __LINE__)
#define zrtRealloc(pBlock, iSize) zrtReallocAt(pBlock, iSize, __FILE__, __LINE__)
#define zrtFree(pBlock) zrtFreeAt(pBlock, __FILE__, __LINE__)
#define zrtMemDup(pSource, iSize) zrtMemDupAt(pSource, iSize, __FILE__, __LINE__)
#endif

#endif
