// The life of the process: starting the servers of a configuration, and stopping them again.
#pragma once

#include "server/config/config.h"
#include "server/window/app_windows.h"

namespace cvn {

// Returns once a signal has asked for the end and all has stopped, or with false once a start that
// failed has been undone.
bool runServers(Config& config, AppWindows& windows);

}  // namespace cvn
