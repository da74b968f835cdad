// The parts of the server's first flight that both versions have.
#pragma once

#include "zrt/tls/flight.h"
#include "zrt/tls/message/messages.h"
#include "zrt/tls/server/choice.h"

namespace zrt::tls {

// Acknowledges the client's host name and names the protocol, where there are any.
void writeNameAndProtocol(ByteWriter& out, const Offer& offer, const Choice& choice);

// All of a ServerHello that comes before its extensions.
void writeHelloFields(ByteWriter& out, const Choice& choice, zbytesview random,
                      zbytesview sessionId);

[[nodiscard]] bool addCertificate(Flight& flight, const Choice& choice, cstr ifTooLarge);

// A signature by the chosen identity with the chosen scheme.
class Signature {
 public:
  [[nodiscard]] bool make(const Choice& choice, ByteSpan content);
  void write(ByteWriter& out) const { writeSignature(out, verify_); }

 private:
  Vector<uint8> bytes_;
  ztlscertificateverify verify_{};
};

}  // namespace zrt::tls
