/*
 * Checks coroutines from creation to destruction on the thread that made them. A fixture wraps a
 * step as the coroutine's body and records what the finaliser was told, so that a test can compare
 * the outcome seen from inside, from the finaliser and through the handle. The tests drive it with
 * explicit resumes, without a scheduler. A coroutine must have ended or never have started when
 * its fixture goes, because a suspended one cannot be destroyed.
 */
#include <cfenv>
#include <cstdio>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

struct Final {
  int calls = 0;
  zcoroterm term;
  ptr result;
  zerrkind error;
};

// A coroutine that returns item(7) after its body.
struct Coroutine {
  // The coroutine keeps the addresses of `body` and `final`, so a fixture must stay where it was
  // built.
  explicit Coroutine(Step step, zcancel* parent = nullptr, size_t stack = 0) : body(step) {
    auto finalize = [](zcoroterm term, ptr result, const zerror* error, ptr data) {
      Final* final = static_cast<Final*>(data);
      *final = {final->calls + 1, term, result, zrtErrorKind(error)};
      // A finaliser counts as cleaning up and so may not yield.
      EXPECT_EQ(zrtCoYield(), ZWAIT_ERROR);
    };
    zcoroargs args{stack, parent, finalize, &final};
    handle = zrtCoCreate([](ptr data) { return runStep(data), item(7); }, &body, &args);
  }
  ~Coroutine() { EXPECT_TRUE(zrtCoDestroy(handle)); }
  operator zcoro*() const { return handle; }

  Step body;
  Final final;
  zcoro* handle;
};

TEST(Coroutine, RunsFromYieldToYield) {
  std::string log;
  Coroutine coroutine([&] {
    EXPECT_EQ(zrtCoState(zrtCoCurrent()), ZCORO_RUNNING);
    log += 'a';
    EXPECT_EQ(zrtCoYield(), ZWAIT_OK);
    log += 'b';
  });
  EXPECT_EQ(zrtCoState(coroutine), ZCORO_READY);
  ASSERT_TRUE(zrtCoResume(coroutine));
  EXPECT_EQ(log, "a");
  EXPECT_EQ(zrtCoState(coroutine), ZCORO_SUSPENDED);
  EXPECT_EQ(zrtCoTerm(coroutine), ZCORO_TERM_NONE);
  EXPECT_EQ(zrtCoCurrent(), nullptr);
  // While it is suspended it can neither be destroyed nor left behind by its thread, and no other
  // thread may resume it.
  EXPECT_FAILS(zrtCoDestroy(coroutine), ZERR_STATE);
  EXPECT_FAILS(zrtCoThreadDetach(), ZERR_STATE);
  std::thread([&] { EXPECT_FAILS(zrtCoResume(coroutine), ZERR_STATE); }).join();

  ASSERT_TRUE(zrtCoResume(coroutine));
  EXPECT_EQ(log, "ab");
  EXPECT_EQ(zrtCoResult(coroutine), item(7));
  EXPECT_EQ(coroutine.final.result, item(7));
  EXPECT_EQ(zrtGetError(), nullptr);
  EXPECT_TRUE(zrtCoThreadDetach());
  EXPECT_FAILS(zrtCoResume(coroutine), ZERR_STATE);
}

TEST(Coroutine, CannotResumeAnother) {
  Coroutine inner([] {});
  Coroutine outer([&] { EXPECT_FAILS(zrtCoResume(inner), ZERR_STATE); });
  zrtCoResume(outer);
  EXPECT_EQ(zrtCoState(inner), ZCORO_READY);
}

// The error and the rounding mode travel with the coroutine. Its IO error is still set when the
// body returns, so it ends as ERROR with a null result, although the body returned item(7). The
// caller gets back its own VALUE error and rounding to nearest.
TEST(Coroutine, KeepsItsErrorAndRoundingToItself) {
  Coroutine coroutine([] {
    EXPECT_EQ(zrtGetError(), nullptr);
    zrtSetErrorInfo(ZERR_IO, "test", 1, "inside");
    std::fesetround(FE_UPWARD);
    zrtCoYield();
    EXPECT_EQ(std::fegetround(), FE_UPWARD);
  });
  fail(ZERR_VALUE);
  zrtCoResume(coroutine);
  EXPECT_EQ(std::fegetround(), FE_TONEAREST);
  zrtCoResume(coroutine);
  EXPECT_ERROR(ZERR_VALUE);
  EXPECT_EQ(zrtCoTerm(coroutine), ZCORO_TERM_ERROR);
  EXPECT_STREQ(zrtErrorMessage(zrtCoError(coroutine)), "inside");
  EXPECT_EQ(zrtCoResult(coroutine), nullptr);
  EXPECT_EQ(coroutine.final.error, ZERR_IO);
}

