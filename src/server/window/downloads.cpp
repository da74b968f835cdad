#include "server/window/downloads.h"

#include <cstdio>

#include "server/config/problem.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/file.h"
#include "zrt/path.h"
#include "zrt/text/unicode.h"

namespace cvn {
namespace {

using namespace zrt;
using std::string_view;

// The system allows 255 bytes, and an unfinished download has a longer name.
constexpr size_t kLongestName = 200;

// No folder and no hidden file. Of a long name the end stays, which tells the type.
string_view harmlessPart(string_view name) {
  name.remove_prefix(name.rfind('/') + 1);  // 0 without a slash.
  if (name.size() > kLongestName) name.remove_prefix(name.size() - kLongestName);
  while (!name.empty() && (name[0] == '.' || text::isContinuation(name[0]))) name.remove_prefix(1);
  return name.empty() ? "download" : name;
}

Owned<char> folderOf(const platform::desktop::Download& download) {
  if (download.folder) return concat({download.folder});
  Owned<char> home(zrtPathHome());
  return home ? concat({home.get(), "/Downloads"}) : nullptr;
}

}  // namespace

Owned<char> createDownload(cstr folder, cstr proposedName) {
  constexpr uint32 kNewFile = ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE;
  string_view name = harmlessPart(proposedName), stem = name.substr(0, name.rfind('.'));
  if (!zrtDirCreateAll(folder)) return nullptr;
  char mark[16] = "";
  for (int number = 1;; ++number) {
    Owned<char> path = concat({folder, "/", stem, mark, name.substr(stem.size())});
    if (path && zrtFileWriteAllFlags(path.get(), {}, kNewFile)) return path;
    if (zrtErrorKind(zrtGetError()) != ZERR_EXISTS) return nullptr;
    zrtClearError();
    std::snprintf(mark, sizeof mark, " (%d)", number);
  }
}

void saveDownload(const platform::desktop::Download& download) {
  IsolateError isolated;
  Owned<char> folder = folderOf(download);
  Owned<char> path = folder ? createDownload(folder.get(), download.name) : nullptr;
  if (path) return download.saveTo(path.get());
  std::printf("[cvn] app: download failed: %s\n", describeError().text());
}

}  // namespace cvn
