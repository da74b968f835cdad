/*
 * Maps parts of files that needn't start on a page boundary, by starting at the page's beginning
 * and handing out a pointer that lies as far into the page as the offset did, from which syncMap()
 * and unmap() find that beginning again.
 */
#include "platform/file_map.h"

#include <sys/mman.h>
#include <unistd.h>

#include "platform/posix.h"

namespace zrt::platform {
namespace {

size_t offsetInPage(uint64 position) { return position % sysconf(_SC_PAGESIZE); }

}  // namespace

int mapFile(int file, uint64 offset, size_t size, uint32 flags, uint8** data) {
  // With pages of 4096 bytes, offset 5000 gives a lead of 904: the map starts at 4096 in the file.
  const size_t lead = offsetInPage(offset);
  int protection = flags & (ZFILE_MAP_WRITE | ZFILE_MAP_COPY) ? PROT_READ | PROT_WRITE : PROT_READ;
  // Writes to a private map never reach the file.
  int sharing = flags & ZFILE_MAP_COPY ? MAP_PRIVATE : MAP_SHARED;
  void* base = mmap(nullptr, lead + size, protection, sharing, file, offset - lead);
  if (base == MAP_FAILED) return errno;
  *data = static_cast<uint8*>(base) + lead;
  return 0;
}

int syncMap(uint8* data, size_t size) {
  const size_t lead = offsetInPage(reinterpret_cast<uintptr_t>(data));
  return errorOf(msync(data - lead, lead + size, MS_SYNC));
}

int unmap(uint8* data, size_t size) {
  const size_t lead = offsetInPage(reinterpret_cast<uintptr_t>(data));
  return errorOf(munmap(data - lead, lead + size));
}

}  // namespace zrt::platform
