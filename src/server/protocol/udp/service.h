// The "udp" class: the default host's script gets each datagram.
#pragma once

#include "server/generation/generation.h"
#include "server/generation/service.h"

namespace cvn {

// Settles during preparation whether datagrams can be delivered: prepare() retains the script and
// fails unless it exports EventDgram. receive() therefore calls that entry unchecked and needs a
// successful prepare() before it.
class UdpService final : public Service {
 public:
  bool prepare(Generation& generation, Problem& problem) override {
    script_ = retainScript(generation.server.DefaultHost);
    return (script_ && script_->entries.EventDgram) ||
           problem.set("udp server '%s' requires script exporting EventDgram",
                       generation.server.Name);
  }

  void receive(znetudp* socket, const znetudpmessage* message) override {
    script_->call(script_->entries.EventDgram, script_->host, socket, message);
  }

 private:
  ScriptRef script_;
};

}  // namespace cvn
