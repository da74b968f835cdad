// Lets one process of a user hold a name, and later ones wake it.
//
// The name is that of an abstract socket, so it is free again however its holder ends and needs no
// folder. Binding takes it, and connecting wakes; the holder then says what it is. Anybody can do
// either, so both sides check that the other is the same user.
#pragma once

#include <cstdint>

#include "platform/file.h"

namespace zrt::platform {

class SingleInstance {
 public:
  // False if another process of this user has the name. It has been woken then.
  bool claim(uint32_t name);
  // What that process has answered. Empty if it doesn't within a few seconds.
  void readAnswer(PathBuffer& answer);

  // Readable when somebody has tried to wake us. Negative if the name could not be taken.
  int descriptor() const { return socket_.get(); }
  // Takes and answers one such attempt, and says whether it counts.
  bool takeWakeUp(const char* answer);
  // Sleeps until one counts. False once another thread has called stopAwaiting().
  bool awaitWakeUp(const char* answer);
  void stopAwaiting();

 private:
  Descriptor socket_;  // After a failed claim, the connection to the holder.
};

}  // namespace zrt::platform
