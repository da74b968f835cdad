// The compiler's file system. Its operations stand in sdk/tcc_vfs.h, all but this one.
#pragma once

#include "tcc_vfs.h"

namespace cvn {

// Drops every memory mount. New ones may follow.
void unmountAll();

}  // namespace cvn
