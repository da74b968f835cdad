// What can be asked and changed about a path without reading or writing its content.
#include <cstring>

#include "platform/file.h"
#include "platform/system_error.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"

namespace zrt::file {
namespace {

// A failed stat of whatever cause reads as ZFILE_TYPE_NONE and is not reported, so the callers
// cannot tell a missing path from one that could not be examined.
zfiletype typeAt(cstr path, bool follow) {
  zfileinfo info;
  return zrtPathStatEx(path, follow, &info, false) ? info.Type : ZFILE_TYPE_NONE;
}

bool checkSetMode(int code) {
  return kFileErrors.check(code, ZFILE_ERROR_METADATA, "set-mode",
                           "failed to update the path mode");
}

}  // namespace

bool checkStat(int code) {
  return kFileErrors.check(code, ZFILE_ERROR_STAT, "stat", "failed to open the path for metadata");
}

// A missing path is a success too, so true alone does not mean that something is there. A link is
// looked at itself and not followed.
bool lookAt(platform::Place place, zfileinfo* info) {
  *info = {};
  int code = platform::statPath(place, false, info);
  return platform::errorKind(code) == ZERR_NOT_FOUND || checkStat(code);
}

// Returns a platform code, 0 on success. The directory is synced after the rename has taken
// effect, so a nonzero code does not prove that the source is still in place.
int renameDurably(platform::Place source, platform::Place target, bool replace) {
  if (int code = platform::rename(source, target, replace)) return code;
  // The system has just accepted `target`, so its parent fits.
  platform::PathBuffer parent = ".";
  zstrview text = kNativePaths.parse(target.path).Parent;
  // The array starts as "." padded with null bytes, so the copied text stays terminated. "a/b/c"
  // gives "a/b", while "c" has no parent and leaves "." in place.
  if (text.Size) std::memcpy(parent, text.Data, text.Size);
  return platform::syncDirectory({target.directory, parent});
}

bool checkRename(int code) {
  return kFileErrors.check(code, ZFILE_ERROR_MOVE, "rename", "failed to rename the file");
}

bool checkSetTimes(int code) {
  bool missing = platform::errorKind(code) == ZERR_NOT_FOUND;
  return kFileErrors.check(code, ZFILE_ERROR_METADATA, "set-times",
                           missing ? "failed to open the path for timestamp update"
                                   : "failed to update path timestamps");
}

// Lets a refused or unsupported change pass without an error, unlike zrtPathSetMode, which reports
// both. True therefore does not mean that the mode is now set.
bool checkModeChange(int code) {
  zerrkind kind = platform::errorKind(code);
  return kind == ZERR_PERMISSION || kind == ZERR_UNSUPPORTED || checkSetMode(code);
}

bool checkDelete(int code) {
  return kFileErrors.check(code, ZFILE_ERROR_DELETE, "delete", "failed to delete the file");
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bool zrtPathStat(cstr path, bool follow, zfileinfo* info) {
  if (!isPath(path) || !info) return fail(ZERR_ARGUMENT);
  return checkStat(platform::statPath(path, follow, info));
}

bool zrtPathStatEx(cstr path, bool follow, zfileinfo* info, bool report) {
  if (report) return zrtPathStat(path, follow, info);
  return isPath(path) && info && platform::statPath(path, follow, info) == 0;
}

// False means that the question could not be answered, and after a failed stat exists is false as
// well. A missing path returns true.
bool zrtPathStatOrMissing(cstr path, bool follow, bool* exists, zfileinfo* info) {
  if (!isPath(path) || !exists || !info) return fail(ZERR_ARGUMENT);
  int code = platform::statPath(path, follow, info);
  *exists = code == 0;
  return platform::errorKind(code) == ZERR_NOT_FOUND || checkStat(code);
}

// Does not follow a link, so a link whose target is gone still exists here, whereas the two checks
// below look at what the link leads to.
bool zrtPathExists(cstr path) { return typeAt(path, false) != ZFILE_TYPE_NONE; }
bool zrtDirExists(cstr path) { return typeAt(path, true) == ZFILE_TYPE_DIRECTORY; }
bool zrtFileExists(cstr path) { return typeAt(path, true) == ZFILE_TYPE_FILE; }

bool zrtPathSetTimes(cstr path, bool follow, const ztime* accessed, const ztime* modified) {
  if (!isPath(path) || (!accessed && !modified)) return fail(ZERR_ARGUMENT);
  return checkSetTimes(platform::setTimes(path, follow, accessed, modified));
}

bool zrtPathSetMode(cstr path, bool follow, uint32 mode) {
  if (!isPath(path) || !isMode(mode)) return fail(ZERR_ARGUMENT);
  return checkSetMode(platform::setMode(path, follow, mode));
}

bool zrtPathSetAttributes(cstr path, uint32) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  return kFileErrors.fail(ZERR_UNSUPPORTED, ZFILE_ERROR_METADATA, "set-attributes",
                          "path attributes are not available on this platform");
}

bool zrtPathRename(cstr source, cstr target, bool replace) {
  if (!isPath(source) || !isPath(target)) return fail(ZERR_ARGUMENT);
  return checkRename(renameDurably(source, target, replace));
}

bool zrtFileDelete(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  return checkDelete(platform::removeFile(path));
}

bool zrtFileTouch(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  constexpr uint32 kFlags = ZFILE_READ | ZFILE_CREATE | platform::kOpenWithoutWaiting;
  platform::Descriptor file;
  int opened = platform::openFile(path, kFlags, kSharedFileMode, &file);
  // A file that cannot be opened for reading may still accept new times by its path. If this fails
  // too, the code of the open is the one reported below, not that of the second attempt.
  if (opened && zrtFileExists(path) && platform::touchPath(path) == 0) return true;  // Unreadable.
  return kFileErrors.check(opened, ZFILE_ERROR_TOUCH, "touch",
                           "failed to create or open the touched file") &&
         kFileErrors.check(platform::touchFile(file.get()), ZFILE_ERROR_TOUCH, "touch",
                           "failed to update the touched file timestamps") &&
         kFileErrors.check(file.close(), ZFILE_ERROR_CLOSE, "touch-close",
                           "the touched file handle did not close");
}

bool zrtFileSetSize(cstr path, uint64 size) {
  FilePtr file = openFile(path, ZFILE_WRITE);
  // zrtClose takes over the file only after a successful resize, and its result is returned so
  // that a failed close fails the whole call.
  return file && zrtFileResize(file.get(), size) && zrtClose(file.release());
}
