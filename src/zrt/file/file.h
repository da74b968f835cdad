// The open file, and what the file operations share.
//
// Transfers need no mutex: the system moves the cursor atomically with each transfer, and transfers
// at an offset don't touch it.
#pragma once

#include <atomic>

#include "platform/file.h"
#include "zrt/core/error.h"
#include "zrt/file.h"
#include "zrt/file/range_locks.h"

struct zfile {
  zrt::platform::Descriptor descriptor;
  const uint32 flags;
  zrt::file::RangeLocks locks;
  std::atomic<uint64> port = 0;  // The identity of the network port that it is bound to.
};

namespace zrt::file {

inline constexpr ErrorDomain kFileErrors{"zrt.file"};
inline constexpr ErrorDomain kDirectoryErrors{"zrt.dir"};

// Closes without a report, so a failure that led here stays the current error. After writing, end
// with `zrtClose(file.release())`.
using FilePtr = Owned<zfile>;

constexpr uint32 kSharedFileMode = 0666;
constexpr uint32 kPrivateFileMode = 0600;  // For keys, tokens and sessions.
constexpr uint32 kSharedDirectoryMode = 0777;
constexpr uint32 kPrivateDirectoryMode = 0700;

inline bool isPath(cstr path) { return path && *path; }
inline bool isMode(uint32 mode) { return mode <= 07777; }
inline bool isSameObject(const zfileinfo& one, const zfileinfo& other) {
  return one.Device == other.Device && one.Identity == other.Identity;
}

// Doesn't follow a link. The type is NONE where nothing is.
[[nodiscard]] bool lookAt(platform::Place place, zfileinfo* info);

// The caller's options or the defaults; null with the ARGUMENT error for a bad combination.
const zfileoptions* checkedOptions(const zfileoptions* options);

// The flags and the mode are trusted.
FilePtr openFile(platform::Place place, uint32 flags, uint32 mode = kSharedFileMode);
FilePtr adoptFile(platform::Descriptor descriptor, uint32 flags);

// zrtFileReadAllLimit of a file that has just been opened. `limit` is below SIZE_MAX.
Owned<uint8> readToEnd(zfile* file, size_t limit, size_t* size);

// zrtFileWriteAllFlags with the mode of a file that is created.
bool writeFile(cstr path, zbytesview data, uint32 flags, uint32 mode);
// zrtFileWriteAtomic with a mode. A replaced file loses the read and write permissions that `mode`
// lacks, so this is the way to store a secret. A link gives way, as it does to a move, or is
// refused.
bool writeFileAtomic(cstr path, zbytesview data, uint32 mode, bool overLink = true);
// Deletes what crashes have left of atomic writes. Nobody else may be writing in the directory.
void removeWriteDrafts(cstr directory);

// zrtFileTemp with a mode. An empty path is the place's own start, and `path` starts there too.
FilePtr createTempFile(platform::Place directory, cstr prefix, cstr suffix, uint32 mode,
                       Owned<char>* path);

// Renames, and commits the new name to disk. Returns the system's error code.
int renameDurably(platform::Place source, platform::Place target, bool replace);

Owned<char> linkText(platform::Place link);
bool createLink(cstr text, platform::Place link);

// Each reports a code of the system in the words of the public function that does the same.
bool checkRename(int code);
bool checkStat(int code);
bool checkSetTimes(int code);
bool checkDelete(int code);
bool checkLinkDelete(int code);
bool checkOpenDirectory(int code);
bool checkReadDirectory(int code);
bool checkCreateDirectory(int code);
bool checkRemoveDirectory(int code);
// For a mode that is only carried over: some file systems have one for all and refuse to change it.
bool checkModeChange(int code);

}  // namespace zrt::file
