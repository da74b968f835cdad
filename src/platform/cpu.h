// The processor's optional instructions. Code that uses them names them in a target attribute, so
// the program as a whole runs on every x86-64.
#pragma once

#include <cstdint>

namespace zrt::platform {

// Each implies SSSE3. kCpuAes and kCpuCarrylessMultiply are also the public meaning of a `zaes`
// record's Backend.
enum CpuFeature : uint32_t {
  kCpuAes = 1,
  kCpuCarrylessMultiply = 2,
  kCpuSha = 4,  // With SSE4.1.
  kCpuAvx2 = 8,
  kCpuWideMultiply = 16,  // AVX-512 with IFMA.
  kCpuPairedBlocks = 32,  // AVX2 with VAES and VPCLMULQDQ: two blocks an instruction.
  kCpuAllFeatures = 63,
};

uint32_t cpuFeatures();
inline bool cpuHas(uint32_t features) { return (cpuFeatures() & features) == features; }

// For tests: from now on the processor seems to lack all features but these.
void limitCpuFeatures(uint32_t allowed);

}  // namespace zrt::platform
