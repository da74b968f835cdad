/*
 * Loads shared libraries for the compiler and looks up names in them. Both work on one list: the
 * thread's own while a LibraryScope exists there, else the one that the process shares.
 */
#include "server/script/libraries.h"

#include <cstdio>

#include "platform/shared_library.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

using namespace zrt;

constinit Mutex gMutex;
// The latest last.
constinit Vector<void*> gShared GUARDED_BY(gMutex);
thread_local constinit Vector<void*>* tOwn = nullptr;

Vector<void*>& libraries() REQUIRES(gMutex) { return tOwn ? *tOwn : gShared; }

}  // namespace

LibraryScope::LibraryScope() { tOwn = &libraries_; }
// Scopes of one thread must not nest: the inner one's end would also end the outer.
LibraryScope::~LibraryScope() { tOwn = nullptr; }

extern "C" void* cvnLoadLibrary(cstr path, int) {
  void* library = platform::loadLibrary(path);
  if (!library) {
    std::fprintf(stderr, "[tcc] %s\n", platform::libraryError());
    return nullptr;
  }
  Lock lock(gMutex);
  void** known = std::ranges::find(libraries(), library);
  // Loading `a` again turns [a, b] into [b, a], so `a` is then searched first.
  if (known != libraries().end()) libraries().erase(known);
  return libraries().push(library) ? library : nullptr;
}

extern "C" void* cvnFindInLibraries(void*, cstr name) {
  if (void* symbol = platform::findSymbol(nullptr, name)) return symbol;
  Lock lock(gMutex);
  for (size_t i = libraries().size(); i-- > 0;) {
    if (void* symbol = platform::findSymbol(libraries()[i], name)) return symbol;
  }
  return nullptr;
}

}  // namespace cvn
