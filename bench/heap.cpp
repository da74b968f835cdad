// Allocate/free pairs on the runtime's heap, recording as shipped, beside the C library's
// allocator.
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "measure.h"
#include "zrt/memory.h"

namespace {

// Each round allocates `held` blocks with sizes from `smallest` to `largest`, then frees them.
struct Load {
  const char* name;
  size_t held, smallest, largest, pairs;
};

constexpr Load kLoads[] = {
    {"one block of 48", 1, 48, 48, 4'000'000},
    {"32 of 16..256 (a request)", 32, 16, 256, 2'000'000},
    {"20,000 of 16..80 (a document)", 20'000, 16, 80, 2'000'000},
    {"4 of 2,000..16,000 (buffers)", 4, 2000, 16'000, 100'000},
};

void run(const Load& load, auto allocate, auto release) {
  std::vector<void*> blocks(load.held);
  std::vector<size_t> sizes(load.held);
  for (size_t i = 0; i < load.held; ++i) {
    sizes[i] = load.smallest + i * 7919 % (load.largest - load.smallest + 1);
  }
  for (size_t done = 0; done < load.pairs; done += load.held) {
    for (size_t i = 0; i < load.held; ++i) {
      blocks[i] = allocate(sizes[i]);
      *static_cast<volatile char*>(blocks[i]) = 1;
    }
    for (void* block : blocks) release(block);
  }
}

double millionPairsPerSecond(const Load& load, int threadCount, auto allocate, auto release) {
  double seconds = bench::bestSeconds([&] {
    std::vector<std::jthread> threads;
    for (int i = 0; i < threadCount; ++i) {
      threads.emplace_back([&] { run(load, allocate, release); });
    }
  });
  return load.pairs * threadCount / seconds / 1e6;
}

}  // namespace

int main() {
  std::printf("%-32s %7s %9s %9s %6s\n", "million pairs a second", "threads", "zrt", "malloc",
              "ratio");
  for (const Load& load : kLoads) {
    for (int threads : {1, 2, 4, 8}) {
      double ours = millionPairsPerSecond(
          load, threads, [](size_t size) { return zrtMalloc(size); },
          [](void* block) { zrtFree(block); });
      double theirs = millionPairsPerSecond(
          load, threads, [](size_t size) { return std::malloc(size); },
          [](void* block) { std::free(block); });
      std::printf("%-32s %7d %9.1f %9.1f %6.2f\n", load.name, threads, ours, theirs, ours / theirs);
    }
  }
}
