// Counting, removing and moving trees.
#include "zrt/file/tree.h"

#include <cstring>

#include "platform/system_error.h"
#include "zrt/core/concat.h"
#include "zrt/file/path.h"

namespace zrt::file {
namespace {

using platform::Place;

constexpr Call kMoveTarget{kTreeErrors, ZTREE_ERROR_TARGET, "move"};

// The path in a form that names the directory itself. Given "link/", the system would follow the
// link even when told not to, and it neither removes nor renames "." and "..".
Owned<char> properPath(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  std::string_view text = path;
  while (text.size() > 1 && text.ends_with('/')) text.remove_suffix(1);
  // Without a slash rfind gives npos, and adding 1 wraps to 0, so the whole text is the name.
  // "/t/x//" has become "/t/x" by now and gives "x"; "/" keeps its slash and gives an empty name.
  std::string_view name = text.substr(text.rfind('/') + 1);
  return name == "." || name == ".." ? Owned<char>(zrtPathReal(path)) : concat({text});
}

// For removals, where finding the entry already gone is as good as having removed it.
int ignoringAbsence(int code) { return code == platform::kNotFound ? 0 : code; }

// Flattening /t/x into /t is fine, unless the source holds an x of its own, which would land on the
// source. A copy notices that when it gets there; a move has to know before it changes anything.
bool checkRoomForMove(cstr source, cstr target) {
  // Real paths on both sides, so that links can't hide that the source lies below the target.
  Owned<char> from(zrtPathReal(source)), to(from ? zrtPathReal(target) : nullptr);
  if (!to) return false;
  // The root is the one real path that ends in a slash, so it counts as length 0. The slash test
  // then works for it too, and also tells /t/x, which is inside /t, from /tmp, which only starts
  // with the same letters.
  const size_t common = to.get()[1] ? std::strlen(to.get()) : 0;
  if (std::strncmp(from.get(), to.get(), common) || from.get()[common] != '/') return true;

  const std::string_view wayDown = from.get() + common;
  // Follows the way from the target down to the source, but inside the source. Moving /t/x/y into
  // /t looks at /t/x/y/x and then /t/x/y/x/y. A missing step means nothing will land on the
  // source. A step that is no directory would replace one on the way to it, and if every step is a
  // directory the last one lands on the source itself.
  for (std::string_view rest = wayDown; !kNativePaths.takeComponent(rest).empty();) {
    Owned<char> twin = concat({from.get(), wayDown.substr(0, wayDown.size() - rest.size())});
    zfileinfo info;
    bool exists;
    if (!twin || !zrtPathStatOrMissing(twin.get(), false, &exists, &info)) return false;
    if (!exists) return true;
    if (info.Type != ZFILE_TYPE_DIRECTORY) break;
  }
  return failSourceInTheWay("move");
}

// The source's parent is held open, because the copy may replace a link on the path to it.
bool moveByCopy(cstr source, cstr target, uint32 flags) {
  Owned<char> parentPath(zrtPathParent(source));
  platform::Descriptor parent;
  if (!parentPath ||
      !checkStat(platform::openAnchor(*parentPath ? parentPath.get() : ".", true, &parent))) {
    return false;
  }
  // The last component is looked up in the parent opened above. A bare name has no slash and is
  // looked up in the working directory.
  cstr slash = std::strrchr(source, '/');
  const Place place{parent.get(), slash ? slash + 1 : source};
  // Removal starts only after the whole copy has succeeded, so a failed copy leaves the source in
  // place.
  return copyTree({place, target, flags, true}, nullptr) && removeTree(place, Removal::kAll);
}

bool moveTree(cstr source, cstr target, bool replace) {
  zfileinfo from, to;
  bool exists;
  // Links are not followed, so a link to a directory is refused as a source.
  if (!checkIsDirectory(source, false, &from, "move",
                        "the directory move source is not a directory") ||
      !zrtPathStatOrMissing(target, false, &exists, &to)) {
    return false;
  }
  if (!exists) {
    int code = renameDurably(source, target, false);
    // A rename can't cross filesystems, and some don't support this kind at all. Those two cases
    // fall back to copying; other failures are reported as they are.
    bool needsCopy = platform::isCrossDevice(code) || platform::errorKind(code) == ZERR_UNSUPPORTED;
    return needsCopy ? moveByCopy(source, target, 0) : checkRename(code);
  }
  // Must come before the replacing below, which would otherwise merge the directory into itself
  // and then remove it.
  if (isSameObject(from, to)) {
    return kTreeErrors.fail(ZERR_ARGUMENT, ZTREE_ERROR_DESCENDANT, "move",
                            "the source and target refer to the same directory");
  }
  if (!replace) return kMoveTarget.fail(ZERR_EXISTS, "the directory move target already exists");
  // An existing target is merged into by copying, even on the same filesystem. Only a target
  // directory has entries to merge with, so only then is the room checked.
  return (to.Type != ZFILE_TYPE_DIRECTORY || checkRoomForMove(source, target)) &&
         moveByCopy(source, target, ZTREE_COPY_MERGE | ZTREE_COPY_REPLACE);
}

}  // namespace

bool checkIsDirectory(Place place, bool follow, zfileinfo* info, cstr operation, cstr message) {
  return checkStat(platform::statPath(place, follow, info)) &&
         (info->Type == ZFILE_TYPE_DIRECTORY ||
          kTreeErrors.fail(ZERR_TYPE, ZTREE_ERROR_SOURCE, operation, message));
}

Failed failSourceInTheWay(cstr operation) {
  return kTreeErrors.fail(ZERR_ARGUMENT, ZTREE_ERROR_DESCENDANT, operation,
                          "an entry of the source would replace the source itself");
}

bool removeItem(Place item, zfiletype type) {
  // `type` does not affect the removal, only which check reports its failure.
  int code = ignoringAbsence(platform::removeFile(item));
  return type == ZFILE_TYPE_LINK ? checkLinkDelete(code) : checkDelete(code);
}

bool removeTree(Place directory, Removal removal, zwalkstats* stats) {
  zfileinfo top, info;
  // The root's identity, to be compared with each directory entered. Comparing paths would miss a
  // root reached under another name.
  if (!checkStat(platform::statPath("/", false, &top)) ||
      !checkIsDirectory(directory, false, &info, "remove",
                        "the recursive removal path is not a directory")) {
    return false;
  }
  return visitTree(directory, 0, stats, [&](const WalkEntry& entry) -> bool {
    if (entry.Event == ZWALK_ITEM) return removeItem(entry.place, entry.Info.Type);
    // A directory is left after its entries have been dealt with, so it should be empty by now.
    // kContents spares the top one alone.
    if (entry.Event == ZWALK_LEAVE) {
      return (entry.Depth == 0 && removal == Removal::kContents) ||
             checkRemoveDirectory(ignoringAbsence(platform::removeDirectory(entry.place)));
    }
    // Tested on entering, before anything in the directory is removed.
    if (isSameObject(entry.Info, top)) {
      return kTreeErrors.fail(ZERR_PERMISSION, ZTREE_ERROR_ROOT, "remove",
                              "recursive removal of a filesystem root is forbidden");
    }
    // Entries can't be removed from a directory without write permission, which a copied mode may
    // lack. The result is ignored because a removal that still isn't possible reports its own
    // error.
    if (removal == Removal::kOwnWork) platform::setMode(entry.place, false, kPrivateDirectoryMode);
    return true;
  });
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bool zrtDirStats(cstr path, bool recursive, zwalkstats* stats) {
  if (!isPath(path) || !stats) return fail(ZERR_ARGUMENT);
  zfileinfo info;
  // Depth 1 stops at the directory's own entries.
  return checkIsDirectory(path, false, &info, "stats",
                          "the directory statistics path is not a directory") &&
         walk(path, {.MaxDepth = recursive ? SIZE_MAX : 1}, nullptr, nullptr, stats);
}

bool zrtDirSize(cstr path, bool recursive, uint64* size) {
  if (!size) return fail(ZERR_ARGUMENT);
  zwalkstats stats;
  // `*size` is written only on success.
  if (!zrtDirStats(path, recursive, &stats)) return false;
  *size = stats.Bytes;
  return true;
}

bool zrtDirMove(cstr source, cstr target, bool replace) {
  if (!isPath(target)) return fail(ZERR_ARGUMENT);
  Owned<char> proper = properPath(source);
  return proper && moveTree(proper.get(), target, replace);
}

bool zrtFileTreeRemove(cstr path, bool keepRoot, zwalkstats* stats) {
  Owned<char> proper = properPath(path);
  return proper && removeTree(proper.get(), keepRoot ? Removal::kContents : Removal::kAll, stats);
}

bool zrtDirRemoveAll(cstr path) { return zrtFileTreeRemove(path, false, nullptr); }

// Unlike zrtDirEnsureEmpty, this fails if the directory is missing.
bool zrtDirClean(cstr path) { return zrtFileTreeRemove(path, true, nullptr); }

// A missing directory is created and an existing one is emptied but kept. Anything else, a link to
// a directory included, is refused and left alone.
bool zrtDirEnsureEmpty(cstr path) {
  Owned<char> proper = properPath(path);
  zfileinfo info;
  bool exists;
  if (!proper || !zrtPathStatOrMissing(proper.get(), false, &exists, &info)) return false;
  if (!exists) return zrtDirCreateAll(proper.get());
  if (info.Type == ZFILE_TYPE_DIRECTORY) return removeTree(proper.get(), Removal::kContents);
  return kTreeErrors.fail(ZERR_TYPE, ZTREE_ERROR_TARGET, "ensure-empty",
                          "a non-directory object occupies the requested directory path");
}

// The type is taken from the caller and not looked up. Whatever is neither a directory nor a link
// goes to the file deletion.
bool zrtPathRemoveAny(cstr path, zfiletype type) {
  if (type == ZFILE_TYPE_DIRECTORY) return zrtDirRemoveAll(path);
  return type == ZFILE_TYPE_LINK ? zrtLinkDelete(path) : zrtFileDelete(path);
}
