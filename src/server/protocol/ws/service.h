// The "ws" class: each host's script gets the messages of its WebSocket connections, whole.
#pragma once

#include "server/generation/generation.h"
#include "server/generation/service.h"
#include "server/protocol/virtual_hosts.h"
#include "zrt/websocket_upgrade.h"

namespace cvn {

class WsService final : public Service {
 public:
  bool prepare(Generation& generation, Problem& problem) override;
  cstr remarks() const override;
  bool accept(Arrival arrival) override;

  VirtualHosts virtualHosts;
  zrt::Vector<ScriptRef> scripts;  // One for each host. That of a disabled host is null.
  zstrview protocols = {};         // A client must offer one of them, if there are any.
  size_t inputLimit = 0, messageLimit = ZWS_STREAM_MESSAGE_LIMIT_DEFAULT;

 private:
  bool retainScripts(CVN_ServerInfo& server, Problem& problem);
  bool readProtocols(const CVN_ServerInfo& server, Problem& problem);

  zrt::Vector<char> protocolText_;
};

}  // namespace cvn
