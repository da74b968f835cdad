// The paths that come from the system and the environment.
#include "platform/locations.h"

#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/environment.h"
#include "zrt/file/file.h"
#include "zrt/file/path.h"

using namespace zrt;
using namespace zrt::file;

namespace {

// For answers that are missing without any system code to translate.
Failed failMissing(cstr operation, cstr message) {
  return kPathErrors.fail(ZERR_NOT_FOUND, ZPATH_ERROR_SYSTEM, operation, message);
}

}  // namespace

str zrtPathCwd() {
  platform::PathBuffer path;
  if (!kPathErrors.check(platform::workingDirectory(path), ZPATH_ERROR_SYSTEM, "cwd",
                         "failed to query the current directory")) {
    return nullptr;
  }
  return concat({path}).release();
}

bool zrtPathSetCwd(cstr path) {
  if (!path) return fail(ZERR_ARGUMENT);
  return kPathErrors.check(platform::setWorkingDirectory(path), ZPATH_ERROR_SYSTEM, "set-cwd",
                           "failed to change the current directory");
}

str zrtPathAbs(cstr path) {
  if (!path) return fail(ZERR_ARGUMENT);
  // An absolute path never asks for the working directory, so it works even when that can't be
  // queried.
  if (zrtPathIsAbs(path)) return zrtPathClean(strView(path), ZPATH_NATIVE);
  Owned<char> base(zrtPathCwd());
  return base ? zrtPathJoin(base.get(), path) : nullptr;
}

str zrtPathReal(cstr path) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  platform::PathBuffer resolved;
  if (!kPathErrors.check(platform::realPath(path, resolved), ZPATH_ERROR_SYSTEM, "real",
                         "failed to open the path for resolution")) {
    return nullptr;
  }
  return concat({resolved}).release();
}

str zrtPathRel(cstr base, cstr target) {
  // `to` is computed only after `from` has succeeded, so the error of the first failure is the one
  // that stays. Relative arguments both count from the working directory.
  Owned<char> from(zrtPathAbs(base)), to(from ? zrtPathAbs(target) : nullptr);
  return to ? zrtPathRelative(strView(from.get()), strView(to.get()), ZPATH_NATIVE) : nullptr;
}

str zrtPathHome() {
  str variable;
  // False means a failed lookup. An unset HOME is a success with a null value, and only then is
  // the system asked.
  if (!zrtEnvLookup("HOME", &variable)) return nullptr;
  Owned<char> home(variable);
  if (!home) {
    platform::PathBuffer path;
    if (!kPathErrors.check(platform::homeDirectory(path), ZPATH_ERROR_SYSTEM, "home",
                           "the user profile directory is not available")) {
      return nullptr;
    }
    home = concat({path});
  }
  // A HOME that is set but empty ends here as ZERR_NOT_FOUND instead of falling back to the
  // system. A null `home` means that the copy failed, and is returned as it is.
  if (home && !*home) return failMissing("home", "the user profile directory is empty");
  return home.release();
}

str zrtPathTemp() {
  str variable;
  if (!zrtEnvLookup("TMPDIR", &variable)) return nullptr;
  Owned<char> owner(variable);
  // Unlike HOME, an empty TMPDIR counts as unset and gives "/tmp".
  return zrtPathClean(strView(isPath(variable) ? variable : "/tmp"), ZPATH_NATIVE);
}

str zrtPathExecutable() {
  cstr path = platform::executablePath();
  // The platform signals failure by an empty string here, not by a code.
  if (!*path) return failMissing("executable", "failed to read the executable path");
  return concat({path}).release();
}

str zrtPathAppDir() {
  Owned<char> path(zrtPathExecutable()), parent(path ? zrtPathParent(path.get()) : nullptr);
  // A null parent is passed on as a failure of the calls above; an empty one means that the path
  // names no directory, and needs an error of its own.
  if (parent && !*parent) {
    return failMissing("app-dir", "the executable path has no parent directory");
  }
  return parent.release();
}
