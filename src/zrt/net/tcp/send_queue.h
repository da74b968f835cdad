// The bytes that a stream has accepted and not yet sent.
//
// Every sender first charges its bytes to the budget. The worker then appends to the chain. Other
// threads append to the inbox, which the worker collects before it adds anything of its own, so the
// order of acceptance holds. Sealing the inbox is what keeps a close from overtaking a send: that
// send is either collected or refused.
#pragma once

#include <atomic>

#include "zrt/core/lock.h"
#include "zrt/net/budget.h"
#include "zrt/net/socket.h"
#include "zrt/net/worker_object.h"

namespace zrt::net {

class SendQueue {
 public:
  // ---- Any thread ----

  size_t queued() const { return budget_.used(); }
  size_t peak() const { return budget_.peak(); }
  uint64 sent() const { return sent_; }
  uint64 writes() const { return writes_; }
  uint64 refusals() const { return refusals_; }

  // False when the bytes would take the queue past `limit`.
  [[nodiscard]] bool charge(size_t size, size_t limit = SIZE_MAX);
  void refund(size_t size) { budget_.refund(size); }
  // Moves the blocks to the inbox, unless that is sealed.
  [[nodiscard]] bool hand(znetbuf* blocks);

  // ---- The worker ----

  znetbuf& chain() { return chain_; }
  znetbuf& chainForAppend() {
    collect();
    return chain_;
  }
  bool empty() const { return chain_.Size == 0; }
  // Sealed, and all has been written.
  bool drained() const { return sealed_ && empty(); }

  // Moves the inbox to the chain. True when there was anything in it.
  bool collect() { return hasMail_ && collectMail(); }
  void seal();

  // Offers the front of the chain to the socket in one system call, and drops what it took.
  Outcome write(Socket& socket);
  // Drops the chain unsent.
  void clear();

 private:
  bool collectMail();
  Outcome offer(Socket& socket) const;

  znetbuf chain_ = {};
  Budget budget_;
  Published<uint64> sent_, writes_;
  std::atomic<uint64> refusals_ = 0;

  // Changed only under the mutex.
  Mutex mutex_;
  std::atomic<bool> hasMail_ = false;
  bool sealed_ = false;
  znetbuf inbox_ GUARDED_BY(mutex_) = {};
};

}  // namespace zrt::net
