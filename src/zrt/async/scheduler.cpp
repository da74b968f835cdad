// The life of a scheduler and of its coroutines, and the step that runs them.
#include "zrt/async/scheduler_core.h"

namespace zrt::async {
namespace {

// Fails with ARGUMENT for null and with STATE on a thread other than the scheduler's.
bool checkOwn(const zcosched* scheduler) {
  if (!scheduler) return fail(ZERR_ARGUMENT);
  return isOwnThread(scheduler) || fail(ZERR_STATE);
}

// Everything that can fail comes before the lists are touched, so an early return only has to free
// the coroutine, which Owned does.
Scheduled* spawn(zcosched* scheduler, zcoroproc procedure, ptr data, const zcoroargs* args,
                 bool detached) {
  if (!checkOwn(scheduler)) return nullptr;
  if (scheduler->closed) return fail(ZERR_CLOSED);
  // Room for one more than are alive now keeps the promise that park needs no memory.
  if (!scheduler->timers.reserve(scheduler->aliveCount + 1)) return nullptr;
  Owned<Scheduled> spawned(new (onHeap()) Scheduled{scheduler, detached});
  if (!spawned || !setUp(&spawned->coroutine, procedure, data, args)) return nullptr;

  zcoro* coroutine = &spawned->coroutine;
  // Set before the watch exists, because its callback goes through zrtCoWake, which refuses a
  // coroutine without a scheduler.
  coroutine->scheduled = spawned.get();
  auto wake = [](ptr cancelled) { zrtCoWake(static_cast<zcoro*>(cancelled)); };
  spawned->cancelWatch.reset(zrtCancelWatch(coroutine->token.get(), wake, coroutine));
  if (!spawned->cancelWatch) return nullptr;

  ++scheduler->aliveCount;
  scheduler->alive.pushBack(spawned.get());
  scheduler->ready.pushBack(spawned.get());
  return spawned.release();
}

// Takes a coroutine that has just ended out of its scheduler.
void retire(Scheduled* ended, zwaitresult forJoiners) {
  zcosched* scheduler = ended->scheduler;
  // The watch goes first, so that a cancellation no longer wakes the coroutine.
  ended->cancelWatch.reset();
  while (Scheduled* joiner = ended->joiners.front()) endPark(joiner, forJoiners);
  scheduler->alive.remove(ended);
  --scheduler->aliveCount;
  // The state is final by now, so a later wake returns without queueing. One that came earlier is
  // removed here, before the coroutine can be destroyed.
  Lock lock(scheduler->mutex);
  if (scheduler->wakes.contains(ended)) scheduler->wakes.remove(ended);
}

// Gives a coroutine from the ready queue its turn.
void run(Scheduled* next) {
  zcosched* scheduler = next->scheduler;
  scheduler->ready.remove(next);
  resume(&next->coroutine);
  if (next->coroutine.state != ZCORO_DONE) {
    // Neither finished nor parked means that it yielded, so it goes to the back. A parked one
    // returns through endPark.
    if (!next->parked) scheduler->ready.pushBack(next);
    return;
  }
  retire(next, ZWAIT_OK);
  // Nobody has a handle to a detached coroutine. Others stay in finished until they are destroyed
  // singly or with the scheduler.
  if (next->detached) return destroy(next);
  scheduler->finished.pushBack(next);
}

// The post leaves the queue and the count before the mutex is let go, so its procedure can post
// again even if the queue was full. The mutex is held again on return.
bool runPost(zcosched* scheduler) REQUIRES(scheduler->mutex) {
  Owned<Post> post(scheduler->posts.popFront());
  if (!post) return false;
  --scheduler->postCount;
  Unlock unlocked(scheduler->mutex);
  post->procedure(scheduler, post->data);
  if (post->destroy) post->destroy(post->data);
  return true;
}

// Runs one post if there is one, and otherwise waits until a coroutine is ready.
zwaitresult prepareTurn(zcosched* scheduler, zdeadline deadline) {
  Lock lock(scheduler->mutex);
  for (;;) {
    // At most one post runs in a turn, so a stream of posts can't keep ready coroutines from
    // theirs.
    bool posted = runPost(scheduler);
    endDueParks(scheduler);
    if (posted || !scheduler->ready.empty()) return ZWAIT_OK;
    if (scheduler->alive.empty()) return ZWAIT_CLOSED;
    // Checked after one full pass, so an expired deadline still runs a post and ends due parks but
    // never waits.
    if (zrtDeadlineExpired(deadline)) return ZWAIT_TIMEOUT;
    // Sleeps until the nearer of the two deadlines. With 500 from the caller and 200 in the heap
    // it wakes at 200, and the next pass ends that park.
    scheduler->signal.wait(scheduler->mutex, std::min(deadline, scheduler->nextDeadline()));
  }
}

bool isIdle(zcosched* scheduler) {
  Lock lock(scheduler->mutex);
  return scheduler->aliveCount == 0 && scheduler->posts.empty();
}

bool post(zcosched* scheduler, const Post& given) {
  if (!scheduler || !given.procedure) return fail(ZERR_ARGUMENT);
  // Allocated before the mutex is taken, and freed by Owned if the post is refused.
  Owned<Post> post(new (onHeap()) Post(given));
  if (!post) return false;
  zerrkind refusal;
  {
    Lock lock(scheduler->mutex);
    if (!scheduler->closed && scheduler->postCount < scheduler->postLimit) {
      scheduler->posts.pushBack(post.release());
      ++scheduler->postCount;
      scheduler->signal.notifyOne();
      return true;
    }
    // Closed is final and takes precedence over full. With a limit of 2, a third post gets AGAIN
    // until one has been taken from the queue.
    refusal = scheduler->closed ? ZERR_CLOSED : ZERR_AGAIN;
  }
  return fail(refusal);
}

}  // namespace

bool isOwnThread(const zcosched* scheduler) { return scheduler->thread == threadSerial(); }

bool resumeOutOfTurn(Scheduled* coroutine) {
  // A parked coroutine is not in the ready queue, from which run would remove it.
  if (coroutine->parked) return fail(ZERR_STATE);
  run(coroutine);
  return true;
}

// Expects a coroutine that has finished or has not started. Joiners of an unstarted one get
// ZWAIT_CLOSED instead of ZWAIT_OK.
void destroyScheduled(Scheduled* doomed) {
  if (doomed->coroutine.state == ZCORO_DONE) {
    doomed->scheduler->finished.remove(doomed);
  } else {
    doomed->scheduler->ready.remove(doomed);
    finishUnstarted(&doomed->coroutine);
    retire(doomed, ZWAIT_CLOSED);
  }
  destroy(doomed);
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zcosched* zrtCoSchedCreate() { return zrtCoSchedCreateLimit(0); }

zcosched* zrtCoSchedCreateLimit(size_t limit) {
  return new (onHeap()) zcosched{threadSerial(), limit ? limit : ZRT_CO_SCHED_POST_LIMIT_DEFAULT};
}

bool zrtCoSchedDestroy(zcosched* scheduler) {
  if (!scheduler) return true;
  // Stepping is checked too, because a post or coroutine that is running now could otherwise
  // destroy the scheduler under its own step.
  if (!isOwnThread(scheduler) || scheduler->stepping || !isIdle(scheduler)) return fail(ZERR_STATE);
  while (Scheduled* finished = scheduler->finished.popFront()) destroy(finished);
  destroy(scheduler);
  return true;
}

zcosched* zrtCoSchedCurrent() {
  zcoro* running = zrtCoCurrent();
  return running && running->scheduled ? running->scheduled->scheduler : nullptr;
}

bool zrtCoSchedClose(zcosched* scheduler) {
  if (!checkOwn(scheduler)) return false;
  {
    Lock lock(scheduler->mutex);
    // Written under the mutex because post reads it on other threads. A second close returns true
    // and cancels nothing.
    if (std::exchange(scheduler->closed, true)) return true;
  }
  // Rotates the list instead of walking it: a watch on one token may destroy another coroutine.
  for (size_t left = scheduler->aliveCount; left > 0 && !scheduler->alive.empty(); --left) {
    // With A, B and C alive, if cancelling A destroys B, the two turns left go to C and to A
    // again. The count bounds the loop and the test for empty covers a list that has drained.
    Scheduled* next = scheduler->alive.popFront();
    scheduler->alive.pushBack(next);
    zrtCoCancel(&next->coroutine);
  }
  return true;
}

size_t zrtCoSchedAlive(const zcosched* scheduler) {
  // Zero also stands for a failed check, which the current error tells apart.
  return checkOwn(scheduler) ? scheduler->aliveCount.load() : 0;
}

bool zrtCoSchedPost(zcosched* scheduler, zcoschedpostproc procedure, ptr data) {
  return post(scheduler, {procedure, data, nullptr});
}

// If the post is refused, destroy is not called and the data stays with the caller.
bool zrtCoSchedPostOwned(zcosched* scheduler, zcoschedpostproc procedure, ptr data,
                         zcocleanupproc destroy) {
  if (!destroy) return fail(ZERR_ARGUMENT);
  return post(scheduler, {procedure, data, destroy});
}

zcoro* zrtCoSpawn(zcosched* scheduler, zcoroproc procedure, ptr data, const zcoroargs* args) {
  Scheduled* spawned = spawn(scheduler, procedure, data, args, false);
  return spawned ? &spawned->coroutine : nullptr;
}

// Returns no handle, since a detached coroutine is destroyed as soon as it ends.
bool zrtCoGo(zcosched* scheduler, zcoroproc procedure, ptr data, const zcoroargs* args) {
  return spawn(scheduler, procedure, data, args, true);
}

zwaitresult zrtCoSchedStep(zcosched* scheduler) { return zrtCoSchedPollUntil(scheduler, 0); }

zwaitresult zrtCoSchedPollFor(zcosched* scheduler, uint64 timeout) {
  return zrtCoSchedPollUntil(scheduler, zrtDeadlineAfter(timeout));
}

zwaitresult zrtCoSchedPollUntil(zcosched* scheduler, zdeadline deadline) {
  if (!checkOwn(scheduler)) return ZWAIT_ERROR;
  if (scheduler->stepping || zrtCoCurrent()) return fail(ZERR_STATE).as(ZWAIT_ERROR);
  // Covers the post as well as the coroutine, as both run callers' code that might try to step
  // again.
  scheduler->stepping = true;
  zwaitresult result = prepareTurn(scheduler, deadline);
  // One step runs at most one coroutine. After a post there may be none ready, and the result is
  // still ZWAIT_OK.
  if (Scheduled* next = scheduler->ready.front()) run(next);
  scheduler->stepping = false;
  return result;
}

bool zrtCoSchedRun(zcosched* scheduler) {
  if (!scheduler) return fail(ZERR_ARGUMENT);
  // Goes on while coroutines are alive or posts are queued, so posts without any coroutine are run
  // too.
  while (scheduler->aliveCount > 0 || !isIdle(scheduler)) {
    if (zrtCoSchedPollUntil(scheduler, ZRT_DEADLINE_NEVER) == ZWAIT_ERROR) return false;
  }
  return true;
}
