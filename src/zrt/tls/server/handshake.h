// The server's handshake. handshake.cpp has the order of the client's messages and the steps
// that lead to a choice; the third step with a ClientHello, the reply, is in tls13.cpp and
// tls12.cpp.
#pragma once

#include "zrt/tls/server/choice.h"
#include "zrt/tls/server/server.h"

namespace zrt::tls {

constexpr Refusal kNoFinished13{"process-client-finished",
                                "TLS server expected a valid client Finished"};

class ServerHandshake final : public Handshake {
 public:
  explicit ServerHandshake(Server& server) : Handshake(server), server_(server) {}

  [[nodiscard]] bool onClientHello(const Message& message);
  [[nodiscard]] bool onFinished13(const Message& message);
  [[nodiscard]] bool onClientKeyExchange(const Message& message);
  [[nodiscard]] bool onFinished12(const Message& message);

 private:
  bool checkAgainstFirstHello(const Offer& offer) const;
  bool adopt(const Offer& offer, const Choice& choice);

  bool requestRetry(const Offer& offer, const Choice& choice);
  bool reply13(const Offer& offer, const Choice& choice);
  bool addServerHello13(Flight& flight, const Offer& offer, const Choice& choice);
  bool addProof13(Flight& flight, const Choice& choice);

  bool reply12(const Offer& offer, const Choice& choice);
  bool addServerKeyExchange(Flight& flight, const Choice& choice);

  Server& server_;
  std::optional<Retry> retry_;
  Vector<uint8> firstHello_;  // Its body, while a second is awaited.
};

}  // namespace zrt::tls
