// Giving memory back to the system after a burst of clients. The C library would keep it for good.
#pragma once

#include "zrt/core.h"

namespace cvn {

class FreedMemory {
 public:
  // To be called every few seconds, from a thread that nobody waits for.
  void giveBack();

 private:
  // What is resident beyond the live blocks: the least of it since some was given back, and when it
  // was last seen.
  int64 usual_ = 0, last_ = 0;
};

}  // namespace cvn
