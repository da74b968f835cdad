// Reading and writing a file in one call.
//
// Whatever must appear whole is written to a draft beside its target and then renamed onto it.
#include <algorithm>

#include "zrt/core/view.h"
#include "zrt/file/draft.h"

namespace zrt::file {
namespace {

Failed failLimit() {
  return kFileErrors.fail(ZERR_RANGE, ZFILE_ERROR_LIMIT, "read-all",
                          "the file exceeds the configured read limit");
}

// If this fails, the block keeps its old memory. After a success the old pointer is released
// without being freed, because zrtRealloc has already dealt with it.
bool resizeBlock(Owned<uint8>& block, size_t size) {
  auto* resized = static_cast<uint8*>(zrtRealloc(block.get(), size));
  if (!resized) return false;
  block.release();
  block.reset(resized);
  return true;
}

}  // namespace

// The size is only a hint: files grow and shrink, and pipes and those in /proc report none.
Owned<uint8> readToEnd(zfile* file, size_t limit, size_t* size) {
  uint64 capacity;
  if (!zrtFileSize(file, &capacity)) return nullptr;
  Owned<uint8> data;
  for (size_t total = 0;;) {
    // Catches both an announced size and a count of bytes read above the limit. With limit 3, a
    // pipe of 5 bytes yields 1 byte, then 3 more, and the total of 4 fails here.
    if (std::max(capacity, total) > limit) return failLimit();
    // The extra byte is for the terminator, so limit must be below SIZE_MAX or the sum could wrap
    // to 0.
    if (!resizeBlock(data, capacity + 1)) return nullptr;
    // A byte that lands in the terminator's place shows that there is more.
    for (size_t count; total <= capacity; total += count) {
      if (!zrtRead(file, data.get() + total, capacity + 1 - total, &count)) return nullptr;
      if (count == 0) {
        data.get()[*size = total] = 0;
        return data;
      }
    }
    capacity = std::min(std::max<uint64>(capacity * 2, 4096), limit);
  }
}

bool writeFile(cstr path, zbytesview data, uint32 flags, uint32 mode) {
  if (!isValid(data)) return fail(ZERR_ARGUMENT);
  zfileoptions options{flags, mode, ZFILE_SHARE_ALL};
  FilePtr file(zrtFileOpen(path, &options));
  // Closing is part of the result, since an error may first show there. If the write fails,
  // FilePtr still owns the file.
  return file && zrtWriteFull(file.get(), data.Data, data.Size, nullptr) &&
         zrtClose(file.release());
}

bool writeFileAtomic(cstr path, zbytesview data, uint32 mode, bool overLink) {
  if (!isValid(data)) return fail(ZERR_ARGUMENT);
  zfileinfo info;
  bool exists;
  if (!zrtPathStatOrMissing(path, false, &exists, &info)) return false;
  // With overLink a link counts as missing, so the rename replaces the link itself and leaves its
  // target alone.
  if (exists && overLink) exists = info.Type != ZFILE_TYPE_LINK;
  if (exists && info.Type != ZFILE_TYPE_FILE) {
    return kFileErrors.fail(ZERR_TYPE, ZFILE_ERROR_MOVE, "publish",
                            "the atomic write target is not a regular file");
  }

  // A new file is created with its final mode, which lets the system apply the umask.
  Draft draft(path, kWritePrefix, exists ? kPrivateFileMode : mode);
  // The draft gets its content and mode before it is renamed, so the target's name never leads to
  // a partial file. The mask removes permissions that mode does not grant: in the tests, a private
  // write turns 0760 into 0700.
  if (!draft.file() || !zrtWriteFull(draft.file(), data.Data, data.Size, nullptr) ||
      (exists && !draft.resemble(path, kSharedFileMode & ~mode)) || !zrtFlush(draft.file()) ||
      !draft.close()) {
    return false;
  }
  if (!exists) return checkRename(draft.publish(true));
  return kFileErrors.check(draft.publish(true), ZFILE_ERROR_MOVE, "publish",
                           "failed to atomically replace the target file");
}

// Removes each entry with the prefix, even the draft of a write still under way, so no atomic
// write may be running in this directory. Subdirectories are not searched and failures are
// ignored.
void removeWriteDrafts(cstr directory) {
  platform::Listing listing;
  if (listing.open(directory) != 0) return;
  cstr name;
  for (zfiletype type; listing.next(&name, &type) == 0 && name;) {
    if (std::string_view(name).starts_with(kWritePrefix)) {
      platform::removeFile(listing.placeOf(name));
    }
  }
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bytes zrtFileReadAll(cstr path, size_t* size) { return zrtFileReadAllLimit(path, SIZE_MAX, size); }

bytes zrtFileReadAllLimit(cstr path, size_t limit, size_t* size) {
  // Set first so that the size is 0 after any failure.
  if (size) *size = 0;
  FilePtr file = openFile(path, ZFILE_READ);
  if (!file) return nullptr;
  size_t total;
  Owned<uint8> data = readToEnd(file.get(), std::min(limit, SIZE_MAX - 1), &total);
  if (!data || !zrtClose(file.release())) return nullptr;
  if (size) *size = total;
  // The caller now owns the block.
  return data.release();
}

bool zrtFileWriteAll(cstr path, zbytesview data) {
  return zrtFileWriteAllFlags(path, data, ZFILE_WRITE | ZFILE_CREATE | ZFILE_TRUNCATE);
}

bool zrtFileAppend(cstr path, zbytesview data) {
  return zrtFileWriteAllFlags(path, data, ZFILE_WRITE | ZFILE_CREATE | ZFILE_APPEND);
}

bool zrtFileWriteAllFlags(cstr path, zbytesview data, uint32 flags) {
  return writeFile(path, data, flags, kSharedFileMode);
}

bool zrtFileWriteAtomic(cstr path, zbytesview data) {
  return writeFileAtomic(path, data, kSharedFileMode, false);
}
