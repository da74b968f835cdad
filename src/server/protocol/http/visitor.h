// Whom an app answers on the loopback address. It asks for no password there, being for the user
// who runs it. But all users of the machine can reach it, and so can any page in that user's
// browser, if need be under a name that its site has led here.
#pragma once

#include "server/listener/transport.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {

enum class Visitor : uint8 {
  kAnybody,  // Who can reach the server is meant to.
  kOwner,    // Or a page in the owner's browser.
  kStranger,
  kUnknown  // The system was too short of descriptors to tell. Ask again.
};

// To be asked as soon as the connection has been accepted, while its client is there.
Visitor visitorOf(const CVN_ServerInfo& server, const Transport& transport);

// Whether the server answers this request. If not, the console says why.
bool welcomes(const CVN_ServerInfo& server, const VirtualHosts& hosts, Visitor visitor,
              const zhttp1head& head);

}  // namespace cvn
