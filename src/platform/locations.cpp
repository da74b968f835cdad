/*
 * Answers where the process works, where its user's home is and which file it was started from,
 * the last from a copy made before main().
 */
#include "platform/locations.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>

namespace zrt::platform {
namespace {

// realpath() isn't told the size of its buffer and expects at least this much.
static_assert(sizeof(PathBuffer) >= PATH_MAX);

PathBuffer gExecutable;

// Read before main: once an upgrade has replaced the file, the link ends in " (deleted)".
[[gnu::constructor(101)]] void findExecutable() {
  // An empty path means that the link couldn't be read.
  if (readLink(kRunningExecutable, gExecutable) != 0) gExecutable[0] = '\0';
}

}  // namespace

int workingDirectory(PathBuffer& path) { return getcwd(path, sizeof path) ? 0 : errno; }

int setWorkingDirectory(const char* path) { return chdir(path) == 0 ? 0 : errno; }

int realPath(const char* path, PathBuffer& resolved) {
  return realpath(path, resolved) ? 0 : errno;
}

int homeDirectory(PathBuffer& path) {
  passwd entry, *found;
  PathBuffer texts;
  // Asks the user database about the effective user, not the environment. The strings of `entry`
  // lie in `texts`, so the path must be copied before returning.
  if (int code = getpwuid_r(geteuid(), &entry, texts, sizeof texts, &found)) return code;
  // A user without an entry is no error to getpwuid_r(), which returns 0 and a null `found`.
  if (!found) return ENOENT;
  std::snprintf(path, sizeof path, "%s", entry.pw_dir);
  return 0;
}

const char* executablePath() { return gExecutable; }

}  // namespace zrt::platform
