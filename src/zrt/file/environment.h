// The runtime's environment as a whole, for child processes.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/environment.h"

namespace zrt::file {

// All variables at one moment: "NAME=value" and a zero byte for each.
[[nodiscard]] bool copyEnvironment(Vector<char>* block);

}  // namespace zrt::file
