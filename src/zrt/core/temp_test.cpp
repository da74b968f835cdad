/*
 * Checks how arenas place, retain and give back memory, mostly by comparing block and byte counts
 * with sums worked out by hand. The fixture ends its arena after each test and then expects the
 * heap's count of temporary bytes to be zero, so a test that uses another arena must empty that
 * too.
 */
#include "zrt/temp.h"

#include "testing/memory_testing.h"
#include "zrt/core/fiber_local.h"

namespace zrt {
namespace {

class Temp : public testing::Test {
 protected:
  ~Temp() override {
    zrtTempUnit(&arena_);
    EXPECT_EQ(test::heapSnapshot().TempCurrentBytes, 0u);
  }

  ztempinfo info() {
    ztempinfo info;
    zrtTempGet(&arena_, &info);
    return info;
  }

  ztemparena arena_{};
};

TEST_F(Temp, SpillsLargeRequestsAndRetainsUpToTheLimit) {
  // Two requests fill a block of 4096 bytes, so 34 need 17 blocks. One byte more than 2048 goes to
  // a spill block, rounded to 2064.
  for (int i = 0; i < 34; ++i) zrtTempAlloc(&arena_, 2048);
  EXPECT_EQ(uintptr_t(zrtTempAlloc(&arena_, 2049)) % 16, 0u);
  EXPECT_EQ(info().BlockCount, 17u);
  EXPECT_EQ(info().SpillCount, 1u);
  EXPECT_EQ(test::heapSnapshot().TempCurrentBytes, 34u * 2048 + 2064);
  EXPECT_FAILS(zrtTempTrim(&arena_, 0), ZERR_STATE);
  // Rounding still fits, but adding the block header overflows. Half the address space passes the
  // arithmetic and fails in the allocation.
  EXPECT_FAILS(zrtTempAlloc(&arena_, SIZE_MAX - 20), ZERR_RANGE);
  EXPECT_FAILS(zrtTempAlloc(&arena_, SIZE_MAX / 2), ZERR_MEMORY);

  zrtTempReset(&arena_);
  // Sixteen blocks of 4096; the seventeenth is over the limit.
  EXPECT_EQ(info().RetainedBytes, 65536u);
  EXPECT_EQ(info().PeakBytes, 34u * 2048 + 2064);
  // Leaves one block, which takes two of the three requests.
  zrtTempTrim(&arena_, 5000);
  for (int i = 0; i < 3; ++i) zrtTempAlloc(&arena_, 2048);
  EXPECT_EQ(info().BlockCount, 2u);
}

TEST_F(Temp, ScopesEndInOrderAndGiveTheirMemoryBack) {
  cstr kept = zrtTempStr(&arena_, strView("kept"));
  ztempmark outer = zrtTempBegin(&arena_);
  // Lies 16 bytes into the first block, right after "kept".
  ptr first = zrtTempAlloc(&arena_, 0);
  ztempmark inner = zrtTempBegin(&arena_);
  for (int i = 0; i < 5; ++i) zrtTempAlloc(&arena_, 2048);
  std::string large(3000, 'x');
  cstr spilled = zrtTempStr(&arena_, strView(large));
  EXPECT_FAILS(zrtTempEnd(&outer), ZERR_STATE);
  EXPECT_FAILS(zrtTempReset(&arena_), ZERR_STATE);

  // The text lies in a spill block that this very call frees.
  EXPECT_EQ(zrtTempEndStr(&inner, strView(spilled)), large);
  EXPECT_FAILS(zrtTempEndDup(&inner, "", 0), ZERR_STATE);
  EXPECT_TRUE(zrtTempEnd(&inner) && zrtTempEnd(&outer));
  EXPECT_EQ(info().CurrentBytes, 16u);
  EXPECT_EQ(info().SpillCount, 0u);
  // Both scopes are undone, so the next piece starts where the outer one did.
  EXPECT_EQ(zrtTempAlloc(&arena_, 2048), first);
  EXPECT_STREQ(kept, "kept");
}

// A walk over the retained blocks at each end would take minutes.
TEST_F(Temp, SmallScopesStayCheapAfterALargeOne) {
  // Each block holds a single allocation. The first scope fills 200,000 of them and the later ones
  // three. The limit of 0 frees nothing here, as it applies to a reset only.
  ztempconfig config{16, 16, 0};
  zrtTempInit(&arena_, &config);
  constexpr int kCount = 200'000;
  for (int scope = 0; scope < kCount; ++scope) {
    ztempmark mark = zrtTempBegin(&arena_);
    for (int i = scope == 0 ? kCount : 3; i > 0; --i) zrtTempAlloc(&arena_, 16);
    zrtTempEnd(&mark);
  }
  EXPECT_EQ(info().BlockCount, size_t{kCount});
}

TEST_F(Temp, SecureResetWipesWhatIsRetained) {
  ztempconfig config{64, 0, 128};
  EXPECT_FAILS(zrtTempInit(&arena_, &config), ZERR_ARGUMENT);
  config.SpillLimit = 100;
  zrtTempInit(&arena_, &config);
  // 91 bytes round to 96, which is below the spill limit. The block is retained by the reset, so
  // its bytes may still be read.
  cstr secret = zrtTempStr(&arena_, strView(std::string(90, 's')));
  zrtTempSecureReset(&arena_);
  EXPECT_EQ(std::string(secret, 90), std::string(90, 0));
}

TEST_F(Temp, UnitOfWorkGetsADefaultArenaOfItsOwn) {
  zrtTemp(16);
  {
    IsolateTempArena isolated;
    zrtTemp(32);
    EXPECT_EQ(zrtTempCurrent()->CurrentBytes, 32u);
  }
  EXPECT_EQ(zrtTempCurrent()->CurrentBytes, 16u);
  // This arena is not the fixture's, whose destructor expects no temporary bytes at all.
  EXPECT_TRUE(zrtTempClear());
}

}  // namespace
}  // namespace zrt
