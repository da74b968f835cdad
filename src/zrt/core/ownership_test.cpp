/*
 * Exercises counts and scopes first on one thread, where each refusal can be provoked exactly, and
 * then under contention. The last test lets several mutators race a freezing thread and relies on
 * a shared counter that is nonzero only inside a mutation.
 */
#include "zrt/core/ownership.h"

#include <thread>
#include <vector>

#include "testing/test.h"

namespace zrt {
namespace {

TEST(Ownership, CountsRefuseTheDeadAndTheImmortal) {
  const struct {
    // INT32_MAX - 1 is the highest count that can still grow, and growing makes it immortal.
    int32 count, retained, released;
  } kCases[] = {{1, 2, 0}, {0, -1, -1}, {-5, -1, -1}, {INT32_MAX - 1, INT32_MAX, INT32_MAX - 2}};
  for (auto [count, retained, released] : kCases) {
    int32 up = count, down = count;
    EXPECT_EQ(zrtRefRetain(&up), retained);
    EXPECT_EQ(zrtRefReleaseScoped(&down), released);
  }
  int32 immortal = INT32_MAX;
  EXPECT_EQ(zrtRefRetainScoped(&immortal), nullptr);
  EXPECT_EQ(immortal, INT32_MAX);
}

TEST(Ownership, ScopesEndOnceInOrderAndWhereTheyBegan) {
  zrtownershipscope mutation{}, freeze{};
  ASSERT_TRUE(zrtOwnershipMutationBegin(&mutation));
  EXPECT_FAILS(zrtOwnershipMutationBegin(&mutation), ZERR_STATE);
  // Losing to a running mutation is no misuse, so no error is set.
  EXPECT_FAILS(zrtOwnershipFreezeTryBegin(&freeze), ZERR_NONE);
  zrtownershipscope copy = mutation;
  // The copy's Self still points to the original, which gives it away.
  EXPECT_FAILS(zrtOwnershipScopeEnd(&copy), ZERR_STATE);
  std::thread([&] { EXPECT_FAILS(zrtOwnershipScopeEnd(&mutation), ZERR_STATE); }).join();
  EXPECT_TRUE(zrtOwnershipScopeEnd(&mutation));
  EXPECT_FAILS(zrtOwnershipScopeEnd(&mutation), ZERR_STATE);

  ASSERT_TRUE(zrtOwnershipFreezeTryBegin(&freeze) && zrtOwnershipMutationBegin(&mutation));
  EXPECT_EQ(mutation.Parent, &freeze);
  // The freeze can't end before the mutation nested in it.
  EXPECT_FAILS(zrtOwnershipScopeEnd(&freeze), ZERR_STATE);
  EXPECT_TRUE(zrtOwnershipScopeEnd(&mutation) && zrtOwnershipScopeEnd(&freeze));
}

TEST(Ownership, FreezeSeesNoMutationHalfDone) {
  std::atomic<int> inside = 0;
  // Declared after `inside`, so these threads are stopped and joined before the counter goes away.
  std::vector<std::jthread> mutators;
  for (int i = 0; i < 3; ++i) {
    mutators.emplace_back([&](std::stop_token stop) {
      for (; !stop.stop_requested(); std::this_thread::yield()) {
        MutationScope scope;
        ++inside;
        --inside;
      }
    });
  }
  for (size_t frozen = 0; frozen < test::rounds(20000, 1000000);) {
    zrtownershipscope freeze{};
    // Failed attempts aren't counted, so the loop runs until enough freezes have succeeded.
    if (!zrtOwnershipFreezeTryBegin(&freeze)) continue;
    EXPECT_EQ(inside, 0);
    frozen += zrtOwnershipScopeEnd(&freeze);
  }
}

}  // namespace
}  // namespace zrt
