// Which of a server's hosts a request is for. Hosts are named by their index in hostsOf(server).
#pragma once

#include "server/config/config.h"
#include "zrt/http1.h"

namespace cvn {

class VirtualHosts {
 public:
  // `status` is 0 with a host, 400 for a request that names none properly, 404 if there is none.
  struct Route {
    uint16 status;
    uint32 host = 0;
  };

  // Collects the aliases of the enabled hosts, borrowing the records' texts.
  bool build(CVN_ServerInfo& server, Problem& problem);

  // Also parses the request's target. Ports play no part.
  Route route(const zhttp1head& head, bool hostFieldRequired, zhttptarget& target) const;

 private:
  struct Alias {
    std::string_view name;
    uint32 host;
  };

  bool add(std::string_view text, std::span<CVN_HostInfo> hosts, uint32 host, Problem& problem);
  const Alias* find(std::string_view name) const;

  zrt::Vector<Alias> aliases_;
  bool hasDefault_ = false;
};

}  // namespace cvn
