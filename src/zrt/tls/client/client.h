// A session in the client's role: its settings, what it remembers of the handshake, and the tickets
// that the server has sent since.
#pragma once

#include "zrt/tls/client/chain.h"
#include "zrt/tls/client/settings.h"
#include "zrt/tls/session.h"

namespace zrt::tls {

class Client final : public Session {
 public:
  Client(ClientSettings settings, ContextPtr context, znetbufpool* pool, Sources& sources)
      : Session(ZTLS_CLIENT, std::move(context), pool, sources), settings_(std::move(settings)) {}

  // Queues the ClientHello.
  [[nodiscard]] bool start();

  std::span<const zx509cert> certificates() const { return chain_.certificates(); }
  bool resumed() const { return resumed_; }

  [[nodiscard]] bool onTicket(const Message& message);
  // The oldest, or null.
  ResumePtr takeTicket();
  size_t ticketCount() const { return tickets_.size(); }
  uint64 ticketsDropped() const { return ticketsDropped_; }
  // Ever. Unlike the count, it also changes when a new ticket pushes an old one out.
  uint64 ticketsQueued() const { return ticketsQueued_; }

 private:
  friend class ClientHandshake;

  Order orderAfterHandshake() const override;
  ResumePtr makeResume(const ztlssessionticket& ticket) const;

  ClientSettings settings_;
  ServerChain chain_;  // Empty until the verifier has accepted it.
  bool resumed_ = false;
  Digest resumptionSecret_;
  Vector<ResumePtr> tickets_;
  uint64 ticketsQueued_ = 0, ticketsDropped_ = 0;
};

// As zrtTlsClientCreate. The sources must outlive the session.
Client* createClient(const ztlsclientconfig& config, znetbufpool* pool, Sources& sources);

}  // namespace zrt::tls
