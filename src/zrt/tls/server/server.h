// A session in the server's role: its settings, and what it remembers of the handshake.
#pragma once

#include "zrt/tls/server/settings.h"
#include "zrt/tls/session.h"

namespace zrt::tls {

class Server final : public Session {
 public:
  Server(ServerSettings settings, ContextPtr context, znetbufpool* pool, Sources& sources);

  // Until here a connection has cost no more than this object.
  [[nodiscard]] bool onFirstClientHello(const Message& message);

  // Empty for none, and else followed by a zero.
  ByteSpan hostName() const {
    return {hostName_.data(), std::max(hostName_.size(), size_t{1}) - 1};
  }
  uint64 cookie() const { return cookie_; }
  bool resumed() const { return resumed_; }

  [[nodiscard]] ztlsresult issueTicket(zbytesview ticket, uint32 lifetime, ztlsresume** resume);

 private:
  friend class ServerHandshake;

  Order orderAfterHandshake() const override;

  ServerSettings settings_;
  Vector<uint8> hostName_;
  uint64 cookie_ = 0;
  bool resumed_ = false;
  Digest resumptionSecret_;
};

// As zrtTlsServerCreate. The sources must outlive the session.
Server* createServer(const ztlsserverconfig& config, znetbufpool* pool, Sources& sources);

}  // namespace zrt::tls
