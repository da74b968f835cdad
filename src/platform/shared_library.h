// Shared libraries that are loaded while the program runs. They stay for the rest of the process,
// since nobody knows what they have started.
#pragma once

#include "zrt/core.h"

namespace zrt::platform {

// Loads one that the program carries inside itself, or returns null. One that needs another finds
// it by its name if that was loaded first.
void* loadLibrary(zbytesview image);
// Loads one from disk, or returns null, and libraryError() says why. A path that was loaded before
// gives the same library again, whatever has become of the file.
void* loadLibrary(const char* path);
const char* libraryError();

// Null if there is no such symbol in the library or in those that it needs. A null library stands
// for all that the program itself is linked with.
void* findSymbol(void* library, const char* name);

}  // namespace zrt::platform
