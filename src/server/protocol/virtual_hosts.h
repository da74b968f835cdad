// Which of a server's hosts a request is for. Hosts are named by their index in hostsOf(server).
#pragma once

#include "server/config/config.h"
#include "server/config/domain_table.h"
#include "server/protocol/verdict.h"

namespace cvn {

class VirtualHosts {
 public:
  // Collects the domain names of the enabled hosts, borrowing the records' texts.
  bool build(CVN_ServerInfo& server, Problem& problem);

  // Finds the host, where ports play no part, and parses the target. Refuses with 400 a request
  // that names no host properly, and with 404 one that no host takes; `host` is 0 then.
  Verdict route(const zhttp1head& head, bool hostFieldRequired, zhttptarget& target,
                uint32& host) const;

  // Whether a host has this domain name.
  bool claims(std::string_view name) const { return domains_.find(name); }

 private:
  bool add(std::string_view item, std::span<CVN_HostInfo> hosts, uint32 host, Problem& problem);

  DomainTable domains_;
  bool hasDefault_ = false;
};

}  // namespace cvn
