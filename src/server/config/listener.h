// The settings of a server's listener, which only a restart changes while the server keeps an
// address. They are read and compared in one file, so that no reload ignores a new one.
#pragma once

#include "server/config/fields.h"
#include "server/config/server_class.h"

namespace cvn {

bool readListener(Fields& fields, const ServerClass& kind, CVN_ServerInfo& server);

// The first that differs, by its name in the configuration; or null.
cstr changedListenerField(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted);

}  // namespace cvn
