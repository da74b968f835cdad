#include "zrt/net/tcp/acceptor.h"

#include <algorithm>

#include "platform/system_error.h"
#include "zrt/net/proactor.h"

namespace zrt::net {
namespace {

constexpr uint64 kFirstPause = 10'000, kLongestPause = 1'000'000;
// So many clients does one turn take, since a flood has to share its worker.
constexpr size_t kMostAtOnce = 256;

}  // namespace

Acceptor::Acceptor(znetworker* worker, AcceptorOwner* owner, const Socket* listening)
    : WorkerObject(worker),
      owner_(*owner),
      socket_{platform::Descriptor(listening->descriptor.get()), listening->family, listening->type,
              listening->nonBlocking},
      nextPause_(kFirstPause) {
  socket_.shared = true;
  operation_.bind<&Acceptor::onEnded>(this);
}

void Acceptor::onScheduled() {
  if (closing_) return end();
  if (operation_.pending) return;
  waiting_ = true;
  worker()->proactor().submit(operation_, &socket_, socket_.reads, acceptAll);
}

// Goes on waiting unless something is wrong or the turn has taken enough.
Outcome Acceptor::acceptAll(Operation& operation) {
  auto& self = *static_cast<Acceptor*>(operation.owner);
  size_t offers = 0;
  for (size_t left = kMostAtOnce; left; left--) {
    znetsocket client = nullptr;
    znetaddr remote;
    Outcome outcome = self.socket_.accept(&client, &remote);
    if (outcome.result == ZNET_RESULT_OK) {
      self.nextPause_ = kFirstPause;
      self.owner_.accepted(SocketPtr(client), remote, &offers);
    } else if (platform::isTransientAcceptError(outcome.systemCode)) {
      self.owner_.acceptFailed(outcome.systemCode);
    } else {
      return outcome;
    }
  }
  return {};
}

void Acceptor::onEnded(Outcome outcome) {
  if (closing_) return;
  if (outcome.result == ZNET_RESULT_OK) return schedule();
  // The cause, such as a lack of descriptors, is still there: another try would only spin.
  waiting_ = false;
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
