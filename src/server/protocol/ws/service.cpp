/*
 * Prepares what a WebSocket connection later reads from its service: limits, scripts, host names
 * and subprotocols. prepare() runs these steps in turn and stops at the first that fails, leaving
 * its problem set. accept() makes a connection that relies on these values, so it needs a
 * successful prepare() before it.
 */
#include "server/protocol/ws/service.h"

#include "server/config/fields.h"
#include "server/protocol/ws/connection.h"

namespace cvn {

using namespace zrt;

bool WsService::prepare(Generation& generation, Problem& problem) {
  CVN_ServerInfo& server = generation.server;
  inputLimit = receiveLimit(server);
  return retainScripts(server, problem) && virtualHosts.build(server, problem) &&
         readLimit(server.Custom, "ws_message_limit", messageLimit, problem) &&
         readLimit(server.Custom, "idle_timeout", idleTimeout, problem) &&
         readProtocols(server, problem);
}

bool WsService::retainScripts(CVN_ServerInfo& server, Problem& problem) {
  for (CVN_HostInfo& host : hostsOf(server)) {
    ScriptRef script = host.Enabled ? retainScript(&host) : nullptr;
    // One of the two entries is enough; messages of the other kind are then dropped by the
    // connection.
    if (host.Enabled && !(script && (script->entries.WsText || script->entries.WsBinary))) {
      return problem.set("ws host '%s/%s' requires script exporting WsText/WsBinary", server.Name,
                         host.Name ? host.Name : "?");
    }
    // Pushed for a disabled host as well, since connections index this list with the host number
    // that route() gives.
    if (!scripts.push(std::move(script))) return problem.outOfMemory();
  }
  return true;
}

// A copy, since scripts may change their Custom value.
bool WsService::readProtocols(const CVN_ServerInfo& server, Problem& problem) {
  const zvalue* value = memberOf(server.Custom, "ws_protocol");
  if (value && !zrtValueIs(value, ZVALUE_STRING)) {
    return problem.set("custom field 'ws_protocol' expect string");
  }
  if (!protocolText_.append(textOf(value))) return problem.set("out of memory reading ws_protocol");
  // Borrows the copy's memory, so protocolText_ must not change after this.
  protocols = {protocolText_.data(), protocolText_.size()};
  return zrtWsProtocolsValid(protocols) || problem.set("custom field 'ws_protocol' is invalid");
}

cstr WsService::remarks() const {
  if (!protocols.Size) return idleTimeout ? " (idle protected)" : "";
  return idleTimeout ? " (subprotocol required) (idle protected)" : " (subprotocol required)";
}

bool WsService::accept(Arrival arrival) {
  return new (onHeap()) WsConnection(std::move(arrival)) != nullptr;
}

}  // namespace cvn
