// The compiler's file system. What scripts may use of it stands in sdk/tcc_vfs.h.
#pragma once

#include "tcc_vfs.h"

namespace cvn {

// Where the C sources of the app pack are mounted. A file of the application directory that is not
// on disk is looked for there, so a script finds the same headers whether it is packed or not.
inline constexpr cstr kPackedSources = "/cvn/site";

// Drops every memory mount. New ones may follow.
void unmountAll();

}  // namespace cvn
