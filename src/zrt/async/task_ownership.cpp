// Tasks for a collector. One gives up all that it owns by ending, so clearing it is only a mark.
#include "zrt/task_ownership.h"

#include "zrt/async/task.h"
#include "zrt/core/participant.h"
#include "zrt/future_ownership.h"

namespace zrt::async {

struct TaskRules : Participant<Task> {
  static RefCount& refs(Task& task) { return task.refs_; }
  static const void* claimOf(Task& task) { return task.claim_; }
  static bool setClaim(Task& task, const void* token) { return task.claim_ = token, true; }
  static bool isCleared(Task& task) { return task.cleared_; }
  static void clear(Task& task) { task.cleared_ = true; }

  static const ztaskdataownershipv1* policyOf(Task& task) { return task.spec_.dataPolicy; }
  // The data can be traced only with a policy, whose Ops describe it. A running task is left out
  // because settle takes the data and drops the promise in that stage without a MutationScope.
  static bool isSteady(Task& task) {
    return policyOf(task) && task.stage_ != Task::kCreated && task.stage_ != Task::kRunning;
  }
  static bool trace(Task& task, Edges edges) {
    // Stops at the first edge that is refused. Settling leaves the data null, so a task that ran
    // offers no edge for it.
    return edges(zrtPromiseOwnership(task.promise())) && edges(zrtCancelOwnership(task.token())) &&
           (!task.spec_.data || edges({task.spec_.data, policyOf(task)->Ops}));
  }
  static void drop(Task* task) { Task::release(task); }

  // finishTask reaches this stage after dropping the promise and the token, so finish has nothing
  // left to do.
  static bool isReady(Task& task) { return task.stage_ == Task::kFinished; }
  static bool finish(Task&) { return true; }
};

constexpr zrtownershipops kTaskOps = kOps<TaskRules>;

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

const zrtownershipadapterv1* zrtTaskOwnershipAdapterV1(
    zrtownershipref reference, const ztaskdataownershipv1* const* list, size_t count,
    const zrtownershippreparationv1** preparation) {
  Accepted<ztaskdataownershipv1> policies{list, count};
  Task* task = recognise<TaskRules>(reference, kTaskOps);
  // The null test comes first because policyOf reads the task.
  return admitIf<TaskRules>(task && policies.isValid() && policies.has(TaskRules::policyOf(*task)),
                            preparation);
}
