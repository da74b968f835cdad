// Listing, creating and removing directories.
#include <cstring>

#include "platform/file.h"
#include "platform/system_error.h"
#include "zrt/charset.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"

// One open listing. The path is kept as it was passed in, because entry paths are built from it.
struct zdir {
  zrt::Owned<char> path;
  uint32 flags;
  zdirnext last = ZDIR_NEXT_ITEM;  // The end and a failure are both final.
  zrt::platform::Listing listing;
};

namespace zrt::file {
namespace {

// The next name that the flags let through, or null at the end. False after an error.
bool nextName(zdir& dir, cstr* name, zfiletype* type) {
  auto isDots = [](std::string_view text) { return text == "." || text == ".."; };
  // The loop tests for null before it compares the name, since null marks the end and isn't text.
  do {
    if (!checkReadDirectory(dir.listing.next(name, type))) return false;
  } while (*name && !(dir.flags & ZDIR_INCLUDE_DOTS) && isDots(*name));
  return true;
}

// What a listing without ZDIR_STAT tells.
zfileinfo brief(const zfileinfo& info) {
  // Available is masked to the fields copied below, so that it doesn't promise one that was left
  // out, such as the mode.
  constexpr uint32 kFields =
      ZFILE_INFO_SIZE | ZFILE_INFO_ACCESS_TIME | ZFILE_INFO_MODIFY_TIME | ZFILE_INFO_CREATE_TIME;
  return {.Type = info.Type,
          .Available = info.Available & kFields,
          .Size = info.Size,
          .Accessed = info.Accessed,
          .Modified = info.Modified,
          .Created = info.Created};
}

zdirnext nextEntry(zdir& dir, zdirentry* entry) {
  for (;;) {
    cstr name;
    zfileinfo info{};
    if (!nextName(dir, &name, &info.Type)) return ZDIR_NEXT_ERROR;
    if (!name) return ZDIR_NEXT_END;

    platform::Place place = dir.listing.placeOf(name);
    // The entry itself is looked at first, and only a link gets a second look, at its target. The
    // test for removed entries stands between the two, so a vanished entry is skipped while a
    // dangling link fails with ZERR_NOT_FOUND.
    int code = platform::statPath(place, false, &info);
    if (platform::errorKind(code) == ZERR_NOT_FOUND) continue;  // Removed since it was listed.
    if (info.Type == ZFILE_TYPE_LINK && dir.flags & ZDIR_FOLLOW_LINKS) {
      code = platform::statPath(place, true, &info);
    }
    // A directory that may be read but not entered still has names and types to show.
    bool full = dir.flags & ZDIR_STAT;
    if (full && !checkStat(code)) return ZDIR_NEXT_ERROR;
    zstrview text = strView(name);
    *entry = {text, full ? info : brief(info)};
    // The assignment above has cleared Flags. A name that isn't UTF-8, such as "\xff", is still
    // returned, just without the flag.
    if (zrtUtf8Valid(text, nullptr)) entry->Flags = ZDIR_ENTRY_UTF8;
    return ZDIR_NEXT_ITEM;
  }
}

bool createDirectory(cstr path, uint32 mode, bool existingIsSuccess) {
  if (!isPath(path) || !isMode(mode)) return fail(ZERR_ARGUMENT);
  // Creating first and looking afterwards means that a directory made by someone else in the
  // meantime still counts as existing. A file of that name remains an error.
  int code = platform::makeDirectory(path, mode);
  return (code && existingIsSuccess && zrtDirExists(path)) || checkCreateDirectory(code);
}

}  // namespace

bool checkOpenDirectory(int code) {
  return kDirectoryErrors.check(code, ZDIR_ERROR_OPEN, "open",
                                "failed to open the directory iterator");
}

bool checkReadDirectory(int code) {
  return kDirectoryErrors.check(code, ZDIR_ERROR_NEXT, "next",
                                "failed while reading the directory");
}

bool checkCreateDirectory(int code) {
  return kDirectoryErrors.check(code, ZDIR_ERROR_CREATE, "create",
                                "failed to create the directory");
}

bool checkRemoveDirectory(int code) {
  return kDirectoryErrors.check(code, ZDIR_ERROR_REMOVE, "remove",
                                "failed to remove the directory");
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

zdir* zrtDirOpen(cstr path, uint32 flags) {
  // Unknown bits are refused by comparing with twice the highest flag, so a flag added above
  // ZDIR_INCLUDE_DOTS has to change this test. Following links needs ZDIR_STAT, because nextEntry
  // reports a failed look only with that flag.
  if (flags >= ZDIR_INCLUDE_DOTS * 2 || (flags & ZDIR_FOLLOW_LINKS && !(flags & ZDIR_STAT))) {
    return fail(ZERR_ARGUMENT);
  }
  zfileinfo info;
  if (!zrtPathStat(path, true, &info)) return nullptr;
  if (info.Type != ZFILE_TYPE_DIRECTORY) {
    return kDirectoryErrors.fail(ZERR_TYPE, ZDIR_ERROR_OPEN, "open", "the path is not a directory");
  }
  Owned<zdir> dir(new (onHeap()) zdir{concat({path}), flags});
  bool opened = dir && dir->path && checkOpenDirectory(dir->listing.open(path));
  return opened ? dir.release() : nullptr;
}

// After the end, each further call returns ZDIR_NEXT_END. After a failure, the call that met it
// leaves the real error and later ones give ZERR_STATE. In both cases the directory isn't read
// again.
zdirnext zrtDirNext(zdir* dir, zdirentry* entry) {
  if (!dir || !entry) return fail(ZERR_ARGUMENT).as(ZDIR_NEXT_ERROR);
  if (dir->last == ZDIR_NEXT_ERROR) return fail(ZERR_STATE).as(ZDIR_NEXT_ERROR);
  if (dir->last == ZDIR_NEXT_ITEM) dir->last = nextEntry(*dir, entry);
  return dir->last;
}

bool zrtDirClose(zdir* dir) {
  if (!dir) return fail(ZERR_ARGUMENT);
  // The temporary owner lives until the check has returned, so the iterator is freed even if
  // closing fails.
  return kDirectoryErrors.check(Owned<zdir>(dir)->listing.close(), ZDIR_ERROR_CLOSE, "close",
                                "failed to close the directory iterator");
}

cstr zrtDirPath(const zdir* dir) {
  if (!dir) return fail(ZERR_ARGUMENT);
  return dir->path.get();
}

str zrtDirEntryPath(const zdir* dir, const zdirentry* entry) {
  // The length must agree with the terminator, so a name with a zero byte inside is refused. The
  // resulting path is the caller's to free.
  if (!dir || !entry || !entry->Name.Data || std::strlen(entry->Name.Data) != entry->Name.Size) {
    return fail(ZERR_ARGUMENT);
  }
  return childPath(dir->path.get(), asText(entry->Name)).release();
}

bool zrtDirCreate(cstr path) { return createDirectory(path, kSharedDirectoryMode, false); }

bool zrtDirCreateMode(cstr path, uint32 mode) { return createDirectory(path, mode, false); }

bool zrtDirCreateEx(cstr path, bool existingIsSuccess) {
  return createDirectory(path, kSharedDirectoryMode, existingIsSuccess);
}

bool zrtDirCreateAll(cstr path) { return zrtDirCreateAllMode(path, kSharedDirectoryMode); }

bool zrtDirCreateAllMode(cstr path, uint32 mode) {
  if (!isPath(path) || !isMode(mode)) return fail(ZERR_ARGUMENT);
  Owned<char> parent(zrtPathParent(path));
  if (!parent) return false;
  char* const text = parent.get();
  // Creates the parents from the top down, ending the text after each component in turn and
  // restoring it afterwards. For "a//b/c/" with mode 0500, a and b are created with 0500 | 0300 =
  // 0700, and the call after the loop creates c with 0500. Directories that exist already are
  // passed over.
  for (std::string_view rest = text; !kNativePaths.takeComponent(rest).empty();) {
    char* end = text + (rest.data() - text);
    char cut = std::exchange(*end, '\0');
    // Whatever the mode, the owner has to get in to make the next one.
    if (!createDirectory(text, mode | 0300, true)) return false;
    *end = cut;
  }
  return createDirectory(path, mode, true);
}

bool zrtDirRemove(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  return checkRemoveDirectory(platform::removeDirectory(path));
}

// The first name settles it, and nextName gives that without looking at the entry itself. The
// result is written only on success.
bool zrtDirEmpty(cstr path, bool* empty) {
  if (!empty) return fail(ZERR_ARGUMENT);
  Owned<zdir> dir(zrtDirOpen(path, 0));
  cstr name;
  zfiletype type;
  if (!dir || !nextName(*dir, &name, &type)) return false;
  *empty = !name;
  return true;
}

bool zrtDirRoots(zdirroots* roots) {
  if (!roots) return fail(ZERR_ARGUMENT);
  Owned<char> root = concat({"/"});
  str* items = root ? new (onHeap()) str : nullptr;
  // If this allocation failed, root still owns its text and frees it.
  if (!items) return false;
  items[0] = root.release();
  *roots = {items, 1};
  return true;
}

void zrtDirRootsFree(zdirroots* roots) {
  if (!roots) return;
  for (size_t i = 0; i < roots->Count; ++i) zrtFree(roots->Items[i]);
  zrtFree(roots->Items);
  *roots = {};
}
