/*
 * Carries a task from its creation to the completion of its future. Running, cancelling and
 * rejecting share one routine: it gets an outcome, discards the value of anything but a success,
 * destroys the task's data and then completes the promise. A stage that can only rise makes a
 * second settling panic before the data could be destroyed again. The driver holds one reference
 * to the task and the binding on the promise another, so the record lives until both are released.
 */
#include "zrt/async/task.h"

#include "zrt/async/future_core.h"

namespace zrt::async {
namespace {

// A policy allows no DestroyData, and any Destroy must be its own Drop. A value without a Destroy
// then passes only if it is null.
bool obeys(const ztaskvalue& value, const zfuturepayloadownershipv1* policy) {
  if (!policy) return true;
  return !value.DestroyData && (value.Destroy ? value.Destroy == policy->Drop : !value.Value);
}

void discard(const ztaskvalue& value) {
  if (value.Destroy) value.Destroy(value.Value, value.DestroyData);
}

}  // namespace

TaskPtr Task::create(const TaskSpec& spec, FuturePtr* future) {
  if (!spec.procedure) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  FuturePair pair;
  if (!pair.create(spec.args.Cancel)) return nullptr;
  TaskPtr task(new (onHeap()) Task(spec));
  if (!task) return nullptr;
  task->promise_ = std::move(pair.promise);
  // A handle of its own, since settling resets the promise while token() must last until the task
  // is finished.
  task->token_.reset(zrtPromiseCancelToken(task->promise()));
  task->refs_.retain();
  zrtPromiseProducerBindTakeV1(task->promise(), {task.get(), &kTaskOps},
                               zrtTaskProducerPolicyV1Get());
  *future = std::move(pair.future);
  return task;
}

void Task::release(const void* record) {
  auto* task = static_cast<Task*>(const_cast<void*>(record));
  if (releaseScoped(task->refs_)) destroy(task);
}

void Task::advance(Stage stage) {
  // Stages can be skipped but not repeated: cancelling a new task goes from 0 to 2, while running
  // it again compares 2 with 3 and panics.
  if (stage <= stage_) panic("a task was run or finished twice");
  MutationScope scope;
  stage_ = stage;
}

// `body` fills in the value and returns the outcome, leaving the error of a failure current.
template <class Body>
zfuturestate Task::settle(Body body) {
  advance(kRunning);
  IsolateError isolated;
  IsolateTempArena arena;
  ztaskvalue value = {};
  ztaskoutcome outcome = body(&value);
  // Taken before the Destroy callbacks below, which could replace the current error.
  ErrorPtr error(zrtTakeError());
  if (outcome != ZTASK_SUCCESS) discard(value);
  ptr data = std::exchange(spec_.data, nullptr);
  if (spec_.args.Destroy) spec_.args.Destroy(data, spec_.args.DestroyData);
  zfuturestate state = publish(outcome, value, error.get());
  promise_.reset();
  advance(kRan);
  return state;
}

ztaskoutcome Task::callProcedure(ztaskvalue* value) {
  if (zrtCancelRequested(token())) return ZTASK_CANCELLED;
  switch (ztaskoutcome outcome = spec_.procedure(token(), spec_.data, value)) {
    case ZTASK_SUCCESS:
      return obeys(*value, spec_.resultPolicy) ? outcome : fail(ZERR_STATE).as(ZTASK_FAILED);
    case ZTASK_FAILED:
    case ZTASK_CANCELLED:
      return outcome;
    default:
      return fail(ZERR_INTERNAL).as(ZTASK_FAILED);
  }
}

zfuturestate Task::publish(ztaskoutcome outcome, const ztaskvalue& value, const zerror* error) {
  if (outcome == ZTASK_CANCELLED) {
    zrtPromiseCancel(promise());
    return ZFUTURE_CANCELLED;
  }
  if (outcome == ZTASK_FAILED) {
    zrtPromiseReject(promise(), error ? error : staticError(ZERR_INTERNAL));
    return ZFUTURE_FAILED;
  }
  FutureOutcome success{ZFUTURE_RESOLVED, value.Value};
  if (value.Destroy) {
    success.destroy = value.Destroy;
    success.context = value.DestroyData;
    success.trace = spec_.resultTrace;
    success.policy = spec_.resultPolicy;
  }
  if (!tryComplete(promise_->future, success)) discard(value);
  return ZFUTURE_RESOLVED;
}

zfuturestate Task::run() {
  return settle([&](ztaskvalue* value) { return callProcedure(value); });
}

void Task::cancel() {
  // With the token requested, callProcedure returns before it reaches the procedure, so run only
  // destroys the data and cancels the promise.
  zrtCancelRequest(token());
  run();
}

void Task::reject(const zerror* error) {
  settle([&](ztaskvalue*) {
    // settle takes the failure from this slot once the body returns, so the borrowed error needs a
    // reference of its own.
    currentErrorSlot() = zrtErrorRef(error);
    return ZTASK_FAILED;
  });
}

void finishTask(Task* task) {
  if (!task->settled()) task->promise_.reset();
  MutationScope scope;
  task->token_.reset();
  task->advance(Task::kFinished);
  Task::release(task);
}

}  // namespace zrt::async

const zfutureproducerownershipv1* zrtTaskProducerPolicyV1Get() {
  static constexpr zfutureproducerownershipv1 kPolicy{sizeof kPolicy, zrt::async::Task::release};
  return &kPolicy;
}
