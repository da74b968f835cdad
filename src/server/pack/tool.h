// "cvn pack": builds, lists, extracts and strips app packs.
#pragma once

#include <span>

namespace cvn {

// `arguments` are those after "pack". Returns the exit status: 0, 1 after a failure, 2 for misuse.
int runPackTool(std::span<char* const> arguments);

}  // namespace cvn
