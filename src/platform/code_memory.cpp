#include "platform/code_memory.h"

#include <sys/mman.h>

#include <cerrno>

namespace zrt::platform {

CodeMemory::~CodeMemory() {
  if (data_) munmap(data_, size_);
}

int CodeMemory::allocate(size_t size) {
  void* pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (pages == MAP_FAILED) return errno;
  data_ = pages;
  size_ = size;
  return 0;
}

}  // namespace zrt::platform
