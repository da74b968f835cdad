// Task pools for a collector.
//
// Under a freeze no call can begin and no worker can take a job. So a pool without either stands
// still, whether its workers are asleep or not.
#include "zrt/async/task_pool_core.h"
#include "zrt/core/participant.h"
#include "zrt/task_ownership.h"

namespace zrt::async {
namespace {

struct PoolRules : Participant<ztaskpool> {
  UNCHECKED_LOCKING static bool isSteady(ztaskpool& pool) {
    return !pool.callers && !pool.destroying && pool.running.empty() && !pool.unfinishedReclaims;
  }
  UNCHECKED_LOCKING static size_t count(ztaskpool& pool) {
    return pool.refs.value() + pool.resources;
  }
  UNCHECKED_LOCKING static bool trace(ztaskpool& pool, Edges edges) {
    for (Task* task : pool.queue) {
      if (!edges({task, &kTaskOps})) return false;
    }
    return true;
  }
  static void drop(ztaskpool* pool) { releasePool(pool); }

  static bool isReady(ztaskpool& pool) { return isSteady(pool) && pool.workers.haveEnded(); }
  static zrtownershipprepareresult settle(ztaskpool& pool) {
    MutationScope scope;
    Lock lock(pool.mutex);
    if (!pool.callers && !pool.resources) {
      closePool(&pool);
      stopWorkers(&pool);
    }
    return ZRT_OWNERSHIP_PREPARE_BUSY;
  }
  static bool finish(ztaskpool& pool) {
    pool.workers.join();
    return true;
  }
};

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zrtownershipref zrtTaskPoolOwnership(const ztaskpool* pool) {
  return referenceTo(pool, kOps<PoolRules>);
}

const zrtownershipadapterv1* zrtTaskPoolOwnershipAdapterV1(
    zrtownershipref reference, const zrtownershippreparationv1** preparation) {
  return admitIf<PoolRules>(recognise<PoolRules>(reference), preparation);
}
