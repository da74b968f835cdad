/*
 * Checks the public set functions against plain lists, under failing allocations and under misuse.
 * Random steps build two sets and two ordered lists side by side, then each algebra result is read
 * back through an iterator and compared with the list computed for it. Later tests use sets that
 * own copies of texts, so that copying an item can fail too. New sets go straight into handles
 * that destroy them.
 */
#include "zrt/set.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/core/owned.h"

namespace zrt::data {
namespace {

using SetPtr = Handle<zset, zrtSetDestroy>;
using Numbers = std::vector<int>;

Numbers numbersOf(const zset* set) {
  Numbers numbers;
  zsetiter iterator;
  zrtSetIterBegin(set, &iterator);
  while (auto* item = zrtSetIterNext(&iterator)) numbers.push_back(*static_cast<const int*>(item));
  return numbers;
}
Numbers take(zset* set) { return numbersOf(SetPtr(set).get()); }

// Keeps the numbers that are in `in`, or with `present` false those that aren't. The count is
// compared with a bool, so `in` must not hold a number twice.
Numbers filter(Numbers numbers, bool present, const Numbers& in) {
  std::erase_if(numbers, [&](int n) { return std::count(in.begin(), in.end(), n) != present; });
  return numbers;
}

Numbers operator+(Numbers left, const Numbers& right) {
  left.insert(left.end(), right.begin(), right.end());
  return left;
}

TEST(Set, AgreesWithOrderedListsInEveryOperation) {
  test::ExpectNoLeaks noLeaks;
  std::mt19937 random(1);
  for (size_t round = test::rounds(500, 50'000); round-- > 0;) {
    SetPtr sets[2];
    Numbers models[2];
    for (int side : {0, 1}) {
      sets[side].reset(zrtSetCreateAligned(sizeof(int), round % 2 ? 4 : 64));
      zset* set = sets[side].get();
      Numbers& model = models[side];
      // Up to 79 steps draw from at most 40 numbers, so repeated adds and successful removals are
      // frequent.
      for (int steps = random() % 80, range = 1 + round % 40; steps > 0; steps--) {
        int item = random() % range, taken = -1;
        bool had = std::count(model.begin(), model.end(), item), added;
        ASSERT_EQ(zrtSetHas(set, &item), had);
        if (random() % 4) {
          ASSERT_TRUE(zrtSetGetOrAdd(set, &item, &added) && added != had);
          if (added) model.push_back(item);
        } else {
          // Odd steps remove and even ones take. For an absent item both must return false.
          ASSERT_EQ(steps % 2 ? zrtSetRemove(set, &item)
                              : zrtSetTake(set, &item, &taken) && taken == item,
                    had);
          std::erase(model, item);
        }
      }
    }
    int rightSide = round % 10 != 0;  // Now and then the same set is on both sides.
    zset *a = sets[0].get(), *b = sets[rightSide].get();
    Numbers left = models[0], right = models[rightSide], both = filter(left, true, right);
    Numbers leftOnly = filter(left, false, right), rightOnly = filter(right, false, left);
    ASSERT_EQ(take(zrtSetClone(a)), left);
    // Order counts too: the whole left set comes first, then what only the right one has.
    ASSERT_EQ(take(zrtSetUnion(a, b)), left + rightOnly);
    ASSERT_EQ(take(zrtSetIntersection(a, b)), both);
    ASSERT_EQ(take(zrtSetDifference(a, b)), leftOnly);
    ASSERT_EQ(take(zrtSetSymmetricDifference(a, b)), leftOnly + rightOnly);
    ASSERT_EQ(zrtSetIsSubset(a, b, false), leftOnly.empty());
    ASSERT_EQ(zrtSetIsSuperset(a, b, true), rightOnly.empty() && !leftOnly.empty());
    ASSERT_EQ(zrtSetEqual(a, b), leftOnly.empty() && rightOnly.empty());
    ASSERT_EQ(zrtSetIsDisjoint(a, b), both.empty());
    // Merging comes last because it changes `a`, which the checks above compare with `left`.
    ASSERT_TRUE(zrtSetMerge(a, b) && numbersOf(a) == left + rightOnly);
  }
}

// A set that owns copies of texts.
cstr textOf(const void* item) { return *static_cast<const cstr*>(item); }

// Returns whether the pointer just stored is non-null, which is how a failed copy reaches the set.
bool copyText(ptr target, const void* source, ptr) {
  *static_cast<ptr*>(target) = zrtMemDup(textOf(source), std::strlen(textOf(source)) + 1);
  return textOf(target);
}

SetPtr textSet(std::initializer_list<cstr> texts, zsetcopy copy = copyText) {
  SetPtr set(zrtSetCreate(sizeof(cstr)));
  // Only the first character is hashed, so "k", "ka" and "kb" collide and the comparison has to
  // tell them apart.
  zsethash hash = [](const void* item, ptr) -> uint64 { return *textOf(item); };
  zsetequal equal = [](const void* a, const void* b, ptr) { return !strcmp(textOf(a), textOf(b)); };
  zsetdrop drop = [](ptr item, ptr) { zrtFree(*static_cast<ptr*>(item)); };
  zrtSetSetKeyPolicy(set.get(), hash, equal, nullptr);
  zrtSetSetLifecycle(set.get(), copy, drop, nullptr);
  for (cstr text : texts) EXPECT_TRUE(zrtSetAdd(set.get(), &text));
  return set;
}

TEST(Set, AlgebraIsAllOrNothing) {
  test::ExpectNoLeaks noLeaks;
  SetPtr left = textSet({"a", "b", "c", "d", "e", "f", "g", "h", "i", "j", "k"});
  SetPtr right = textSet({"k", "ka", "kb", "l"});
  for (auto combine : {zrtSetUnion, zrtSetIntersection, zrtSetSymmetricDifference}) {
    test::failEachAllocation([&] { return !!SetPtr(combine(left.get(), right.get())); });
  }
  test::failEachAllocation([&] {
    SetPtr target(zrtSetClone(left.get()));
    if (!target) return false;
    bool merged = zrtSetMerge(target.get(), right.get());
    // Of 11 and 4 texts only "k" is shared, so a complete merge holds 11 + 3 = 14. A failed one
    // must leave the target equal to its model.
    EXPECT_TRUE(merged ? target->Count == 14 : zrtSetEqual(target.get(), left.get()));
    return merged;
  });
}

TEST(Set, RefusesMisuse) {
  test::ExpectNoLeaks noLeaks;
  cstr text = "word";
  // Stores another text than the one given. Both start with "w" and hash alike, so only a
  // comparison reveals the change.
  SetPtr altering = textSet({}, [](ptr target, const void*, ptr) {
    cstr other = "wrong";
    return copyText(target, &other, nullptr);
  });
  EXPECT_FAILS(zrtSetAdd(altering.get(), &text), ZERR_STATE);

  SetPtr set = textSet({"word"});
  // The two sets differ in their copy callback alone, which is enough to make them unlike.
  EXPECT_FAILS(zrtSetUnion(set.get(), altering.get()), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtSetHas(set.get(), set->Buckets), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtSetTake(set.get(), &text, const_cast<ptr>(zrtSetGet(set.get(), &text))),
               ZERR_ARGUMENT);

  zsetvisitor visitor = [](const void* item, ptr data) {
    auto* set = static_cast<zset*>(data);
    // During a visit the set can be compared and cloned, but not changed.
    EXPECT_TRUE(zrtSetEqual(set, SetPtr(zrtSetClone(set)).get()));
    EXPECT_FAILS(zrtSetRemove(set, item), ZERR_STATE);
    return true;
  };
  EXPECT_EQ(zrtSetVisit(set.get(), visitor, set.get()), 1u);

  zset local;
  zrtSetInit(&local, sizeof text);
  zset moved = local;
  // A record initialised in place is refused when used through a copy at another address.
  EXPECT_FAILS(zrtSetAdd(&moved, &text), ZERR_STATE);
  EXPECT_TRUE(zrtSetAdd(&local, &text));
  zrtSetDestroy(&local);  // Must not free the record.
}

}  // namespace
}  // namespace zrt::data
