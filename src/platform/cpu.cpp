#include "platform/cpu.h"

#include <cpuid.h>

#include <atomic>

namespace zrt::platform {
namespace {

constexpr uint32_t kUnknown = UINT32_MAX;
constinit std::atomic<uint32_t> gFeatures = kUnknown;

// Whether the kernel keeps the 256-bit registers across a switch of threads.
bool wideRegistersSaved() {
  uint32_t saved;
  asm volatile("xgetbv" : "=a"(saved) : "c"(0) : "edx");
  return (saved & 6) == 6;
}

uint32_t probe() {
  unsigned basic = 0, extended = 0, unused[3];
  __get_cpuid(1, &unused[0], &unused[1], &basic, &unused[2]);
  __get_cpuid_count(7, 0, &unused[0], &extended, &unused[1], &unused[2]);
  if (!(basic & bit_SSSE3)) return 0;

  uint32_t features = 0;
  if (basic & bit_AES) features |= kCpuAes;
  if (basic & bit_PCLMUL) features |= kCpuCarrylessMultiply;
  if (extended & bit_SHA && basic & bit_SSE4_1) features |= kCpuSha;
  if (extended & bit_AVX2 && basic & bit_OSXSAVE && wideRegistersSaved()) features |= kCpuAvx2;
  return features;
}

}  // namespace

uint32_t cpuFeatures() {
  uint32_t features = gFeatures.load(std::memory_order_relaxed);
  if (features != kUnknown) return features;
  gFeatures.compare_exchange_strong(features, probe());
  return gFeatures;
}

void limitCpuFeatures(uint32_t allowed) { gFeatures = probe() & allowed; }

}  // namespace zrt::platform
