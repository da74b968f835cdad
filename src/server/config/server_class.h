// The six classes of server, as far as a configuration is concerned.
#pragma once

#include <string_view>

#include "server/config/config.h"

namespace cvn {

struct ServerClass {
  enum Transport { kStream, kDatagram, kOwn };  // kOwn: the script opens what it needs.

  std::string_view name;
  Transport transport;
  bool routesHosts = false;  // Else only the default host is used.
  bool servesFiles = false;  // Else a host needs a script.
  bool local = false;        // Listens on the loopback address, and on any port, unless told more.
  // The members of a server's Custom value that the server itself reads, separated by ';'.
  std::string_view settings = {};

  // The same for a host's.
  constexpr std::string_view hostSettings() const { return servesFiles ? "static" : ""; }
};

inline constexpr ServerClass kServerClasses[] = {
    {.name = "http",
     .transport = ServerClass::kStream,
     .routesHosts = true,
     .servesFiles = true,
     .settings = "header_limit;path_limit;body_limit;idle_timeout"},
    {.name = "app",
     .transport = ServerClass::kStream,
     .routesHosts = true,
     .servesFiles = true,
     .local = true,
     .settings = "header_limit;path_limit;body_limit;idle_timeout;window"},
    {.name = "ws",
     .transport = ServerClass::kStream,
     .routesHosts = true,
     .settings = "ws_message_limit;ws_protocol;idle_timeout"},
    {.name = "tcp", .transport = ServerClass::kStream, .settings = "idle_timeout"},
    {.name = "udp", .transport = ServerClass::kDatagram},
    {.name = "custom", .transport = ServerClass::kOwn},
};

constexpr const ServerClass* findServerClass(cstr name) {
  for (const ServerClass& each : kServerClasses) {
    if (name && each.name == name) return &each;
  }
  return nullptr;
}

// For a server of a configuration that has been read.
inline const ServerClass& classOf(const CVN_ServerInfo& server) {
  return *findServerClass(server.Class);
}

inline bool isCustom(const CVN_ServerInfo& server) {
  return classOf(server).transport == ServerClass::kOwn;
}

// Whether a host is to have a script: because it names one, or because its class serves no files.
inline bool needsScript(const CVN_HostInfo& host) {
  return host.Enabled && (hasScript(host) || !classOf(*host.Server).servesFiles);
}

// Whether it serves the executable's folder, for want of a path. A default host beside others has
// no files then: it answers to any name, and databases often lie in that folder.
inline bool servesProgramFolder(const CVN_HostInfo& host) {
  const CVN_ServerInfo& server = *host.Server;
  return classOf(server).servesFiles && isBlank(host.Path) &&
         (&host != server.DefaultHost || server.HostCount == 0);
}

// The hosts that its class makes use of.
inline std::span<CVN_HostInfo> servingHostsOf(CVN_ServerInfo& server) {
  return classOf(server).routesHosts ? hostsOf(server) : hostsOf(server).first(1);
}

}  // namespace cvn
