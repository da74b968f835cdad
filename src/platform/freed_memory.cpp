#include "platform/freed_memory.h"

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "platform/clock.h"

namespace zrt::platform {
namespace {

constexpr int64_t kWorthwhile = 64 << 20;
// Whoever allocates waits meanwhile: for some hundredths of a second if there are a million free
// pieces to count. So the next look comes after so many times as long.
constexpr uint64_t kRest = 1000;

int64_t allocatedMemory() {
  struct mallinfo2 heap = mallinfo2();
  return heap.uordblks + heap.hblkhd;
}

}  // namespace

int64_t residentMemory() {
  long all, shared;
  std::FILE* file = std::fopen("/proc/self/statm", "re");
  if (!file) return 0;
  bool told = std::fscanf(file, "%*u %ld %ld", &all, &shared) == 2;
  std::fclose(file);
  return told ? (all - shared) * sysconf(_SC_PAGESIZE) : 0;
}

int64_t FreedMemory::look() {
  uint64_t began = threadMicroseconds();
  int64_t unused = residentMemory() - allocatedMemory();
  nextLook_ = monotonicMicroseconds() + kRest * (threadMicroseconds() - began);
  return unused;
}

void FreedMemory::giveBack() {
  if (monotonicMicroseconds() < nextLook_) return;
  int64_t unused = look();
  // Only what was of no use the last time either: a busy server would soon want it again.
  if (std::min(unused, last_) - kWorthwhile > usual_) {
    malloc_trim(0);
    unused = usual_ = look();
  }
  usual_ = std::min(usual_, unused);
  last_ = unused;
}

}  // namespace zrt::platform
