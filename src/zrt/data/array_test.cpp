/*
 * Checks the array in three ways. Random operations are applied in step to an array and to a
 * std::vector as its model, and the two must agree after each round, for items aligned to 4 and to
 * 64 bytes. Another test grows an array of pointers while allocations fail, and the last makes
 * calls that must be refused with a given error.
 */
#include "zrt/data/array.h"

#include <random>
#include <vector>

#include "testing/memory_testing.h"

namespace zrt::data {
namespace {

using ArrayPtr = Handle<zarray, zrtArrayDestroy>;

// The difference can't overflow, as the numbers lie between 0 and 999. Reading an Item as an int
// works because number is its first member.
int compareInts(const void* left, const void* right) {
  return *static_cast<const int*>(left) - *static_cast<const int*>(right);
}

template <size_t kAlignment>
void runAgainstVector() {
  struct alignas(kAlignment) Item {
    int number;
    bool operator==(const Item&) const = default;
  };
  ArrayPtr owner(zrtArrayCreateAligned(sizeof(Item), kAlignment));
  zarray* array = owner.get();
  std::vector<Item> model;
  std::mt19937 random(kAlignment);
  for (size_t round = test::rounds(20'000, 1'000'000); round-- > 0;) {
    Item item{static_cast<int>(random() % 1000)};
    size_t size = model.size(), gap = random() % (size + 1);
    size_t index = size ? random() % size : 0, count = size ? 1 + random() % (size - index) : 0;
    // An empty array can only be inserted into, and one above 200 items is cut, which bounds the
    // size although case 1 can double it.
    switch (size == 0 ? 0 : size > 200 ? 2 : random() % 9) {
      case 0:
        ASSERT_TRUE(zrtArrayInsert(array, gap, &item, 1));
        model.insert(model.begin() + gap, item);
        break;
      case 1: {  // The array's own items, before, behind or around the gap.
        ASSERT_TRUE(zrtArrayInsert(array, gap, zrtArrayGet(array, index), count));
        // vector::insert doesn't accept iterators into the vector itself, so the model needs a
        // copy.
        std::vector<Item> copy(model.begin() + index, model.begin() + index + count);
        model.insert(model.begin() + gap, copy.begin(), copy.end());
        break;
      }
      case 2:
        ASSERT_TRUE(zrtArrayRemove(array, index, count) && zrtArrayTrim(array));
        model.erase(model.begin() + index, model.begin() + index + count);
        ASSERT_EQ(array->Capacity, model.size());
        break;
      case 3:
        ASSERT_TRUE(zrtArrayRemoveSwap(array, index));
        model[index] = model.back();
        model.pop_back();
        break;
      case 4:
        ASSERT_TRUE(zrtArrayPop(array, &item) && item == model.back());
        model.pop_back();
        break;
      case 5:
        // gap + 3 can shrink or grow the array; added items must be zero, like those of the model.
        ASSERT_TRUE(zrtArrayResize(array, gap + 3) && zrtArrayPush(array, &item));
        model.resize(gap + 3);
        model.push_back(item);
        break;
      case 6:
        ASSERT_TRUE(zrtArraySet(array, index, &item) && zrtArraySwap(array, index, 0));
        model[index] = item;
        std::swap(model[index], model[0]);
        break;
      case 7:
        ASSERT_TRUE(zrtArrayReverse(array));
        std::reverse(model.begin(), model.end());
        ASSERT_EQ(zrtArrayFindBy(array, &model[index], compareInts),
                  size_t(std::find(model.begin(), model.end(), model[index]) - model.begin()));
        break;
      case 8:
        ASSERT_TRUE(zrtArraySort(array, compareInts));
        std::sort(model.begin(), model.end(), [](Item& a, Item& b) { return a.number < b.number; });
        // Equal numbers may be found at any of their places, so the values are compared and not
        // the indexes. at() throws if nothing was found.
        ASSERT_TRUE(model.at(zrtArrayBSearch(array, &model[index], compareInts)) == model[index]);
    }
    auto* items = reinterpret_cast<Item*>(array->Data);
    ASSERT_TRUE(isAligned(items, kAlignment));
    ASSERT_TRUE(std::equal(model.begin(), model.end(), items, items + array->Count));
  }
}

TEST(Array, AgreesWithAVector) {
  test::ExpectNoLeaks noLeaks;
  runAgainstVector<4>();
  runAgainstVector<64>();
}

TEST(Array, GrowsByItsRuleAndKeepsItsItemsWhenItCannot) {
  test::failEachAllocation([] {
    ArrayPtr array(zrtPtrArrayCreate());
    if (!array) return false;
    for (size_t capacity : {8, 20, 38, 65, 105}) {
      size_t count = array->Count;
      // The array is empty in the first round and full in the later ones, so each push must
      // allocate. The pushed pointer is the array itself, which isn't null, so the check below can
      // tell whether item 0 survived.
      if (!zrtPtrArrayPush(array.get(), array.get())) {
        EXPECT_TRUE(array->Count == count && (count == 0 || zrtPtrArrayGet(array.get(), 0)));
        return false;
      }
      EXPECT_TRUE(array->Capacity == capacity && zrtPtrArrayResize(array.get(), capacity));
    }
    // Item 0 is the first pushed pointer, and the first resize filled places 1 to 7 with null.
    EXPECT_EQ(zrtPtrArrayFind(array.get(), nullptr), 1u);
    return true;
  });
}

TEST(Array, RefusesMisuse) {
  zarray array;
  int item = 1;
  EXPECT_FAILS(zrtArrayInitAligned(&array, 24, 16), ZERR_ARGUMENT);
  ASSERT_TRUE(zrtArrayInit(&array, sizeof item));
  EXPECT_FAILS(zrtArrayPop(&array, nullptr), ZERR_RANGE);
  ASSERT_TRUE(zrtArrayResize(&array, 2) && zrtArrayAppend(&array, nullptr, 0));

  EXPECT_FAILS(zrtArrayPush(&array, array.Data + 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtArrayAppend(&array, array.Data, 3), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtArrayPop(&array, array.Data), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtArrayAdd(&array, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtArrayRemove(&array, 0, 0), ZERR_RANGE);
  EXPECT_FAILS(zrtArrayRemove(&array, 1, SIZE_MAX), ZERR_RANGE);
  EXPECT_FAILS(zrtArrayInsert(&array, 3, &item, 1), ZERR_RANGE);
  // Here the count 2 + SIZE_MAX overflows; in the next call the count fits, but its size in bytes
  // doesn't.
  EXPECT_FAILS(zrtArrayAdd(&array, SIZE_MAX), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtArrayReserve(&array, SIZE_MAX / 2), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtPtrArrayPush(&array, &item), ZERR_STATE);
  EXPECT_EQ(array.Count, 2u);

  zrtArrayUnit(&array);
  // zrtArrayUnit has zeroed the record, and an ItemSize of 0 makes it unsound.
  EXPECT_FAILS(zrtArrayPush(&array, &item), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::data
