/*
 * Tests the slot map through its handles, first at random against a model of the live ones, then
 * on fixed sequences. The fixture gives each test a new map and destroys it afterwards. The fixed
 * sequences pin down the order of reuse, the retirement of a slot and which changes an iterator
 * survives.
 */
#include "zrt/slot_map.h"

#include <map>
#include <random>
#include <utility>
#include <vector>

#include "testing/memory_testing.h"

namespace zrt::data {
namespace {

// The destructor's body destroys the map before the members go, so noLeaks ends after the map has
// been freed.
class SlotMap : public testing::Test {
 protected:
  ~SlotMap() { zrtSlotMapDestroy(map); }

  test::ExpectNoLeaks noLeaks;
  zslotmap* map = zrtSlotMapCreate();
};

constexpr zslot handle(uint32 index, uint64 generation) { return generation << 32 | (index + 1); }

TEST_F(SlotMap, NoHandleEverMatchesAgain) {
  std::map<zslot, ptr> model;
  std::vector<zslot> issued;
  std::mt19937 random(1);
  for (size_t round = test::rounds(20'000, 1'000'000); round > 0; round--) {
    ptr value = reinterpret_cast<ptr>(round);
    issued.push_back(zrtSlotMapInsert(map, value));
    ASSERT_TRUE(model.emplace(issued.back(), value).second);
    // Picks one of the last 50 handles issued, which may have been removed already.
    zslot slot = issued[issued.size() - 1 - random() % std::min<size_t>(issued.size(), 50)];
    ASSERT_EQ(zrtSlotMapContains(map, slot), model.contains(slot));
    if (model.contains(slot)) {
      ASSERT_TRUE(zrtSlotMapRemove(map, slot, &value) && value == model.extract(slot).mapped());
      EXPECT_FAILS(zrtSlotMapGet(map, slot), ZERR_RANGE);
    }
    if (round % 200) continue;
    zslotmapiter iterator;
    zrtSlotMapIterBegin(map, &iterator);
    std::map<zslot, ptr> seen;
    while ((value = zrtSlotMapIterNext(&iterator, &slot))) seen[slot] = value;
    // Every 200 rounds the whole contents are compared. The model is emptied here and the map
    // right after.
    ASSERT_EQ(seen, std::exchange(model, {}));
    zrtSlotMapClear(map);
  }
}

TEST_F(SlotMap, ReusesSlotsInOrderUntilTheirGenerationsRunOut) {
  for (uint32 i : {0, 1, 2}) EXPECT_EQ(zrtSlotMapInsert(map, this), handle(i, 1));
  // With 8-byte pointers, the third 32-bit word of a slot is its generation. The removal below
  // wraps it to 0.
  reinterpret_cast<uint32*>(zrtArrayGet(&map->Storage, 1))[2] = UINT32_MAX;
  EXPECT_TRUE(zrtSlotMapRemove(map, handle(1, UINT32_MAX), nullptr));
  zrtSlotMapClear(map);
  // Slots 0 and 2 return in generation 2. Slot 1 is retired, so the third insert has to add slot
  // 3.
  for (zslot next : {handle(0, 2), handle(2, 2), handle(3, 1)}) {
    EXPECT_EQ(zrtSlotMapInsert(map, this), next);
  }
  // One handle lacks a generation, the other an index.
  for (zslot bad : {zslot{1}, zslot{1} << 32}) {
    EXPECT_TRUE(zrtSlotIndex(bad) == ZRT_SLOT_INDEX_INVALID && zrtSlotGeneration(bad) == 0);
  }
}

TEST_F(SlotMap, IteratorsOutliveOnlySet) {
  zslot slot = zrtSlotMapInsert(map, this);
  zslotmapiter iterator;
  zrtSlotMapIterBegin(map, &iterator);
  EXPECT_FAILS(zrtSlotMapSet(map, slot, nullptr), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtSlotMapSet(map, slot, map) && zrtSlotMapIterNext(&iterator, nullptr) == map);
  zrtSlotMapInsert(map, this);
  EXPECT_FAILS(zrtSlotMapIterNext(&iterator, nullptr), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::data
