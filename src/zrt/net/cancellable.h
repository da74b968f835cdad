// An operation on a worker that any thread may try to cancel. One word decides between that and the
// worker's own outcome, so that a cancel which was accepted is always the result.
#pragma once

#include "zrt/net/worker_object.h"

namespace zrt::net {

class Cancellable : public WorkerObject {
 public:
  // True at most once. The operation learns of it in onScheduled().
  bool cancel() {
    bool accepted = decide(kCancelled);
    if (accepted) schedule();
    return accepted;
  }

 protected:
  using WorkerObject::WorkerObject;

  bool undecided() const { return decision_ == kUndecided; }
  bool cancelled() const { return decision_ == kCancelled; }
  // Claims the outcome for the worker. False when a cancel or an earlier claim has it.
  [[nodiscard]] bool settle() { return decide(kSettled); }

 private:
  enum Decision { kUndecided, kCancelled, kSettled };

  bool decide(Decision decision) {
    Decision open = kUndecided;
    return decision_.compare_exchange_strong(open, decision);
  }

  std::atomic<Decision> decision_ = kUndecided;
};

}  // namespace zrt::net
