// What a window shows while its server doesn't answer.
#pragma once

#include "zrt/core/owned.h"

namespace cvn {

// For users whose language is Chinese, and for all others.
struct Wording {
  cstr chinese, english;
  cstr in(bool isChinese) const { return isChinese ? chinese : english; }
};

// Null without memory, as the other one.
zrt::Owned<char> loadingPage(bool isChinese);
// Both appear as text. The reason is what the console got.
zrt::Owned<char> failurePage(const Wording& message, cstr reason, bool isChinese);

}  // namespace cvn
