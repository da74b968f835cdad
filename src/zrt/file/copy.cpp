// Copying and moving a file. The copy is written to a draft beside its target.
#include "zrt/file/copy.h"

#include "zrt/file/draft.h"

namespace zrt::file {
namespace {

using platform::Place;

// Set-user-ID and set-group-ID. Without its owner, a file of mode 04755 is copied as 0755.
constexpr uint32 kSetIdBits = 06000;

// Copying and moving check the same things and differ in their words.
struct Relocation : Call {
  cstr badSource, badTarget, targetExists;
};

constexpr Relocation kCopy{{kFileErrors, ZFILE_ERROR_COPY, "copy"},
                           "the copy source path is not a regular file",
                           "the copy target is not a regular file",
                           "the copy target already exists"};
constexpr Relocation kMove{{kFileErrors, ZFILE_ERROR_MOVE, "move"},
                           "the move source path is not a regular file",
                           "the move target path is not a regular file",
                           "the move target already exists"};

// Looks at both ends before anything is opened or renamed. The identity test comes before the
// replace rule, so a file copied onto itself gives ZERR_ARGUMENT whether or not replacing is
// allowed.
bool checkEnds(const Relocation& way, Place source, Place target, CopyRules rules) {
  if (!isPath(source.path) || !isPath(target.path)) return fail(ZERR_ARGUMENT);
  zfileinfo from, to;
  if (!checkStat(platform::statPath(source, rules.follow, &from))) return false;
  if (from.Type != ZFILE_TYPE_FILE) return way.fail(ZERR_TYPE, way.badSource);
  if (!lookAt(target, &to)) return false;
  if (to.Type == ZFILE_TYPE_NONE) return true;
  if (to.Type != ZFILE_TYPE_FILE) return way.fail(ZERR_TYPE, way.badTarget);
  if (isSameObject(from, to)) {
    return way.fail(ZERR_ARGUMENT, "source and target refer to the same file");
  }
  return rules.replace || way.fail(ZERR_EXISTS, way.targetExists);
}

// The loop is the fallback for the kernel's copy. A count of 0 is the end of the file, while a
// failed allocation, read or write gives false. With full reads, 100'000 bytes come as 65'536,
// 34'464 and 0.
bool copyContent(zfile* from, zfile* to) {
  if (platform::copyInKernel(from->descriptor.get(), to->descriptor.get())) return true;
  constexpr size_t kChunk = 65536;  // Too much for a coroutine's stack.
  Owned<char> chunk(static_cast<char*>(zrtMalloc(kChunk)));
  for (size_t count; chunk && zrtRead(from, chunk.get(), kChunk, &count);) {
    if (count == 0) return true;
    if (!zrtWriteFull(to, chunk.get(), count, nullptr)) return false;
  }
  return false;
}

}  // namespace

bool changeMode(int descriptor, uint32 mode) {
  return checkModeChange(platform::setFileMode(descriptor, mode));
}

bool commit(int descriptor) {
  int code = platform::syncFile(descriptor);
  // Some file systems can't do it for a directory.
  return platform::errorKind(code) == ZERR_ARGUMENT ||
         kFileErrors.check(code, ZFILE_ERROR_SYNC, "flush", "failed to flush the file");
}

bool carryOver(Carry carry, int original, const zfileinfo& info, int copy) {
  if (carry == Carry::kNothing) return true;
  // Times are set after the content, since writing would change them again. For a move, the commit
  // comes last so that it covers the times, owner and mode too.
  if (!checkSetTimes(platform::setFileTimes(copy, info.Accessed, info.Modified))) return false;
  if (carry == Carry::kEverything) {
    return checkModeChange(platform::copyOwnerAndMode(copy, {original, ""}, 0)) && commit(copy);
  }
  // A program must not come to run with the rights of whoever copied it.
  return changeMode(copy, info.Type == ZFILE_TYPE_FILE ? info.Mode & ~kSetIdBits : info.Mode);
}

bool copyFile(Place source, Place target, CopyRules rules) {
  if (!checkEnds(kCopy, source, target, rules)) return false;
  // The path may name something else since checkEnds looked. Opening without waiting keeps a pipe
  // from blocking here, and the type is then checked again on the open descriptor.
  const uint32 flags =
      ZFILE_READ | platform::kOpenWithoutWaiting | (rules.follow ? 0 : ZFILE_NOFOLLOW);
  FilePtr from = openFile(source, flags);
  zfileinfo info;
  if (!from || !zrtFileStat(from.get(), &info)) return false;
  if (info.Type != ZFILE_TYPE_FILE) {
    return kCopy.fail(ZERR_TYPE, "the copy source is not a regular file");
  }

  // If a mode is to be carried over, the draft stays private until carryOver sets it, so others
  // can't read the content early. Otherwise it starts with the original's permission bits: 04644
  // gives 0644.
  Draft draft(target, ".zrt-copy-",
              rules.carry == Carry::kNothing ? info.Mode & 0777 : kPrivateFileMode);
  // Only publish touches the target's name, after every earlier step has succeeded.
  return draft.file() && copyContent(from.get(), draft.file()) &&
         carryOver(rules.carry, from->descriptor.get(), info, draft.file()->descriptor.get()) &&
         draft.close() && checkRename(draft.publish(rules.replace, rules.commitName));
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

// The rules don't follow links by default, so a link as the source gives ZERR_TYPE.
bool zrtFileCopy(cstr source, cstr target, bool replace) {
  return copyFile(source, target, {replace});
}

bool zrtFileMove(cstr source, cstr target, bool replace) {
  if (!checkEnds(kMove, source, target, {replace})) return false;
  // A rename can't cross file systems. That one failure leads to a copy, and any other code is the
  // final result.
  int code = renameDurably(source, target, replace);
  if (!platform::isCrossDevice(code)) return checkRename(code);
  // The source is deleted after the copy has its name. If the deletion fails, the result is false
  // and both files exist.
  return copyFile(source, target, {.replace = replace, .carry = Carry::kEverything}) &&
         zrtFileDelete(source);
}
