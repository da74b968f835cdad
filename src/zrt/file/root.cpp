// Each operation walks to the directory that holds its object and makes one call there.
#include "zrt/file/root.h"

#include "platform/system_error.h"
#include "zrt/core/concat.h"
#include "zrt/file/file.h"
#include "zrt/file/root_walk.h"

// Lookups start from the descriptor. The path is kept for reporting and for naming nested roots,
// so it may go stale if the directory is renamed.
struct zroot {
  zrt::Owned<char> path;
  zrt::platform::Descriptor directory;
};

namespace zrt::file {
namespace {

// A null path means that copying or joining it failed, and is passed on as a null root.
zroot* makeRoot(Owned<char> path, platform::Descriptor directory) {
  return path ? new (onHeap()) zroot{std::move(path), std::move(directory)} : nullptr;
}

FilePtr openInside(zroot* root, cstr path, const zfileoptions& options, uint32 extraFlags) {
  RootWalk walk;
  // An exclusive open must meet an existing link as an existing name, so the last link is left
  // unfollowed for it as well as for ZFILE_NOFOLLOW.
  if (!walk.resolve(root, path, !(options.Flags & (ZFILE_NOFOLLOW | ZFILE_EXCLUSIVE)))) {
    return nullptr;
  }
  // The walk drops the separator from the name, so "f/" would otherwise open "f". A link whose
  // target ends with one counts too.
  if (walk.endsWithSeparator() || walk.atRoot()) {
    return kRootErrors.fail(ZERR_TYPE, ZROOT_ERROR_FILE, "open-file",
                            walk.endsWithSeparator()
                                ? "a file path cannot end with a directory separator"
                                : "the root-relative path is a directory");
  }
  // The file object is made before the system call, so a failed allocation cannot leave a newly
  // created file behind.
  FilePtr file = adoptFile({}, options.Flags);
  if (!file) return nullptr;
  // ZFILE_NOFOLLOW is added even after links were followed: the walk ended at a name that was no
  // link, and one put there since must make the open fail.
  int code = platform::openFile(walk.place(), options.Flags | extraFlags | ZFILE_NOFOLLOW,
                                options.Mode, &file->descriptor);
  if (!kRootErrors.check(code, ZROOT_ERROR_FILE, "open-file",
                         "failed to open the root-relative file")) {
    return nullptr;
  }
  return file;
}

// Looks at the name itself, since the walk has already followed the last link if that was wanted.
// A trailing separator then demands a directory, so "f/" fails for a regular file.
bool statFound(const RootWalk& walk, cstr operation, zfileinfo* info) {
  return kRootErrors.check(platform::statPath(walk.place(), false, info), ZROOT_ERROR_STAT, "stat",
                           "failed to open root-relative metadata") &&
         (!walk.endsWithSeparator() || info->Type == ZFILE_TYPE_DIRECTORY ||
          kRootErrors.fail(ZERR_TYPE, ZROOT_ERROR_STAT, operation,
                           "a path ending with a separator is not a directory"));
}

// Walks to the name of something that is about to be made, and is no directory.
bool resolveNew(RootWalk& walk, zroot* root, cstr path, zrooterror code, cstr operation,
                cstr refusal) {
  // The last name is not followed, so a link already there is met as an existing object instead of
  // leading the new one elsewhere.
  return walk.resolve(root, path, false) &&
         (!(walk.endsWithSeparator() || walk.atRoot()) ||
          kRootErrors.fail(ZERR_ARGUMENT, code, operation, refusal));
}

Failed failLinkType(cstr operation, cstr message) {
  return kRootErrors.fail(ZERR_TYPE, ZROOT_ERROR_LINK, operation, message);
}

}  // namespace

int openForServing(const zroot* root, cstr path, ServedFile* file) {
  int code = platform::openBeneath({root->directory.get(), path}, &file->descriptor);
  // A missing file is answered at once. Other failures go on to the slower walk, which either
  // finds the object or gives a reason.
  if (platform::errorKind(code) == ZERR_NOT_FOUND) return code;
  bool mustBeDirectory = false;
  if (code) {  // The call may be forbidden here, or have met a concurrent rename.
    IsolateError isolated;
    RootWalk walk;
    if (!walk.resolve(root, path, true)) {
      // A refusal by the walk itself, such as an escape, may carry no system code. The first
      // call's code then stands in, so a failure is not returned as zero.
      int reason = zrtErrorSystemCode(zrtGetError());
      return reason ? reason : code;
    }
    code = platform::openAnything(walk.place(), &file->descriptor);
    // What cannot be opened the first way may still be a directory that opens as an anchor. If
    // both fail, the first of the two codes is returned.
    if (code && platform::openAnchor(walk.place(), false, &file->descriptor) != 0) return code;
    // The place handed to the system has lost its trailing separator, so the type has to be
    // compared by hand below.
    mustBeDirectory = walk.endsWithSeparator();
  }
  code = platform::statFile(file->descriptor.get(), &file->info);
  bool misnamed = !code && mustBeDirectory && file->info.Type != ZFILE_TYPE_DIRECTORY;
  return misnamed ? platform::kNotFound : code;
}

// An open file keeps its inode, so no other has that number.
bool leadsTo(const zroot* root, cstr path, const ServedFile& file) {
  zfileinfo found;
  return platform::statPath({root->directory.get(), path}, true, &found) == 0 &&
         isSameObject(found, file.info);
}

// A change of rights shows as a change.
bool renew(const zroot* root, cstr path, ServedFile* file) {
  // The copy is needed because the look writes straight into `file->info`. That holds the new data
  // even when the answer is false, as long as the look succeeded.
  const zfileinfo known = file->info;
  return platform::statPath({root->directory.get(), path}, true, &file->info) == 0 &&
         isSameObject(file->info, known) && file->info.Changed == known.Changed;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

zroot* zrtRootOpen(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  platform::Descriptor directory;
  int code = platform::openAnchor(path, true, &directory);
  // The same code also comes from a path such as "file/x", where a name in the middle is no
  // directory. Only if the path exists is the path itself the wrong type.
  if (platform::isNotDirectory(code) && zrtPathExists(path)) {
    return kRootErrors.fail(ZERR_TYPE, ZROOT_ERROR_OPEN, "open",
                            "the root path is not a directory");
  }
  if (!kRootErrors.check(code, ZROOT_ERROR_OPEN, "open", "failed to open the root directory")) {
    return nullptr;
  }
  return makeRoot(concat({path}), std::move(directory));
}

// The last link is followed, and the new root holds a descriptor of its own, so it outlives
// `root`. From then on its own directory is the limit: a ".." that was fine in the outer root can
// be an escape here.
zroot* zrtRootOpenIn(zroot* root, cstr path) {
  RootWalk walk;
  platform::Descriptor directory;
  if (!walk.resolve(root, path, true) ||
      !kRootErrors.check(platform::openAnchor(walk.place(), false, &directory), ZROOT_ERROR_RESOLVE,
                         "resolve", "failed to open a root path directory")) {
    return nullptr;
  }
  // The names are joined as given, not as resolved: "deep" is reported as "deep" although it links
  // to "x/y".
  return makeRoot(Owned<char>(zrtPathJoin(root->path.get(), path)), std::move(directory));
}

// The temporary owner frees the root whether or not closing succeeds, so the pointer is dead after
// either result.
bool zrtRootClose(zroot* root) {
  if (!root) return fail(ZERR_ARGUMENT);
  return kRootErrors.check(Owned<zroot>(root)->directory.close(), ZROOT_ERROR_CLOSE, "close",
                           "failed to close the root directory");
}

cstr zrtRootPath(const zroot* root) {
  if (!root) return fail(ZERR_ARGUMENT);
  return root->path.get();
}

// The root keeps ownership of the descriptor, so the caller must not close it.
intptr_t zrtRootNative(const zroot* root) {
  return root ? root->directory.get() : fail(ZERR_ARGUMENT).as(-1);
}

zfile* zrtRootFileOpen(zroot* root, cstr path, const zfileoptions* options) {
  options = checkedOptions(options);
  return options ? openInside(root, path, *options, 0).release() : nullptr;
}

// The type is read from the opened file, not from the path, so a rename in between cannot make
// them differ. An object of another type gives null without an error of its own.
zfile* zrtRootFileOpenRegular(zroot* root, cstr path, zfileinfo* info) {
  if (!root || !isPath(path)) return nullptr;
  if (!info) return fail(ZERR_ARGUMENT);
  // Without this flag, opening a FIFO that has no writer would block before its type could be
  // seen.
  FilePtr file = openInside(root, path, {.Flags = ZFILE_READ}, platform::kOpenWithoutWaiting);
  bool regular = file && zrtFileStat(file.get(), info) && info->Type == ZFILE_TYPE_FILE;
  return regular ? file.release() : nullptr;
}

bool zrtRootStat(zroot* root, cstr path, bool follow, zfileinfo* info) {
  if (!info) return fail(ZERR_ARGUMENT);
  RootWalk walk;
  return walk.resolve(root, path, follow) && statFound(walk, "stat", info);
}

// The metadata is read first to refuse a path like "f/", and `info` has no other use. With
// `follow` off, a final link is itself the object of the change.
bool zrtRootSetMode(zroot* root, cstr path, bool follow, uint32 mode) {
  if (!isMode(mode)) return fail(ZERR_ARGUMENT);
  RootWalk walk;
  zfileinfo info;
  return walk.resolve(root, path, follow) && statFound(walk, "set-mode", &info) &&
         kRootErrors.check(platform::setMode(walk.place(), false, mode), ZROOT_ERROR_STAT,
                           "set-mode", "failed to update the root-relative mode");
}

// Unlike the other creating calls, this takes a trailing separator, as the name is to become a
// directory.
bool zrtRootDirCreate(zroot* root, cstr path, uint32 mode) {
  if (!isMode(mode)) return fail(ZERR_ARGUMENT);
  RootWalk walk;
  return walk.resolve(root, path, false) &&
         kRootErrors.check(platform::makeDirectory(walk.place(), mode), ZROOT_ERROR_CREATE,
                           "create-dir", "failed to create the root-relative directory");
}

bool zrtRootRemove(zroot* root, cstr path) {
  RootWalk walk;
  if (!walk.resolve(root, path, false)) return false;
  if (walk.atRoot()) {
    return kRootErrors.fail(ZERR_PERMISSION, ZROOT_ERROR_ESCAPE, "remove",
                            "the root directory itself cannot be removed");
  }
  // Tries the name as a file and turns to the directory call if the type is wrong. With a trailing
  // separator the file call is skipped, so "up/" does not remove the link "up".
  int code = walk.endsWithSeparator() ? 0 : platform::removeFile(walk.place());
  if (walk.endsWithSeparator() || platform::errorKind(code) == ZERR_TYPE) {
    code = platform::removeDirectory(walk.place());
  }
  return kRootErrors.check(code, ZROOT_ERROR_REMOVE, "remove",
                           platform::errorKind(code) == ZERR_NOT_FOUND
                               ? "failed to open the root-relative object for removal"
                               : "failed to remove the root-relative object");
}

str zrtRootLinkRead(zroot* root, cstr path) {
  RootWalk walk;
  if (!walk.resolve(root, path, false)) return nullptr;
  if (walk.endsWithSeparator()) {
    return failLinkType("read-link", "a link path cannot end with a directory separator");
  }
  platform::PathBuffer target;
  bool read = kRootErrors.check(platform::readLink(walk.place(), target), ZROOT_ERROR_LINK,
                                "read-link", "failed to read the root-relative link");
  return read ? concat({target}).release() : nullptr;
}

// The target is stored as given and may point outside the root, as with "..". It is the walk that
// refuses such a link when it comes to follow it. The last argument has no effect here.
bool zrtRootLinkCreate(zroot* root, cstr target, cstr link, bool) {
  if (!isPath(target)) return fail(ZERR_ARGUMENT);
  RootWalk walk;
  return resolveNew(walk, root, link, ZROOT_ERROR_LINK, "create-link",
                    "a link path must name a new root-relative object") &&
         kRootErrors.check(platform::makeSymbolicLink(target, walk.place()), ZROOT_ERROR_LINK,
                           "create-link", "failed to create the root-relative symbolic link");
}

// A source that is a link is followed, so the new name joins the file behind it. Each walk holds
// its own open directory, which lets both places be used in one call.
bool zrtRootLinkHard(zroot* root, cstr existing, cstr link) {
  if (!isPath(link)) return fail(ZERR_ARGUMENT);
  RootWalk from, to;
  zfileinfo info;
  if (!from.resolve(root, existing, true)) return false;
  if (from.endsWithSeparator()) {
    return failLinkType("hard-link", "a hard-link source cannot end with a separator");
  }
  if (!statFound(from, "stat", &info)) return false;
  if (info.Type != ZFILE_TYPE_FILE) {
    return failLinkType("hard-link", "a hard-link source must be a regular file");
  }
  return resolveNew(to, root, link, ZROOT_ERROR_LINK, "hard-link",
                    "a hard-link path must name a new file") &&
         kRootErrors.check(platform::makeHardLink(from.place(), to.place()), ZROOT_ERROR_LINK,
                           "hard-link", "failed to create the root-relative hard link");
}

// The separator and root checks in `resolveNew` make "x/.." an argument error before the system is
// asked.
bool zrtRootFifoCreate(zroot* root, cstr path, uint32 mode) {
  if (!isMode(mode)) return fail(ZERR_ARGUMENT);
  RootWalk walk;
  return resolveNew(walk, root, path, ZROOT_ERROR_CREATE, "create-fifo",
                    "a FIFO path must name a new root-relative object") &&
         kRootErrors.check(platform::makeFifo(walk.place(), mode), ZROOT_ERROR_CREATE,
                           "create-fifo", "failed to create the root-relative FIFO");
}
