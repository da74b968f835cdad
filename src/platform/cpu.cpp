#include "platform/cpu.h"

#include <cpuid.h>

#include <atomic>

namespace zrt::platform {
namespace {

constexpr uint32_t kUnknown = UINT32_MAX;
constinit std::atomic<uint32_t> gFeatures = kUnknown;

constexpr uint32_t kAvxRegisters = 0x06, kAvx512Registers = 0xe6;

// Whether the kernel keeps these registers across a switch of threads.
bool areSaved(uint32_t registers) {
  uint32_t saved;
  asm volatile("xgetbv" : "=a"(saved) : "c"(0) : "edx");
  return (saved & registers) == registers;
}

uint32_t probe() {
  unsigned basic = 0, extended = 0, further = 0, unused[3];
  __get_cpuid(1, &unused[0], &unused[1], &basic, &unused[2]);
  __get_cpuid_count(7, 0, &unused[0], &extended, &further, &unused[2]);
  if (!(basic & bit_SSSE3)) return 0;

  uint32_t features = 0;
  if (basic & bit_AES) features |= kCpuAes;
  if (basic & bit_PCLMUL) features |= kCpuCarrylessMultiply;
  if (extended & bit_SHA && basic & bit_SSE4_1) features |= kCpuSha;
  if (!(extended & bit_AVX2 && basic & bit_OSXSAVE && areSaved(kAvxRegisters))) return features;

  features |= kCpuAvx2;
  if (further & bit_VAES && further & bit_VPCLMULQDQ) features |= kCpuPairedBlocks;
  if (extended & bit_AVX512F && extended & bit_AVX512IFMA && areSaved(kAvx512Registers)) {
    features |= kCpuWideMultiply;
  }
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
