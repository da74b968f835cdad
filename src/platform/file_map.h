// Files as memory, at any offset: rounding to pages happens here. Every function returns an error
// code.
#pragma once

#include "zrt/file.h"

namespace zrt::platform {

// `flags` are those of zfilemapflag, and `size` is not 0.
int mapFile(int file, uint64 offset, size_t size, uint32 flags, uint8** data);
// Returns once that part of a map is on disk.
int syncMap(uint8* data, size_t size);
int unmap(uint8* data, size_t size);

}  // namespace zrt::platform
