#include "zrt/net/proactor.h"

#include "platform/system_error.h"
#include "platform/thread.h"
#include "zrt/core/lock.h"

namespace zrt::net {
namespace {

// A poll buys this many completions, and as many more for each socket that it found as a request
// takes to be read and answered. Large transfers cost more.
constexpr size_t kBaseCredit = 32, kCreditPerSocket = 4, kBytesPerCredit = 64 * 1024;

// Keeps a socket's proactor alive while a thread that closes the socket looks at it.
constinit Mutex gDismissal;

Outcome attemptNothing(Operation&) { return {}; }

Outcome attemptConnect(Operation& operation) { return operation.socket->finishConnect(); }

}  // namespace

Proactor::~Proactor() {
  {
    Lock lock(gDismissal);
    for (Socket* socket : sockets_) {
      if (socket) detach(socket);
    }
  }
  closeAbandoned();
}

int Proactor::open(size_t batch) {
  claim();
  return events_.resize(batch) ? poller_.open() : platform::kOutOfMemory;
}

void Proactor::probe(Operation& operation, Socket* socket) {
  submit(operation, socket, socket->reads, attemptNothing);
}

void Proactor::probeWritable(Operation& operation, Socket* socket) {
  submit(operation, socket, socket->writes, attemptNothing);
}

void Proactor::probeErrors(Operation& operation, Socket* socket) {
  submit(operation, socket, socket->errors, attemptNothing);
}

void Proactor::accept(Operation& operation, Socket* listener, znetaddr* remote) {
  operation.accepted = nullptr;
  operation.remote = remote;
  submit(operation, listener, listener->reads,
         [](Operation& self) { return self.socket->accept(&self.accepted, self.remote); });
}

void Proactor::connect(Operation& operation, Socket* socket, const znetaddr& remote) {
  Outcome outcome = socket->connect(remote);
  if (outcome.result != ZNET_RESULT_AGAIN) return complete(operation, outcome);
  submit(operation, socket, socket->writes, attemptConnect);
}

void Proactor::submit(Operation& operation, Socket* socket, Lane& lane,
                      Outcome (*attempt)(Operation&)) {
  if (int error = attach(socket)) return complete(operation, {ZNET_RESULT_ERROR, error});
  operation.pending = true;
  operation.outcome = {};
  operation.lane = &lane;
  operation.socket = socket;
  operation.attempt = attempt;
  lane.waiting.pushBack(&operation);
  work(socket, lane);
}

void Proactor::work(Socket* socket, Lane& lane) {
  while (lane.ready && !lane.waiting.empty()) {
    Operation& operation = *lane.waiting.front();
    Outcome outcome = operation.attempt(operation);
    if (outcome.result != ZNET_RESULT_AGAIN) {
      complete(operation, outcome);
    } else if (lane.ready) {  // It gives others a turn, and no edge would bring it back.
      lane.ready = false;
      poller_.repeat(socket->descriptor.get(), socket->hearsOfRoom);
    }
  }
  bool needsRoom = socket->isStream() || !socket->writes.waiting.empty();
  if (std::exchange(socket->hearsOfRoom, needsRoom) != needsRoom) {
    poller_.repeat(socket->descriptor.get(), needsRoom);
  }
}

void Proactor::complete(Operation& operation, Outcome outcome) {
  if (operation.lane) std::exchange(operation.lane, nullptr)->waiting.remove(&operation);
  operation.pending = true;
  operation.outcome = outcome;
  ready_.pushBack(&operation);
}

void Proactor::cancel(Operation& operation) {
  if (!operation.lane) return;
  if (operation.attempt == attemptConnect) operation.socket->connectPending = false;
  complete(operation, {ZNET_RESULT_CANCELLED, 0, operation.outcome.bytes});
}

void Proactor::withdraw(Operation& operation) {
  if (!operation.pending) return;
  cancel(operation);
  ready_.remove(&operation);
  operation.pending = false;
}

int Proactor::attach(Socket* socket) {
  if (socket->proactor) return 0;
  size_t descriptor = socket->descriptor.get();
  IsolateError isolated;
  if (descriptor >= sockets_.size() && !sockets_.resize(descriptor + 1)) {
    return platform::kOutOfMemory;
  }
  socket->hearsOfRoom = socket->isStream();
  int error =
      socket->shared ? poller_.addShared(descriptor) : poller_.add(descriptor, socket->hearsOfRoom);
  if (error) return error;
  sockets_[descriptor] = socket;
  socket->proactor = this;
  socket->reads.ready = socket->errors.ready = false;  // If they are, the next poll says so.
  return 0;
}

void Proactor::detach(Socket* socket) {
  for (Lane* lane : {&socket->reads, &socket->writes, &socket->errors}) {
    while (!lane->waiting.empty()) cancel(*lane->waiting.front());
  }
  sockets_[socket->descriptor.get()] = nullptr;
  socket->proactor = nullptr;
}

bool Proactor::dismiss(Socket* socket) {
  Lock lock(gDismissal);
  Proactor* proactor = socket->proactor;
  if (!proactor) return true;
  if (proactor->isOwner()) {
    proactor->detach(socket);
    return true;
  }
  socket->nextAbandoned = proactor->abandoned_.exchange(socket);
  proactor->wake();
  return false;
}

void Proactor::closeAbandoned() {
  if (!abandoned_.load()) return;
  gDismissal.lock();
  Socket* socket = abandoned_.exchange(nullptr);
  gDismissal.unlock();
  while (socket) {
    if (socket->proactor) detach(socket);
    destroy(std::exchange(socket, socket->nextAbandoned));
  }
}

int Proactor::poll(uint64 timeout) {
  return poller_.wait({events_.data(), events_.size()}, ready_.empty() ? timeout : 0, &found_);
}

void Proactor::collect() {
  size_t count = std::exchange(found_, 0);
  // This counts what is left of a turn. A poll in the middle of one adds nothing to it, so that the
  // worker's posts and timers get theirs. But what had arrived before still comes first: one of the
  // posts may be a stop, which drops requests that nobody has answered.
  size_t left = 0;
  for (Operation* each = needsPoll() ? nullptr : ready_.front(); each; each = ready_.next(each)) {
    left++;
  }
  closeAbandoned();
  for (const platform::Poller::Event& event : std::span(events_.data(), count)) {
    size_t descriptor = event.descriptor();
    Socket* socket = descriptor < sockets_.size() ? sockets_[descriptor] : nullptr;
    if (!socket) continue;
    if (event.exceptional()) socket->shortReadDrains = false;
    socket->reads.ready |= event.readable();
    socket->writes.ready |= event.writable();
    socket->errors.ready |= event.failed();
    work(socket, socket->writes);  // First, so that a failed connect is the one to find its error.
    work(socket, socket->errors);
    work(socket, socket->reads);
  }
  credit_ = left ? std::min(credit_, left) : kBaseCredit + kCreditPerSocket * count;
}

Operation* Proactor::next() {
  if (needsPoll()) return nullptr;
  Operation* operation = ready_.popFront();
  operation->pending = false;
  credit_ -= std::min(credit_, 1 + operation->outcome.bytes / kBytesPerCredit);
  return operation;
}

bool Proactor::isOwner() const { return owner_.load() == platform::threadId(); }

bool Proactor::claim() {
  uint32 nobody = 0;
  return owner_.compare_exchange_strong(nobody, platform::threadId()) || isOwner();
}

bool Proactor::release() {
  uint32 self = platform::threadId();
  return owner_.compare_exchange_strong(self, 0);
}

}  // namespace zrt::net
