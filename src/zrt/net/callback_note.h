// Which code the streams and UDP sockets of a worker may still call.
//
// How long a stream takes to close is up to its peer, so whoever unloads code has to ask. Each
// worker keeps the notes of its own objects, and only that worker touches them.
#pragma once

#include <cstring>

#include "zrt/core/linked_list.h"
#include "zrt/core/region.h"

namespace zrt::net {

class CallbackNote {
 public:
  // `events` is a record of procedures only. It may change, but stays in place until withdraw().
  void post(Region events) {
    events_ = events;
    notes().pushBack(this);
  }
  // On any thread if it was never posted.
  void withdraw() {
    if (events_.data) notes().remove(this);
  }

  static bool anyLeadsInto(Region code) {
    for (const CallbackNote* note : notes()) {
      for (size_t at = 0; at < note->events_.size; at += sizeof(ptr)) {
        ptr procedure;
        std::memcpy(&procedure, note->events_.begin() + at, sizeof procedure);
        if (code.overlaps({procedure, 1})) return true;
      }
    }
    return false;
  }

 private:
  Region events_;
  Link<CallbackNote> link_;

  using List = LinkedList<CallbackNote, &CallbackNote::link_>;
  static List& notes() {
    thread_local constinit List ofThisWorker;
    return ofThisWorker;
  }
};

}  // namespace zrt::net
