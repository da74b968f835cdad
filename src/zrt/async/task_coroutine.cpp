// Tasks that run as coroutines. The coroutine owns the task, and its finaliser finishes it.
#include "zrt/async/scheduler.h"
#include "zrt/async/task.h"
#include "zrt/core/error.h"

namespace zrt::async {
namespace {

ptr runTask(ptr task) {
  static_cast<Task*>(task)->run();
  return nullptr;
}

// A coroutine that gets as far as running settles its task, so any other was cancelled.
void finalize(zcoroterm, ptr, const zerror*, ptr data) {
  TaskPtr task(static_cast<Task*>(data));
  if (!task->settled()) task->cancel();
}

bool spawn(zcosched* scheduler, Task* task, size_t stackSize) {
  zcoroargs args{stackSize, task->token(), finalize, task};
  return zrtCoGo(scheduler, runTask, task, &args);
}

// A task on its way to the scheduler's thread.
struct Delivery {
  Task* task;
  size_t stackSize;
};

void spawnDelivered(zcosched* scheduler, ptr data) {
  Owned<Delivery> delivery(static_cast<Delivery*>(data));
  IsolateError isolated;
  if (spawn(scheduler, delivery->task, delivery->stackSize)) return;
  delivery->task->reject(zrtGetError());
  finishTask(delivery->task);
}

bool deliver(zcosched* scheduler, Task* task, size_t stackSize) {
  Owned<Delivery> delivery(new (onHeap()) Delivery{task, stackSize});
  return delivery && zrtCoSchedPost(scheduler, spawnDelivered, delivery.get()) &&
         delivery.release();
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zfuture* zrtTaskCo(zcosched* scheduler, ztaskproc procedure, ptr data, const ztaskargs* args,
                   size_t stackSize) {
  if (!procedure) return fail(ZERR_ARGUMENT);
  if (!scheduler && !(scheduler = zrtCoSchedCurrent())) return fail(ZERR_STATE);
  FuturePtr future;
  TaskPtr task = Task::create({procedure, data, args}, &future);
  if (!task) return nullptr;
  task->accept();
  if (!(isOwnThread(scheduler) ? spawn : deliver)(scheduler, task.get(), stackSize)) return nullptr;
  task.release();
  return future.release();
}
