// Comparing a running server with what a new configuration says about it.
#pragma once

#include "server/config/config.h"

namespace cvn {

enum class ListenerChange {
  kNone,       // The new one can take over the sockets as they are.
  kElsewhere,  // They have no address in common.
  kInPlace,    // It wants one of those addresses with other settings, which can't be done live.
};

ListenerChange compareListeners(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted);

// Whether all settings are the same, those of the hosts included.
bool sameSettings(CVN_ServerInfo& running, CVN_ServerInfo& wanted);

// Whether both are apps and their windows differ.
bool windowChanged(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted);

}  // namespace cvn
