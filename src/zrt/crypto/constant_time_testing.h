// For the programs named *_constant_time_probe, which constant_time_test.py runs under valgrind.
// They declare their secrets undefined, and valgrind then reports every branch and every address
// that depends on one.
#pragma once

#include <valgrind/memcheck.h>

#include "platform/cpu.h"
#include "zrt/core/error.h"
#include "zrt/crypto/secret.h"

namespace zrt::test {

using namespace crypto;

inline void markSecret(const void* data, size_t size) { VALGRIND_MAKE_MEM_UNDEFINED(data, size); }
inline void markPublic(const void* data, size_t size) { VALGRIND_MAKE_MEM_DEFINED(data, size); }

// An operation that was refused has shown nothing.
inline void require(bool expected) {
  if (!expected) panic("an operation of the probe had the wrong result");
}

// A probe's `main`: runs the operations with the processor's instructions, and then without.
inline int probeConstantTime(void (*operations)()) {
  gDeclassifyHook = markPublic;
  operations();
  platform::limitCpuFeatures(0);
  operations();
  return 0;
}

}  // namespace zrt::test
