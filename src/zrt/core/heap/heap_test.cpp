/*
 * These tests check the heap through its public calls: contents and alignment of blocks, failures,
 * misuse, traffic between threads, statistics and a host's own allocator. Where a sanitizer is
 * built in, some are skipped and others expect its report in place of the debugger's. Tests that
 * share the process compare counters with a value taken before, while those that need an untouched
 * heap start a fresh process.
 */
#include <algorithm>
#include <barrier>
#include <random>
#include <thread>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/core/heap/block.h"
#include "zrt/core/owned.h"

namespace zrt::heap {
namespace {

using test::heapSnapshot;

char* allocate(size_t size) { return static_cast<char*>(zrtMalloc(size)); }

TEST(Heap, NewBlocksAreAlignedAndFilled) {
  test::ExpectNoLeaks noLeaks;
  // Size 0 is included: it too must give a block that can be freed.
  for (size_t size : {0, 1, 16, 17, 48, 1024, 1025, 100000}) {
    char *plain = allocate(size), *zeroed = static_cast<char*>(zrtCalloc(size, 1));
    EXPECT_EQ((uintptr_t(plain) | uintptr_t(zeroed)) % 16, 0u);
    EXPECT_EQ(std::string(plain, size), std::string(size, '\xCD'));
    EXPECT_EQ(std::string(zeroed, size), std::string(size, 0));
    zrtFree(zeroed);
    // Resizing to 0 frees the block and returns null without an error; otherwise the leak check
    // would notice.
    EXPECT_FAILS(zrtRealloc(plain, 0), ZERR_NONE);
  }
}

TEST(Heap, FailedAllocationLeavesTheOldBlock) {
  test::ExpectNoLeaks noLeaks;
  EXPECT_FAILS(zrtCalloc(SIZE_MAX, 2), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtMemDup(nullptr, 1), ZERR_ARGUMENT);
  ptr block = zrtMemDup("twenty bytes of text", 21);
  // The largest permitted size is SIZE_MAX - 99. One byte more is a range error, while the limit
  // itself merely finds no memory.
  EXPECT_FAILS(zrtRealloc(block, SIZE_MAX - 98), ZERR_RANGE);
  EXPECT_FAILS(zrtRealloc(block, SIZE_MAX - 99), ZERR_MEMORY);

  // One success is allowed: the resize to 30 uses it up and the one to 31 fails.
  zrtMemDebugFailAfter(1);
  ptr resized = zrtRealloc(block, 30);
  EXPECT_EQ(resized == block, !kSanitized);
  EXPECT_FALSE(zrtMemDebugFailTriggered());
  // An allocation on another thread must not touch this thread's countdown.
  std::thread([] { zrtFree(allocate(1)); }).join();
  EXPECT_FAILS(zrtRealloc(resized, 31), ZERR_MEMORY);
  EXPECT_TRUE(zrtMemDebugFailTriggered());

  // The failed resize left the block usable. The text is carried along, and the last of the 2000
  // bytes, far behind the 30 kept ones, shows the fill for new memory.
  block = zrtRealloc(resized, 2000);
  EXPECT_STREQ(static_cast<cstr>(block), "twenty bytes of text");
  EXPECT_EQ(static_cast<cstr>(block)[1999], '\xCD');
  zrtFree(block);
}

// The ways to misuse a block, and what the debugger counts for each.
const struct {
  // The counter that must rise by exactly one.
  uint64 zmemdebugsnapshot::*counter;
  zerrkind error;
  // Null where the sanitizer is not expected to speak up, so that the debugger's own report is
  // checked even in a sanitized build.
  cstr sanitizerReport;
  // Commits the misuse and also frees the block, as the leak check around it requires. A correct
  // free that follows must leave the earlier error in place.
  void (*commit)(char* block, size_t size);
} kMisuses[] = {{&zmemdebugsnapshot::OverflowCount, ZERR_STATE, "overflow",
                 [](char* block, size_t size) { block[size] = 0, zrtFree(block); }},
                {&zmemdebugsnapshot::UnderflowCount, ZERR_STATE, "overflow",
                 [](char* block, size_t) { block[-1] = 0, zrtFree(block); }},
                {&zmemdebugsnapshot::DoubleFreeCount, ZERR_STATE, "use-after-free",
                 [](char* block, size_t) { zrtFree(block), zrtFree(block); }},
                {&zmemdebugsnapshot::UseAfterFreeCount, ZERR_STATE, "use-after-free",
                 [](char* block, size_t) { zrtFree(block), zrtRealloc(block, 1); }},
                {&zmemdebugsnapshot::InvalidFreeCount, ZERR_ARGUMENT, nullptr,
                 [](char* block, size_t) { zrtFree(block + 16), zrtFree(block); }},
                {&zmemdebugsnapshot::InvalidFreeCount, ZERR_ARGUMENT, nullptr,
                 [](char* block, size_t) { zrtRealloc(&block, 1), zrtFree(block); }}};

TEST(Heap, MisuseIsReportedByTheDebuggerOrTheSanitizer) {
  // In this style the child runs the test binary afresh, which matters when threads may exist.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const auto& misuse : kMisuses) {
    if (kSanitized && misuse.sanitizerReport) {
      EXPECT_DEATH(misuse.commit(allocate(20), 20), misuse.sanitizerReport);
      continue;
    }
    // Blocks of 20 bytes are pooled and blocks of 5000 are direct, so both ways of finding a block
    // are tried.
    for (size_t size : {20, 32, 1024, 5000}) {
      test::ExpectNoLeaks noLeaks;
      uint64 before = heapSnapshot().*misuse.counter;
      misuse.commit(allocate(size), size);
      EXPECT_ERROR(misuse.error) << &misuse - kMisuses << " " << size;
      EXPECT_EQ(heapSnapshot().*misuse.counter, before + 1);
    }
  }
}

TEST(Heap, OneViewTooManyIsBlamedOnItsOwnBlock) {
  if (kSanitized) GTEST_SKIP();
  char* blocks[64];
  for (char*& block : blocks) block = allocate(sizeof(zstrview));
  zrtClearError();
  // The lowest block is the one overrun, so whatever lies right behind it can be among the others.
  std::sort(std::begin(blocks), std::end(blocks));
  std::memset(blocks[0], 0, 2 * sizeof(zstrview));
  // The write ran a whole view past its block, yet the neighbours must be found intact. The error
  // may come only from freeing the block that was overrun.
  for (char* neighbour : std::span(blocks).subspan(1)) zrtFree(neighbour);
  EXPECT_FALSE(zrtGetError());
  zrtFree(blocks[0]);
  EXPECT_ERROR(ZERR_STATE);
}

TEST(Heap, WriteAfterFreeIsNoticedAndHarmless) {
  if (kSanitized) GTEST_SKIP();
  // The first byte, one in the middle and the last byte of the freed block.
  for (size_t offset : {0, 24, 47}) {
    uint64 before = heapSnapshot().UseAfterFreeCount;
    char* block = allocate(48);
    zrtFree(block);
    block[offset] = 1;
    // The latest freed slot is handed out first, and its reuse is what reveals the write. The
    // second allocation shows that the cache still works afterwards.
    Owned<char> reused(allocate(48)), next(allocate(48));
    EXPECT_EQ(reused.get(), block);
    EXPECT_EQ(heapSnapshot().UseAfterFreeCount, before + 1);
  }
}

TEST(Heap, LeakSanitizerSeesLostBlocks) {
  if (!kSanitized) GTEST_SKIP();
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The allocating thread has ended, so no stack refers to the block any more, and the heap's own
  // record of it must not count as a reference either.
  EXPECT_DEATH((std::thread(allocate, 77).join(), std::exit(0)), "leak of 77 byte");
}

TEST(Heap, OnlyOneOfTwoRacingFreesOfALargeBlockCounts) {
  if (kSanitized) GTEST_SKIP();
  uint64 before = heapSnapshot().DoubleFreeCount;
  for (int i = 0; i < 100; ++i) {
    ptr block = allocate(2000);
    // Both threads are joined at the end of each round, which must yield one good free and one
    // double free.
    std::jthread first(zrtFree, block), second(zrtFree, block);
  }
  EXPECT_EQ(heapSnapshot().DoubleFreeCount, before + 100);
}

// Threads pass blocks to each other through a table, while the debugger's books are being read.
TEST(Heap, BlocksKeepTheirContentsAndBooksBalanceAcrossThreads) {
  const zmemdebugsnapshot before = heapSnapshot();
  std::vector<std::atomic<size_t*>> table(3000);
  auto trade = [&](uint32 seed) {
    std::minstd_rand random(seed);
    for (size_t i = 0; i < test::rounds(20000, 3000000); ++i) {
      // Every eighth round may ask for 400 words, or 3200 bytes, which brings in direct blocks;
      // the others stay within 20 words.
      size_t count = 1 + random() % (i % 8 ? 20 : 400);
      // The exchange makes this thread the only owner, so the block can be read and resized
      // without a lock.
      size_t* block = table[random() % table.size()].exchange(nullptr);
      // A block of n words holds n in each of them, so its first word tells how many to check.
      ASSERT_TRUE(!block || std::count(block, block + *block, *block) == ptrdiff_t(*block));
      block = static_cast<size_t*>(zrtRealloc(block, count * sizeof count));
      std::fill_n(block, count, count);
      // What is freed here was often allocated by another thread.
      zrtFree(table[random() % table.size()].exchange(block));
    }
    EXPECT_EQ(zrtGetError(), nullptr);
  };
  {
    // The threads are joined at the end of this scope, before the table is emptied and the books
    // are compared.
    std::jthread threads[] = {std::jthread(trade, 1), std::jthread(trade, 2),
                              std::jthread(trade, 3)};
    for (int i = 0; i < 5; ++i) {
      EXPECT_TRUE(zrtMemDebugReport(
          ZMEMDEBUG_REPORT_TEXT, [](zbytesview, ptr) { return true; }, nullptr));
    }
  }
  for (size_t* block : table) zrtFree(block);
  const zmemdebugsnapshot after = heapSnapshot();
  EXPECT_EQ(after.LiveBytes, before.LiveBytes);
  EXPECT_EQ(after.AllocCount - before.AllocCount, after.FreeCount - before.FreeCount);
  EXPECT_EQ(after.UseAfterFreeCount, before.UseAfterFreeCount);
  EXPECT_LE(after.QuarantineCount, 256u);
}

TEST(Heap, MemoryThatAnotherThreadFreesComesBack) {
  if (kSanitized) GTEST_SKIP();
  zrtMemStatsReset();
  zrtMemStatsEnable(true);
  for (int round = 0; round < 20; ++round) {
    std::vector<char*> blocks(4000);
    std::thread([&] {
      std::generate(blocks.begin(), blocks.end(), [] { return allocate(1000); });
    }).join();
    for (char* block : blocks) zrtFree(block);
  }
  zrtMemStatsEnable(false);
  zmemstats stats;
  zrtMemStatsGet(&stats);
  // The rounds ask for 80,000,000 bytes in all, 4,000,000 each. An eighth is 10,000,000, which is
  // enough only if blocks freed by this thread serve the threads of later rounds.
  EXPECT_LT(stats.BackingAllocBytes, stats.MallocBytes / 8);
}

TEST(Heap, MemoryOfThreadsThatRanAtOnceIsThereForOthers) {
  if (kSanitized) GTEST_SKIP();
  IN_FRESH_PROCESS({
    constexpr size_t kThreads = 8;
    constexpr size_t kBlocks = 2000;
    auto fill = [](std::vector<char*>& blocks) {
      std::generate(blocks.begin(), blocks.end(), [] { return allocate(1000); });
    };
    {
      std::barrier allFull(kThreads);
      std::vector<std::jthread> threads;
      for (size_t i = 0; i < kThreads; ++i) {
        threads.emplace_back([&] {
          std::vector<char*> blocks(kBlocks);
          fill(blocks);
          // No thread frees before all are full, so 16,000,000 bytes are in use at once. This
          // thread then asks for as much and may take less than a quarter of it anew.
          allFull.arrive_and_wait();
          for (char* block : blocks) zrtFree(block);
        });
      }
    }
    zrtMemStatsEnable(true);
    std::vector<char*> blocks(kThreads * kBlocks);
    fill(blocks);
    zmemstats stats;
    zrtMemStatsGet(&stats);
    EXPECT_LT(stats.BackingAllocBytes, stats.MallocBytes / 4);
  });
}

TEST(Heap, StatisticsCountRequestsAndBlocks) {
  zrtMemStatsReset();
  // Not counted, since the statistics are still off.
  zrtFree(allocate(1));
  zrtMemStatsEnable(true);
  // The thread is gone when the statistics are read, so its counts must outlive it.
  std::thread([] { zrtFree(zrtRealloc(allocate(10), 2000)); }).join();
  zrtFree(nullptr);
  zrtCalloc(SIZE_MAX, 2);
  zrtFree(zrtCalloc(3, 11));
  zrtMemStatsEnable(false);
  zmemstats stats;
  zrtMemStatsGet(&stats);
  using Counts = std::vector<uint64>;
  // The overflowing request counts as the largest number, and adding the 33 bytes of the other
  // must not wrap it. The three frees include the one of null.
  EXPECT_EQ((Counts{stats.MallocCalls, stats.MallocBytes, stats.ReallocBytes, stats.CallocBytes,
                    stats.FreeCalls}),
            (Counts{1, 10, 2000, UINT64_MAX, 3}));
  // The blocks have 10, 2000 and 33 bytes, together 2043. Two are pooled: 10 bytes fall in class 0
  // and 33 in class 2.
  EXPECT_EQ((Counts{stats.BlockAllocCalls, stats.BlockFreeBytes, stats.PooledAllocCalls,
                    stats.DirectAllocBytes, stats.ClassBytes[0], stats.ClassCalls[2]}),
            (Counts{3, 2043, 2, 2000, 10, 1}));
}

TEST(Heap, HostsAllocatorMayBeUnalignedAndMayFail) {
  IN_FRESH_PROCESS({
    bool exhausted = true;
    zallocator allocator{&exhausted,
                         [](ptr exhausted, size_t size) -> ptr {
                           // The offset of 3 breaks any alignment, and the memory is not cleared,
                           // so the heap has to provide both. `Free` takes the offset off again;
                           // without that function the allocator is refused.
                           return *static_cast<bool*>(exhausted)
                                      ? nullptr
                                      : static_cast<char*>(std::malloc(size + 3)) + 3;
                         },
                         [](ptr, ptr, size_t) -> ptr { return nullptr; }};
    EXPECT_FAILS(zrtSetAllocator(&allocator), ZERR_ARGUMENT);
    allocator.Free = [](ptr, ptr block) { std::free(static_cast<char*>(block) - 3); };
    ASSERT_TRUE(zrtSetAllocator(&allocator));
    for (size_t size : {10, 5000}) {
      // A failure must leave nothing behind that keeps the next allocation of the same size from
      // succeeding.
      exhausted = true;
      EXPECT_FAILS(allocate(size), ZERR_MEMORY);
      exhausted = false;
      Owned<char> block(static_cast<char*>(zrtCalloc(1, size)));
      EXPECT_TRUE(uintptr_t(block.get()) % 16 == 0 && block.get()[size - 1] == 0);
    }
    EXPECT_TRUE(zrtMemDebugReset());
    EXPECT_FAILS(zrtSetAllocator(&allocator), ZERR_STATE);
  });
}

}  // namespace
}  // namespace zrt::heap
