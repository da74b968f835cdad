// The "http" and "app" classes.
#pragma once

#include "server/generation/generation.h"
#include "server/generation/service.h"
#include "server/protocol/http/recent_files.h"
#include "server/protocol/http/request.h"
#include "server/protocol/http/site.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {

class HttpService final : public Service {
 public:
  bool prepare(Generation& generation, Problem& problem) override;
  bool accept(Arrival arrival) override;

  // What a worker's connections share, since it serves one at a time.
  struct Desk {
    // So that an idle connection holds none, and a busy one allocates none.
    zrt::Owned<HttpRequest> spare;
    RecentFiles files;
    char ownCacheLine[120];
  };
  Desk& deskOf(znetworker* worker) { return desks_[worker->index]; }

  VirtualHosts virtualHosts;
  zrt::Vector<Site> sites;  // One for each host. That of a disabled host is empty.
  zhttp1limits headLimits{65536, 8192, 8192, HttpRequest::kMaxFields};
  size_t inputLimit = 0, bodyLimit = 0, pathLimit = 2048;

 private:
  bool readLimits(const CVN_ServerInfo& server, Problem& problem);
  bool openSites(Generation& generation, Problem& problem);

  zrt::Vector<Desk> desks_;
};

}  // namespace cvn
