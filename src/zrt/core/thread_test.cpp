/*
 * Tests runtime threads and thread keys from start to clean-up. Most cases run a piece of work on
 * a new thread, wait for it, and then look at what it left: heap counts, signal masks or a log.
 * Key values are steps whose destructor appends a letter to that log, so its text shows which
 * values were destroyed, how often and in what order.
 */
#include "zrt/core/thread.h"

#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>

#include "testing/memory_testing.h"
#include "zrt/temp.h"

namespace zrt {
namespace {

// The work is passed by address, which holds because the call waits for the thread before it
// returns.
void runOnThread(std::function<void()> work, size_t stackSize = 0) {
  zthreadproc call = [](ptr data) { return (*static_cast<std::function<void()>*>(data))(), 0; };
  ThreadPtr thread(zrtThreadCreate(call, &work, stackSize));
  EXPECT_EQ(zrtThreadWait(thread.get()), ZWAIT_OK);
}

TEST(Thread, RunsUntilAskedToStopAndOwnsNothingOnceFinished) {
  test::ExpectNoLeaks noLeaks;
  zthreadproc procedure = [](ptr) -> int32 {
    EXPECT_EQ(zrtThreadWait(zrtThreadCurrent()), ZWAIT_ERROR);
    // The error and the temporary memory are left on purpose; the thread's end has to release
    // them.
    zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "left behind");
    zrtTemp(100);
    while (!zrtThreadStopping()) zrtSleep(1);
    // The id is cut to 32 bits, as the comparison below does too.
    return zrtThreadCurrentId();
  };
  ThreadPtr thread(zrtThreadCreate(procedure, nullptr, 1));
  uint64 id = zrtThreadId(thread.get());
  EXPECT_EQ(zrtThreadWaitFor(thread.get(), 0), ZWAIT_TIMEOUT);
  EXPECT_FAILS(zrtThreadExitCode(thread.get()), ZERR_STATE);
  EXPECT_FALSE(zrtThreadCurrent() || zrtThreadStopping());

  zrtThreadStop(thread.get());
  EXPECT_EQ(zrtThreadWait(thread.get()), ZWAIT_OK);
  // The deadline has long passed, but a finished thread still counts as a success.
  EXPECT_EQ(zrtThreadWaitUntil(thread.get(), 0), ZWAIT_OK);
  EXPECT_EQ(zrtThreadExitCode(thread.get()), int32(id));
  EXPECT_EQ(test::heapSnapshot().TempCurrentBytes, 0u);
}

TEST(Thread, DetachedOrRefusedItLeavesNothing) {
  size_t before = test::heapSnapshot().LiveCount;
  zthreadproc nothing = [](ptr) { return 0; };
  EXPECT_FAILS(zrtThreadCreate(nothing, nullptr, SIZE_MAX), ZERR_MEMORY, "thread creation failed");
  // The creator's reference goes at once, so each object lives until its thread ends. Nothing is
  // left to wait on, hence the polling of the heap count, for a minute at most.
  for (int i = 0; i < 50; ++i) zrtThreadDestroy(zrtThreadCreate(nothing, nullptr, 0));
  zdeadline deadline = zrtDeadlineAfter(60'000'000);
  while (test::heapSnapshot().LiveCount > before && !zrtDeadlineExpired(deadline)) zrtSleep(1);
  EXPECT_LE(test::heapSnapshot().LiveCount, before);
}

TEST(Thread, BlocksOnlyHangupsAndHasASignalStack) {
  auto blocks = [](int signal) {
    sigset_t mask;
    // With a null set, the call changes nothing and only reads the mask.
    return pthread_sigmask(SIG_BLOCK, nullptr, &mask) == 0 && sigismember(&mask, signal);
  };
  runOnThread([&] {
    EXPECT_TRUE(blocks(SIGHUP) && !blocks(SIGINT) && !blocks(SIGSEGV));
    // The shell sends itself SIGTERM. A status equal to the signal's number shows that it died of
    // it, so the child did not inherit a block.
    EXPECT_EQ(std::system("kill $$"), SIGTERM);
  });
  EXPECT_FALSE(blocks(SIGHUP));

  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto overflowStack = [] {
    struct sigaction action = {};
    action.sa_handler = [](int) { _exit(42); };
    // With the normal stack used up, the handler can run only on the signal stack. Without one the
    // process would die of SIGSEGV instead of exiting with 42.
    action.sa_flags = SA_ONSTACK;
    sigaction(SIGSEGV, &action, nullptr);
    for (;;) *static_cast<volatile char*>(alloca(1024)) = 0;
  };
  EXPECT_EXIT(runOnThread(overflowStack, 64 << 10), testing::ExitedWithCode(42), "");
}

// Its values are steps, and destroying one runs it.
class ThreadKey : public testing::Test {
 protected:
  using Step = std::function<void()>;
  using KeyPtr = Handle<zthreadkey, zrtThreadKeyDestroy>;

