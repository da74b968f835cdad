#include "server/config/listener.h"

namespace cvn {
namespace {

bool readQueueSizes(Fields& fields, const ServerClass& kind, CVN_ServerInfo& server) {
  int64 backlog = 0, receiveLimit = 0;
  if (!fields.read("backlog", backlog)) return false;
  // Checked as 64 bits, before the assignment below can narrow it.
  if (backlog < 0 || backlog > INT32_MAX) return fields.problem.set("field 'backlog' out of range");
  if (!fields.read("recv_limit", receiveLimit)) return false;
  if (receiveLimit < 0) return fields.problem.set("field 'recv_limit' out of range");
  if (kind.transport == ServerClass::kDatagram && receiveLimit > 65535) {
    return fields.problem.set("field 'recv_limit' exceeds UDP datagram limit 65535");
  }
  server.Backlog = backlog;
  server.RecvLimit = receiveLimit;
  return true;
}

bool readTlsEndpoint(Fields& fields, const ServerClass& kind, CVN_ServerInfo& server) {
  Problem& problem = fields.problem;
  if (kind.transport == ServerClass::kDatagram) {
    return problem.set("field 'tls' not supported on udp");
  }
  // Stands if "port_tls" is absent.
  int64 port = 443;
  if (!fields.read("port_tls", port)) return false;
  if (port < 1 || port > 65535) return problem.set("field 'port_tls' out of range (1-65535)");
  server.PortTLS = port;
  if (!fields.read("ip_tls", server.IPTLS)) return false;
  // With port 443, no "port_tls" and "ip_tls" equal to the plain address, both listeners would
  // want the same endpoint, so this fails. Either a different address or a different port is
  // enough.
  return !sameText(tlsListenAddress(server), listenAddress(server)) ||
         server.Port != server.PortTLS ||
         problem.set("plain and tls listeners for server '%s' must use different endpoints",
                     server.Name);
}

}  // namespace

bool readListener(Fields& fields, const ServerClass& kind, CVN_ServerInfo& server) {
  // Set before the read, so that a written "ip" replaces it.
  if (kind.local) server.IP = "127.0.0.1";
  if (!fields.read("ip", server.IP) || !fields.read("tls", server.TLS) ||
      !readQueueSizes(fields, kind, server)) {
    return false;
  }
  // "port" is not taken here, so it stays among the Custom members for the script.
  if (kind.transport == ServerClass::kOwn) return true;
  int64 port = 0;
  if (!fields.read("port", port)) return false;
  // An absent port is 0 as well, which only a local class accepts.
  if (port < (kind.local ? 0 : 1) || port > 65535) {
    return fields.problem.set("field 'port' required (1-65535%s) for class '%s'",
                              kind.local ? " or 0 (auto)" : "", server.Class);
  }
  server.Port = port;
  return !server.TLS || readTlsEndpoint(fields, kind, server);
}

cstr changedListenerField(const CVN_ServerInfo& running, const CVN_ServerInfo& wanted) {
  if (!sameText(running.Class, wanted.Class)) return "class";
  if (running.TLS != wanted.TLS) return "tls";
  if (running.Backlog != wanted.Backlog) return "backlog";
  if (running.RecvLimit != wanted.RecvLimit) return "recv_limit";
  if (running.Port != wanted.Port) return "port";
  if (!sameText(listenAddress(running), listenAddress(wanted))) return "ip";
  if (running.PortTLS != wanted.PortTLS) return "port_tls";
  if (!sameText(tlsListenAddress(running), tlsListenAddress(wanted))) return "ip_tls";
  return nullptr;
}

}  // namespace cvn
