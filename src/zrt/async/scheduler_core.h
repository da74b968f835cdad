// The scheduler and its coroutines.
//
// An unfinished coroutine is running, in the ready queue, or parked: then it is in the timer heap
// if it has a deadline, and among the joiners of the coroutine that it waits for. All of this
// belongs to the scheduler's thread. Other threads only leave posts and wake-ups, under the mutex,
// for the next step to pick up.
//
// The mutex is the innermost lock: whatever a coroutine waits on holds its own while it nudges.
#pragma once

#include "zrt/async/coroutine.h"
#include "zrt/async/scheduler.h"
#include "zrt/core/indexed_heap.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt::async {

struct Scheduled {
  zcosched* scheduler;
  bool detached;
  zcoro coroutine;
  CancelWatchPtr cancelWatch;  // Wakes it.
  Link<Scheduled> member, turn, joining;

  bool parked = false;
  zwaitresult parkResult = ZWAIT_OK;
  zdeadline deadline = ZRT_DEADLINE_NEVER;  // Of its park.
  size_t timerPosition = 0;
  Scheduled* joinTarget = nullptr;
  LinkedList<Scheduled, &Scheduled::joining> joiners;

  // Under the scheduler's mutex.
  Link<Scheduled> waking;
  bool woken = false;
  bool nudged = false;
};

inline bool wakesFirst(const Scheduled* left, const Scheduled* right) {
  return left->deadline < right->deadline;
}

struct Post {
  zcoschedpostproc procedure;
  ptr data;
  zcocleanupproc destroy;
  Link<Post> link;
};

// Makes a parked coroutine ready.
void endPark(Scheduled* coroutine, zwaitresult result);

}  // namespace zrt::async

struct zcosched {
  using Scheduled = zrt::async::Scheduled;

  uint64 thread;
  size_t postLimit;

  zrt::LinkedList<Scheduled, &Scheduled::member> alive, finished;
  std::atomic<size_t> aliveCount = 0;
  zrt::LinkedList<Scheduled, &Scheduled::turn> ready;
  // Has room for every coroutine alive, so that parking needs no memory.
  zrt::IndexedHeap<Scheduled, &Scheduled::timerPosition, zrt::async::wakesFirst> timers;
  bool stepping = false;

  zrt::Mutex mutex;
  zrt::Condition signal;
  zrt::LinkedList<Scheduled, &Scheduled::waking> wakes GUARDED_BY(mutex);
  zrt::LinkedList<zrt::async::Post, &zrt::async::Post::link> posts GUARDED_BY(mutex);
  size_t postCount GUARDED_BY(mutex) = 0;
  bool closed = false;  // Written only by the scheduler's thread, which reads it freely.

  zdeadline nextDeadline() const {
    return timers.top() ? timers.top()->deadline : ZRT_DEADLINE_NEVER;
  }
};

namespace zrt::async {

// Ends the parks that have been woken or have run out.
void endDueParks(zcosched* scheduler) REQUIRES(scheduler->mutex);

}  // namespace zrt::async
