// Symbolic links, hard links and FIFOs.
#include "platform/file.h"
#include "zrt/core/concat.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

constexpr ErrorDomain kLinkErrors{"zrt.link"};
constexpr ErrorDomain kFifoErrors{"zrt.fifo"};

// Looks at the path itself, since following it would show the target's type instead. A path that
// can't be queried fails with the error of zrtPathStat, and any other type fails in the words of
// the calling operation.
bool checkIsLink(cstr path, zlinkerror code, cstr operation) {
  zfileinfo info;
  return zrtPathStat(path, false, &info) &&
         (info.Type == ZFILE_TYPE_LINK ||
          kLinkErrors.fail(ZERR_TYPE, code, operation, "the path is not a symbolic link"));
}

}  // namespace

// Null, with the error set, when the read fails. The text comes back as stored, so a relative
// target stays relative to the link's directory.
Owned<char> linkText(platform::Place link) {
  platform::PathBuffer target;
  bool read = kLinkErrors.check(platform::readLink(link, target), ZLINK_ERROR_READ, "read",
                                "failed to read the symbolic link data");
  return read ? concat({target}) : nullptr;
}

bool createLink(cstr text, platform::Place link) {
  return kLinkErrors.check(platform::makeSymbolicLink(text, link), ZLINK_ERROR_CREATE, "create",
                           "failed to create the symbolic link");
}

bool checkLinkDelete(int code) {
  return kLinkErrors.check(code, ZLINK_ERROR_DELETE, "delete",
                           "failed to delete the symbolic link");
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

// The unnamed argument has no effect: a POSIX symbolic link doesn't record what kind of target it
// has.
bool zrtLinkCreate(cstr target, cstr link, bool) {
  if (!isPath(target) || !isPath(link)) return fail(ZERR_ARGUMENT);
  return createLink(target, link);
}

bool zrtLinkHard(cstr existing, cstr link) {
  if (!isPath(existing) || !isPath(link)) return fail(ZERR_ARGUMENT);
  return kLinkErrors.check(platform::makeHardLink(existing, link), ZLINK_ERROR_CREATE, "hard-link",
                           "failed to create the hard link");
}

str zrtLinkRead(cstr link) {
  return checkIsLink(link, ZLINK_ERROR_READ, "read") ? linkText(link).release() : nullptr;
}

str zrtLinkReadHandle(intptr_t handle, bool) {
  // Descriptors are ints, so the range is checked before the cast below can cut the handle.
  if (handle < 0 || handle > INT32_MAX) return fail(ZERR_ARGUMENT);
  return linkText({int(handle), ""}).release();
}

bool zrtLinkDelete(cstr link) {
  // The type is checked first because removeFile would delete a regular file as well.
  return checkIsLink(link, ZLINK_ERROR_DELETE, "delete") &&
         checkLinkDelete(platform::removeFile(link));
}

bool zrtFifoCreate(cstr path, uint32 mode) {
  if (!isPath(path) || !isMode(mode)) return fail(ZERR_ARGUMENT);
  return kFifoErrors.check(platform::makeFifo(path, mode), ZFIFO_ERROR_CREATE, "create",
                           "failed to create the FIFO");
}
