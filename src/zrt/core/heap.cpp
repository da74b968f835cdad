// The heap's entry points, on the C library's allocator.
#include <cstdlib>
#include <cstring>

#include "zrt/core/checked.h"

using namespace zrt;

ptr zrtMallocAt(size_t size, cstr file, uint32 line) {
  return zrtReallocAt(nullptr, size, file, line);
}

ptr zrtCallocAt(size_t count, size_t size, cstr file, uint32 line) {
  // On success `size` becomes the product, which the memset below relies on.
  ptr block = multiplySizes(count, size, &size) ? zrtMallocAt(size, file, line) : nullptr;
  return block ? std::memset(block, 0, size) : nullptr;
}

ptr zrtReallocAt(ptr block, size_t size, cstr, uint32) {
  if (size > PTRDIFF_MAX) return failSizeOverflow();
  ptr moved = std::realloc(block, size);
  // Null for size 0 is no error: glibc's realloc frees the block and returns null. After a real
  // failure the old block is still valid and still the caller's.
  if (!moved && size) return fail(ZERR_MEMORY);
  return moved;
}

void zrtFreeAt(ptr block, cstr, uint32) { std::free(block); }

ptr zrtMemDupAt(const void* source, size_t size, cstr file, uint32 line) {
  if (!source && size) return fail(ZERR_ARGUMENT);
  ptr block = zrtMallocAt(size, file, line);
  // Skips memcpy for size 0, where `source` may be null.
  return block && size ? std::memcpy(block, source, size) : block;
}

// The parentheses keep a function-like macro of the same name from expanding, so these define real
// functions.
ptr(zrtMalloc)(size_t size) { return zrtMallocAt(size, nullptr, 0); }
ptr(zrtCalloc)(size_t count, size_t size) { return zrtCallocAt(count, size, nullptr, 0); }
ptr(zrtRealloc)(ptr block, size_t size) { return zrtReallocAt(block, size, nullptr, 0); }
void(zrtFree)(ptr block) { zrtFreeAt(block, nullptr, 0); }
ptr(zrtMemDup)(const void* source, size_t size) { return zrtMemDupAt(source, size, nullptr, 0); }

void zrtSecureZero(ptr data, size_t size) {
  if (size == 0) return;
  if (!data) return zrtSetErrorKind(ZERR_ARGUMENT);
  // Unlike memset, this is not optimised away when the memory is never read again.
  explicit_bzero(data, size);
}
