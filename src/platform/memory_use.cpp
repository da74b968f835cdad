#include "platform/memory_use.h"

#include <malloc.h>
#include <unistd.h>

#include <cstdio>

namespace zrt::platform {

uint64_t residentMemory() {
  unsigned long all, shared;
  std::FILE* file = std::fopen("/proc/self/statm", "re");
  if (!file) return 0;
  bool told = std::fscanf(file, "%*u %lu %lu", &all, &shared) == 2;
  std::fclose(file);
  return told ? (all - shared) * sysconf(_SC_PAGESIZE) : 0;
}

void giveBackFreedMemory() { malloc_trim(0); }

}  // namespace zrt::platform
