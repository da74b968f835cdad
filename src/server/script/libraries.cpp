#include "server/script/libraries.h"

#include <cstdio>

#include "platform/file.h"
#include "platform/shared_library.h"
#include "server/script/compiler.h"
#include "tcc_vfs.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

using namespace zrt;

// The latest last.
constinit Vector<void*> gShared;
thread_local constinit Vector<void*>* tOwn = nullptr;
constinit Mutex gMutex;  // Guards the lists.

Vector<void*>& libraries() { return tOwn ? *tOwn : gShared; }

bool holds(int file, std::string_view text) {
  size_t size = tcc_vfs_lseek(file, 0, ZSEEK_END);
  Owned<char> content(static_cast<char*>(zrtMalloc(size)));
  return content && platform::readFile(file, 0, content.get(), size, &size) == 0 &&
         std::string_view(content.get(), size).find(text) != std::string_view::npos;
}

}  // namespace

LibraryScope::LibraryScope() { tOwn = &libraries_; }
LibraryScope::~LibraryScope() { tOwn = nullptr; }

extern "C" void* cvnLoadLibrary(cstr path, int) {
  void* library = platform::loadLibrary(path);
  if (!library) {
    std::fprintf(stderr, "[tcc] %s\n", platform::libraryError());
    return nullptr;
  }
  Lock lock(gMutex);
  void** known = std::ranges::find(libraries(), library);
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

extern "C" int tcc_load_archive(TCCState* compiler, int file, int asNeeded);

// What an object for gcc's link-time optimiser defines stands only in the archive's index, and
// libtcc would load it again and again.
extern "C" int cvnLoadArchive(TCCState* compiler, int file, int asNeeded) {
  if (holds(file, "__gnu_lto_slim")) tcc_error("scripts can't use what gcc has built with -flto");
  return tcc_load_archive(compiler, file, asNeeded);
}

}  // namespace cvn
