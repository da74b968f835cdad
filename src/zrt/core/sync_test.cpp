/*
 * Exercises the public locks, conditions, events, semaphores and once-guards, alone and from
 * several threads. Misuse is checked by the error that it leaves, and races by many short rounds
 * whose totals or final counts would be off if a signal or an update were lost. Helper threads are
 * joined by their destructors, so shared locals must be declared before them.
 */
#include "zrt/sync.h"

#include <atomic>
#include <thread>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/spin.h"

namespace zrt {
namespace {

// Returns once all the threads have ended, because destroying the vector joins them.
void onThreads(int count, auto work) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work);
}

// What every kind of exclusive lock does alike.
void exerciseLock(auto create, auto destroy, auto lock, auto tryLock, auto unlock) {
  // Declared first, so that it is destroyed after everything else in here.
  test::ExpectNoLeaks noLeaks;
  auto* object = create();
  EXPECT_FAILS(unlock(object), ZERR_STATE);
  ASSERT_TRUE(tryLock(object));
  // Finding the lock taken is an answer and not an error, hence ZERR_NONE.
  EXPECT_FAILS(tryLock(object), ZERR_NONE);
  EXPECT_FAILS(destroy(object), ZERR_STATE);
  ASSERT_TRUE(unlock(object));

  // `total` is a plain integer, so only the lock keeps the four threads from losing increments.
  size_t total = 0, rounds = test::rounds(5000, 1000000);
  onThreads(4, [&] {
    for (size_t i = 0; i < rounds; ++i) lock(object), ++total, unlock(object);
  });
  EXPECT_EQ(total, 4 * rounds);
  EXPECT_TRUE(destroy(object) && destroy(nullptr));

  // A zeroed record was never initialised, so its tag or magic number does not match.
  std::remove_pointer_t<decltype(object)> blank{};
  EXPECT_FAILS(lock(&blank), ZERR_STATE);
  EXPECT_FAILS(lock(nullptr), ZERR_ARGUMENT);
}

TEST(Sync, LocksExcludeAndRefuseMisuse) {
  exerciseLock(zrtSpinCreate, zrtSpinDestroy, zrtSpinLock, zrtSpinTryLock, zrtSpinUnlock);
  exerciseLock(zrtMutexCreate, zrtMutexDestroy, zrtMutexLock, zrtMutexTryLock, zrtMutexUnlock);
  exerciseLock(zrtRWLockCreate, zrtRWLockDestroy, zrtRWLockWrite, zrtRWLockTryWrite,
               zrtRWLockWriteUnlock);
}

TEST(Sync, MutexKnowsItsOwnerThroughAConditionWait) {
  zmutex mutex;
  zcond cond;
  ASSERT_TRUE(zrtMutexInit(&mutex) && zrtCondInit(&cond));
  // Refused because the caller does not hold the mutex.
  EXPECT_EQ(zrtCondWait(&cond, &mutex), ZWAIT_ERROR);
  zrtMutexLock(&mutex);
  EXPECT_FAILS(zrtMutexLock(&mutex), ZERR_STATE);
  onThreads(1, [&] { EXPECT_FAILS(zrtMutexUnlock(&mutex), ZERR_STATE); });

  zrtCondSignal(&cond);  // Nobody waits, so it is lost.
  zdeadline deadline = zrtDeadlineAfter(2000);
  EXPECT_EQ(zrtCondWaitUntil(&cond, &mutex, deadline), ZWAIT_TIMEOUT);
  EXPECT_TRUE(zrtDeadlineExpired(deadline));

  // The waker gets the mutex only when the wait below lets go of it. It therefore finds a waiter,
  // which makes Unit fail. After the broadcast Unit succeeds, although the waiter may not have
  // returned yet.
  std::jthread waker([&] {
    zrtMutexLock(&mutex);
    EXPECT_FAILS(zrtCondUnit(&cond), ZERR_STATE);
    EXPECT_TRUE(zrtCondBroadcast(&cond) && zrtCondUnit(&cond));
    zrtMutexUnlock(&mutex);
  });
  // In microseconds. As milliseconds it would be 5,184,000,000, which is more than 32 bits hold.
  constexpr uint64 kSixtyDays = 60 * 86400'000'000;
  EXPECT_EQ(zrtCondWaitFor(&cond, &mutex, kSixtyDays), ZWAIT_OK);
  EXPECT_TRUE(zrtMutexUnlock(&mutex) && zrtMutexUnit(&mutex));
  EXPECT_FAILS(zrtMutexLock(&mutex), ZERR_STATE);
}

