/*
 * Tests pages, fixed-size pools and pools of variable-size blocks through their public calls and a
 * few record fields. `refusal` turns a pool error into its operation and code, so one comparison
 * checks both. The early tests follow a few slots by hand, a later one compares random calls with
 * a map of the blocks that should be live, and the last runs under `failEachAllocation`. Steps
 * within a test build on the slots that earlier ones leave, so their order matters.
 */
#include "zrt/pool.h"

#include <cstring>
#include <map>
#include <random>

#include "testing/memory_testing.h"
#include "zrt/core/record.h"

namespace zrt {
namespace {

// "operation code" of the error that a call has failed with.
std::string refusal(bool succeeded) {
  ErrorPtr error(zrtTakeError());
  // An error outside the pool domain counts as none too, so tests check those with EXPECT_FAILS.
  if (succeeded || !zrtErrorFind(error.get(), "zrt.pool", zrtErrorCode(error.get()))) return "none";
  return zrtErrorOperation(error.get()) + (" " + std::to_string(zrtErrorCode(error.get())));
}

TEST(PoolPage, ReusesSlotsAndRefusesBadPointers) {
  test::ExpectNoLeaks noLeaks;
  zpoolpage* page = zrtPoolPageCreateLayout(24, 64, 3);
  bytes slots[3];
  for (bytes& slot : slots) slot = static_cast<bytes>(zrtPoolPageCalloc(page));
  // 24 bytes round up to a stride of 64, so slot 2 starts at 128.
  EXPECT_TRUE(isAligned(slots[0], 64) && slots[2] == slots[0] + 128);
  EXPECT_FAILS(zrtPoolPageAlloc(page), ZERR_AGAIN, "memory pool page is full.");

  // Byte 65 of the slots lies inside slot 1 but doesn't start it.
  EXPECT_EQ(refusal(zrtPoolPageFree(page, slots[1] + 1)), "page.free 1");
  EXPECT_TRUE(zrtPoolPageFree(page, slots[1]));
  EXPECT_EQ(refusal(zrtPoolPageFree(page, slots[1])), "page.free 2");
  EXPECT_EQ(refusal(zrtPoolPageMark(page, slots[1])), "page.mark 1");
  EXPECT_EQ(refusal(zrtPoolPageFreeAt(page, 3)), "page.free_at 6");
  EXPECT_EQ(zrtPoolPageGet(page, 1), nullptr);
  EXPECT_EQ(zrtPoolPageAlloc(page), slots[1]);

  size_t index;
  EXPECT_TRUE(zrtPoolPageIndex(page, slots[2], &index) && index == 2);
  EXPECT_TRUE(zrtPoolPageMark(page, slots[2]));
  // Slots 0 and 1 go. The sweep also drops the mark of slot 2, so the next call finds nothing
  // marked.
  EXPECT_EQ(zrtPoolPageSweep(page), 2u);
  EXPECT_EQ(zrtPoolPageFreeMarked(page), 0u);
  EXPECT_TRUE(zrtPoolPageFreeAt(page, 2));
  // Freeing slot 2 has emptied the page, so it starts again at slot 0 instead of reusing slot 2.
  EXPECT_EQ(zrtPoolPageAlloc(page), slots[0]);
  zrtPoolPageDestroy(page);
}

TEST(Pool, ChecksItsLayout) {
  zpool pool;
  EXPECT_EQ(refusal(zrtPoolInit(&pool, 0)), "pool.init 5");
  EXPECT_EQ(refusal(zrtPoolInitAligned(&pool, 8, 24)), "pool.init 4");
  EXPECT_EQ(refusal(zrtPoolInitLayout(&pool, 8, 8, 0)), "pool.init 8");
  EXPECT_EQ(refusal(zrtPoolPageCreateLayout(8, 8, 257)), "page.init 8");
  EXPECT_FAILS(zrtPoolInit(&pool, SIZE_MAX), ZERR_RANGE);
  // The failed init has left the record cleared, and so not ready.
  EXPECT_FAILS(zrtPoolAlloc(&pool), ZERR_ARGUMENT);
  for (auto [size, capacity] : {std::pair{24, 256u}, {1000, 65u}, {100000, 1u}}) {
    EXPECT_TRUE(zrtPoolInit(&pool, size) && pool.PageCapacity == capacity) << size;
  }
}

TEST(Pool, KeepsAsManyEmptyPagesAsItIsTold) {
  test::ExpectNoLeaks noLeaks;
  zpool* pool = zrtPoolCreateLayout(3, 1, 2);
  for (size_t keep : {1, 3}) {
    zrtPoolSetRetain(pool, keep);
    ptr objects[10];
    // Two objects to a page make five pages, of which the releases leave `keep`.
    for (ptr& object : objects) object = zrtPoolCalloc(pool);
    for (ptr object : objects) EXPECT_TRUE(zrtPoolFree(pool, object));
    zpoolinfo info;
    zrtPoolGet(pool, &info);
    EXPECT_TRUE(info.PageCount == keep && info.EmptyPages == keep && info.PeakCount == 10);
  }
  EXPECT_EQ(zrtPoolTrim(pool, 0), 3u);
  EXPECT_EQ(refusal(zrtPoolFree(pool, pool)), "pool.free 1");
  zrtPoolDestroy(pool);
}

TEST(Pool, AVisitorMayMarkAndNothingElse) {
  test::ExpectNoLeaks noLeaks;
  zpool* pool = zrtPoolCreateLayout(8, 8, 4);
  for (int i = 0; i < 10; i++) zrtPoolAlloc(pool);
  zpoolvisitor markEven = [](ptr object, size_t index, ptr data) {
    auto* pool = static_cast<zpool*>(data);
    EXPECT_EQ(refusal(zrtPoolAlloc(pool)), "pool.alloc 7");
    EXPECT_EQ(refusal(zrtPoolPageReset(pool->Pages)), "page.reset 7");
    zrtPoolDestroy(pool);
    // `zrtPoolDestroy` returns nothing, so `false` makes `refusal` report the error that it left.
    EXPECT_EQ(refusal(false), "pool.destroy 7");
    // Odd indexes go on unmarked, and even ones go on if marking succeeds. So 5 of the 10 objects
    // are marked, and the sweep frees the other 5.
    return index % 2 || zrtPoolMark(pool, object);
  };
  EXPECT_EQ(zrtPoolVisit(pool, markEven, pool), 10u);
  EXPECT_EQ(zrtPoolSweep(pool), 5u);
  EXPECT_EQ(zrtPoolFreeMarked(pool), 0u);
  EXPECT_EQ(zrtPoolReset(pool), 5u);
  zrtPoolDestroy(pool);
}

TEST(MemPool, SortsBlocksIntoClassesAndMovesThemOnlyToGrow) {
  test::ExpectNoLeaks noLeaks;
  zmempool* pool = zrtMemPoolCreate(1000);
  for (auto [size, usable] : {std::pair{0, 16u}, {17, 32u}, {1000, 1008u}, {1001, 1001u}}) {
    EXPECT_EQ(zrtMemPoolSize(pool, zrtMemPoolAlloc(pool, size)), usable);
  }
  ptr small = zrtMemPoolAlloc(pool, 10), large = zrtMemPoolAlloc(pool, 5000);
  EXPECT_EQ(zrtMemPoolRealloc(pool, small, 16), small);
  EXPECT_EQ(zrtMemPoolRealloc(pool, large, 100), large);
  EXPECT_NE(zrtMemPoolRealloc(pool, small, 17), small);
  // Code 2 needs another live slot on the page, since a page without one resets NextIndex and
  // would answer 1. The loop above leaves its blocks allocated.
  EXPECT_EQ(refusal(zrtMemPoolFree(pool, small)), "page.free 2");
  EXPECT_EQ(refusal(zrtMemPoolRealloc(pool, small, 8)), "memory.realloc 1");
  EXPECT_EQ(zrtMemPoolRealloc(pool, large, 0), nullptr);
  EXPECT_EQ(refusal(zrtMemPoolFree(pool, large)), "memory.free 1");
  EXPECT_EQ(refusal(zrtMemPoolAllocAligned(pool, 1, 3)), "memory.alloc_aligned 4");
  EXPECT_FAILS(zrtMemPoolAllocAligned(pool, SIZE_MAX, 64), ZERR_RANGE);
  zrtMemPoolDestroy(pool);
}

TEST(MemPool, AgreesWithAModel) {
  test::ExpectNoLeaks noLeaks;
  struct Block {
    size_t size, alignment;
    uint8 fill;
    bool marked;
  };
  std::map<ptr, Block> model;
  std::mt19937 random(1);
  zmempool* pool = zrtMemPoolCreate(64);
  auto keep = [&](ptr block, size_t alignment) {
    // Keeps the usable size, which can exceed the size asked for, and fills all of it below.
    // `emplace` fails if the pool hands out an address that is still live.
    Block kept{zrtMemPoolSize(pool, block), alignment, static_cast<uint8>(random())};
    ASSERT_TRUE(isAligned(block, alignment) && model.emplace(block, kept).second);
    std::memset(block, kept.fill, kept.size);
  };
  for (size_t round = test::rounds(12, 400); round-- > 0;) {
    for (int i = 0; i < 3000; i++) {
      size_t alignment = 1 << random() % 7;
      keep(zrtMemPoolAllocAligned(pool, random() % 80, alignment), alignment);
    }
    // Walks a copy, because the body erases and adds entries.
    for (auto [block, was] : std::map(model)) {
      ASSERT_EQ(static_cast<bytes>(block)[was.size - 1], was.fill);
      if (random() % 4 == 0 || (round % 3 == 0 && was.size == 32)) {
        ASSERT_TRUE(zrtMemPoolFree(pool, block) && model.erase(block));
        ASSERT_FALSE(zrtMemPoolOwns(pool, block));
      } else if (random() % 8 == 0) {
        ptr moved = zrtMemPoolRealloc(pool, block, was.size + 9);
        ASSERT_EQ(static_cast<bytes>(moved)[was.size - 1], was.fill);
        // Comes before `keep`, whose `emplace` would fail if the block had stayed at its address.
        model.erase(block);
        keep(moved, was.alignment);
      } else if (random() % 2) {
        model[block].marked = zrtMemPoolMark(pool, block);
      }
    }
    bool sweep = round % 2;
    // An odd round frees the unmarked blocks and an even one the marked, so the model drops the
    // entries whose mark differs from `sweep`.
    ASSERT_EQ(sweep ? zrtMemPoolSweep(pool) : zrtMemPoolFreeMarked(pool),
              std::erase_if(model, [&](auto& entry) { return entry.second.marked != sweep; }));
    zrtMemPoolTrim(pool, 0);

    std::map<ptr, size_t> visited;
    zmempoolvisitor note = [](ptr block, size_t size, size_t, ptr sizes) {
      // A block seen twice makes `emplace` fail, which ends the visit early.
      return static_cast<decltype(visited)*>(sizes)->emplace(block, size).second;
    };
    ASSERT_EQ(zrtMemPoolVisit(pool, note, &visited), model.size());
    size_t liveBytes = 0;
    for (auto& [block, is] : model) {
      ASSERT_EQ(visited[block], is.size);
      liveBytes += is.size;
      is.marked = false;
    }
    ASSERT_TRUE(pool->LiveBytes == liveBytes && pool->AllocCount - pool->FreeCount == model.size());
  }
  EXPECT_EQ(zrtMemPoolReset(pool), model.size());
  zrtMemPoolDestroy(pool);
}

TEST(MemPool, SurvivesFailedAllocations) {
  test::failEachAllocation([] {
    Handle<zmempool, zrtMemPoolDestroy> pool(zrtMemPoolCreate(0));
    for (size_t size = 16; pool && size < 2000; size += 48) {
      // Gives up at the first failed allocation, and the Handle still releases the pool.
      if (!zrtMemPoolCalloc(pool.get(), 1, size)) return false;
    }
    return pool != nullptr;
  });
}

}  // namespace
}  // namespace zrt
