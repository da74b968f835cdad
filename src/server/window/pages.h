// What a window shows while its server doesn't answer.
#pragma once

#include "zrt/core/owned.h"

namespace cvn {

extern const cstr kLoadingPage;

// Both appear as text. The reason is what the console got. Null without memory.
zrt::Owned<char> failurePage(cstr message, cstr reason);

}  // namespace cvn
