// Lets one process of a user hold a name, and later ones wake it.
//
// The name is that of an abstract socket, so it is free again however its holder ends and needs no
// folder. Binding takes it, and connecting wakes; the holder then says what it is. Anybody can do
// either, so both sides check that the other is the same user. A holder that has been asked to stop
// doesn't answer any more, and keeps the name until its process is gone.
#pragma once

#include <cstdint>

#include "platform/file.h"

namespace zrt::platform {

class SingleInstance {
 public:
  // False if another process of this user has the name. It has been woken then, and `answer` is
  // what it says, or empty if it has neither answered nor ended in so many microseconds, or if this
  // process is to stop meanwhile.
  bool claim(uint32_t name, uint64_t patience, PathBuffer& answer);

  // Readable when somebody has tried to wake us. Negative if the name could not be taken.
  int descriptor() const { return socket_.get(); }
  // Takes and answers one such attempt, and says whether it counts. An empty answer has the other
  // process wait until this one has ended.
  bool takeWakeUp(const char* answer);
  // Sleeps until one counts. False if the name could not be taken.
  bool awaitWakeUp(const char* answer);

 private:
  Descriptor socket_;
};

}  // namespace zrt::platform
