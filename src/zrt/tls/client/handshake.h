// The client's handshake. handshake.cpp has the order of the server's messages and what the
// versions share; the rest is in tls13.cpp and tls12.cpp.
#pragma once

#include "zrt/tls/client/answer.h"
#include "zrt/tls/client/client.h"

namespace zrt::tls {

class ClientHandshake final : public Handshake {
 public:
  explicit ClientHandshake(Client& client);

  [[nodiscard]] bool start();
  [[nodiscard]] bool onServerHello(const Message& message);
  [[nodiscard]] bool onCertificate(const Message& message);

  [[nodiscard]] bool onEncryptedExtensions(const Message& message);
  [[nodiscard]] bool onCertificateRequest13(const Message& message);
  [[nodiscard]] bool onCertificateVerify(const Message& message);
  [[nodiscard]] bool onFinished13(const Message& message);

  [[nodiscard]] bool onServerKeyExchange(const Message& message);
  [[nodiscard]] bool onCertificateRequest12(const Message& message);
  [[nodiscard]] bool onServerHelloDone(const Message& message);
  [[nodiscard]] bool onFinished12(const Message& message) { return verifyFinished(message); }

 private:
  bool sendHello(uint16 group, zbytesview cookie);
  bool retry(const Message& request, const Answer& answer);
  bool enterTls13(const Answer& answer);
  // An empty Certificate message, if the server asked for one.
  bool declineCertificateRequest(Flight& flight) const;

  Client& client_;
  ClientOffer offer_;
  Vector<uint8> hello_;  // The transcript can't take the first before the server names the hash.
  SharedSecret premaster_;
  bool certificateRequested_ = false;
};

constexpr Refusal kNoServerHelloDone{"process-tls12-server-hello-done",
                                     "TLS 1.2 client expected an empty ServerHelloDone"};

}  // namespace zrt::tls
