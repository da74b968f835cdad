// Copying a tree. The walk holds the source's directories open, and the copy those of the target,
// so neither side is reached through a path that could be made to lead elsewhere.
//
// Whether one directory lies in another is decided by device and inode, never by the text of paths.
#include "platform/system_error.h"
#include "zrt/core/concat.h"
#include "zrt/core/vector.h"
#include "zrt/file/copy.h"
#include "zrt/file/temporary.h"
#include "zrt/file/tree.h"

namespace zrt::file {
namespace {

using platform::Descriptor, platform::Place;

constexpr Call kTarget{kTreeErrors, ZTREE_ERROR_TARGET, "copy"};
constexpr TempKind kStaging{".zrt-tree-", ".tmp", kTarget,
                            "failed to reserve a private tree staging directory"};

Failed failTargetInSource() {
  return kTreeErrors.fail(ZERR_ARGUMENT, ZTREE_ERROR_DESCENDANT, "copy",
                          "the tree copy target is the source or its descendant");
}

// Climbs from `directory`. Nothing reaches down through one that can't be climbed out of either.
bool liesWithin(Place directory, const zfileinfo& ancestor, bool* within) {
  // Each step opens ".." relative to the directory already held, so no path text is involved.
  Descriptor here;
  zfileinfo info{}, below{};
  int code = platform::openAnchor(directory, true, &here);
  // The root is its own parent, so meeting the same directory twice in a row ends the climb. From
  // /a/b with ancestor /a it sees b and then a, and stops with a match. With an unrelated ancestor
  // it sees b, a, the root and the root again, and stops without one.
  while (code == 0 && (code = platform::statFile(here.get(), &info)) == 0 &&
         !isSameObject(info, ancestor) && !isSameObject(info, below)) {
    below = info;
    code = platform::openAnchor({here.get(), ".."}, true, &here);
  }
  *within = isSameObject(info, ancestor);
  return platform::errorKind(code) == ZERR_PERMISSION || checkStat(code);
}

bool checkOutside(cstr target, const zfileinfo& source) {
  // The target may not exist yet, so the climb starts from its nearest existing parent. A relative
  // path that runs out becomes empty, which stands for the working directory.
  Owned<char> path = concat({target});
  while (path && *path && !zrtDirExists(path.get())) path.reset(zrtPathParent(path.get()));
  bool within;
  return path && liesWithin(*path ? path.get() : ".", source, &within) &&
         (!within || failTargetInSource());
}

// Visits the source and mirrors it in the target. enter() provides and opens a target directory
// and pushes it, leave() pops it and settles its final mode, and the items in between are created
// in the innermost open one. The object serves for one copy: it keeps the root, the staging state
// and the levels of that walk.
class TreeCopy {
 public:
  // `source` is an open directory.
  TreeCopy(const TreeCopySpec& spec, int source, const zfileinfo& sourceInfo)
      : flags_(spec.flags),
        carry_(spec.forMove                   ? Carry::kEverything
               : flags_ & ZTREE_COPY_METADATA ? Carry::kModeAndTimes
                                              : Carry::kNothing),
        source_(source, "."),
        sourceInfo_(sourceInfo) {}

  bool into(cstr target, zwalkstats* stats) {
    root_ = target;
    uint32 flags = (flags_ & ZTREE_COPY_FOLLOW_LINKS ? ZWALK_FOLLOW_LINKS : 0) |
                   (flags_ & ZTREE_COPY_ONE_FILESYSTEM ? ZWALK_ONE_FILESYSTEM : 0);
    return visitTree(source_, flags, stats, [this](const WalkEntry& entry) {
      return entry.Event == ZWALK_ENTER   ? enter(entry)
             : entry.Event == ZWALK_LEAVE ? leave(entry)
                                          : copyItem(entry);
    });
  }

  // The new target is built beside its place, and then renamed.
  bool staged(cstr target, zwalkstats* stats) {
    staging_ = true;
    Owned<char> parent(zrtPathParent(target));
    if (!parent) return false;
    // Staging next to the target keeps the final rename within one directory. Until that rename,
    // nothing is visible under the target's own name.
    Owned<char> path = createUnique(kStaging, parent.get(), nullptr, nullptr,
                                    [&](cstr name) { return makeDirectory(name, sourceInfo_); });
    if (!path) return false;
    if (into(path.get(), stats) && checkRename(renameDurably(path.get(), target, false))) {
      return true;
    }
    levels_.clear();  // The failure may be a lack of descriptors.
    IsolateError isolated;
    removeTree(path.get(), Removal::kOwnWork);
    return false;
  }

 private:
  // One target directory being filled. `made` is false for one that was there before, whose own
  // mode is to be respected.
  struct Level {
    Descriptor directory;
    Descriptor original;  // Only for a move, which needs its owner.
    zfileinfo info;       // As it was found or made.
    bool made;
  };

