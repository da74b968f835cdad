// This module has a domain of its own even for the errors that others leave to the core.
#pragma once

#include "zrt/core/error.h"
#include "zrt/regex.h"

namespace zrt::regex {

inline constexpr ErrorDomain kErrors{"zrt.regex"};

inline Failed refuse() { return kErrors.fail(ZERR_ARGUMENT, 0, nullptr, "invalid argument"); }
inline Failed failState() { return kErrors.fail(ZERR_STATE, 0, nullptr, "invalid state"); }
inline Failed failRange() { return kErrors.fail(ZERR_RANGE, 0, nullptr, "value out of range"); }
inline Failed failOverflow() { return kErrors.fail(ZERR_RANGE, 0, nullptr, "size overflow"); }
inline Failed failMemory() { return kErrors.fail(ZERR_MEMORY, 0, nullptr, "out of memory"); }

// The number of an error of this module whose data is `key` and that number.
bool readErrorNumber(const zerror* error, std::string_view key, size_t* number);

}  // namespace zrt::regex
