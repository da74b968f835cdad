// Timing for the benchmarks. Machines are noisy, so every figure is the best of a few rounds and
// means something only beside a peer's figure from the same run.
#pragma once

#include <algorithm>
#include <chrono>

namespace bench {

// Keeps the optimiser from dropping the computation of `value`.
template <class T>
void keep(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}

template <class Work>
double seconds(Work&& work) {
  auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <class Work>
double bestSeconds(Work&& work, int rounds = 5) {
  double best = seconds(work);
  while (--rounds > 0) best = std::min(best, seconds(work));
  return best;
}

}  // namespace bench
