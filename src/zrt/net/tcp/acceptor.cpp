#include "zrt/net/tcp/acceptor.h"

#include <algorithm>

#include "platform/system_error.h"
#include "zrt/net/proactor.h"

namespace zrt::net {
namespace {

constexpr uint64 kFirstPause = 10'000, kLongestPause = 1'000'000;

}  // namespace

Acceptor::Acceptor(znetworker* worker, AcceptorOwner* owner, const Socket* listening, int32 backlog)
    : WorkerObject(worker),
      owner_(*owner),
      socket_{platform::Descriptor(listening->descriptor.get()), listening->family, listening->type,
              listening->nonBlocking},
      mostWaiting_(int64{backlog} + 1),
      nextPause_(kFirstPause) {
  socket_.shared = true;
  operation_.bind<&Acceptor::onFailed>(this);
}

void Acceptor::onScheduled() {
  if (closing_) return end();
  if (operation_.pending) return;
  waiting_ = true;
  worker()->proactor().submit(operation_, &socket_, socket_.reads, acceptAll);
}

// Goes on waiting unless something is wrong. Whoever comes after the first `mostWaiting_` has been
// announced to another worker, or else is to this one with its next poll. So a flood shares its
// worker too.
Outcome Acceptor::acceptAll(Operation& operation) {
  auto& self = *static_cast<Acceptor*>(operation.owner);
  for (int64 left = self.mostWaiting_; left; left--) {
    znetsocket client = nullptr;
    znetaddr remote;
    Outcome outcome = self.socket_.accept(&client, &remote);
    if (outcome.result == ZNET_RESULT_OK) {
      self.nextPause_ = kFirstPause;
      self.owner_.accepted(SocketPtr(client), remote);
    } else if (platform::isTransientAcceptError(outcome.systemCode)) {
      self.owner_.acceptFailed(outcome.systemCode);
    } else {
      return outcome;
    }
  }
  self.socket_.reads.ready = false;
  return {ZNET_RESULT_AGAIN};
}

// The cause, such as a lack of descriptors, is still there: another try would only spin.
void Acceptor::onFailed(Outcome outcome) {
  waiting_ = false;
  if (closing_) return;
  owner_.acceptFailed(outcome.systemCode);
  IsolateError ignored;
  if (!startTimer(nextPause_)) schedule();
  nextPause_ = std::min(nextPause_ * 2, kLongestPause);
}

void Acceptor::end() {
  stopTimer();
  waiting_ = false;
  worker()->proactor().withdraw(operation_);
  Proactor::dismiss(&socket_);
  if (!retire()) return;
  owner_.acceptorClosed();
  release();
}

}  // namespace zrt::net
