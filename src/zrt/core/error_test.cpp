/*
 * Checks how errors are raised, wrapped, kept and freed, on the current error of the running
 * thread as well as on errors held through ErrorPtr. Several tests leave an error current on
 * purpose and end by expecting it, while ExpectNoLeaks encloses those that count memory. The last
 * two tests use further threads, because what a thread holds is released either at its end or by
 * retiring.
 */
#include "zrt/core/error.h"

#include <thread>

#include "testing/memory_testing.h"
#include "zrt/sync.h"

namespace zrt {
namespace {

TEST(Error, CauseLendsItsKindAndOutlivesItsOwner) {
  constexpr ErrorDomain kErrors{"zrt.test"};
  kErrors.failSystem(3, "open", ENOENT, "no file");
  // ZERR_IO is only the fallback. The current error has the kind that ENOENT gave it, so the
  // wrapper becomes NOT_FOUND.
  kErrors.wrap(4, "load", "loading failed", ZERR_IO);
  const zerror* cause = zrtErrorFind(zrtGetError(), "zrt.test", 3);
  EXPECT_EQ(zrtErrorSystemCode(cause), ENOENT);
  EXPECT_ERROR(ZERR_NOT_FOUND, "loading failed");
}

TEST(Error, GuardsKeepTheCallersError) {
  fail(ZERR_RANGE);
  {
    IsolateError isolated;
    EXPECT_EQ(zrtGetError(), nullptr);
    zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "dropped");
  }
  { FreshError nothingRaised; }
  // The first guard has dropped its own error, and the second has put the caller's back because
  // nothing was raised within it.
  EXPECT_EQ(zrtErrorKind(zrtGetError()), ZERR_RANGE);
  {
    FreshError fresh;
    fail(ZERR_RANGE);
    EXPECT_TRUE(fresh.raised());
  }
  EXPECT_ERROR(ZERR_RANGE);
}

TEST(Error, CopiesItsTextsAndRefusesBadDescriptions) {
  test::ExpectNoLeaks noLeaks;
  char message[] = "original";
  zerrordesc description{.Kind = ZERR_IO, .Message = message};
  zerrorlocation location{"a.json", 3, 7};
  ErrorPtr error(zrtErrorBuildAt(&description, &location));
  // Changes the caller's buffer after the build, so "original" can only come from a copy.
  message[0] = 0;
  EXPECT_STREQ(zrtErrorMessage(error.get()), "original");
  EXPECT_STREQ(zrtErrorDomain(error.get()), "");
  EXPECT_STREQ(zrtErrorFile(error.get()), "a.json");
  EXPECT_EQ(zrtErrorColumn(error.get()), 7);
  EXPECT_STREQ(zrtErrorMessage(nullptr), "");

  location.Line = -1;
  EXPECT_FAILS(zrtErrorBuildAt(&description, &location), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtErrorCreate(ZERR_NONE, "", 0, ""), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtErrorCreate(zerrkind(18), "", 0, ""), ZERR_ARGUMENT);
  test::failEachAllocation(
      [&] { return bool(ErrorPtr(zrtErrorWrap(error.get(), ZERR_IO, "", 0, ""))); });
}

TEST(Error, LongChainIsFreedUpToTheLinkThatIsStillHeld) {
  test::ExpectNoLeaks noLeaks;
  ErrorPtr root(zrtErrorCreate(ZERR_TYPE, "zrt.test", 1, "root")), top(zrtErrorRef(root.get()));
  // Each wrap must hold its cause itself, since reset then gives up the handle's reference to it.
  for (int i = 0; i < 100000; ++i) top.reset(zrtErrorWrap(top.get(), ZERR_IO, "zrt.test", 2, ""));
  EXPECT_EQ(zrtErrorIs(top.get(), ZERR_TYPE), root.get());
  // The root does have the code 1, but a null domain doesn't stand for any domain.
  EXPECT_EQ(zrtErrorFind(top.get(), nullptr, 1), nullptr);
  // Frees 100000 links at once, which would need as many nested calls if each link freed its cause
  // recursively. It must stop at the root, which `root` still holds.
  top.reset();
  EXPECT_STREQ(zrtErrorMessage(root.get()), "root");
}

TEST(Error, HandlerSeesEachErrorOnceAndCannotChangeIt) {
  test::ExpectNoLeaks noLeaks;
  std::string seen;
  zrtSetErrorHandler(
      [](const zerror* error, ptr data) {
        EXPECT_EQ(zrtGetError(), error);
        *static_cast<std::string*>(data) += zrtErrorMessage(error);
        zrtClearError();
        // Must not call the handler again, or this text would show up in `seen`. The error is also
        // gone once the handler returns.
        zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "from the handler");
      },
      &seen);
  zrtSetErrorInfo(ZERR_TYPE, "zrt.test", 1, "first, ");
  // 99 is no valid kind, so the handler sees an ARGUMENT error instead.
  zrtSetErrorKind(zerrkind(99));
  zrtSetErrorHandler(nullptr, nullptr);
  EXPECT_EQ(seen, "first, invalid argument");
  EXPECT_ERROR(ZERR_ARGUMENT);
}

TEST(Error, ThreadFromElsewhereFreesWhatItLeavesEvenLate) {
  test::ExpectNoLeaks noLeaks;
  pthread_key_t key;
  // Runs while the thread ends, perhaps after its state has been released. The error then attaches
  // the thread anew and has to be released again.
  pthread_key_create(&key, [](void*) { zrtSetErrorInfo(ZERR_IO, "zrt.test", 2, "while ending"); });
  std::thread([&] {
    zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "left behind");
    zrtTemp(10);
    // A key's destructor runs only for a value that isn't null; the address serves as one.
    pthread_setspecific(key, &key);
  }).join();
  pthread_key_delete(key);
}

TEST(Error, RetiringFreesWhatLivingThreadsHold) {
  IN_FRESH_PROCESS({
    static zevent idle;
    zrtEventInit(&idle, false, false);
    test::ExpectNoLeaks noLeaks;
    std::thread([] {
      zrtSetErrorInfo(ZERR_IO, "zrt.test", 1, "held");
      zrtTemp(10);
      // Signals only once the error and the temporary memory exist, so that retiring finds both.
      // The thread then sleeps for good and can't release them itself.
      zrtEventSet(&idle);
      zrtSleepUntil(ZRT_DEADLINE_NEVER);
    }).detach();
    zrtEventWait(&idle);
    EXPECT_TRUE(zrtRuntimeRetireThreadStorage() && zrtRuntimeRetireThreadStorage());
    EXPECT_EQ(test::heapSnapshot().TempCurrentBytes, 0u);
  });
}

}  // namespace
}  // namespace zrt
