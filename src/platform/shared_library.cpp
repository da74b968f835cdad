#include "platform/shared_library.h"

#include <dlfcn.h>

#include <cstdio>

#include "platform/file.h"

namespace zrt::platform {

void* loadLibrary(zbytesview image) {
  Descriptor file;
  if (openMemoryFile(image, &file) != 0) return nullptr;
  char path[32];
  std::snprintf(path, sizeof path, "/proc/self/fd/%d", file.get());
  void* library = loadLibrary(path);
  // The loader knows a library by its path, so this number must never name another.
  if (library) file.release();
  return library;
}

void* loadLibrary(const char* path) { return dlopen(path, RTLD_NOW | RTLD_LOCAL); }

const char* libraryError() { return dlerror(); }

void* findSymbol(void* library, const char* name) { return dlsym(library, name); }

}  // namespace zrt::platform
