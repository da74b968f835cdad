// Coroutines don't nest, so a thread is either on its own stack or in exactly one coroutine. The
// switch exchanges the fiber-local state, which takes the current error, its redirect, the arena
// and the notification batch along.
#include "zrt/async/coroutine.h"

#include "zrt/async/scheduler.h"

namespace zrt::async {
namespace {

constexpr ErrorDomain kErrors{"zrt.coroutine"};

// Null while the thread is on its own stack. resume() sets it just for the time inside the fiber.
thread_local constinit zcoro* tRunning = nullptr;
thread_local constinit size_t tUnfinished = 0;  // Coroutines that have started but not ended.

// Takes off the newest cleanup. The node is copied, cleared and unlinked before its procedure
// runs, so the list no longer refers to it by then.
void popCleanup(zcoro* coroutine, bool run) {
  zcocleanup* top = coroutine->cleanups;
  zcocleanup node = std::exchange(*top, {});
  coroutine->cleanups = node.Previous;
  if (run) {
    // While this is set yieldableCoroutine() fails, so a cleanup can neither yield nor push or pop
    // others.
    coroutine->cleaningUp = true;
    node.Proc(node.Data);
    coroutine->cleaningUp = false;
  }
  // `Managed` is read from the copy because the node itself has been cleared. Only nodes from
  // zrtCoDefer are freed; the others belong to the caller.
  if (node.Managed) zrtFree(top);
}

void finish(zcoro* coroutine, zcoroterm term) {
  if (term != ZCORO_TERM_RETURNED) coroutine->result = nullptr;
  coroutine->cleaningUp = true;
  if (coroutine->finalize) {
    // Picked up before the error is isolated for the finaliser's call.
    const zerror* error = term == ZCORO_TERM_ERROR ? coroutine->local.error : nullptr;
    IsolateError isolated;
    coroutine->finalize(term, coroutine->result, error, coroutine->finalizeData);
  }
  coroutine->cleaningUp = false;
  coroutine->term = term;
  // Stored last and with release order: a thread that reads ZCORO_DONE also sees the term and the
  // result written before it.
  coroutine->state.store(ZCORO_DONE, std::memory_order_release);
}

// The fiber's entry. Cleanups that the procedure left behind run here, newest first, before the
// end is decided.
void body(void* argument) {
  zcoro* coroutine = static_cast<zcoro*>(argument);
  ++tUnfinished;
  coroutine->result = coroutine->procedure(coroutine->data);
  while (coroutine->cleanups) popCleanup(coroutine, true);
  // Read after the cleanups, so an error that is current once they have run counts too. A
  // confirmed cancellation outranks both an error and a normal return.
  zcoroterm term = coroutine->local.error ? ZCORO_TERM_ERROR : ZCORO_TERM_RETURNED;
  finish(coroutine, coroutine->cancelConfirmed ? ZCORO_TERM_CANCELLED : term);
  --tUnfinished;
}

// Whether the coroutine is this thread's, not inside its finaliser, and ready or in `state`.
bool isAtRest(const zcoro* coroutine, zcorostate state) {
  return coroutine->thread == threadSerial() && !coroutine->cleaningUp &&
         (coroutine->state == ZCORO_READY || coroutine->state == state);
}

}  // namespace

// Numbers threads from 1 in the order in which they first ask; 0 means that this thread has none
// yet. The counter only goes up, so a later thread doesn't take over the number of an ended one
// and with it that thread's coroutines.
uint64 threadSerial() {
  static constinit std::atomic<uint64> last;
  thread_local constinit uint64 own = 0;
  if (!own) own = ++last;
  return own;
}

// Fills in a new record. On failure it returns false and leaves the record to its caller to free.
bool setUp(zcoro* coroutine, zcoroproc procedure, ptr data, const zcoroargs* given) {
  const zcoroargs args = given ? *given : zcoroargs{};
  // A size of 0 selects the default. Other sizes must lie between the minimum and the maximum,
  // both included.
  size_t stackSize = args.StackSize ? args.StackSize : ZRT_CORO_STACK_DEFAULT;
  if (!procedure) return fail(ZERR_ARGUMENT);
  if (stackSize < ZRT_CORO_STACK_MIN || stackSize > ZRT_CORO_STACK_MAX) return fail(ZERR_RANGE);

  coroutine->thread = threadSerial();
  coroutine->procedure = procedure;
  coroutine->data = data;
  coroutine->finalize = args.Finalize;
  coroutine->finalizeData = args.FinalizeData;
  // The coroutine gets a token of its own, derived from the caller's, so zrtCoCancel makes its
  // request there and not on the token that was passed in.
  coroutine->token.reset(zrtCancelChild(args.Cancel));
  if (!coroutine->token) return false;
  int code = coroutine->fiber.create(stackSize, body, coroutine);
  return code == 0 || kErrors.failSystem(1, "create", code, "coroutine fiber creation failed");
}

// Fails outside a coroutine, and also within a cleanup or finaliser, where the coroutine must not
// be suspended.
zcoro* yieldableCoroutine() {
  if (!tRunning || tRunning->cleaningUp) return fail(ZERR_STATE);
  return tRunning;
}

// Runs the coroutine until it suspends or ends. Callers must have checked that it is at rest and
// that no other one is running.
void resume(zcoro* coroutine) {
  // A coroutine cancelled before its first run never enters its procedure. Only its finaliser
  // runs, on the caller's stack.
  if (coroutine->state == ZCORO_READY && coroutine->stopping()) return finishUnstarted(coroutine);
  coroutine->state.store(ZCORO_RUNNING, std::memory_order_release);
  tRunning = coroutine;
  // The host's state is kept here and put back as soon as the fiber is left, so that errors set
  // inside don't become the host's.
  FiberLocal* host = exchangeFiberLocal(&coroutine->local);
  coroutine->fiber.enter();
  exchangeFiberLocal(host);
  tRunning = nullptr;
}

void suspend(zcoro* coroutine) {
  // Has to come before the switch, because whatever follows leave() runs only at the next
  // resumption.
  coroutine->state.store(ZCORO_SUSPENDED, std::memory_order_release);
  coroutine->fiber.leave();
}

void finishUnstarted(zcoro* coroutine) { finish(coroutine, ZCORO_TERM_CANCELLED); }

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zcoro* zrtCoCreate(zcoroproc procedure, ptr data, const zcoroargs* args) {
  Owned<zcoro> coroutine(new (onHeap()) zcoro);
  return coroutine && setUp(coroutine.get(), procedure, data, args) ? coroutine.release() : nullptr;
}

bool zrtCoDestroy(zcoro* coroutine) {
  if (!coroutine) return true;
  // A suspended coroutine is refused, since its procedure and cleanups haven't finished. One that
  // never started may go.
  if (!isAtRest(coroutine, ZCORO_DONE)) return fail(ZERR_STATE);
  // The scheduler's own record surrounds this case, so the release goes through the scheduler.
  if (coroutine->scheduled) {
    destroyScheduled(coroutine->scheduled);
  } else {
    destroy(coroutine);
  }
  return true;
}

// Flat, like the yield, to have as few returns after the switch as can be.
[[gnu::flatten]] bool zrtCoResume(zcoro* coroutine) {
  if (!coroutine) return fail(ZERR_ARGUMENT);
  // Refuses a call from inside any coroutine, as well as one that is running, done or another
  // thread's.
  if (tRunning || !isAtRest(coroutine, ZCORO_SUSPENDED)) return fail(ZERR_STATE);
  if (coroutine->scheduled) return resumeOutOfTurn(coroutine->scheduled);
  resume(coroutine);
  return true;
}

[[gnu::flatten]] zwaitresult zrtCoYield() {
  zcoro* coroutine = yieldableCoroutine();
  if (!coroutine) return ZWAIT_ERROR;
  suspend(coroutine);
  // Asked after the switch, so a request made during the suspension is reported. The coroutine
  // goes on running either way and has to return by itself.
  return coroutine->stopping() ? ZWAIT_CANCELLED : ZWAIT_OK;
}

zcoro* zrtCoCurrent() { return tRunning; }

zcorostate zrtCoState(const zcoro* coroutine) {
  // Null sets an error and reads as ZCORO_DONE, which is why zrtCoTerm tests the pointer again.
  return coroutine ? coroutine->state.load() : fail(ZERR_ARGUMENT).as(ZCORO_DONE);
}

zcoroterm zrtCoTerm(const zcoro* coroutine) {
  return zrtCoState(coroutine) == ZCORO_DONE && coroutine ? coroutine->term : ZCORO_TERM_NONE;
}

ptr zrtCoResult(const zcoro* coroutine) {
  // Null can also be what the procedure returned; the term tells the cases apart.
  return zrtCoTerm(coroutine) == ZCORO_TERM_RETURNED ? coroutine->result : nullptr;
}

const zerror* zrtCoError(const zcoro* coroutine) {
  return zrtCoTerm(coroutine) == ZCORO_TERM_ERROR ? coroutine->local.error : nullptr;
}

// A request wakes a scheduled coroutine through the watch that its scheduler keeps on the token. An
// earlier request may not have reached that watch yet, and may be waiting for the caller.
bool zrtCoCancel(zcoro* coroutine) {
  if (!coroutine) return fail(ZERR_ARGUMENT);
  if (!coroutine->stopping()) {
    zrtCancelRequest(coroutine->token.get());
  } else if (coroutine->scheduled) {
    zrtCoWake(coroutine);
  }
  return true;
}

zcancel* zrtCoCancelToken(const zcoro* coroutine) {
  return zrtCancelRef(coroutine ? coroutine->token.get() : nullptr);
}

bool zrtCoStopping() { return tRunning && tRunning->stopping(); }

bool zrtCoConfirmCancel() {
  zcoro* coroutine = yieldableCoroutine();
  if (!coroutine) return false;
  if (!coroutine->stopping()) return fail(ZERR_STATE);
  // Only a mark: the procedure goes on, and when it returns body() ends the coroutine as cancelled
  // and its result is dropped.
  coroutine->cancelConfirmed = true;
  return true;
}

// A thread keeps nothing for its coroutines that would have to be freed.
bool zrtCoThreadDetach() { return tUnfinished == 0 || fail(ZERR_STATE); }

cstr zrtCoBackend() { return "fiber-linux"; }

// The node is the caller's storage and must last until it is popped or the coroutine ends. It must
// be zeroed before its first use, because `Active` is read.
bool zrtCoCleanupPush(zcocleanup* node, zcocleanupproc procedure, ptr data) {
  zcoro* coroutine = yieldableCoroutine();
  if (!coroutine) return false;
  if (!node || !procedure) return fail(ZERR_ARGUMENT);
  // An active node is already in a list, and linking it again would overwrite its `Previous` and
  // lose the nodes below.
  if (node->Active) return fail(ZERR_STATE);
  *node = {std::exchange(coroutine->cleanups, node), coroutine, procedure, data, true, false};
  return true;
}

zcocleanup* zrtCoDefer(zcocleanupproc procedure, ptr data) {
  Owned<zcocleanup> node(new (onHeap()) zcocleanup{});
  if (!node || !zrtCoCleanupPush(node.get(), procedure, data)) return nullptr;
  // Set after the push, which writes the whole node and clears this flag. If the push fails,
  // `node` frees the memory.
  node->Managed = true;
  return node.release();
}

bool zrtCoCleanupPop(zcocleanup* node, bool run) {
  zcoro* coroutine = yieldableCoroutine();
  if (!coroutine) return false;
  if (!node) return fail(ZERR_ARGUMENT);
  // Only the newest cleanup can be popped, which keeps the order last in, first out. With `run`
  // false it is removed without being called.
  if (node != coroutine->cleanups) return fail(ZERR_STATE);
  popCleanup(coroutine, run);
  return true;
}
