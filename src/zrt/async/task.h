// The task record, for whatever runs tasks: pools, schedulers, the network engine.
//
// Its driver creates it, accepts it before handing it to a queue, settles it in one of three ways
// and finishes it. To finish a task that wasn't settled is to refuse it: the data stays with the
// submitter. One thread drives it at a time.
#pragma once

#include "zrt/async/future.h"
#include "zrt/core/error.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/ownership.h"
#include "zrt/task.h"

namespace zrt::async {

class Task;
struct TaskRules;

extern const zrtownershipops kTaskOps;

void finishTask(Task* task);
using TaskPtr = Handle<Task, finishTask>;

struct TaskSpec {
  TaskSpec(ztaskproc procedure, ptr data, const ztaskargs* args)
      : procedure(procedure), data(data), args(args ? *args : ztaskargs{}) {}

  ztaskproc procedure;
  ptr data;
  ztaskargs args;
  zfutureownershiptrace resultTrace = nullptr;
  const zfuturepayloadownershipv1* resultPolicy = nullptr;
  const ztaskdataownershipv1* dataPolicy = nullptr;
};

class Task {
 public:
  // `future` gets the submitter's reference.
  static TaskPtr create(const TaskSpec& spec, FuturePtr* future);

  // Both borrowed: the token until the task is finished, the promise until it is settled.
  zcancel* token() const { return token_.get(); }
  zpromise* promise() const { return promise_.get(); }
  bool settled() const { return !promise_; }

  void accept() { advance(kAccepted); }

  // Each destroys the data and then completes the future. A task whose token was requested is
  // cancelled instead of run.
  zfuturestate run();
  void cancel();
  void reject(const zerror* error);

  // For the pool that holds the task.
  Link<Task> link;
  bool toldToStop = false;

 private:
  enum Stage : uint8 { kCreated, kAccepted, kRunning, kRan, kFinished };

  friend TaskRules;
  friend void finishTask(Task* task);
  friend const zfutureproducerownershipv1* ::zrtTaskProducerPolicyV1Get();

  explicit Task(const TaskSpec& spec) : spec_(spec) {}

  static void release(const void* task);
  void advance(Stage stage);
  template <class Body>
  zfuturestate settle(Body body);
  ztaskoutcome callProcedure(ztaskvalue* value);
  zfuturestate publish(ztaskoutcome outcome, const ztaskvalue& value, const zerror* error);

  TaskSpec spec_;
  PromisePtr promise_;
  CancelPtr token_;
  RefCount refs_;  // The driver's, and that of the future while it is pending.
  Stage stage_ = kCreated;
  bool cleared_ = false;  // This and the claim belong to a collector.
  const void* claim_ = nullptr;
};

// zrtTaskGroupStart with a lambda, for a form of task whose arguments are checked first.
template <class Start>
zfuture* startInGroup(ztaskgroup* group, bool argumentsGiven, Start start) {
  if (!argumentsGiven) return fail(ZERR_ARGUMENT);
  auto call = [](ptr data) -> zfuture* { return (*static_cast<Start*>(data))(); };
  return zrtTaskGroupStart(group, call, &start);
}

}  // namespace zrt::async
