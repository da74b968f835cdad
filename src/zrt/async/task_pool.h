// For objects that are bound to a task pool and need one last job on it, as an asynchronous file
// does to close. While it has such a resource, the pool refuses to be destroyed.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/task.h"

namespace zrt::async {

// Usually part of the resource, which its procedure may free.
struct ReclaimJob {
  void (*procedure)(ptr data);
  ptr data;
  Link<ReclaimJob> link;
};

// STATE while the pool is being destroyed.
[[nodiscard]] bool acquirePoolResource(ztaskpool* pool);

// One of these ends each resource. The second can't fail: the job runs ahead of all queued tasks,
// also in a closed pool, and a wait for the pool includes it.
void releasePoolResource(ztaskpool* pool);
void reclaimPoolResource(ztaskpool* pool, ReclaimJob* job);

}  // namespace zrt::async
