// Waiting for many sockets at once: for their changes with a Poller, or for their state with
// waitForAny. Calls return an error code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/descriptor.h"

namespace zrt::platform {

class Poller {
 public:
  // Laid out as the system writes it.
  class [[gnu::packed]] Event {
   public:
    // Negative for a wake.
    int descriptor() const { return static_cast<int>(data_); }
    // A failed socket is both, so that a call in either direction finds the error.
    bool readable() const { return flags_ & (kIn | kUrgent | kError | kHangUp | kPeerHangUp); }
    bool writable() const { return flags_ & (kOut | kError | kHangUp); }
    // An error is pending, or waits in the socket's error queue.
    bool failed() const { return flags_ & kError; }
    // Something other than plain bytes waits to be read.
    bool exceptional() const { return flags_ & (kUrgent | kError | kHangUp | kPeerHangUp); }

   private:
    friend class Poller;
    static constexpr uint32_t kIn = 1, kUrgent = 2, kOut = 4, kError = 8, kHangUp = 16,
                              kPeerHangUp = 0x2000;

    uint32_t flags_;
    int64_t data_;
  };

  int open();
  // Readable while a wait would find something.
  int descriptor() const { return poller_.get(); }

  // Reports the socket's present state, and then every change, until it is closed. A child process
  // that has not yet dropped its copy of the descriptor can delay that end. Room to write is
  // reported only with `room`.
  int add(int socket, bool room);
  // The same for new clients of a listening socket that several pollers watch: each is reported to
  // one that somebody waits on, and to all only if there is none.
  int addShared(int socket);
  // Reports an added socket's present state once more, and goes on with this `room`.
  int repeat(int socket, bool room);

  // `timeout` is in microseconds, rounded up to milliseconds; UINT64_MAX is none. May return early
  // without events.
  int wait(std::span<Event> events, uint64_t timeout, size_t* count);
  // For any thread.
  int wake();

 private:
  int watch(int action, int descriptor, uint32_t flags, int64_t data);

  Descriptor poller_, wake_;
};

// Laid out as the system reads and writes it.
struct Interest {
  static constexpr short kRead = 1, kWrite = 4, kError = 8, kHangUp = 16, kClosed = 32;

  bool failed() const { return found & (kError | kClosed); }
  // The wanted directions in which a call would not have to wait.
  short ready() const { return failed() || (found & kHangUp) ? wanted : found; }

  int descriptor;
  short wanted, found;
};

// The timeout is as for Poller::wait. Any number of descriptors, of any value.
int waitForAny(std::span<Interest> interests, uint64_t timeout);

}  // namespace zrt::platform
