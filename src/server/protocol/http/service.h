// The "http" and "app" classes.
#pragma once

#include "server/generation/generation.h"
#include "server/generation/service.h"
#include "server/protocol/http/request.h"
#include "server/protocol/http/secret_files.h"
#include "server/protocol/http/site.h"
#include "server/protocol/virtual_hosts.h"

namespace cvn {

class HttpService final : public Service {
 public:
  bool prepare(Generation& generation, Problem& problem) override;
  bool accept(Arrival arrival) override;

  // Each worker keeps one request record for whichever connection needs it next, so that an idle
  // connection holds none and a busy one allocates none.
  zrt::Owned<HttpRequest>& spareRequest(uint32 worker) { return spares_[worker].request; }

  VirtualHosts virtualHosts;
  zrt::Vector<Site> sites;  // One for each host. That of a disabled host is empty.
  SecretFiles secrets;
  zhttp1limits headLimits{65536, 8192, 8192, HttpRequest::kMaxFields};
  size_t inputLimit = 0, bodyLimit = 0, pathLimit = 2048;

 private:
  struct Spare {
    zrt::Owned<HttpRequest> request;
    char ownCacheLine[120];
  };

  bool readLimits(const CVN_ServerInfo& server, Problem& problem);
  bool collectSecrets(Config& config);
  bool openSites(Generation& generation, Problem& problem);

  zrt::Vector<Spare> spares_;
};

}  // namespace cvn
