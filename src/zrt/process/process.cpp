// A child from its start to its exit: references, streams and waiting.
#include "zrt/process/process.h"

#include "platform/child.h"
#include "zrt/core/thread.h"

namespace zrt::process {
namespace {

constexpr uint32 kLargestTerminalSize = 32767;

// As unsigned, a negative value is out of range too, which matters because the stream indexes the
// array of ends.
bool isStream(zprocessstream stream) { return uint32(stream) <= ZPROCESS_STDERR; }

// There are two counts. `callers` counts the references handed out, and `holders` counts those
// callers as one, plus the waiter thread. The process is destroyed only when both sides have let
// go.
void letGo(zprocess* process) {
  if (process->holders.release()) destroy(process);
}

// Does nothing before the exit, and nothing unless somebody has asked for the future.
void completeFuture(zprocess& process) {
  async::PromisePtr promise;
  {
    Lock lock(process.mutex);
    // Both the waiter and zrtProcessWaitAsync come through here. Moving the promise out under the
    // mutex lets only one of them settle it, and the settling then happens without the mutex.
    if (!process.running()) promise = std::move(process.exit.promise);
  }
  if (!promise) return;
  if (process.error) return void(zrtPromiseReject(promise.get(), process.error.get()));
  *process.snapshot = process.status;
  auto free = [](ptr status, ptr) { zrtFree(status); };
  zrtPromiseResolveOwned(promise.get(), process.snapshot.release(), free, nullptr);
}

// Runs on the waiter thread, which holds a reference of its own until the last step.
int32 awaitExit(ptr data) {
  auto& process = *static_cast<zprocess*>(data);
  // These values stand if the wait fails, so the process still counts as exited, with its status
  // lost.
  zprocessstatus status{.Kind = ZPROCESS_EXIT_LOST, .Code = -1};
  bool known = kErrors.check(platform::awaitChild(process.id, &status), ZPROCESS_ERROR_WAIT, "wait",
                             "process wait failed");
  // Wakes a writer that is blocked on a child which will never read again.
  process.ends[ZPROCESS_STDIN].close();
  // A descendant that ignores the hang-up would keep a terminal's output open.
  if (process.hasTerminal) process.ends[ZPROCESS_STDOUT].drain();
  {
    Lock lock(process.mutex);
    // Reaping lets the system reuse the id. It happens under the same lock that ends running(), so
    // whoever sees the process running under the mutex can still rely on the id.
    if (known && !process.reapLater) platform::reapChild(process.id);
    // The error belongs to this thread, which is about to end, so it moves into the process where
    // waiting threads can find it.
    if (!known) process.error.reset(zrtTakeError());
    // The stop was recorded in the old status while the child ran, and the assignment below would
    // wipe it out.
    status.Stop = process.status.Stop;
    process.status = status;
    process.terminal.close();
    process.exited.notifyAll();
  }
  completeFuture(process);
  // Must come last, as it may destroy the process.
  letGo(&process);
  return 0;
}

zwaitresult waitUntil(zprocess& process, zdeadline deadline, zcancel* cancel) {
  // Cancelling doesn't touch the condition by itself, so this wakes the waiting thread. Taking the
  // mutex keeps the notice from falling between the test of the condition and the sleep.
  async::OnCancel wake(cancel, [&] {
    Lock lock(process.mutex);
    process.exited.notifyAll();
  });
  if (wake.failed()) return ZWAIT_ERROR;
  {
    Lock lock(process.mutex);
    bool inTime = process.exited.waitUntil(
        process.mutex, deadline, [&] { return !process.running() || zrtCancelRequested(cancel); });
    // An exit wins over a cancel or a deadline that comes at the same moment, because the state is
    // looked at first.
    if (process.running()) return inTime ? ZWAIT_CANCELLED : ZWAIT_TIMEOUT;
  }
  if (!process.error) return ZWAIT_OK;
  // Sets the stored error for the calling thread, so each waiter gets the failure that the waiter
  // thread met.
  zrtSetError(process.error.get());
  return ZWAIT_ERROR;
}

}  // namespace

bool startWaiter(zprocess& process) {
  // Taken on behalf of the thread before it exists, since it may finish and let go before
  // zrtThreadCreate returns.
  process.holders.retain();
  if (ThreadPtr(zrtThreadCreate(awaitExit, &process, 0))) return true;
  // No thread is there to give its reference back or to collect the child. So the count is
  // restored, and the child is killed and reaped on the spot.
  process.holders.set(1);
  platform::stopChild(process.id, process.newGroup,
                      process.newGroup ? ZPROCESS_STOP_KILL_TREE : ZPROCESS_STOP_KILL);
  platform::reapChild(process.id);
  // A lack of memory is reported as it is; other causes are replaced by the error below.
  if (zrtErrorKind(zrtGetError()) == ZERR_MEMORY) return false;
  return kErrors.fail(ZERR_INTERNAL, ZPROCESS_ERROR_THREAD, "spawn.waiter",
                      "process wait thread could not start");
}

bool checkTerminalSize(uint32 columns, uint32 rows, cstr operation) {
  // Subtracting one makes zero wrap to the largest value, so one comparison checks both bounds: 0
  // and 32768 fail, 1 and 32767 pass.
  return (columns - 1 < kLargestTerminalSize && rows - 1 < kLargestTerminalSize) ||
         kErrors.fail(ZERR_RANGE, ZPROCESS_ERROR_TERMINAL, operation,
                      "terminal dimensions must be between 1 and 32767");
}

}  // namespace zrt::process