// The broadcast aims at the moment when the waiter's time runs out.
TEST(Sync, ConditionMayBeFreedAfterABroadcastThatMeetsATimeOut) {
  zmutex mutex;
  zrtMutexInit(&mutex);
  for (size_t round = 0; round < test::rounds(300, 100000); ++round) {
    zcond* cond = zrtCondCreate();
    zdeadline deadline = zrtDeadlineAfter(300);
    zrtMutexLock(&mutex);
    // Blocks until the wait has released the mutex, then spins up to 0 to 99 microseconds past the
    // deadline, depending on the round. The condition is gone after that, so the waiter must not
    // touch it on its way out.
    std::jthread waker([&] {
      zrtMutexLock(&mutex);
      while (!zrtDeadlineExpired(deadline + round % 100)) continue;
      EXPECT_TRUE(zrtCondBroadcast(cond) && zrtCondDestroy(cond));
      zrtMutexUnlock(&mutex);
    });
    // Waking and timing out are both right here, since either may win.
    EXPECT_NE(zrtCondWaitUntil(cond, &mutex, deadline), ZWAIT_ERROR);
    zrtMutexUnlock(&mutex);
  }
}

TEST(Sync, UpgradeWaitsForOtherReadersAndHoldsBackNewOnes) {
  zrwlock lock;
  zrtRWLockInit(&lock);
  EXPECT_FAILS(zrtRWLockUpgrade(&lock), ZERR_STATE);
  EXPECT_FAILS(zrtRWLockReadUnlock(&lock), ZERR_STATE);
  zrtRWLockRead(&lock);
  int value = 0;
  // The upgrade cannot finish while the test's own read lock is held. The loop below ends when new
  // readers are refused, that is, once the upgrade is waiting.
  std::jthread upgrader([&] {
    EXPECT_TRUE(zrtRWLockRead(&lock) && zrtRWLockUpgrade(&lock));
    EXPECT_FAILS(zrtRWLockWrite(&lock), ZERR_STATE);
    EXPECT_FAILS(zrtRWLockRead(&lock), ZERR_STATE);
    value = 1;
    EXPECT_TRUE(zrtRWLockDowngrade(&lock));
  });
  while (zrtRWLockTryRead(&lock)) zrtRWLockReadUnlock(&lock);
  EXPECT_EQ(value, 0);
  // Giving up the read lock lets the upgrade through. The new read then waits for the downgrade,
  // by which time `value` is 1.
  EXPECT_TRUE(zrtRWLockReadUnlock(&lock) && zrtRWLockRead(&lock));
  EXPECT_EQ(value, 1);
  upgrader.join();
  EXPECT_FAILS(zrtRWLockDowngrade(&lock), ZERR_STATE);
  // Two read locks are left: the one just taken and the one that the upgrader kept after its
  // downgrade. A thread may release a read lock that another one took.
  EXPECT_TRUE(zrtRWLockReadUnlock(&lock) && zrtRWLockReadUnlock(&lock) && zrtRWLockUnit(&lock));
}

