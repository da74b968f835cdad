// This module has a domain of its own even for the errors that others leave to the core.
#pragma once

#include "zrt/core/error.h"
#include "zrt/pattern.h"

namespace zrt::pattern {

inline constexpr ErrorDomain kErrors{"zrt.pattern"};

inline Failed refuse() { return kErrors.fail(ZERR_ARGUMENT, 0, nullptr, "invalid argument"); }
inline Failed failRange() { return kErrors.fail(ZERR_RANGE, 0, nullptr, "value out of range"); }

// What is being done, and to which pattern of a batch.
struct Work {
  Work on(size_t index) const { return {operation, index}; }

  [[gnu::cold]] Failed fail(zpatternerror code, cstr message, size_t offset = ZRT_NPOS) const;

  cstr operation;
  size_t pattern = ZRT_NPOS;
};

}  // namespace zrt::pattern
