// The build has libtcc load static libraries through here, since some would crash it or never end.
#include <charconv>
#include <string_view>

#include "platform/file.h"
#include "server/script/compiler.h"
#include "tcc_vfs.h"

namespace cvn {
namespace {

using namespace zrt;

// Whether the members fill the file. Behind the end of one that is still being copied, libtcc would
// read whatever is there.
bool isWhole(std::string_view library) {
  constexpr size_t kFirstMember = 8, kSizeField = 48, kSizeEnd = 58, kHeader = 60;
  size_t end = kFirstMember;
  while (end + kHeader <= library.size()) {
    size_t size = 0;
    std::from_chars(&library[end + kSizeField], &library[end + kSizeEnd], size);
    end += kHeader + size + size % 2;
  }
  return end == library.size();
}

// Null for none.
cstr faultOf(int file) {
  size_t size = tcc_vfs_lseek(file, 0, ZSEEK_END);
  Owned<char> content(static_cast<char*>(zrtMalloc(size)));
  if (!content || platform::readFile(file, 0, content.get(), size, &size)) return "can't be read";
  std::string_view library(content.get(), size);
  if (!isWhole(library)) return "isn't whole";
  // What gcc leaves to its linker stands only in the index, and libtcc would look for it for ever.
  bool translated = library.find("__gnu_lto_slim") == std::string_view::npos;
  return translated ? nullptr : "was built with -flto, which only gcc understands";
}

}  // namespace

extern "C" int tcc_load_archive(TCCState* compiler, int file, int asNeeded);

extern "C" int cvnLoadArchive(TCCState* compiler, int file, int asNeeded) {
  if (cstr fault = faultOf(file)) {
    tcc_vfs_close(file);  // The error leaves libtcc at once.
    tcc_error("this library %s", fault);
  }
  return tcc_load_archive(compiler, file, asNeeded);
}

}  // namespace cvn
