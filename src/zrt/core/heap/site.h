// File names that outlive their callers. A script's __FILE__ goes away with its code, while the
// blocks and events that name it stay.
#pragma once

#include "platform/image.h"
#include "zrt/core/owned.h"

namespace zrt::heap {

// A copy that is kept for ever and shared by equal names. Null when there is no memory for it.
[[gnu::cold]] cstr internFileName(cstr file);

inline Site lastingSite(cstr file, uint32 line) {
  return {platform::isInProgramImage(file) || !file ? file : internFileName(file), line};
}

// Whether lastingSite can have returned this pointer, which is not read.
bool isLastingFileName(const void* file);

}  // namespace zrt::heap
