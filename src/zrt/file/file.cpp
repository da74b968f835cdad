/*
 * Opens files and moves bytes through them, turning each code of the system into an error of the
 * file domain. A file leaves here as a zfile that keeps the flags it was opened with, and later
 * calls test those flags before they use the descriptor. The eight public read and write functions
 * differ only in a Transfer constant and an extent, and all run the one loop in transfer(). The
 * caller owns an opened file until zrtClose, which frees it whatever the outcome.
 */
#include "zrt/file/file.h"

#include <algorithm>

#include "platform/file.h"

namespace zrt::file {
namespace {

constexpr zfileoptions kDefaultOptions{ZFILE_READ, kSharedFileMode, ZFILE_SHARE_ALL};

// The system transfers no more than this in one call anyway.
constexpr size_t kLargestTransfer = INT32_MAX;

// One of the four ways to move bytes, with the words that its failures are reported in.
struct Transfer {
  uint32 access;
  bool positional;
  cstr operation, failure;
  // Used when a full transfer stalls without a system error; the pair above is for codes from the
  // system.
  cstr fullOperation, noProgress;
};

constexpr cstr kEnded = "the file ended before the requested bytes were read";
// clang-format off
constexpr Transfer kRead{ZFILE_READ, false,
    "read", "failed to read the file",
    "read-full", kEnded};
constexpr Transfer kWrite{ZFILE_WRITE, false,
    "write", "failed to write the file",
    "write-full", "the file made no write progress"};
constexpr Transfer kReadAt{ZFILE_READ, true,
    "read-at", "failed to read the file at the requested offset",
    "read-at-full", kEnded};
constexpr Transfer kWriteAt{ZFILE_WRITE, true,
    "write-at", "failed to write the file at the requested offset",
    "write-at-full", "the file made no positional write progress"};
// clang-format on

enum Extent { kOnce, kFull };

// One masked comparison keeps three rules: the needed bits are set, the refused bits are clear,
// and so is ZFILE_ASYNC. An asynchronous file therefore fails here with ZERR_STATE whatever was
// asked.
bool checkAccess(const zfile* file, uint32 needed, uint32 refused = 0) {
  if (!file) return fail(ZERR_ARGUMENT);
  return (file->flags & (needed | refused | ZFILE_ASYNC)) == needed || fail(ZERR_STATE);
}

// Judges the last byte, offset + size - 1, by subtraction, so that nothing can wrap. At offset
// INT64_MAX a size of 1 passes (0 <= 0) and a size of 2 fails (1 <= 0). An empty transfer passes
// at any offset.
bool checkRange(uint64 offset, size_t size) {
  return size == 0 || (offset <= INT64_MAX && size - 1 <= INT64_MAX - offset) ||
         kFileErrors.fail(ZERR_RANGE, ZFILE_ERROR_SEEK, "offset",
                          "the absolute file range is outside the supported range");
}

// `count` is optional. It is zeroed before any check and grows with each step, so after a failure
// it still tells how many bytes were moved. `data` loses its const only for the reading ways,
// whose public functions take a writable buffer.
bool transfer(const Transfer& way, Extent extent, zfile* file, uint64 offset, const void* data,
              size_t size, size_t* count) {
  size_t ignored;
  size_t& total = count ? *count : ignored;
  total = 0;
  const bool reading = way.access == ZFILE_READ;
  if (!data && size) return fail(ZERR_ARGUMENT);
  // Linux appends even a positional write when the file is open for appending, whatever the
  // offset, so that pairing is refused.
  if (!checkAccess(file, way.access, way.positional && !reading ? ZFILE_APPEND : 0)) return false;
  // Cut before the range check, so a single transfer is judged by what it can really request. A
  // full one is judged by its whole size and fails before the first byte moves.
  if (extent == kOnce) size = std::min(size, kLargestTransfer);
  if (way.positional && !checkRange(offset, size)) return false;

  while (total < size) {
    auto* at = static_cast<char*>(const_cast<void*>(data)) + total;
    // The range check has made sure that this sum fits a signed 64-bit offset.
    int64 position = way.positional ? offset + total : platform::kAtCursor;
    size_t request = std::min(size - total, kLargestTransfer), done = 0;
    int code = reading ? platform::readFile(file->descriptor.get(), position, at, request, &done)
                       : platform::writeFile(file->descriptor.get(), position, at, request, &done);
    if (!kFileErrors.check(code, reading ? ZFILE_ERROR_READ : ZFILE_ERROR_WRITE, way.operation,
                           way.failure)) {
      return false;
    }
    total += done;
    // A short transfer is a success here, and so is a read of 0 bytes at the end of the file; the
    // caller has to look at the count.
    if (extent == kOnce) break;
    // Without this the loop would never end. Asking for 7 bytes where 4 remain reads 4, then 0,
    // and fails with a count of 4.
    if (done == 0) {
      return kFileErrors.fail(ZERR_IO, reading ? ZFILE_ERROR_EOF : ZFILE_ERROR_WRITE,
                              way.fullOperation, way.noProgress);
    }
  }
  return true;
}

bool areOpenFlags(uint32 flags) {
  constexpr uint32 kNeedWrite =
      ZFILE_CREATE | ZFILE_TRUNCATE | ZFILE_APPEND | ZFILE_EXCLUSIVE | ZFILE_SYNC;
  auto has = [&](uint32 any) { return (flags & any) != 0; };
  // The first comparison refuses any bit above ZFILE_ASYNC. After it, ZFILE_READ with ZFILE_CREATE
  // fails for want of write access, and ZFILE_WRITE with ZFILE_EXCLUSIVE for want of ZFILE_CREATE.
  return flags < ZFILE_ASYNC * 2 && has(ZFILE_READ | ZFILE_WRITE) &&
         (has(ZFILE_WRITE) || !has(kNeedWrite)) && (has(ZFILE_CREATE) || !has(ZFILE_EXCLUSIVE)) &&
         !(has(ZFILE_APPEND) && has(ZFILE_ASYNC));
}

}  // namespace

// The result is either the static defaults or the caller's own struct, so it must not outlive that
// struct.
const zfileoptions* checkedOptions(const zfileoptions* options) {
  if (!options) return &kDefaultOptions;
  if (!areOpenFlags(options->Flags) || !isMode(options->Mode) || options->Share > ZFILE_SHARE_ALL) {
    return fail(ZERR_ARGUMENT);
  }
  return options;
}

FilePtr openFile(platform::Place place, uint32 flags, uint32 mode) {
  if (!isPath(place.path)) return fail(ZERR_ARGUMENT);
  // Allocated first, so that a lack of memory leaves no file created or cut.
  FilePtr file = adoptFile({}, flags);
  // The descriptor is filled in place, inside the file that already owns it.
  bool opened = file && kFileErrors.check(platform::openFile(place, flags, mode, &file->descriptor),
                                          ZFILE_ERROR_OPEN, "open", "failed to open the file");
  return opened ? std::move(file) : nullptr;
}

FilePtr adoptFile(platform::Descriptor descriptor, uint32 flags) {
  return FilePtr(new (onHeap()) zfile{std::move(descriptor), flags});
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

void zrtFileOptionsInit(zfileoptions* options) {
  if (options) *options = kDefaultOptions;
}

zfile* zrtFileOpen(cstr path, const zfileoptions* options) {
  options = checkedOptions(options);
  return options ? openFile(path, options->Flags, options->Mode).release() : nullptr;
}

zfile* zrtOpen(cstr path, uint32 flags) {
  zfileoptions options{flags, kSharedFileMode, ZFILE_SHARE_ALL};
  // Takes the way through the options because openFile doesn't check flags itself.
  return zrtFileOpen(path, &options);
}

bool zrtClose(zfile* file) {
  if (!file) return fail(ZERR_ARGUMENT);
  // Closing explicitly yields the code that a mere destruction would drop. The temporary owner
  // frees the file even if the close fails, so the pointer must not be used or closed again.
  return kFileErrors.check(FilePtr(file)->descriptor.close(), ZFILE_ERROR_CLOSE, "close",
                           "failed to close the file");
}

bool zrtRead(zfile* file, ptr buffer, size_t size, size_t* count) {
  return transfer(kRead, kOnce, file, 0, buffer, size, count);
}

bool zrtWrite(zfile* file, const void* data, size_t size, size_t* count) {
  return transfer(kWrite, kOnce, file, 0, data, size, count);
}

bool zrtReadFull(zfile* file, ptr buffer, size_t size, size_t* count) {
  return transfer(kRead, kFull, file, 0, buffer, size, count);
}

bool zrtWriteFull(zfile* file, const void* data, size_t size, size_t* count) {
  return transfer(kWrite, kFull, file, 0, data, size, count);
}

bool zrtReadAt(zfile* file, uint64 offset, ptr buffer, size_t size, size_t* count) {
  return transfer(kReadAt, kOnce, file, offset, buffer, size, count);
}

bool zrtWriteAt(zfile* file, uint64 offset, const void* data, size_t size, size_t* count) {
  return transfer(kWriteAt, kOnce, file, offset, data, size, count);
}

bool zrtReadAtFull(zfile* file, uint64 offset, ptr buffer, size_t size, size_t* count) {
  return transfer(kReadAt, kFull, file, offset, buffer, size, count);
}

bool zrtWriteAtFull(zfile* file, uint64 offset, const void* data, size_t size, size_t* count) {
  return transfer(kWriteAt, kFull, file, offset, data, size, count);
}

bool zrtSeek(zfile* file, int64 offset, zseek origin, uint64* position) {
  // The cast makes a negative origin a huge number, so one comparison covers both ends.
  if (!file || uint32(origin) > ZSEEK_END) return fail(ZERR_ARGUMENT);
  return kFileErrors.check(platform::seekFile(file->descriptor.get(), offset, origin, position),
                           ZFILE_ERROR_SEEK, "seek", "failed to move the file position");
}

bool zrtTell(zfile* file, uint64* position) {
  if (!position) return fail(ZERR_ARGUMENT);
  // A move by 0 from the current position changes nothing and reports where the cursor is.
  return zrtSeek(file, 0, ZSEEK_CURRENT, position);
}

bool zrtFileSize(zfile* file, uint64* size) {
  if (!size) return fail(ZERR_ARGUMENT);
  zfileinfo info;
  // A null file is caught in zrtFileStat, and `size` stays untouched on failure.
  if (!zrtFileStat(file, &info)) return false;
  *size = info.Size;
  return true;
}

bool zrtFileResize(zfile* file, uint64 size) {
  if (!checkAccess(file, ZFILE_WRITE)) return false;
  // checkAccess could refuse this flag too, but only with a bare ZERR_STATE and no message.
  if (file->flags & ZFILE_APPEND) {
    return kFileErrors.fail(ZERR_STATE, ZFILE_ERROR_RESIZE, "resize",
                            "an append-only file cannot be resized");
  }
  if (size > INT64_MAX) {
    return kFileErrors.fail(ZERR_RANGE, ZFILE_ERROR_RESIZE, "resize",
                            "the requested file size is outside the supported range");
  }
  return kFileErrors.check(platform::resizeFile(file->descriptor.get(), size), ZFILE_ERROR_RESIZE,
                           "resize", "failed to resize the file");
}

bool zrtFlush(zfile* file) {
  return checkAccess(file, ZFILE_WRITE) &&
         kFileErrors.check(platform::syncFile(file->descriptor.get()), ZFILE_ERROR_SYNC, "flush",
                           "failed to flush the file");
}

// Needs no access flag, so it also answers for write-only and asynchronous files.
bool zrtFileStat(zfile* file, zfileinfo* info) {
  if (!file || !info) return fail(ZERR_ARGUMENT);
  return kFileErrors.check(platform::statFile(file->descriptor.get(), info), ZFILE_ERROR_STAT,
                           "stat", "failed to query file metadata");
}

// A file from zrtFileOpen has at least one access bit, so 0 can't be mistaken for its flags.
uint32 zrtFileFlags(const zfile* file) { return file ? file->flags : fail(ZERR_ARGUMENT).as(0u); }

// The descriptor is only lent: the file still owns it and closes it.
intptr_t zrtFileNative(const zfile* file) {
  return file ? file->descriptor.get() : fail(ZERR_ARGUMENT).as(-1);
}
