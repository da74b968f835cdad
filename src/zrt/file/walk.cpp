// A walk keeps a stack of the directories that it is in, each with its open listing, and one buffer
// with the path of the entry at hand. The system is only ever given the last name of that path.
#include "zrt/file/walk.h"

#include "platform/system_error.h"
#include "zrt/core/vector.h"
#include "zrt/core/view.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"

namespace zrt::file {
namespace {

constexpr ErrorDomain kWalkErrors{"zrt.walk"};
constexpr zwalkoptions kDefaultOptions{.MaxDepth = SIZE_MAX};

// An entry without the pointers, which move when the path grows.
struct Object {
  // The descriptor that the name is relative to. Below the root it belongs to the listing of the
  // parent level, which stays open while the entry is handled.
  int directory;
  size_t nameOffset, pathSize;
  size_t depth;
  zfileinfo info;
  uint32 flags;
};

struct Level {
  Object object;
  platform::Listing listing;  // Not open for a directory that is passed over.
};

// The kinds of error for which OnError is asked. Others, such as a lack of memory, end the walk at
// once.
bool isAboutThePath(zerrkind kind) {
  return kind == ZERR_TYPE || kind == ZERR_IO || kind == ZERR_NOT_FOUND ||
         kind == ZERR_PERMISSION || kind == ZERR_AGAIN || kind == ZERR_UNSUPPORTED;
}

// Each step returns whether the walk goes on. If not, it has either stopped or set an error.
class Walk {
 public:
  Walk(const zwalkoptions& options, zwalkproc procedure, ptr data)
      : options_(options), procedure_(procedure), data_(data) {}

  bool run(platform::Place root) {
    // The root is handed to the system by its whole path, hence the name offset 0. Entries below
    // it go by their last name alone.
    bool going = appendName(root.path) && examine({root.directory, 0, pathSize()});
    while (going && !levels_.empty()) going = advance(*levels_.back());
    // A walk that was stopped succeeds. Otherwise the end of going means that an error is set.
    return going || stats_.Stopped;
  }

  const zwalkstats& stats() const { return stats_; }

 private:
  size_t pathSize() const { return path_.size() - 1; }

  bool appendName(std::string_view name) {
    if (!path_.empty()) {
      path_.pop();
      // A path that already ends in a slash gets no second one: "/" and "etc" give "/etc", "a" and
      // "b" give "a/b".
      if (path_.back() != '/' && !path_.push('/')) return false;
    }
    return path_.append(name) && path_.push('\0');
  }

  void returnTo(const Object& directory) {
    // Keeps one character more and turns it into the terminator. "t/a/b" cut back to "t/a" keeps
    // "t/a/" first, and "/etc" cut back to "/" keeps "/e".
    path_.truncate(directory.pathSize + 1);
    path_.back() = '\0';
  }

  platform::Place placeOf(const Object& object) const {
    return {object.directory, path_.data() + object.nameOffset};
  }

  // Handles one name of the innermost directory, or leaves that directory when there are no more.
  bool advance(Level& level) {
    returnTo(level.object);
    cstr name = nullptr;
    zfiletype type;
    // A listing that was never opened yields no name, so a directory that is passed over still
    // gets its LEAVE.
    int code = level.listing.isOpen() ? level.listing.next(&name, &type) : 0;
    if (!checkReadDirectory(code) && !recover()) return false;
    if (!name) {
      // Copied because pop destroys the level that the reference points to.
      Object left = level.object;
      levels_.pop();
      return report(left, ZWALK_LEAVE) == ZWALK_CONTINUE;
    }
    std::string_view text = name;
    if (text == "." || text == "..") return true;
    // The root's level is on the stack, so its direct entries get depth 1.
    return appendName(text) && examine({level.listing.placeOf(name).directory,
                                        pathSize() - text.size(), pathSize(), levels_.size()});
  }

  bool examine(Object object) {
    const platform::Place place = placeOf(object);
    // Looks at the entry itself first. One that is gone is passed over, whereas a link whose
    // target is missing fails in the second call and becomes an error.
    int code = platform::statPath(place, false, &object.info);
    if (hasVanished(object, code)) return true;
    if (code == 0 && object.info.Type == ZFILE_TYPE_LINK) {
      object.flags |= ZWALK_ENTRY_LINK;
      if (options_.Flags & ZWALK_FOLLOW_LINKS) code = platform::statPath(place, true, &object.info);
    }
    if (!checkStat(code)) return recover();
    if (zrtUtf8Valid(strView(place.path), nullptr)) object.flags |= ZWALK_ENTRY_UTF8;
    if (!count(object)) return false;
    if (object.info.Type == ZFILE_TYPE_DIRECTORY) return enter(object);
    return report(object, ZWALK_ITEM) == ZWALK_CONTINUE;
  }

  // A missing root is an error. Anything below it may have been removed since its name was read.
  static bool hasVanished(const Object& object, int code) {
    return code == platform::kNotFound && object.depth > 0;
  }

  bool enter(Object object) {
    // Must come before the push, or the directory would find itself among its ancestors and count
    // as a cycle.
    const uint32 barriers = barriersOf(object.info);
    object.flags |= barriers;
    Owned<Level> level(new (onHeap()) Level{object});
    if (!level || !levels_.push(std::move(level))) return false;
    zwalkcontrol control = report(object, ZWALK_ENTER);
    // After a SKIP the level stays on the stack with its listing closed, and advance then reports
    // the LEAVE.
    if (control != ZWALK_CONTINUE) return control == ZWALK_SKIP;
    if (barriers || object.depth >= options_.MaxDepth) return true;

    // A link may be followed only if the entry was seen to be one, so a directory replaced by a
    // link since then is not entered.
    int code = levels_.back()->listing.open(placeOf(object), object.flags & ZWALK_ENTRY_LINK);
    return hasVanished(object, code) || checkOpenDirectory(code) || recover();
  }

