// One connection of a "ws" server. It reads the upgrade request from its transport, then hands that
// to a WebSocket stream and gathers the stream's pieces into messages for the script.
//
// It stays with the script that it began with, which its use of the generation keeps loaded.
#pragma once

#include "server/protocol/connection.h"
#include "server/protocol/ws/service.h"

namespace cvn {

class WsConnection final : public Connection {
 public:
  explicit WsConnection(Arrival arrival) : Connection(std::move(arrival)) {}

 private:
  void onInput() override;
  void dismiss() override;
  void dropIfSatisfied() override;

  Verdict upgrade(zhttp1head& head);
  Verdict readHead(zhttp1head& head);
  bool attach(const zwsupgrade& agreed, size_t headSize);
  bool respond(zhttpversion version, uint16 status, std::span<const zhttpfield> fields);

  void gather(zbytesview chunk);
  void deliver();
  void report(const zwsstreamclose& end);

  template <class Procedure, class... Arguments>
  void tell(Procedure EntryPoints::*entry, Arguments... arguments) {
    Procedure procedure = script_->entries.*entry;
    if (procedure) script_->call(procedure, script_->host, stream_.get(), arguments...);
  }

  const WsService& service() const { return static_cast<WsService&>(*generation().service()); }

  static const zwsstreamevents kEvents;

  Script* script_ = nullptr;
  zrt::Handle<zwsstream, zrtWsStreamDestroy> stream_;
  zrt::Vector<uint8> message_;
  bool opened_ = false;  // The script knows of this connection.
  bool isText_ = false;
  bool refused_ = false;  // A message was too large, or memory short, and that is the end.
};

}  // namespace cvn
