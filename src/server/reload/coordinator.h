// The reload thread, and the queue of what scripts have asked of it.
//
// A request states a wish, that a server be as its files now say. So a newer one for the same
// server replaces an older one, unless that has begun to run scripts.
#pragma once

#include "zrt/net_engine.h"

namespace cvn::reload {

// `configPath` is borrowed until stop(). Every reload fails if it is empty.
[[nodiscard]] bool start(znetengine* engine, cstr configPath);
// Requests are refused until now. The topology is the reload thread's from here on.
void open();
// Cancels what waits, and returns when the reload under way has ended one way or the other.
void stop();

}  // namespace cvn::reload