  uint32 barriersOf(const zfileinfo& directory) const {
    uint32 flags = 0;
    // Compares with the open ancestors and not with all that was visited, so two links to one
    // directory are both walked and only a loop is barred.
    for (const Owned<Level>& ancestor : levels_) {
      if (isSameObject(ancestor->object.info, directory)) flags |= ZWALK_ENTRY_CYCLE;
    }
    if (options_.Flags & ZWALK_ONE_FILESYSTEM && !levels_.empty() &&
        levels_[0]->object.info.Device != directory.Device) {
      flags |= ZWALK_ENTRY_CROSS_FILESYSTEM;
    }
    return flags;
  }

  bool count(const Object& object) {
    const zfiletype type = object.info.Type;
    ++stats_.Items;
    if (object.flags & ZWALK_ENTRY_LINK) ++stats_.Links;
    // An unfollowed link adds to Items and Links alone. A followed one also counts as its target:
    // a link to a file of 5 bytes adds a file and 5 bytes.
    if (type == ZFILE_TYPE_LINK) return true;
    ++(type == ZFILE_TYPE_FILE        ? stats_.Files
       : type == ZFILE_TYPE_DIRECTORY ? stats_.Directories
                                      : stats_.Others);
    return type != ZFILE_TYPE_FILE ||
           !__builtin_add_overflow(stats_.Bytes, object.info.Size, &stats_.Bytes) ||
           kWalkErrors.fail(ZERR_RANGE, ZWALK_ERROR_OVERFLOW, "stats",
                            "file walk statistics overflowed");
  }

  // Leaves an error exactly when it answers ZWALK_ERROR.
  zwalkcontrol report(const Object& object, zwalkevent event) {
    constexpr Call kCallback{kWalkErrors, ZWALK_ERROR_CALLBACK, "callback"};
    if (!procedure_) return ZWALK_CONTINUE;
    // The strings point into path_, which is cut and refilled as the walk goes on, so they last
    // for this call only.
    const zpathparts parts = kNativePaths.parse({path_.data(), pathSize()});
    const WalkEntry entry{
        {path_.data(), parts.Parent, parts.Name, object.info, event, object.flags, object.depth},
        placeOf(object)};
    const zwalkcontrol control = procedure_(&entry, data_);
    // The cast also turns negative values into large ones. SKIP has a meaning only where a
    // directory is about to be listed.
    if (uint32(control) > ZWALK_ERROR || (control == ZWALK_SKIP && event != ZWALK_ENTER)) {
      return kCallback.fail(ZERR_VALUE, "the file walk callback returned an invalid control value")
          .as(ZWALK_ERROR);
    }
    if (control != ZWALK_ERROR) {
      zrtClearError();
    } else if (!zrtGetError()) {
      kCallback.fail(ZERR_INTERNAL, "the file walk callback failed without setting an error");
    }
    stats_.Stopped = control == ZWALK_STOP;
    return control;
  }

  // Asks whether to go on in spite of the current error.
  bool recover() {
    if (!options_.OnError || !isAboutThePath(zrtErrorKind(zrtGetError()))) return false;
    // Taken out of the slot so that an error set by the handler can be told apart. On ABORT that
    // one wins, and without one the original goes back.
    ErrorPtr error(zrtTakeError());
    const zwalkerroraction action = options_.OnError(path_.data(), error.get(), data_);
    if (uint32(action) > ZWALK_ERROR_STOP) {
      return kWalkErrors.fail(ZERR_VALUE, ZWALK_ERROR_CALLBACK, "on-error",
                              "the file walk error callback returned an invalid action");
    }
    if (action != ZWALK_ERROR_ABORT) {
      zrtClearError();
    } else if (!zrtGetError()) {
      currentErrorSlot() = error.release();
    }
    stats_.Stopped = action == ZWALK_ERROR_STOP;
    return action == ZWALK_ERROR_SKIP;
  }

  const zwalkoptions options_;
  const zwalkproc procedure_;
  const ptr data_;
  Vector<char> path_;  // With its terminator.
  Vector<Owned<Level>> levels_;
  zwalkstats stats_{};
};

}  // namespace

bool walk(platform::Place root, const zwalkoptions& options, zwalkproc procedure, ptr data,
          zwalkstats* stats) {
  // report takes any error that it finds for the callback's own, so one from before the walk must
  // not be in the slot.
  FreshError fresh;
  Walk walk(options, procedure, data);
  if (!walk.run(root)) return false;
  // Written after a complete or stopped walk. A failed one leaves the caller's statistics as they
  // were.
  if (stats) *stats = walk.stats();
  return true;
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

void zrtWalkOptionsInit(zwalkoptions* options) {
  if (options) *options = kDefaultOptions;
}

bool zrtFileWalk(cstr path, const zwalkoptions* options, zwalkproc procedure, ptr data,
                 zwalkstats* stats) {
  if (!options) options = &kDefaultOptions;
  // Relies on ZWALK_ONE_FILESYSTEM being the highest flag, so a higher one has to change this
  // test.
  if (!isPath(path) || options->Flags >= ZWALK_ONE_FILESYSTEM * 2) return fail(ZERR_ARGUMENT);
  return walk(path, *options, procedure, data, stats);
}
