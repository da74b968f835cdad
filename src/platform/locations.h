// The places that the system knows by name. Functions that return an int return an error code.
#pragma once

#include "platform/file.h"

namespace zrt::platform {

int workingDirectory(PathBuffer& path);
int setWorkingDirectory(const char* path);
int realPath(const char* path, PathBuffer& resolved);
// From the password database.
int homeDirectory(PathBuffer& path);

// Where the executable was when the process started; empty when the system doesn't tell.
const char* executablePath();
// Opens the running executable, even after it was replaced or deleted.
constexpr const char* kRunningExecutable = "/proc/self/exe";
// Whatever the process prints to.
constexpr const char* kStandardOutput = "/proc/self/fd/1";
constexpr const char* kStandardError = "/proc/self/fd/2";

}  // namespace zrt::platform
