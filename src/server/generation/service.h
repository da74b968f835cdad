// What a class of server keeps for one generation. It is built before the generation is published,
// is only read from then on, and goes with the generation. Listening is none of its business.
#pragma once

#include "server/config/problem.h"
#include "server/listener/slot.h"

namespace cvn {

class Service {
 public:
  virtual ~Service() = default;

  // Reads the server's settings. The hosts have their scripts, but those may not be initialised.
  [[nodiscard]] virtual bool prepare(Generation& generation, Problem& problem) = 0;
  // What follows the addresses on the console.
  virtual cstr remarks() const { return ""; }

  // A class of streams makes a Connection of it, on the transport's worker. False refuses it.
  virtual bool accept(Arrival) { return false; }
  // A class of datagrams gets them on the socket's worker, while its generation is in use.
  virtual void receive(znetudp*, const znetudpmessage*) {}

  size_t idleTimeout = 0;  // Of its connections, in milliseconds; 0 for none.
};

}  // namespace cvn
