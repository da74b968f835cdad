// A generation on its way to replacing a running one. Its steps come in the order of the methods,
// and one that is dropped before publish() leaves the running server as it was.
#pragma once

#include "server/generation/generation.h"
#include "server/reload/snapshot.h"

namespace cvn {

class Candidate {
 public:
  // `predecessor` is null for a new server. With `inherits` it gets that one's sockets.
  Candidate(Generation* predecessor, bool inherits)
      : predecessor_(predecessor), inherits_(inherits) {}
  Candidate(Candidate&&) = default;
  ~Candidate();

  // Compiles the scripts, builds the service, and binds sockets that are to be its own. No script
  // runs yet.
  [[nodiscard]] bool build(CVN_ServerInfo& server, Config& config, Snapshot& snapshot,
                           Problem& problem);
  // Whether the sockets that it is to have are all open.
  [[nodiscard]] bool canListen() const;
  // Runs each host's old ServiceSwap and new ServiceInit, up to one that fails.
  [[nodiscard]] bool initialize(Problem& problem);
  void publish() REQUIRES(registry::mutex());
  // Before the predecessor retires. Names the hosts that go on without a script.
  void warnOfLostGuards() const;

  Generation& generation() const { return *generation_; }
  bool inherits() const { return inherits_; }

 private:
  CVN_HostInfo* predecessorOf(const CVN_HostInfo& host) const;
  // Whether it serves files without the RequestProc that may have guarded them.
  bool losesGuard(CVN_HostInfo& host) const;
  bool keepsGuard(CVN_HostInfo& host, Problem& problem) const;

  GenerationRef generation_;
  Generation* predecessor_;
  bool inherits_;
  bool published_ = false;
};

}  // namespace cvn