using namespace zrt;
using namespace zrt::process;

zprocess* zrtProcessRef(zprocess* process) {
  return process && process->callers.tryRetain() ? process : nullptr;
}

void zrtProcessDestroy(zprocess* process) {
  // Only the last caller goes on. Nothing here stops the child: if it still runs, the waiter keeps
  // the process alive until it has exited.
  if (!process || process->callers.releaseChecked() != 0) return;
  for (ParentEnd& end : process->ends) end.close();
  {
    Lock lock(process->mutex);
    process->terminal.close();
  }
  letGo(process);
}

zprocessstate zrtProcessState(const zprocess* process) {
  if (!process) return ZPROCESS_EXITED;
  Lock lock(process->mutex);
  return process->running() ? ZPROCESS_RUNNING : ZPROCESS_EXITED;
}

uint64 zrtProcessId(const zprocess* process) { return process ? process->id : 0; }

intptr_t zrtProcessNative(const zprocess* process) { return process ? process->handle.get() : -1; }

intptr_t zrtProcessStreamNative(const zprocess* process, zprocessstream stream) {
  return process && isStream(stream) ? process->ends[stream].native() : -1;
}

zerror* zrtProcessError(const zprocess* process) {
  // The state is asked first, because the waiter may still be writing the error while the process
  // runs. The caller gets a reference of its own.
  bool lost = process && zrtProcessState(process) == ZPROCESS_EXITED && process->error;
  return lost ? zrtErrorRef(process->error.get()) : nullptr;
}

bool zrtProcessStatus(const zprocess* process, zprocessstatus* status) {
  if (!process || !status) return kErrors.refuse("status", "process status argument is null");
  if (zrtProcessState(process) == ZPROCESS_RUNNING) {
    return kErrors.fail(ZERR_STATE, ZPROCESS_ERROR_WAIT, "status", "process is still running");
  }
  *status = process->status;
  return true;
}

int64 zrtProcessRead(zprocess* process, zprocessstream stream, ptr data, size_t size) {
  if (!process || !data || !isStream(stream) || stream == ZPROCESS_STDIN) {
    return kErrors.refuse("read", "process read argument is invalid").as(-1);
  }
  // A size of zero returns 0 without looking at the stream, so it says nothing about whether the
  // output has ended.
  return size ? process->ends[stream].read(data, size) : 0;
}

int64 zrtProcessWrite(zprocess* process, const void* data, size_t size) {
  if (!process || !data) return kErrors.refuse("write", "process write argument is invalid").as(-1);
  return size ? process->ends[ZPROCESS_STDIN].write(data, size) : 0;
}

bool zrtProcessClose(zprocess* process, zprocessstream stream) {
  if (!process || !isStream(stream))
    return kErrors.refuse("close", "process close argument is invalid");
  // Closing a stream twice succeeds, as the second close has nothing to do.
  return kErrors.check(process->ends[stream].close(), ZPROCESS_ERROR_CLOSE, "close",
                       "process pipe could not be closed");
}

bool zrtProcessResize(zprocess* process, uint32 columns, uint32 rows) {
  constexpr Call kResize{kErrors, ZPROCESS_ERROR_TERMINAL, "terminal.resize"};
  if (!process) return kErrors.refuse(kResize.operation, "process is null");
  if (!process->hasTerminal) {
    return kResize.fail(ZERR_STATE, "process is not attached to a terminal");
  }
  if (!checkTerminalSize(columns, rows, kResize.operation)) return false;
  bool open;
  int code = 0;
  {
    // The waiter and zrtProcessDestroy close the terminal under this mutex. Testing and resizing
    // under one lock keeps the descriptor from going away in between.
    Lock lock(process->mutex);
    open = process->running();
    if (open) code = platform::resizeTerminal(process->terminal.get(), columns, rows);
  }
  if (!open) return kResize.fail(ZERR_CLOSED, "process terminal is closed");
  return kResize.check(code, "process terminal could not be resized");
}

zwaitresult zrtProcessWait(zprocess* process) {
  return zrtProcessWaitUntil(process, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtProcessWaitFor(zprocess* process, uint64 timeout) {
  return zrtProcessWaitUntil(process, zrtDeadlineAfter(timeout));
}

zwaitresult zrtProcessWaitUntil(zprocess* process, zdeadline deadline) {
  return zrtProcessWaitUntilCancel(process, deadline, nullptr);
}

zwaitresult zrtProcessWaitUntilCancel(zprocess* process, zdeadline deadline, zcancel* cancel) {
  if (!process)
    return kErrors.refuse(cancel ? "wait.cancel" : "wait", "process is null").as(ZWAIT_ERROR);
  return waitUntil(*process, deadline, cancel);
}

zfuture* zrtProcessWaitAsync(zprocess* process) {
  if (!process) return kErrors.refuse("wait.async", "process is null");
  // Made beforehand, because that can't be done under the mutex. Only the first is used.
  async::FuturePair pair;
  Owned<zprocessstatus> snapshot(new (onHeap()) zprocessstatus);
  if (!snapshot || !pair.create()) return nullptr;
  {
    Lock lock(process->mutex);
    // Later calls keep the first future, and the pair they made is dropped on return.
    if (!process->exit.future) {
      process->exit = std::move(pair);
      process->snapshot = std::move(snapshot);
    }
  }
  // The child may have exited before anybody asked for a future, in which case the waiter found no
  // promise to settle. Trying again here covers that order.
  completeFuture(*process);
  return zrtFutureRef(process->exit.future.get());
}