  // Below the root the entry's name is looked up in the innermost open target directory. The root
  // itself has no level yet when it is entered, so it goes by path.
  Place destinationOf(const WalkEntry& entry) {
    return entry.Depth ? Place(levels_.back().directory.get(), entry.place.path) : Place(root_);
  }

  // The owner must be able to fill it. The system applies the umask.
  bool makeDirectory(Place place, const zfileinfo& original) {
    // A plain copy starts from the original's mode, with the owner's access added and lent only
    // until leave(). When modes are carried over, the directory starts out private and gets its
    // real mode at the end.
    uint32 mode = carry_ == Carry::kNothing ? original.Mode : 0;
    return checkCreateDirectory(platform::makeDirectory(place, mode | kPrivateDirectoryMode));
  }

  // Removes what is there, if that is allowed.
  bool clear(Place place, const zfileinfo& found, cstr operation, cstr refusal) {
    if (!(flags_ & ZTREE_COPY_REPLACE)) {
      return kTreeErrors.fail(ZERR_EXISTS, ZTREE_ERROR_TARGET, operation, refusal);
    }
    if (found.Type != ZFILE_TYPE_DIRECTORY) return removeItem(place, found.Type);
    bool holdsSource;
    // What is in the way may be a directory that holds the source, and removing it would remove
    // the source with it.
    if (!liesWithin(source_, found, &holdsSource)) return false;
    return holdsSource ? failSourceInTheWay("copy") : removeTree(place, Removal::kAll);
  }

  bool provideDirectory(const WalkEntry& entry, Place place, bool* made) {
    // createUnique has already made the staging directory, so it counts as ours.
    if (entry.Depth == 0 && staging_) return *made = true;
    zfileinfo found;
    if (!lookAt(place, &found)) return false;
    *made = found.Type != ZFILE_TYPE_DIRECTORY;
    if (!*made) {
      // Merging needs a flag only at the root. Deeper directories are reached only after the root
      // has been merged into or newly made.
      return flags_ & ZTREE_COPY_MERGE || entry.Depth > 0 ||
             kTarget.fail(ZERR_EXISTS, "the target directory already exists");
    }
    return (found.Type == ZFILE_TYPE_NONE ||
            clear(place, found, "copy",
                  "a non-directory object occupies the target directory path")) &&
           makeDirectory(place, entry.Info);
  }

  bool enter(const WalkEntry& entry) {
    if (entry.Flags & ZWALK_ENTRY_CYCLE) {
      return kTreeErrors.fail(ZERR_VALUE, ZTREE_ERROR_LINK_CYCLE, "copy",
                              "following symbolic links encountered a directory cycle");
    }
    // A link or a mount may lead into the target, which would then be copied for ever.
    if (entry.Depth && isSameObject(entry.Info, levels_[0].info)) return failTargetInSource();

    const Place place = destinationOf(entry);
    Level level;
    if (!provideDirectory(entry, place, &level.made) ||
        !checkOpenDirectory(platform::openDirectory(place, false, &level.directory)) ||
        !checkStat(platform::statFile(level.directory.get(), &level.info))) {
      return false;
    }
    // checkOutside can't catch this one: copying /t/x into /t is allowed, but if the source holds
    // an x of its own, that maps to /t/x, the source itself.
    if (isSameObject(level.info, sourceInfo_)) return failSourceInTheWay("copy");
    if (carry_ == Carry::kEverything &&
        !checkOpenDirectory(platform::openAnchor(entry.place, false, &level.original))) {
      return false;
    }
    // Still empty, it has shown what the umask leaves. Now it is private until it is complete.
    bool isStaging = staging_ && entry.Depth == 0;
    // The staging directory drops from 0755 to 0700, say, while level.info keeps 0755 for leave()
    // to restore.
    return (!isStaging || changeMode(level.directory.get(), level.info.Mode & ~077)) &&
           levels_.push(std::move(level));
  }

  bool leave(const WalkEntry& entry) {
    // Moved out before the pop, so the descriptor stays open until this function returns.
    const Level level = std::move(levels_.back());
    levels_.pop();
    const int directory = level.directory.get();
    if (carry_ == Carry::kNothing) {
      // Takes back what makeDirectory lent. If the private mode is 0700, an original of 0555 was
      // made as 0755; 0200 was lent, and removing it gives 0555. The root is set even when nothing
      // was lent, because staging had narrowed it.
      uint32 lent = kPrivateDirectoryMode & ~entry.Info.Mode;
      bool differs = lent || entry.Depth == 0;
      return !level.made || !differs || changeMode(directory, level.info.Mode & ~lent);
    }
    // A directory that is moved into keeps its own owner and mode.
    if (carry_ == Carry::kEverything && !level.made) return commit(directory);
    // Has to wait until the directory is full: adding entries changes its modification time, and
    // the original's mode may forbid adding them.
    return carryOver(carry_, level.original.get(), entry.Info, directory);
  }

