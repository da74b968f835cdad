// Shared libraries that the program carries inside itself.
#pragma once

#include "zrt/core.h"

namespace zrt::platform {

// Loads one for the rest of the process, or returns null. One that needs another finds it by its
// name if that was loaded first.
void* loadLibrary(zbytesview image);
// Null if the library has no such symbol.
void* findSymbol(void* library, const char* name);

}  // namespace zrt::platform
