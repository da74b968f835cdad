#include "server/renewal/daemon.h"

#include "testing/test.h"

namespace cvn::acme_daemon {
namespace {

TEST(AcmeDaemon, TheDailyCheckIsNeverDueTwiceInItsSecond) {
  AcmeSettings acme{.checkHour = 3, .checkMinute = 30};
  constexpr uint32 kCheck = 3 * 3600 + 30 * 60;
  EXPECT_EQ(secondsUntilDailyCheck(acme, kCheck - 1), 1u);
  EXPECT_EQ(secondsUntilDailyCheck(acme, kCheck), 86400u);
  EXPECT_EQ(secondsUntilDailyCheck(acme, 86399), kCheck + 1);
}

TEST(AcmeDaemon, RetriesGrowRareButNeverRarerThanChecks) {
  constexpr uint64 kMinute = ZRT_TIME_MINUTE, kInterval = 60 * kMinute;
  uint64 pause = 0;
  for (uint64 minutes : {10, 20, 40, 60, 60}) {
    EXPECT_EQ(pause = pauseBeforeRetry(pause, kInterval), minutes * kMinute);
  }
}

}  // namespace
}  // namespace cvn::acme_daemon