TEST(Sync, EventKeepsOneSignalOrStaysSet) {
  for (bool manual : {false, true}) {
    zevent event;
    zrtEventInit(&event, manual, true);
    // The event is set already, and a second signal does not add up. An automatic event therefore
    // lets one wait through, a manual one every wait until the reset.
    zrtEventSet(&event);
    EXPECT_EQ(zrtEventTryWait(&event), ZWAIT_OK);
    EXPECT_EQ(zrtEventWaitFor(&event, 1000), manual ? ZWAIT_OK : ZWAIT_TIMEOUT);
    zrtEventReset(&event);
    EXPECT_EQ(zrtEventTryWait(&event), ZWAIT_TIMEOUT);
  }
}

TEST(Sync, WaiterMayFreeTheEventAsItWakes) {
  for (size_t i = 0; i < test::rounds(300, 100000); ++i) {
    zevent* event = zrtEventCreate(i % 2, false);
    // The setter may still be inside zrtEventSet when the waiter wakes and frees the event.
    std::jthread setter(zrtEventSet, event);
    EXPECT_TRUE(zrtEventWait(event) == ZWAIT_OK && zrtEventDestroy(event));
  }
}

TEST(Sync, SemaphorePostsAllOrNothing) {
  // A maximum of zero, a start above the maximum, and a maximum that is too large.
  for (auto [initial, maximum] : {std::pair{0u, 0u}, {5, 4}, {0, 1u << 31}}) {
    EXPECT_FAILS(zrtSemCreate(initial, maximum), ZERR_ARGUMENT);
  }
  zsem sem;
  zrtSemInit(&sem, 1, 3);
  // 1 + 3 would pass the maximum of 3, so nothing is added. The single post below makes it 2,
  // which two waits use up.
  EXPECT_FAILS(zrtSemPostMany(&sem, 3), ZERR_STATE);
  EXPECT_TRUE(zrtSemPostMany(&sem, 0) && zrtSemPost(&sem));
  for (zwaitresult result : {ZWAIT_OK, ZWAIT_OK, ZWAIT_TIMEOUT})
    EXPECT_EQ(zrtSemTryWait(&sem), result);
}

TEST(Sync, SemaphoreLosesNoSignalToATimeOut) {
  zsem sem;
  zrtSemInit(&sem, 2, 2);
  // Four threads compete for two units with time-outs of 0 to 19 microseconds. Whoever gets a unit
  // returns it, so exactly two must be left.
  onThreads(4, [&] {
    for (size_t i = 0; i < test::rounds(2000, 1000000); ++i) {
      if (zrtSemWaitFor(&sem, i % 20) != ZWAIT_OK) continue;
      if (i % 64 == 0) zrtSleep(0);
      EXPECT_TRUE(zrtSemPost(&sem));
    }
  });
  for (zwaitresult result : {ZWAIT_OK, ZWAIT_OK, ZWAIT_TIMEOUT})
    EXPECT_EQ(zrtSemTryWait(&sem), result);
  EXPECT_TRUE(zrtSemUnit(&sem));
}

TEST(Sync, OnceIsRetriedUntilItSucceeds) {
  struct State {
    zonce once = ZRT_ONCE_INIT;
    int runs = 0;
  } state;
  // Fails twice and then succeeds. The nested call on the same guard is refused, as it would have
  // to wait for itself.
  zonceproc thirdRunSucceeds = [](ptr data) {
    State& state = *static_cast<State*>(data);
    EXPECT_FAILS(zrtOnce(
                     &state.once, [](ptr) { return true; }, nullptr),
                 ZERR_STATE);
    zrtSleep(1);
    return ++state.runs == 3;
  };
  std::atomic<int> successes = 0;
  onThreads(6, [&] { successes += zrtOnce(&state.once, thirdRunSucceeds, &state); });
  EXPECT_EQ(state.runs, 3);
  // Six callers, of which two ran the failing attempts. The one that succeeded and the three
  // others get true.
  EXPECT_EQ(successes, 4);
}

}  // namespace
}  // namespace zrt
