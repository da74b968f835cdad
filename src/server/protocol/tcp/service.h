// The "tcp" class: the default host's script gets each connection's bytes as they come.
#pragma once

#include "server/generation/generation.h"
#include "server/generation/service.h"

namespace cvn {

class TcpService final : public Service {
 public:
  bool prepare(Generation& generation, Problem& problem) override;
  cstr remarks() const override { return idleTimeout ? " (idle protected)" : ""; }
  bool accept(Arrival arrival) override;

 private:
  ScriptRef script_;
};

}  // namespace cvn
