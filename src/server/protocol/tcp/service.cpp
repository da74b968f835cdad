#include "server/protocol/tcp/service.h"

#include "server/config/fields.h"
#include "server/listener/client_log.h"
#include "server/protocol/connection.h"

namespace cvn {
namespace {

// It stays with the script that it began with, which its use of the generation keeps loaded.
class TcpConnection final : public Connection {
 public:
  TcpConnection(Arrival arrival, Script& script) : Connection(std::move(arrival)), script_(script) {
    tell(script_.entries.EventOpen);
    transport().readInBulk();  // Whoever has the events by then.
  }

 private:
  // Whoever takes one message at a time gets them all, also when the client has ended its side.
  void onInput() override {
    znetbuf& input = transport().input();
    size_t size = input.Size;
    tell(script_.entries.EventData, &input);
    if (input.Size && input.Size < size) return transport().readAgain();
    if (input.Size >= receiveLimit(generation().server)) {
      logFullBuffer(script_.host->DevFile, input.Size);
    }
  }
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
