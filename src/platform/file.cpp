/*
 * Wraps the Linux calls on files, directories and names so that failure comes back as an errno
 * value and results go through pointers. Calls such as those in openWith(), query() and
 * changeLock() run through attempt(), which does that translation. A Place supplies the directory
 * and path for the *at() calls, and the openers fill a Descriptor that the caller then passes on
 * as a plain number. Listing is the one type with state: open() has to succeed before next() and
 * placeOf(), while close() may come at any time and more than once.
 */
#include "platform/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "platform/posix.h"

namespace zrt::platform {
namespace {

constexpr int kReadAnything = O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;

// Makes a call and returns its error code. The result of a successful one goes to `result`.
template <class Call, class Result = long>
int attempt(Call&& call, Result* result = nullptr) {
  auto value = retry(call);
  if (value == -1) return errno;
  // Untouched on failure, so a caller can set a default beforehand, as readLink() does with its
  // size of 0.
  if (result) *result = Result(value);
  return 0;
}

// Adds O_CLOEXEC whatever the caller asked for, so that no descriptor opened here leaks into a
// program started by exec.
int openWith(Place place, int flags, uint32 mode, Descriptor* file) {
  return attempt([&] { return openat(place.directory, place.path, flags | O_CLOEXEC, mode); },
                 file);
}

// Translates zfileflag bits into those of open(). For example, ZFILE_WRITE | ZFILE_CREATE |
// ZFILE_TRUNCATE becomes O_WRONLY | O_CREAT | O_TRUNC | O_NOCTTY.
int openFlags(uint32 flags) {
  static constexpr std::pair<uint32, int> kFlags[] = {
      {ZFILE_CREATE, O_CREAT},          {ZFILE_TRUNCATE, O_TRUNC},    {ZFILE_APPEND, O_APPEND},
      {ZFILE_EXCLUSIVE, O_EXCL},        {ZFILE_NOFOLLOW, O_NOFOLLOW}, {ZFILE_SYNC, O_DSYNC},
      {kOpenWithoutWaiting, O_NONBLOCK}};
  // The access mode is a number rather than a set of bits: O_RDONLY | O_WRONLY isn't O_RDWR. So it
  // is chosen here and can't be part of the table.
  int result = !(flags & ZFILE_WRITE) ? O_RDONLY : flags & ZFILE_READ ? O_RDWR : O_WRONLY;
  for (auto [ours, native] : kFlags) result |= flags & ours ? native : 0;
  // Without O_NOCTTY, opening a terminal could make it the controlling terminal of the process.
  return result | O_NOCTTY;
}

int linkFlag(bool follow) { return follow ? 0 : AT_SYMLINK_NOFOLLOW; }

zfiletype typeOf(mode_t mode) {
  // clang-format off
  switch (mode & S_IFMT) {
    // Listing::next() gets here when the file system leaves an entry's type unknown, since
    // DT_UNKNOWN converts to a mode of 0.
    case 0:                     return ZFILE_TYPE_NONE;
    case S_IFREG:               return ZFILE_TYPE_FILE;
    case S_IFDIR:               return ZFILE_TYPE_DIRECTORY;
    case S_IFLNK:               return ZFILE_TYPE_LINK;
    case S_IFIFO:               return ZFILE_TYPE_FIFO;
    case S_IFSOCK:              return ZFILE_TYPE_SOCKET;
    case S_IFCHR: case S_IFBLK: return ZFILE_TYPE_DEVICE;
    default:                    return ZFILE_TYPE_OTHER;
  }
  // clang-format on
}

// Serves statFile() and statPath(), which differ only in flags. `info` is written only after the
// call has succeeded.
int query(Place place, int flags, zfileinfo* info) {
  struct statx found;
  int code = attempt([&] {
    return statx(place.directory, place.path, flags, STATX_BASIC_STATS | STATX_BTIME, &found);
  });
  if (code) return code;

  *info = {
      .Type = typeOf(found.stx_mode),
      .Available = ZFILE_INFO_SIZE | ZFILE_INFO_MODE | ZFILE_INFO_IDENTITY | ZFILE_INFO_LINK_COUNT,
      .Mode = found.stx_mode & 07777u,
      .Size = found.stx_size,
      .Device = makedev(found.stx_dev_major, found.stx_dev_minor),
      .Identity = found.stx_ino,
      .LinkCount = found.stx_nlink};
  // Converts one time to microseconds. A time that the file system didn't supply becomes 0 without
  // its Available flag, which tells it from a real 0, the start of 1970.
  auto time = [&](uint32 field, statx_timestamp stamp, zfileinfoflag flag) -> ztime {
    // One second less than what fits, so that adding the fraction after the multiplication can't
    // overflow either.
    constexpr int64 kLimit = INT64_MAX / ZRT_TIME_SECOND - 1;
    if (!(found.stx_mask & field)) return 0;
    info->Available |= flag;
    // The fraction counts forward even before 1970: half a second before it is tv_sec -1 and
    // tv_nsec 500000000, which gives -1000000 + 500000 = -500000.
    return std::clamp<int64>(stamp.tv_sec, -kLimit, kLimit) * ZRT_TIME_SECOND +
           stamp.tv_nsec / 1000;
  };
  info->Accessed = time(STATX_ATIME, found.stx_atime, ZFILE_INFO_ACCESS_TIME);
  info->Modified = time(STATX_MTIME, found.stx_mtime, ZFILE_INFO_MODIFY_TIME);
  info->Created = time(STATX_BTIME, found.stx_btime, ZFILE_INFO_CREATE_TIME);
  info->Changed = time(STATX_CTIME, found.stx_ctime, ZFILE_INFO_CHANGE_TIME);
  return 0;
}

// The reverse of the conversion in query(). Null stands for a time to leave as it is.
timespec newTime(const ztime* time) {
  if (!time) return {0, UTIME_OMIT};
  int64 seconds = *time / ZRT_TIME_SECOND, rest = *time % ZRT_TIME_SECOND;
  // Division rounds towards zero, but tv_nsec must not be negative, so a negative rest borrows a
  // second: -500000 divides into 0 and -500000, and becomes -1 second and 500000000 nanoseconds.
  return rest < 0 ? timespec{seconds - 1, (rest + ZRT_TIME_SECOND) * 1000}
                  : timespec{seconds, rest * 1000};
}

// Both ends are included, so 10 to 19 has a length of 10. A length of 0 means up to the end
// however far the file grows, which is what a `last` of INT64_MAX asks for. The fields not named
// here are zero, as the F_OFD commands require of l_pid.
int changeLock(int file, int command, short type, uint64 first, uint64 last) {
  struct flock range = {.l_type = type,
                        .l_whence = SEEK_SET,
                        .l_start = off_t(first),
                        .l_len = last == INT64_MAX ? 0 : off_t(last - first + 1)};
  return attempt([&] { return fcntl(file, command, &range); });
}

DIR* asStream(void* stream) { return static_cast<DIR*>(stream); }

}  // namespace

Place::Place(const char* path) : Place(AT_FDCWD, path) {}

// Reading is where a directory would open without complaint, so it is recognized afterwards.
// Asking the open descriptor rather than the path leaves no moment in which the name could come to
// mean something else.
int openFile(Place place, uint32 flags, uint32 mode, Descriptor* file) {
  if (int code = openWith(place, openFlags(flags), mode, file)) return code;
  struct stat found;  // The system itself refuses a directory only to a writer.
  if (flags & ZFILE_WRITE || fstat(file->get(), &found) != 0 || !S_ISDIR(found.st_mode)) return 0;
  file->close();
  return EISDIR;
}

// O_NONBLOCK lets a FIFO without a writer open at once instead of blocking.
int openAnything(Place place, Descriptor* file) {
  return openWith(place, kReadAnything | O_NOFOLLOW, 0, file);
}

int openBeneath(Place place, Descriptor* file) {
  // Unlike openAnything(), this lacks O_NOFOLLOW, so a final link is followed as long as it stays
  // beneath. The call bypasses openWith(), so O_CLOEXEC has to come from kReadAnything.
  open_how how{.flags = kReadAnything, .resolve = RESOLVE_BENEATH | RESOLVE_NO_MAGICLINKS};
  return attempt(
      [&] { return int(syscall(SYS_openat2, place.directory, place.path, &how, sizeof how)); },
      file);
}

int openDirectory(Place place, bool follow, Descriptor* directory) {
  return openWith(place, O_RDONLY | O_DIRECTORY | (follow ? 0 : O_NOFOLLOW), 0, directory);
}

// An O_PATH descriptor serves as the directory of a Place, but can't be read or listed; that takes
// openDirectory().
int openAnchor(Place place, bool follow, Descriptor* directory) {
  return openWith(place, O_PATH | O_DIRECTORY | (follow ? 0 : O_NOFOLLOW), 0, directory);
}

int openMemoryFile(zbytesview content, Descriptor* file) {
  int code = attempt([] { return memfd_create("zrt", MFD_CLOEXEC); }, file);
  // One write may take less than it was given: if the first takes 6 of 10 bytes, the next writes 4
  // at offset 6. Writing at explicit offsets is what leaves the cursor at the start.
  for (size_t total = 0, done = 0; !code && total < content.Size; total += done) {
    code = writeFile(file->get(), total, content.Data + total, content.Size - total, &done);
  }
  return code;
}

int openNative(const char* path, int nativeFlags, uint32 mode, Descriptor* file) {
  return openWith(path, nativeFlags, mode, file);
}

// O_RDONLY is 0 and can't be tested as a bit, so the whole access mode is compared.
bool opensForWriting(int nativeFlags) { return (nativeFlags & O_ACCMODE) != O_RDONLY; }

bool needsMode(int nativeFlags) {
  // O_TMPFILE contains the bit of O_DIRECTORY, so all its bits must match; otherwise opening a
  // plain directory would seem to need a mode.
  return nativeFlags & O_CREAT || (nativeFlags & O_TMPFILE) == O_TMPFILE;
}

int readFile(int file, int64 offset, void* buffer, size_t size, size_t* done) {
  if (offset == kAtCursor) return attempt([&] { return read(file, buffer, size); }, done);
  // Keeps the end of the range from overflowing: at 10 bytes below INT64_MAX, a request for 4096
  // becomes one for 10.
  size = std::min<size_t>(size, INT64_MAX - offset);  // No file reaches further.
  return attempt([&] { return pread(file, buffer, size, offset); }, done);
}

// May write less than `size` and still succeed, so callers must look at `done` and go on from
// there, as openMemoryFile() does.
int writeFile(int file, int64 offset, const void* data, size_t size, size_t* done) {
  if (offset == kAtCursor) return attempt([&] { return write(file, data, size); }, done);
  return attempt([&] { return pwrite(file, data, size, offset); }, done);
}

bool copyInKernel(int from, int to) {
  // Nothing at the first try proves nothing: that is also the answer for a file in /proc.
  for (bool started = false;; started = true) {
    // Null offsets make the kernel use and move both cursors. After a failure midway they
    // therefore stand behind what was copied, and the caller can continue from there.
    ssize_t count = retry([&] { return copy_file_range(from, nullptr, to, nullptr, 1 << 30, 0); });
    if (count <= 0) return count == 0 && started;
  }
}

// Without `wait`, a conflicting lock makes the call fail at once. An exclusive lock needs a file
// open for writing, a shared one a file open for reading.
int lockRange(int file, zfilelock mode, uint64 first, uint64 last, bool wait) {
  return changeLock(file, wait ? F_OFD_SETLKW : F_OFD_SETLK,
                    mode == ZFILE_LOCK_SHARED ? F_RDLCK : F_WRLCK, first, last);
}

int unlockRange(int file, uint64 first, uint64 last) {
  return changeLock(file, F_OFD_SETLK, F_UNLCK, first, last);
}

int seekFile(int file, int64 offset, zseek origin, uint64* position) {
  // Lets seekFile() pass `origin` on without a translation.
  static_assert(ZSEEK_START == SEEK_SET && ZSEEK_CURRENT == SEEK_CUR && ZSEEK_END == SEEK_END);
  return attempt([&] { return lseek(file, offset, origin); }, position);
}

int resizeFile(int file, uint64 size) {
  return attempt([&] { return ftruncate(file, size); });
}

int syncFile(int file) {
  return attempt([&] { return fsync(file); });
}

int touchPath(const char* path) {
  // Null sets both times to now, which write permission is enough for; explicit times would take
  // the file's owner.
  return attempt([&] { return utimensat(AT_FDCWD, path, nullptr, 0); });
}

int touchFile(int file) {
  return attempt([&] { return futimens(file, nullptr); });
}

int setFileTimes(int file, ztime accessed, ztime modified) {
  timespec times[] = {newTime(&accessed), newTime(&modified)};
  return attempt([&] { return futimens(file, times); });
}

int setFileMode(int file, uint32 mode) {
  return attempt([&] { return fchmod(file, mode); });
}

// The mode has to come last, because changing the owner can clear the set-ID bits.
int copyOwnerAndMode(int file, Place model, uint32 dropped) {
  struct stat found;
  int code = attempt([&] { return fstatat(model.directory, model.path, &found, AT_EMPTY_PATH); });
  if (code) return code;
  // A program must not come to run with the rights of whoever rewrote it.
  if (fchown(file, found.st_uid, -1) != 0) dropped |= S_ISUID;
  // Owner and group are set in separate calls, so that being refused one doesn't cost the other.
  // If the owner is refused, a mode of 04755 ends up as 0755.
  if (fchown(file, -1, found.st_gid) != 0) dropped |= S_ISGID;
  return setFileMode(file, found.st_mode & 07777 & ~dropped);
}

int statFile(int file, zfileinfo* info) { return query({file, ""}, AT_EMPTY_PATH, info); }

int statPath(Place place, bool follow, zfileinfo* info) {
  return query(place, linkFlag(follow), info);
}

int setTimes(Place place, bool follow, const ztime* accessed, const ztime* modified) {
  timespec times[] = {newTime(accessed), newTime(modified)};
  return attempt([&] { return utimensat(place.directory, place.path, times, linkFlag(follow)); });
}

int setMode(Place place, bool follow, uint32 mode) {
  return attempt([&] { return fchmodat(place.directory, place.path, mode, linkFlag(follow)); });
}

bool isWritableDirectory(const char* path) {
  // Adding or replacing names takes both rights, to write and to search. AT_EACCESS checks the
  // effective user, as real operations do, where the default is the real one.
  return faccessat(AT_FDCWD, path, W_OK | X_OK, AT_EACCESS) == 0;
}

int makeDirectory(Place place, uint32 mode) {
  return attempt([&] { return mkdirat(place.directory, place.path, mode); });
}

int makeFifo(Place place, uint32 mode) {
  return attempt([&] { return mkfifoat(place.directory, place.path, mode); });
}

int makeSymbolicLink(const char* target, Place link) {
  return attempt([&] { return symlinkat(target, link.directory, link.path); });
}

// With flags of 0, a symbolic link in `existing` is linked itself, not its target. rename() relies
// on that when it moves a link.
int makeHardLink(Place existing, Place link) {
  return attempt(
      [&] { return linkat(existing.directory, existing.path, link.directory, link.path, 0); });
}

int readLink(Place place, PathBuffer& target) {
  size_t size = 0;
  int code = attempt([&] { return readlinkat(place.directory, place.path, target, sizeof target); },
                     &size);
  // The system cuts a long target short without an error, so a full buffer counts as too long.
  // That also leaves room for the terminator. After a failure `size` is still 0 and `target`
  // becomes an empty string.
  if (size == sizeof target) return ENAMETOOLONG;
  target[size] = '\0';
  return code;
}

int removeFile(Place place) {
  return attempt([&] { return unlinkat(place.directory, place.path, 0); });
}

int removeDirectory(Place place) {
  return attempt([&] { return unlinkat(place.directory, place.path, AT_REMOVEDIR); });
}

int rename(Place source, Place target, bool replace) {
  int code = attempt([&] {
    return renameat2(source.directory, source.path, target.directory, target.path,
                     replace ? 0 : RENAME_NOREPLACE);
  });
  // EINVAL may also have another cause, such as moving a directory into itself. The plain rename
  // at the end then reports it again.
  if (code != EINVAL || replace) return code;

  // This file system can't refuse to replace. Making a link can; failing that, look first.
  if (makeHardLink(source, target) == 0) return removeFile(source);
  zfileinfo info;
  // Looks at the target without following it, so that a dangling link counts as existing too. The
  // recursion ends there, as `replace` is true.
  return statPath(target, false, &info) == 0 ? EEXIST : rename(source, target, true);
}

int syncDirectory(Place place) {
  Descriptor directory;
  if (openDirectory(place, true, &directory) != 0) return 0;
  int code = syncFile(directory.get());
  // EINVAL is how a file system says that it can't sync directories.
  return code == EINVAL ? 0 : code;
}

bool isCrossDevice(int code) { return code == EXDEV; }
bool isNotDirectory(int code) { return code == ENOTDIR; }

int Listing::open(Place place, bool follow) {
  Descriptor directory;
  if (int code = openDirectory(place, follow, &directory)) return code;
  stream_ = fdopendir(directory.get());
  if (!stream_) return errno;
  // From here on closedir() closes the descriptor, so the Descriptor must let go of it, or it
  // would be closed twice. Before this, a failure leaves the closing to the Descriptor.
  directory.release();
  return 0;
}

int Listing::next(const char** name, zfiletype* type) {
  // readdir() returns null both at the end and on an error, and only sets errno for the latter.
  // The end thus returns 0 with a null name.
  errno = 0;
  dirent* entry = readdir(asStream(stream_));
  *name = entry ? entry->d_name : nullptr;
  if (!entry) return errno;
  *type = typeOf(DTTOIF(entry->d_type));
  return 0;
}

Place Listing::placeOf(const char* name) const { return {dirfd(asStream(stream_)), name}; }

int Listing::close() {
  // The stream is forgotten before the result is known, so a second call, such as the
  // destructor's, does nothing and returns 0.
  return !stream_ || closedir(asStream(std::exchange(stream_, nullptr))) == 0 ? 0 : errno;
}

}  // namespace zrt::platform
