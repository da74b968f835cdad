// A range of a file as memory.
#include "platform/file_map.h"
#include "zrt/file/file.h"

struct zfilemap {
  uint8* data;  // Null while the map is empty.
  size_t size;
  bool writesThrough;
};

using namespace zrt;
using namespace zrt::file;

namespace {

constexpr Call kRange{kFileErrors, ZFILE_ERROR_MAP, "map-range"};
constexpr Call kFlush{kFileErrors, ZFILE_ERROR_MAP, "map-flush"};

// Accepts exactly READ with WRITE, or READ with or without COPY. All three together fail, because
// WRITE is still there once COPY is masked out.
bool checkAccess(const zfile* file, uint32 flags) {
  const bool writing = flags == (ZFILE_MAP_READ | ZFILE_MAP_WRITE);
  if (!file || (!writing && (flags & ~ZFILE_MAP_COPY) != ZFILE_MAP_READ)) {
    return fail(ZERR_ARGUMENT);
  }
  const uint32 needed = writing ? ZFILE_READ | ZFILE_WRITE : ZFILE_READ;
  // APPEND is in the mask but not in the needed flags, so a file opened for appending fails the
  // comparison when the mapping writes.
  return (file->flags & (needed | (writing ? ZFILE_APPEND : 0))) == needed || fail(ZERR_STATE);
}

// Turns a size of 0 into the rest of the file.
bool checkRange(zfile* file, uint64 offset, size_t* size) {
  if (offset > INT64_MAX) {
    return kRange.fail(ZERR_RANGE, "the mapping offset is outside the supported range");
  }
  uint64 total;
  if (!zrtFileSize(file, &total)) return false;
  if (offset > total) return kRange.fail(ZERR_RANGE, "the mapping offset is beyond the file");
  // The offset is at most the total here, so the subtraction cannot wrap. With 100 bytes and
  // offset 60, a size of 41 is refused and a size of 0 becomes 40.
  if (*size > total - offset) {
    return kRange.fail(ZERR_RANGE, "the mapping range is beyond the file or address space");
  }
  if (*size == 0) *size = total - offset;
  return true;
}

}  // namespace

zfilemap* zrtFileMap(zfile* file, uint64 offset, size_t size, uint32 flags) {
  if (!checkAccess(file, flags) || !checkRange(file, offset, &size)) return nullptr;
  Owned<zfilemap> map(new (onHeap()) zfilemap{nullptr, size, (flags & ZFILE_MAP_WRITE) != 0});
  // Null when the allocation failed, or an empty map with null data when the range starts at the
  // end of the file.
  if (!map || size == 0) return map.release();
  int code = platform::mapFile(file->descriptor.get(), offset, size, flags, &map->data);
  return kFileErrors.check(code, ZFILE_ERROR_MAP, "map-view", "failed to map the file view")
             ? map.release()
             : nullptr;
}

ptr zrtFileMapData(const zfilemap* map) { return map ? map->data : fail(ZERR_ARGUMENT); }

size_t zrtFileMapSize(const zfilemap* map) { return map ? map->size : fail(ZERR_ARGUMENT).as(0u); }

bool zrtFileMapFlush(zfilemap* map, size_t offset, size_t size) {
  if (!map) return fail(ZERR_ARGUMENT);
  if (!map->writesThrough) return fail(ZERR_STATE);
  if (offset > map->size) return kFlush.fail(ZERR_RANGE, "the flush offset is outside the mapping");
  const size_t rest = map->size - offset;
  if (size > rest) return kFlush.fail(ZERR_RANGE, "the flush range is outside the mapping");
  // An offset at the very end succeeds without a system call, as does an empty map. In a map of
  // 100 bytes, offset 30 with size 0 flushes 70.
  return rest == 0 || kFlush.check(platform::syncMap(map->data + offset, size ? size : rest),
                                   "failed to flush the mapped file range");
}

bool zrtFileUnmap(zfilemap* given) {
  if (!given) return fail(ZERR_ARGUMENT);
  // The handle is freed on return whatever unmapping gives, so the caller must not use it again
  // even after false.
  Owned<zfilemap> map(given);
  return !map->data || kFileErrors.check(platform::unmap(map->data, map->size), ZFILE_ERROR_MAP,
                                         "unmap", "failed to unmap the file view");
}