  bool copyItem(const WalkEntry& entry) {
    // A followed link keeps this flag but has the type of what it leads to. The type
    // ZFILE_TYPE_LINK therefore means a link to be copied as a link.
    const bool isLink = entry.Flags & ZWALK_ENTRY_LINK;
    if (isLink && flags_ & ZTREE_COPY_SKIP_LINKS) return true;
    if (entry.Info.Type == ZFILE_TYPE_LINK) return copyLink(entry, destinationOf(entry));
    if (entry.Info.Type == ZFILE_TYPE_FILE) return copyRegular(entry, destinationOf(entry));
    return flags_ & ZTREE_COPY_SKIP_SPECIAL ||
           kTreeErrors.fail(ZERR_UNSUPPORTED, ZTREE_ERROR_SPECIAL, "copy",
                            isLink ? "the followed link targets an unsupported special object"
                                   : "the source tree contains an unsupported special object");
  }

  bool copyLink(const WalkEntry& entry, Place place) {
    Owned<char> text = linkText(entry.place);
    zfileinfo found;
    if (!text || !lookAt(place, &found)) return false;
    // A link can't be created over an existing entry, so even an old link has to go first, if
    // replacing is allowed.
    if (found.Type != ZFILE_TYPE_NONE &&
        !clear(place, found, "copy-link", "the symbolic link target path already exists")) {
      return false;
    }
    return createLink(text.get(), place) &&
           (carry_ == Carry::kNothing ||
            checkSetTimes(
                platform::setTimes(place, false, &entry.Info.Accessed, &entry.Info.Modified)));
  }

  bool copyRegular(const WalkEntry& entry, Place place) {
    zfileinfo found;
    if (!lookAt(place, &found)) return false;
    // An existing regular file is left to copyFile, which is told below whether it may replace it.
    // Other objects are cleared away here.
    if (found.Type != ZFILE_TYPE_NONE && found.Type != ZFILE_TYPE_FILE &&
        !clear(place, found, "copy-file", "a non-file object occupies the target file path")) {
      return false;
    }
    return copyFile(entry.place, place,
                    {.replace = (flags_ & ZTREE_COPY_REPLACE) != 0,
                     .follow = (entry.Flags & ZWALK_ENTRY_LINK) != 0,
                     .carry = carry_,
                     .commitName = false});
  }

  const uint32 flags_;
  const Carry carry_;
  const Place source_;
  const zfileinfo sourceInfo_;
  cstr root_ = nullptr;
  bool staging_ = false;
  // Source directories entered and not yet left, outermost first. Index 0 is the target's root.
  Vector<Level> levels_;
};

bool areCopyFlags(uint32 flags) {
  constexpr uint32 kLinkRules = ZTREE_COPY_FOLLOW_LINKS | ZTREE_COPY_SKIP_LINKS;
  // The bound takes ZTREE_COPY_METADATA for the highest flag, so a new one above it would be
  // refused until this changes. Following links excludes skipping them, and replacing requires
  // merging.
  return flags < ZTREE_COPY_METADATA * 2 && (flags & kLinkRules) != kLinkRules &&
         (flags & ZTREE_COPY_MERGE || !(flags & ZTREE_COPY_REPLACE));
}

}  // namespace

bool copyTree(const TreeCopySpec& spec, zwalkstats* stats) {
  const bool follow = spec.flags & ZTREE_COPY_FOLLOW_LINKS;
  zfileinfo info, target;
  Descriptor source;
  if (!checkIsDirectory(spec.source, follow, &info, "copy",
                        "the tree copy source is not a directory") ||
      !checkOpenDirectory(platform::openAnchor(spec.source, follow, &source)) ||
      !checkStat(platform::statFile(source.get(), &info)) || !checkOutside(spec.target, info) ||
      !lookAt(spec.target, &target)) {
    return false;
  }
  TreeCopy copy(spec, source.get(), info);
  zwalkstats counted;
  // Only a missing target can be staged and renamed into place. An existing one is filled where it
  // is, so a failure there leaves behind what was copied so far.
  bool copied = target.Type == ZFILE_TYPE_NONE ? copy.staged(spec.target, &counted)
                                               : copy.into(spec.target, &counted);
  // The caller's statistics stay untouched unless the copy succeeds.
  if (copied && stats) *stats = counted;
  return copied;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

void zrtTreeCopyOptionsInit(ztreecopyoptions* options) {
  if (options) *options = {};
}

bool zrtFileTreeCopy(cstr source, cstr target, const ztreecopyoptions* options, zwalkstats* stats) {
  // Without options no flag is set, so an existing target is refused.
  const uint32 flags = options ? options->Flags : 0;
  if (!isPath(source) || !isPath(target) || !areCopyFlags(flags)) return fail(ZERR_ARGUMENT);
  return copyTree({source, target, flags, false}, stats);
}

bool zrtDirCopy(cstr source, cstr target, bool replace) {
  // Replacing is passed on together with merging, since areCopyFlags refuses it alone.
  ztreecopyoptions options{replace ? ZTREE_COPY_MERGE | ZTREE_COPY_REPLACE : 0u};
  return zrtFileTreeCopy(source, target, &options, nullptr);
}
