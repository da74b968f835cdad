#include <algorithm>
#include <cstring>

#include "platform/sanitizer.h"
#include "zrt/crypto/crypto_testing.h"
#include "zrt/crypto/private_operations_testing.h"

namespace zrt::test::keys {
namespace {

constexpr size_t kDepth = 64 << 10;
constexpr char kPaint = 'p';

// Saves the stack below the caller's frame, deepest byte first, and paints it anew.
[[gnu::noinline]] void swapStack(char* saved) {
  char area[kDepth];
  asm volatile("" : "=m"(area));
  std::memcpy(saved, area, kDepth);
  std::memset(area, kPaint, kDepth);
  asm volatile("" : : "m"(area));
}

TEST_ON_BOTH_PATHS(PrivateKeys);

TEST_P(PrivateKeys, OperationsSuitACoroutineAndWipeAllTheStackThatTheyUse) {
  IF_ADDRESS_SANITIZER(GTEST_SKIP() << "the sanitizer's frames are larger");
  IF_THREAD_SANITIZER(GTEST_SKIP() << "the sanitizer's frames are larger");
  std::string stack(kDepth, 0);
  forEachPrivateOperation(
      [](const void*, size_t) {},
      [&](cstr name, auto operation) {
        operation();  // The first call may build a table or enter the dynamic linker.
        swapStack(stack.data());
        bool succeeded = operation();
        swapStack(stack.data());
        EXPECT_TRUE(succeeded) << name;
        size_t deepest = stack.find_first_not_of(kPaint);
        EXPECT_LT(kDepth - deepest, 28 << 10) << name;
        // Below the zeros lie only the return addresses of the wiping itself.
        EXPECT_LE(stack.find(std::string(4096, 0)), deepest + 48) << name;
      });
}

}  // namespace
}  // namespace zrt::test::keys
