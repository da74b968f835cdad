// The build points the compiler's reading of C here, but neither that of libraries nor a script's.
#include <cstring>
#include <string_view>

#include "platform/file.h"
#include "tcc_vfs.h"

namespace cvn {
namespace {

// Whether the text up to there ends inside a line.
bool endsOpen(int file, int64 position) {
  char last[2] = {0, '\n'};
  size_t done;
  if (position >= 2) zrt::platform::readFile(file, position - 2, last, 2, &done);
  return last[1] != '\n' || last[0] == '\\';
}

}  // namespace

// The compiler would run on behind a text that ends inside an #include, and take a byte-order mark
// for code.
extern "C" int64 cvnReadSource(int file, char* text, size_t size) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  int64 count = tcc_vfs_read(file, text, size), position = tcc_vfs_lseek(file, 0, ZSEEK_CURRENT);
  if (count == 0 && endsOpen(file, position)) {
    tcc_vfs_lseek(file, 2, ZSEEK_CURRENT);  // So that the next call finds no end to close.
    *text = '\n';
    return 1;
  }
  if (count > 0 && count == position && std::string_view(text, count).starts_with(kMark)) {
    count -= kMark.size();
    std::memmove(text, text + kMark.size(), count);
  }
  return count;
}

}  // namespace cvn