  static void run(ptr step) { (*static_cast<Step*>(step))(); }

  // Members are destroyed in reverse order: the keys go first, while the steps and the log that
  // their destructors use still exist, and the leak check comes last.
  test::ExpectNoLeaks noLeaks_;
  std::string log_;
  Step logA_ = [this] { log_ += 'a'; }, logB_ = [this] { log_ += 'b'; };
  KeyPtr first_{zrtThreadKeyCreate(run)}, second_{zrtThreadKeyCreate(run)};
};

TEST_F(ThreadKey, ReplacingDestroysAndTakingDoesNot) {
  // Setting the same value again destroys nothing; replacing it with the other one logs a single
  // "a".
  for (Step* value : {&logA_, &logA_, &logB_}) zrtThreadKeySet(first_.get(), value);
  // Values belong to a thread, so another one finds none, which is not an error.
  runOnThread([&] { EXPECT_FAILS(zrtThreadKeyGet(first_.get()), ZERR_NONE); });
  EXPECT_EQ(zrtThreadKeyTake(first_.get()), &logB_);
  EXPECT_EQ(zrtThreadKeyGet(first_.get()), nullptr);
  EXPECT_EQ(log_, "a");

  test::failEachAllocation([&] {
    KeyPtr key(zrtThreadKeyCreate(run));
    return key && zrtThreadKeySet(key.get(), &logB_);
  });
  // Only a value that was stored is destroyed, so "b" appears once.
  EXPECT_EQ(log_, "ab");
}

TEST_F(ThreadKey, ValuesOutliveAClosedKeyAndEndNewestFirst) {
  zthreadkey* key = first_.release();
  Step askOwnKey = [&] {
    logA_();
    EXPECT_FAILS(zrtThreadKeyGet(key), ZERR_STATE);
  };
  runOnThread([&] {
    zrtThreadKeySet(key, &askOwnKey);
    zrtThreadKeySet(second_.get(), &logB_);
    // The closing thread has no value of its own for this key. The value set above stays, and
    // keeps the key in memory for the two calls below.
    runOnThread([&] { EXPECT_TRUE(zrtThreadKeyDestroy(key)); });
    EXPECT_FAILS(zrtThreadKeyGet(key), ZERR_STATE);
    EXPECT_FAILS(zrtThreadKeyDestroy(key), ZERR_STATE);
  });
  // The second key's value was set last and goes first.
  EXPECT_EQ(log_, "ba");
}

TEST_F(ThreadKey, DestructorsMayClearAndSetOtherValues) {
  // Runs first, as the newest value, and removes the other one in the middle of the clear. "b"
  // must be logged only once.
  Step clearSecond = [&] { zrtThreadKeySet(second_.get(), nullptr); };
  zrtThreadKeySet(second_.get(), &logB_);
  zrtThreadKeySet(first_.get(), &clearSecond);
  EXPECT_TRUE(zrtThreadKeysClear());
  EXPECT_EQ(log_, "b");

  // Sets itself again each time it is destroyed. Every one of the four rounds destroys it once,
  // which gives "aaaa", and a value is still left at the end.
  Step comeBack = [&] { logA_(), zrtThreadKeySet(first_.get(), &comeBack); };
  zrtThreadKeySet(first_.get(), &comeBack);
  EXPECT_FAILS(zrtThreadKeysClear(), ZERR_STATE);
  EXPECT_EQ(log_, "baaaa");
  // Takes the value out without running it, since the key outlives this local step.
  zrtThreadKeyTake(first_.get());
}

}  // namespace
}  // namespace zrt
