// The compiler's file system. What scripts may use of it stands in sdk/tcc_vfs.h.
#pragma once

#include "tcc_vfs.h"

namespace cvn {

// Drops every memory mount. New ones may follow.
void unmountAll();

}  // namespace cvn
