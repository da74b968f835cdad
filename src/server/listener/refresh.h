// Reading a running server's certificates anew (cvnTlsRefresh).
#pragma once

#include "zrt/core.h"

namespace cvn {

// How many refreshes have taken effect. A reload that sees this change may have read files that are
// older than those that the generation it replaces was last given.
uint64 refreshCount();

}  // namespace cvn
