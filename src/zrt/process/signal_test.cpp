#include "zrt/signal.h"

#include <signal.h>

#include "testing/async_testing.h"

namespace zrt::process {
namespace {

using test::Counter, test::eventually, test::Step;
using WatchPtr = Handle<zsignalwatch, zrtSignalFree>;

void callStep(zsignalwatch*, const zsignalevent*, ptr step) { test::runStep(step); }
void addCount(zsignalwatch*, const zsignalevent* event, ptr counter) {
  *static_cast<Counter*>(counter) += event->Count;
}

// A handler of the test's own stands in for the server's.
class Signal : public testing::Test {
 protected:
  Signal() {
    before = 0;
    signal(SIGHUP, [](int) { ++before; });
  }
  ~Signal() {
    EXPECT_TRUE(zrtSignalShutdown());
    signal(SIGHUP, SIG_DFL);
  }

  static inline Counter before;
};

TEST_F(Signal, TakesThePlaceOfTheEarlierHandlerForAsLongAsItIsWanted) {
  Counter always = 0, once = 0;
  WatchPtr first(zrtSignalOnOwned(ZSIGNAL_HUP, addCount, &always, test::count));
  WatchPtr second(zrtSignalOnce(ZSIGNAL_HUP, addCount, &once));
  raise(SIGHUP);
  EXPECT_TRUE(eventually([&] { return once == 1; }));
  raise(SIGHUP);
  EXPECT_TRUE(eventually([&] { return always == 2; }));
  EXPECT_FALSE(zrtSignalActive(second.get()));
  EXPECT_EQ(zrtSignalCount(ZSIGNAL_NONE), 2u);
  first.reset();
  EXPECT_EQ(std::tuple(+always, +once, +before), std::tuple(3, 1, 0));
  raise(SIGHUP);
  EXPECT_EQ(before, 1);

  first.reset(zrtSignalOn(ZSIGNAL_HUP, addCount, &always));
  EXPECT_TRUE(zrtSignalIgnore(ZSIGNAL_HUP) && !zrtSignalActive(first.get()));
  raise(SIGHUP);
  EXPECT_TRUE(zrtSignalRestoreAll() && zrtSignalRaise(ZSIGNAL_HUP));
  EXPECT_TRUE(eventually([&] { return before == 2; }));
  EXPECT_TRUE(zrtSignalClear(ZSIGNAL_NONE) && !zrtSignalReceived(ZSIGNAL_HUP));
}

TEST_F(Signal, MergesWhatArrivesMeanwhileAndCallsInOrder) {
  std::string calls;
  Counter merged = 0;
  WatchPtr late, skipped;
  Step noteLate = [&] { calls += "late "; }, noteSkipped = [&] { calls += "skipped "; };
  Step noteInt = [&] { calls += "int "; };
  Step first = [&] {
    calls += "first ";
    skipped.reset();
    late.reset(zrtSignalOn(ZSIGNAL_HUP, callStep, &noteLate));
    for (zsignal code : {ZSIGNAL_TERM, ZSIGNAL_TERM, ZSIGNAL_INT, ZSIGNAL_TERM}) {
      zrtSignalRaise(code);
    }
    EXPECT_FAILS(zrtSignalShutdown(), ZERR_STATE, "signal dispatcher cannot shut itself down");
  };
  WatchPtr watches[] = {WatchPtr(zrtSignalOn(ZSIGNAL_TERM, addCount, &merged)),
                        WatchPtr(zrtSignalOn(ZSIGNAL_INT, callStep, &noteInt)),
                        WatchPtr(zrtSignalOn(ZSIGNAL_HUP, callStep, &first))};
  skipped.reset(zrtSignalOn(ZSIGNAL_HUP, callStep, &noteSkipped));
  zrtSignalRaise(ZSIGNAL_HUP);
  EXPECT_TRUE(eventually([&] { return merged != 0; }));
  EXPECT_EQ(merged, 3);
  EXPECT_EQ(calls, "first int ");
}

TEST_F(Signal, EveryWayToStopWaitsForTheCallbackAndLeavesNoDeafWatch) {
  WatchPtr watch, renewed;
  const Step ways[] = {[&] { zrtSignalOff(watch.get()); }, [] { zrtSignalRestore(ZSIGNAL_HUP); },
                       [] { zrtSignalShutdown(); }};
  for (const Step& stop : ways) {
    Counter stage = 0, heard = 0;
    Step slow = [&] {
      ++stage;
      eventually([&] { return !zrtSignalActive(watch.get()); });
      renewed.reset(zrtSignalOn(ZSIGNAL_HUP, addCount, &heard));
      ++stage;
    };
    watch.reset(zrtSignalOn(ZSIGNAL_HUP, callStep, &slow));
    zrtSignalRaise(ZSIGNAL_HUP);
    ASSERT_TRUE(eventually([&] { return stage == 1; }));
    stop();
    EXPECT_EQ(stage, 2);
    Counter& listener = zrtSignalActive(renewed.get()) ? heard : before;
    int earlier = listener;
    raise(SIGHUP);
    EXPECT_TRUE(eventually([&] { return listener == earlier + 1; }));
    renewed.reset();
  }
}

TEST_F(Signal, SurvivesWatchingAndShuttingDownAtOnce) {
  Counter freed = 0, made = 0;
  auto repeat = [](Step step) {
    return [=] {
      for (size_t i = 0; i < test::rounds(300, 20'000); ++i) step();
    };
  };
  Step watch = repeat([&] {
    auto ignore = [](zsignalwatch*, const zsignalevent*, ptr) {};
    WatchPtr watch(zrtSignalOnceOwned(ZSIGNAL_HUP, ignore, &freed, test::count));
    made += watch != nullptr;
    zrtSignalRaise(ZSIGNAL_HUP);
  });
  test::race({watch, watch, repeat(zrtSignalShutdown)});
  EXPECT_EQ(freed, made);
}

TEST_F(Signal, RefusesWhatTheSystemLacks) {
  EXPECT_FAILS(zrtSignalOn(ZSIGNAL_BREAK, addCount, nullptr), ZERR_UNSUPPORTED);
  EXPECT_FAILS(zrtSignalIgnore(zsignal(SIGKILL)), ZERR_ARGUMENT, "signal code is invalid");
  EXPECT_FAILS(zrtSignalOn(ZSIGNAL_HUP, nullptr, nullptr), ZERR_ARGUMENT);
  EXPECT_STREQ(zrtSignalName(ZSIGNAL_NONE), "UNKNOWN");
}

}  // namespace
}  // namespace zrt::process
