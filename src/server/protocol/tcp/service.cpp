#include "server/protocol/tcp/service.h"

#include "server/config/fields.h"
#include "server/protocol/connection.h"

namespace cvn {
namespace {

// It stays with the script that it began with, which its use of the generation keeps loaded.
class TcpConnection final : public Connection {
 public:
  TcpConnection(Arrival arrival, Script& script) : Connection(std::move(arrival)), script_(script) {
    tell(script_.entries.EventOpen);
  }

 private:
  void onInput() override { tell(script_.entries.EventData, &transport().input()); }
  void onClose(znetresult result, const zerror* error) override {
    tell(script_.entries.EventClose, result, error);
  }

  template <class Procedure, class... Arguments>
  void tell(Procedure procedure, Arguments... arguments) {
    CVN_StreamConn stream = transport().stream();
    if (procedure) script_.call(procedure, script_.host, &stream, arguments...);
  }

  Script& script_;
};

}  // namespace

bool TcpService::prepare(Generation& generation, Problem& problem) {
  const CVN_ServerInfo& server = generation.server;
  script_ = retainScript(server.DefaultHost);
  if (!script_ || !script_->entries.EventData) {
    return problem.set("tcp server '%s' requires script exporting EventData", server.Name);
  }
  return readLimit(server.Custom, "idle_timeout", idleTimeout, problem);
}

bool TcpService::accept(Arrival arrival) {
  return new (zrt::onHeap()) TcpConnection(std::move(arrival), *script_) != nullptr;
}

}  // namespace cvn
