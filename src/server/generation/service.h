// What a class of server keeps for one generation. It is built before the generation is published,
// is only read from then on, and goes with the generation.
#pragma once

#include "server/listener/slot.h"

namespace cvn {

class Service {
 public:
  virtual ~Service() = default;

  // On the stream's worker. True takes over the stream's reference.
  virtual bool accept(znetstream* stream, Use use) = 0;

  // Dropping it stops the listening. A successor that listens at the same place takes it instead.
  SlotPtr slot;
};

}  // namespace cvn
