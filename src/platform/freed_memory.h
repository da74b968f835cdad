// Giving memory back to the system after a burst of clients. The C library would keep it for good.
#pragma once

#include <cstdint>

namespace zrt::platform {

class FreedMemory {
 public:
  // To be called every few seconds, from a thread that nobody waits for.
  void giveBack();

 private:
  int64_t look();

  // What is resident beyond the allocated blocks: the least of it since some was given back, and
  // when it was last seen.
  int64_t usual_ = 0, last_ = 0;
  uint64_t nextLook_ = 0;
};

// The bytes of private memory that are resident. 0 when the system doesn't tell.
int64_t residentMemory();

}  // namespace zrt::platform
