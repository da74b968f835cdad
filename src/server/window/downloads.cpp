/*
 * Reserves a file for each download of a page and reports the downloads that fail. saveDownload()
 * finds the folder, has createDownload() make an empty file there under a harmless name, and hands
 * the path to the toolkit to fill. If either step fails, complain() tells the console and the user
 * why. dropDownload() is for a download that has begun: it deletes the file, if there is one, and
 * complains in the same way.
 */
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
using platform::desktop::Download;
using std::string_view;

// The system allows 255 bytes, and an unfinished download has a longer name.
constexpr size_t kLongestName = 200;

// No folder and no hidden file. Of a long name the end stays, which tells the type.
string_view harmlessPart(string_view name) {
  name.remove_prefix(name.rfind('/') + 1);  // 0 without a slash.
  // Cutting by bytes can split a character. Of "é" and 199 x, 201 bytes, one byte goes and half of
  // the "é" stays, which the loop below drops with any leading dots, so 199 x are left.
  if (name.size() > kLongestName) name.remove_prefix(name.size() - kLongestName);
  while (!name.empty() && (name[0] == '.' || text::isContinuation(name[0]))) name.remove_prefix(1);
  return name.empty() ? "download" : name;
}

Owned<char> downloadFolder() {
  if (cstr folder = Download::folder()) return concat({folder});
  Owned<char> home(zrtPathHome());
  return home ? concat({home.get(), "/Downloads"}) : nullptr;
}

void complain(const Download& download, cstr name, cstr reason) {
  std::printf("[cvn] app: download of '%s' failed: %s\n", name, reason);
  Owned<char> text = concat({"“", harmlessPart(name), "” was not saved.\n\n", reason,
                             "\n\nMake sure that there is room on the disk, and try again. If that "
                             "doesn't help, show this message to whoever gave you the app."});
  if (text) download.showWarning(text.get());
}

}  // namespace

Owned<char> createDownload(cstr folder, cstr proposedName) {
  // Exclusive creation makes the check for a free name and the taking of it one step, so two
  // downloads at once can't get the same path.
  constexpr uint32 kNewFile = ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE;
  // Only the last dot counts: "a.tar.gz" has the stem "a.tar" and becomes "a.tar (1).gz". Without
  // a dot the stem is the whole name, and the number goes to its end.
  string_view name = harmlessPart(proposedName), stem = name.substr(0, name.rfind('.'));
  if (!zrtDirCreateAll(folder)) return nullptr;
  char mark[16] = "";
  for (int number = 1;; ++number) {
    Owned<char> path = concat({folder, "/", stem, mark, name.substr(stem.size())});
    if (path && zrtFileWriteAllFlags(path.get(), {}, kNewFile)) return path;
    // Only a taken name is worth another number. With any other error, such as a full disk, the
    // loop would never end.
    if (zrtErrorKind(zrtGetError()) != ZERR_EXISTS) return nullptr;
    zrtClearError();
    std::snprintf(mark, sizeof mark, " (%d)", number);
  }
}

void saveDownload(const Download& download, cstr proposedName) {
  IsolateError isolated;
  Owned<char> folder = downloadFolder();
  Owned<char> path = folder ? createDownload(folder.get(), proposedName) : nullptr;
  if (path) return download.saveTo(path.get());
  // The reason is the error that the failed step has left, so nothing that could replace it may
  // come in between.
  complain(download, proposedName, describeError().text());
}

void dropDownload(const Download& download, cstr reason) {
  IsolateError isolated;
  if (download.path()) zrtFileDelete(download.path());
  // A download that has no path yet is named by its address. The console gets that whole, the
  // warning only what follows the last slash.
  complain(download, download.path() ? download.path() : download.address(), reason);
}

}  // namespace cvn
