// What a window shows while its server doesn't answer.
#pragma once

#include "zrt/core/owned.h"

namespace cvn {

extern const cstr kLoadingPage;

// The message appears as text. Null without memory.
zrt::Owned<char> failurePage(cstr message);

}  // namespace cvn
