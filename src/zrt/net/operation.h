// The record of one asynchronous operation. Its owner embeds it and uses it again and again.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/net_socket.h"

namespace zrt::net {

struct Lane;

// How an attempt or an operation ended.
struct Outcome {
  znetresult result = ZNET_RESULT_OK;
  int systemCode = 0;  // With ERROR.
  size_t bytes = 0;
};

// The same for a batch of datagrams. Only OK has moved any.
struct BatchOutcome {
  znetresult result = ZNET_RESULT_OK;
  int systemCode = 0;
  size_t count = 0;
};

struct Operation {
  // Has `(owner->*kMethod)(outcome)` called at the end of every submission from now on. The record
  // is idle by then, so the method may submit it again or free it.
  template <auto kMethod, class Owner>
  void bind(Owner* object) {
    owner = object;
    done = [](Operation& self) {
      (static_cast<Owner*>(self.owner)->*kMethod)(Outcome(self.outcome));
    };
  }

  void (*done)(Operation&) = nullptr;
  void* owner = nullptr;
  bool pending = false;  // From the submission until `done` is called.
  Outcome outcome;
  znetsocket accepted = nullptr;  // By an accept that ended with OK; the owner's to close.

  // The rest is the proactor's.
  Link<Operation> link;
  Lane* lane = nullptr;  // Where it waits, while it does.
  znetsocket socket = nullptr;
  Outcome (*attempt)(Operation&) = nullptr;  // AGAIN keeps the operation waiting.
  znetaddr* remote = nullptr;                // Of an accept.
};

using OperationList = LinkedList<Operation, &Operation::link>;

}  // namespace zrt::net
