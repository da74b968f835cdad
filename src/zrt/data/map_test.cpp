/*
 * Checks the map against a model made of a std::list for the order and a hash index for the
 * lookups, then tests its limits one at a time. The random run logs each dropped value through a
 * callback and compares the log with what the model says should have gone. Most other tests share
 * a fixture whose map is exactly full, so that the next new key has to make it grow; its drop
 * callback counts, which shows when a value was released without cause.
 */
#include "zrt/map.h"

#include <list>
#include <random>
#include <thread>
#include <unordered_map>

#include "testing/memory_testing.h"
#include "zrt/core/error.h"
#include "zrt/core/record.h"
#include "zrt/core/view.h"

namespace zrt::data {
namespace {

using MapPtr = Handle<zmap, zrtMapDestroy>;
using Entries = std::list<std::pair<std::string, int>>;

zbytesview key(std::string_view text) { return bytesView(text); }
int& number(ptr slot) { return *static_cast<int*>(slot); }

bool noteEntry(zbytesview key, ptr slot, ptr entries) {
  // Each stored key must have a zero byte behind it, which its size does not count.
  EXPECT_EQ(key.Data[key.Size], 0);
  static_cast<Entries*>(entries)->emplace_back(asText(key), number(slot));
  return true;
}
void noteDrop(zbytesview key, ptr slot, ptr entries) { noteEntry(key, slot, entries); }

// Takes the map by value because it destroys it at the end, to see the remaining values dropped.
void runAgainstModel(MapPtr owner) {
  zmap* map = owner.get();
  Entries model, dropped;
  // Iterators of a std::list stay valid while other elements come and go, so the index can hold
  // them.
  std::unordered_map<std::string, Entries::iterator> index;
  zrtMapSetDrop(map, noteDrop, &dropped);
  std::mt19937 random(1);
  for (size_t round = test::rounds(30'000, 1'000'000); round-- > 0;) {
    size_t id = random() % 400;
    // Id 0 gives the empty key; id 59 gives 29 letters and "59". Lengths run from 2 to 32 apart
    // from the empty key, so hashing by size yields at most 32 values for 400 keys.
    std::string name = id ? std::string(id % 30, 'k') + std::to_string(id) : "";
    bool had = index.contains(name);
    // What this round should drop: the old value if the key is present, otherwise nothing.
    Entries before = had ? Entries{*index[name]} : Entries{};
    ptr slot = zrtMapGet(map, key(name));
    ASSERT_TRUE(had ? isAligned(slot, map->Alignment) && number(slot) == index[name]->second
                    : !slot);

    int value = round;
    if (int choice = random() % 4; choice < 2) {
      ASSERT_TRUE(zrtMapSet(map, key(name), &value));
      // A new key goes to the end, while a replaced value keeps its place, as the map is expected
      // to do.
      if (!had) index[name] = model.emplace(model.end(), name, 0);
      index[name]->second = value;
    } else {
      ASSERT_EQ(choice == 2 ? zrtMapRemove(map, key(name)) : zrtMapTake(map, key(name), &value),
                had);
      // Taking does not drop, so the taken value is logged by hand and one comparison serves every
      // choice.
      if (choice == 3 && had) dropped.emplace_back(name, value);
      if (had) model.erase(index.extract(name).mapped());
    }
    ASSERT_EQ(std::exchange(dropped, {}), before);

    if (round % 1000 != 1) continue;
    // Neither call may disturb the order or the contents, which both walks then check.
    ASSERT_TRUE(random() % 2 ? zrtMapTrim(map) : zrtMapReserve(map, 2000));
    Entries forwards, backwards;
    ASSERT_EQ(zrtMapVisit(map, noteEntry, &forwards), zrtMapCount(map));
    zmapiter iterator;
    zrtMapIterRBegin(map, &iterator);
    for (zbytesview name; ptr slot = zrtMapIterNext(&iterator, &name);) {
      backwards.emplace_front(asText(name), number(slot));
    }
    ASSERT_TRUE(forwards == model && backwards == model);
  }
  // Destroying the map drops what is left, in the order of insertion.
  owner.reset();
  EXPECT_EQ(dropped, model);
}

TEST(Map, AgreesWithAModel) {
  test::ExpectNoLeaks noLeaks;
  runAgainstModel(MapPtr(zrtMapCreate(sizeof(int))));

  // Here every key of the same length collides, so finding the right one rests on the equality
  // callback.
  MapPtr colliding(zrtMapCreateAligned(sizeof(int), 128));
  zmaphash bySize = [](zbytesview key, ptr) -> uint64 { return key.Size; };
  zmapequal equal = [](zbytesview a, zbytesview b, ptr) { return asText(a) == asText(b); };
  ASSERT_TRUE(zrtMapSetKeyPolicy(colliding.get(), bySize, equal, nullptr));
  runAgainstModel(std::move(colliding));
}

// Twelve one-letter keys fill a capacity of 12. Each holds the fixture's address, so tests can
// compare a stored pointer with this.
class FullMap : public testing::Test {
 protected:
  FullMap() {
    zrtMapInit(&map, sizeof(ptr));
    zrtMapSetDrop(
        &map, [](zbytesview, ptr, ptr drops) { number(drops)++; }, &drops);
    for (const char& name : std::string_view("abcdefghijkl")) {
      zrtMapSetPtr(&map, key({&name, 1}), this);
    }
  }
  ~FullMap() { zrtMapUnit(&map); }

  // Declared first, so it exists before the constructor's body allocates and is destroyed after
  // the destructor's body has released the map.
  test::ExpectNoLeaks noLeaks;
  zmap map;
  int drops = 0;
};

TEST_F(FullMap, GrowsOnlyForAnInsertionThatSucceeds) {
  uint64 version = map.Version;
  // Refuses after the entry has been built, so the test shows that an abandoned entry changes
  // neither capacity, version nor drops.
  zmapinit refuse = [](zbytesview, ptr, ptr) -> bool { return fail(ZERR_IO); };
  bool added = true;
  EXPECT_FAILS(zrtMapGetOrInit(&map, key("new"), refuse, nullptr, &added), ZERR_IO);
  EXPECT_TRUE(!added && zrtMapCapacity(&map) == 12 && map.Version == version && drops == 0);

  test::failEachAllocation([&] {
    // A failed allocation must leave the capacity at 12; a success doubles it to 24. Removing the
    // key and trimming then undo the growth.
    bool stored = zrtMapGetOrAdd(&map, key("new"), &added);
    EXPECT_TRUE(added == stored && zrtMapCapacity(&map) == (stored ? 24 : 12));
    return stored && zrtMapRemove(&map, key("new")) && zrtMapTrim(&map);
  });
  EXPECT_FAILS(zrtMapReserve(&map, SIZE_MAX), ZERR_RANGE);
}

TEST_F(FullMap, NeverDropsOrOverwritesAValueThatStays) {
  auto* slot = static_cast<ptr*>(zrtMapGet(&map, key("a")));
  // The first call passes the slot itself, the second an equal pointer; neither may drop the
  // value.
  EXPECT_TRUE(zrtMapSet(&map, key("a"), slot) && zrtMapSetPtr(&map, key("a"), this));
  // One pointer before the slot is still inside the entry, so it is refused too.
  EXPECT_FAILS(zrtMapSet(&map, key("a"), slot - 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtMapSet(&map, key("new"), map.Buckets), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtMapTake(&map, key("b"), slot), ZERR_ARGUMENT);
  // The output is the live slot of "a". The last check finds this still in it, so the refusal came
  // before the output was cleared.
  EXPECT_FAILS(zrtMapTakePtr(&map, key("b"), slot), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtMapHas(&map, {nullptr, 1}), ZERR_ARGUMENT);
  EXPECT_TRUE(drops == 0 && map.Count == 12 && *slot == this);
}

TEST_F(FullMap, IteratorsEndWhenTheKeysChange) {
  // Starts at the top of the range so that the removal wraps the version, which has to end at 1
  // and not 0.
  map.Version = UINT64_MAX;
  zmapiter iterator;
  zrtMapIterBegin(&map, &iterator);
  // Replacing a value and reserving room keep the set of keys, so the iterator goes on.
  EXPECT_TRUE(zrtMapSetPtr(&map, key("a"), nullptr) && zrtMapReserve(&map, 100));
  EXPECT_TRUE(zrtMapIterNext(&iterator, nullptr));
  zrtMapRemove(&map, key("b"));
  EXPECT_FAILS(zrtMapIterNext(&iterator, nullptr), ZERR_STATE);
  // The error comes once; after that the iterator has ended and returns null quietly.
  EXPECT_TRUE(!zrtMapIterNext(&iterator, nullptr) && !zrtGetError() && map.Version == 1);
}

TEST_F(FullMap, CallbacksCannotPullItAwayUnderThemselves) {
  zmapvisitor visitor = [](zbytesview name, ptr slot, ptr data) {
    auto* map = static_cast<zmap*>(data);
    // Lookups are allowed during a visit, while removing and destroying are refused.
    EXPECT_EQ(zrtMapGet(map, name), slot);
    EXPECT_FAILS(zrtMapRemove(map, name), ZERR_STATE);
    zrtMapDestroy(map);
    EXPECT_ERROR(ZERR_STATE);
    return asText(name) != "c";
  };
  EXPECT_EQ(zrtMapVisit(&map, visitor, &map), 3u);

  zmapdrop drop = [](zbytesview, ptr, ptr map) {
    // A drop callback may not even read the count.
    EXPECT_FAILS(zrtMapCount(static_cast<zmap*>(map)), ZERR_STATE);
  };
  EXPECT_FAILS(zrtMapSetDrop(&map, drop, &map), ZERR_STATE);
  zrtMapClear(&map);
  // The clear used the old callback twelve times. The new one runs when the fixture releases the
  // map, on the value stored under the empty key.
  EXPECT_TRUE(drops == 12 && zrtMapSetDrop(&map, drop, &map) && zrtMapSetPtr(&map, {}, this));
}

TEST_F(FullMap, ThreadsMayReadItTogether) {
  auto read = [&] {
    for (int i = 0; i < 20'000; i++) ASSERT_EQ(zrtMapGetPtr(&map, key("c")), this);
  };
  // The thread joins when it goes out of scope, before the fixture releases the map.
  std::jthread other(read);
  read();
}

TEST(Map, RefusesOnlyItsOwnEntriesAsOutputs) {
  for (auto [size, alignment] : {std::pair{8, 8}, {8, 256}, {5000, 16}}) {
    MapPtr map(zrtMapCreateAligned(size, alignment)), other(zrtMapCreateAligned(size, alignment));
    auto* slot = static_cast<char*>(zrtMapGetOrAdd(map.get(), key("a"), nullptr));
    zrtMapGetOrAdd(map.get(), key("b"), nullptr);
    // Just the first byte of the output touches the end of the value of "a", which is enough for a
    // refusal.
    EXPECT_FAILS(zrtMapTake(map.get(), key("b"), slot + size - 1), ZERR_ARGUMENT);
    // A slot of another map is ordinary memory to this one.
    EXPECT_TRUE(zrtMapTake(map.get(), key("b"), zrtMapGetOrAdd(other.get(), key("a"), nullptr)));
  }
}

// A walk over the entries for each output would take minutes.
TEST(Map, IsEmptiedByTakingInLinearTime) {
  MapPtr map(zrtMapCreate(sizeof(int)));
  constexpr int kCount = 200'000;
  for (int i = 0; i < kCount; i++) zrtMapSet(map.get(), key(std::to_string(i)), &i);
  Owned<int> values(static_cast<int*>(zrtCalloc(kCount, sizeof(int))));
  for (int i = 0; i < kCount; i++) {
    int* value = values.get() + i;
    ASSERT_TRUE(zrtMapTake(map.get(), key(std::to_string(i)), value) && *value == i);
  }
}

// A report of leaks that named the same place for every kind of record would be of no help.
TEST(Map, HasItsOwnSiteInTheMemoryDebugger) {
  MapPtr map(zrtMapCreate(8));
  std::pair<ptr, std::string> wanted(map.get(), "");
  auto noteSite = [](const zmemdebugallocation* block, ptr data) {
    auto& [record, file] = *static_cast<decltype(wanted)*>(data);
    // Picks out the block that is the map record itself and keeps the file noted for it.
    if (block->Address == record) file = block->File;
    return true;
  };
  zrtMemDebugVisitLive(noteSite, &wanted);
  EXPECT_TRUE(wanted.second.ends_with("/map.cpp")) << wanted.second;
}

}  // namespace
}  // namespace zrt::data
