// A window's size and place, kept from one run to the next in a file beside the executable, or in
// the user's own folder if that one is closed to him.
#pragma once

#include "platform/desktop.h"
#include "zrt/core.h"

namespace cvn {

// Neither minds a failure: the window then opens as configured.
void savePlacement(const zrt::platform::desktop::Window& window, cstr serverName);
void restorePlacement(zrt::platform::desktop::Window& window, cstr serverName);

}  // namespace cvn
