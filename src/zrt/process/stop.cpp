// Stopping children, by one request or by requests of rising strength.
#include <algorithm>

#include "platform/child.h"
#include "zrt/process/process.h"

namespace zrt::process {
namespace {

// Returns the system's error code.
int send(zprocess& process, zprocessstop step) {
  if (step == ZPROCESS_STOP_TERMINATE) process.ends[ZPROCESS_STDIN].close();
  Lock lock(process.mutex);
  if (!process.running()) return 0;
  int code = platform::stopChild(process.id, process.newGroup, step);
  if (code == 0) process.status.Stop = std::max(process.status.Stop, step);
  return code;
}

bool request(zprocess* process, zprocessstop step, cstr operation, cstr failure) {
  if (!process) {
    return kErrors.refuse("stop", "process is null");
  }
  return kErrors.check(send(*process, step), ZPROCESS_ERROR_SIGNAL, operation, failure);
}

bool awaitAll(std::span<const ProcessPtr> processes, zdeadline deadline) {
  return std::all_of(processes.begin(), processes.end(), [&](const ProcessPtr& process) {
    Lock lock(process->mutex);
    return process->exited.waitUntil(process->mutex, deadline, [&] { return !process->running(); });
  });
}

}  // namespace

bool stopGradually(std::span<const ProcessPtr> processes, uint64 grace) {
  for (zprocessstop step : {ZPROCESS_STOP_INTERRUPT, ZPROCESS_STOP_TERMINATE}) {
    for (const ProcessPtr& process : processes) send(*process, step);
    if (awaitAll(processes, zrtDeadlineAfter(grace))) return true;
  }
  bool killed = true;
  for (const ProcessPtr& process : processes) {
    if (process->newGroup) send(*process, ZPROCESS_STOP_KILL_TREE);
    // A signal to a group succeeds if it reaches anybody; this shows whether the child can be.
    killed &= zrtProcessKill(process.get());
  }
  return killed && awaitAll(processes, ZRT_DEADLINE_NEVER);
}

void sweepAndReap(zprocess& process) {
  Lock lock(process.mutex);
  process.reapLater = false;  // For the waiter of a child that could not be killed.
  if (process.running() || process.error) return;
  if (process.newGroup && process.status.Stop != ZPROCESS_STOP_NONE) {
    platform::stopChild(process.id, true, ZPROCESS_STOP_KILL_TREE);
  }
  platform::reapChild(process.id);
}

}  // namespace zrt::process

using namespace zrt;
using namespace zrt::process;

bool zrtProcessInterrupt(zprocess* process) {
  return request(process, ZPROCESS_STOP_INTERRUPT, "interrupt", "process interrupt failed");
}

bool zrtProcessTerminate(zprocess* process) {
  return request(process, ZPROCESS_STOP_TERMINATE, "interrupt", "process interrupt failed");
}

bool zrtProcessKill(zprocess* process) {
  return request(process, ZPROCESS_STOP_KILL, "kill", "process kill failed");
}

bool zrtProcessKillTree(zprocess* process) {
  if (zrtProcessState(process) == ZPROCESS_RUNNING && !process->newGroup) {
    return kErrors.fail(ZERR_UNSUPPORTED, ZPROCESS_ERROR_SIGNAL, "kill.tree",
                        "process was not created with a group of its own");
  }
  return request(process, ZPROCESS_STOP_KILL_TREE, "kill.tree", "process tree kill failed");
}
