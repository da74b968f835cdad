/*
 * Checks that far deadlines saturate and that sleeps reach their deadlines.
 */
#include "testing/test.h"
#include "zrt/wait.h"

namespace {

TEST(Clock, DeadlinesSaturateAndSleepsAreNeverShort) {
  EXPECT_EQ(zrtDeadlineAfter(UINT64_MAX - 1), ZRT_DEADLINE_NEVER);
  EXPECT_FALSE(zrtDeadlineExpired(ZRT_DEADLINE_NEVER));
  EXPECT_EQ(zrtDeadlineRemaining(ZRT_DEADLINE_NEVER), ZRT_DEADLINE_NEVER);
  EXPECT_EQ(zrtDeadlineRemaining(zrtDeadlineAfter(0)), 0u);

  zdeadline deadline = zrtDeadlineAfter(1000);
  // One microsecond is rounded up to 1000 and counted from a later clock reading, so `deadline`
  // has passed afterwards.
  zrtSleepUs(1);
  EXPECT_TRUE(zrtDeadlineExpired(deadline));
  zrtSleepUntil(deadline = zrtDeadlineAfter(1500));
  EXPECT_TRUE(zrtDeadlineExpired(deadline));
}

}  // namespace
