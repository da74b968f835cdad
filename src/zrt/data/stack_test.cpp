/*
 * Runs random pushes and pops on a growing, a fixed and a block stack, each next to a vector that
 * says what must come out. The tests after that take up what one kind promises by itself: where a
 * fixed stack's items lie in its buffer, how a stored null differs from an empty stack, and what a
 * block stack keeps when memory runs out. Failures are checked by their error code too.
 */
#include "zrt/stack.h"

#include <random>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/core/record.h"

namespace zrt::data {
namespace {

// The stack must come empty, with items of eight bytes. `get` counts from the bottom and `peek`
// from the top, so with five items index 1 must give model[1] and model[3].
void runAgainstVector(auto* stack, auto push, auto pop, auto get, auto peek, auto destroy) {
  auto read = [](ptr item) { return *static_cast<int64*>(item); };
  std::vector<int64> model;
  std::mt19937 random(1);
  for (size_t round = test::rounds(5'000, 1'000'000); round-- > 0;) {
    int64 item = round;
    size_t size = model.size(), index = size ? random() % size : 0;
    if (size > 0) {
      ASSERT_EQ(read(get(stack, index)), model[index]);
      ASSERT_EQ(read(peek(stack, index)), model[size - 1 - index]);
    }
    // At 100 items the next move is a pop, so the push after the loop still fits a fixed stack of
    // 101.
    if (size == 100 || (size > 0 && random() % 2)) {
      ASSERT_TRUE(pop(stack, &item) && item == model.back());
      model.pop_back();
    } else {
      // The source may be an item of the stack itself, so a push that moves the storage must still
      // deliver the old value.
      bool own = size > 0 && round % 2;
      ASSERT_TRUE(push(stack, own ? get(stack, index) : &item));
      model.push_back(own ? model[index] : item);
    }
  }
  EXPECT_FAILS(peek(stack, model.size()), ZERR_RANGE);
  EXPECT_FAILS(push(stack, nullptr), ZERR_ARGUMENT);
  // Makes sure that get(stack, 0) below exists even if the loop ended empty.
  EXPECT_TRUE(push(stack, &random));
  EXPECT_FAILS(pop(stack, get(stack, 0)), ZERR_ARGUMENT);
  destroy(stack);
}

TEST(Stack, EveryKindAgreesWithAVector) {
  test::ExpectNoLeaks noLeaks;
  runAgainstVector(zrtStackCreate(8), zrtStackPush, zrtStackPop, zrtStackGet, zrtStackPeek,
                   zrtStackDestroy);
  runAgainstVector(zrtFixedStackCreate(101, 8), zrtFixedStackPush, zrtFixedStackPop,
                   zrtFixedStackGet, zrtFixedStackPeek, zrtFixedStackDestroy);
  runAgainstVector(zrtBlockStackCreateLayout(8, 8, 3), zrtBlockStackPush, zrtBlockStackPop,
                   zrtBlockStackGet, zrtBlockStackPeek, zrtBlockStackDestroy);
}

TEST(Stack, AFixedOneStaysInsideItsBuffer) {
  char buffer[100] = {};
  zfixedstack stack;
  EXPECT_FAILS(zrtFixedStackInit(&stack, buffer, 100, 101), ZERR_ARGUMENT);
  // Four items of 24 bytes take 96 of the 100 bytes; the last four stay unused.
  ASSERT_TRUE(zrtFixedStackInit(&stack, buffer, 100, 24) && zrtFixedStackSpace(&stack) == 4);
  // The source is the very slot that this push would fill. Once the stack is full, the same call
  // reports ZERR_AGAIN instead.
  EXPECT_FAILS(zrtFixedStackPush(&stack, buffer), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtPtrFixedStackPush(&stack, buffer), ZERR_STATE);
  for (int i = 0; i < 4; i++) EXPECT_EQ(zrtFixedStackAdd(&stack), buffer + 24 * i);
  EXPECT_FAILS(zrtFixedStackPush(&stack, buffer), ZERR_AGAIN);
  EXPECT_FAILS(zrtFixedStackCreate(SIZE_MAX, 2), ZERR_RANGE);
}

TEST(Stack, APointerMayBeNull) {
  Handle<zptrstack, zrtPtrStackDestroy> stack(zrtPtrStackCreate());
  EXPECT_FAILS(zrtPtrStackTop(stack.get()), ZERR_RANGE);
  EXPECT_TRUE(zrtPtrStackPush(stack.get(), &stack) && zrtPtrStackPush(stack.get(), nullptr));
  // The top is null here as it was for the empty stack; the absent error tells the two apart.
  EXPECT_TRUE(!zrtPtrStackTop(stack.get()) && !zrtGetError());
  EXPECT_TRUE(zrtPtrStackPop(stack.get(), nullptr) && zrtPtrStackTop(stack.get()) == &stack);
}

TEST(Stack, BlocksComeAllOrNoneAndNeverMove) {
  // The expected alignment is the largest power of two that divides the size, up to 16: 100 is 4 *
  // 25, and 20000 is 32 * 625.
  for (auto [size, items, alignment] :
       {std::tuple{8, 256u, 8u}, {100, 163u, 4u}, {20000, 1u, 16u}}) {
    zblockstack stack;
    EXPECT_TRUE(zrtBlockStackInit(&stack, size) && stack.BlockItems == items &&
                stack.Alignment == alignment);
  }
  test::failEachAllocation([] {
    Handle<zblockstack, zrtBlockStackDestroy> stack(zrtBlockStackCreateLayout(128, 128, 2));
    ptr bottom = stack ? zrtBlockStackAdd(stack.get()) : nullptr;
    if (!bottom) return false;
    bool reserved = zrtBlockStackReserve(stack.get(), 21);
    // One item is in use and 21 more are asked for, which takes ten new blocks of two. If one of
    // them can't be had, the capacity must be back at 2.
    EXPECT_EQ(stack->Capacity, reserved ? 22u : 2u);
    EXPECT_TRUE(zrtBlockStackTrim(stack.get()) && stack->Blocks.Count == 1);
    EXPECT_TRUE(zrtBlockStackTop(stack.get()) == bottom && isAligned(bottom, 128));
    return reserved;
  });
}

// A walk over the blocks for each output would take minutes.
TEST(Stack, BlocksAreEmptiedInLinearTimeButNotIntoThemselves) {
  using StackPtr = Handle<zblockstack, zrtBlockStackDestroy>;
  // With one item to a block, 300'000 pops past 150'000 blocks on average would be 45 billion
  // steps.
  StackPtr stack(zrtBlockStackCreateLayout(8, 8, 1)), other(zrtBlockStackCreate(8));
  for (int64 i = 0; i < 300'000; i++) zrtBlockStackPush(stack.get(), &i);
  EXPECT_FAILS(zrtBlockStackPop(stack.get(), zrtBlockStackGet(stack.get(), 777)), ZERR_ARGUMENT);
  while (stack->Count) ASSERT_TRUE(zrtBlockStackPop(stack.get(), zrtBlockStackAdd(other.get())));
  // At 256 items to a block, 777 is 3 * 256 + 9, so an address in the middle of a block must be
  // recognised too.
  EXPECT_FAILS(zrtBlockStackPop(other.get(), zrtBlockStackGet(other.get(), 777)), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt::data