// A request alone decides the end only for a coroutine that has not started, whose body is then
// skipped. One that has started must confirm, or it ends as RETURNED; confirming before any
// request fails.
TEST(Coroutine, EndsCancelledOnlyUnstartedOrByConsent) {
  CancelPtr parent(zrtCancelCreate());
  Coroutine unstarted([] { ADD_FAILURE(); }, parent.get());
  Coroutine ignoring([] { EXPECT_EQ(zrtCoYield(), ZWAIT_CANCELLED); }, parent.get());
  Coroutine consenting([] {
    EXPECT_FAILS(zrtCoConfirmCancel(), ZERR_STATE);
    zrtCoYield();
    EXPECT_TRUE(zrtCoStopping() && zrtCoConfirmCancel());
  });
  zrtCoResume(ignoring);
  zrtCoResume(consenting);
  zrtCancelRequest(parent.get());
  zrtCoCancel(consenting);
  for (Coroutine* coroutine : {&unstarted, &ignoring, &consenting}) {
    zcoroterm expected = coroutine == &ignoring ? ZCORO_TERM_RETURNED : ZCORO_TERM_CANCELLED;
    EXPECT_TRUE(zrtCoResume(*coroutine));
    EXPECT_EQ(zrtCoTerm(*coroutine), expected);
    EXPECT_EQ(coroutine->final.term, expected);
    EXPECT_EQ(coroutine->final.calls, 1);
  }
}

TEST(Coroutine, CleansUpInReverse) {
  std::string log;
  auto logs = [&](char letter) -> Step {
    return [&log, letter] {
      log += letter;
      EXPECT_EQ(zrtCoYield(), ZWAIT_ERROR);
      EXPECT_ERROR(ZERR_STATE);
    };
  };
  Step a = logs('a'), b = logs('b'), c = logs('c'), d = logs('d');
  zcocleanup node = ZRT_CO_CLEANUP_INIT;
  Coroutine coroutine([&] {
    EXPECT_TRUE(zrtCoCleanupPush(&node, runStep, &a));
    EXPECT_FAILS(zrtCoCleanupPush(&node, runStep, &a), ZERR_STATE);
    zrtCoDefer(runStep, &b);
    EXPECT_FAILS(zrtCoCleanupPop(&node, true), ZERR_STATE);
    // Popped without being run, so 'c' never reaches the log. 'd' is run by its pop, and the end
    // of the coroutine runs 'b' and then 'a', which makes "dba".
    EXPECT_TRUE(zrtCoCleanupPop(zrtCoDefer(runStep, &c), false));
    EXPECT_TRUE(zrtCoCleanupPop(zrtCoDefer(runStep, &d), true));
  });
  zrtCoResume(coroutine);
  EXPECT_EQ(log, "dba");
  EXPECT_FALSE(node.Active);
  EXPECT_FAILS(zrtCoDefer(runStep, &a), ZERR_STATE);
}

TEST(Coroutine, HasTheWholeStackThatItAskedFor) {
  for (size_t size : {size_t{ZRT_CORO_STACK_MIN}, size_t{ZRT_CORO_STACK_MAX}}) {
    auto fill = [size] {
      // This buffer alone takes the full size asked for, so the stack needs room beyond it for the
      // frames and for snprintf. The text has 301 digits, a point and 900 decimals, 1202
      // characters in all.
      char* low = static_cast<char*>(__builtin_alloca(size));
      EXPECT_EQ(std::snprintf(low, size, "%.900f", 1e300), 1202);
    };
    Coroutine coroutine(fill, nullptr, size);
    EXPECT_TRUE(zrtCoResume(coroutine));
  }
  for (size_t size : {ZRT_CORO_STACK_MIN - 1, ZRT_CORO_STACK_MAX + 1}) {
    EXPECT_FAILS(Coroutine([] {}, nullptr, size).handle, ZERR_RANGE);
  }
}

}  // namespace
}  // namespace zrt::test
