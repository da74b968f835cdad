/*
 * Checks the results of the read-modify-write calls at the points where they wrap, and then which
 * orders and addresses are refused.
 */
#include "zrt/atomic.h"

#include "testing/test.h"

namespace {

TEST(Atomic, ReturnsTheValueBeforeAndWraps) {
  constexpr zmemoryorder kOrder = ZMEMORY_ACQ_REL;
  zatomic32 narrow = ZRT_ATOMIC32_INIT(UINT32_MAX);
  // Each call returns what the one before it left: UINT32_MAX + 13 wraps to 12, 12 & 6 is 4, 4 | 5
  // is 5, and 5 ^ 3 is 6.
  EXPECT_EQ(zrtAtomic32FetchAdd(&narrow, 13, kOrder), UINT32_MAX);
  EXPECT_EQ(zrtAtomic32FetchAnd(&narrow, 6, kOrder), 12u);
  EXPECT_EQ(zrtAtomic32FetchOr(&narrow, 5, kOrder), 4u);
  EXPECT_EQ(zrtAtomic32FetchXor(&narrow, 3, kOrder), 5u);
  EXPECT_EQ(zrtAtomic32Exchange(&narrow, 0, kOrder), 6u);

  zatomic64 wide = ZRT_ATOMIC64_INIT(0);
  zrtAtomic64FetchSub(&wide, 1, kOrder);
  uint64 expected = 5;
  // The record holds UINT64_MAX after 0 - 1, so 5 doesn't match. That sets no error but updates
  // `expected`, which lets the second try succeed.
  EXPECT_FAILS(zrtAtomic64CompareExchange(&wide, &expected, 9, kOrder, ZMEMORY_ACQUIRE), ZERR_NONE);
  EXPECT_EQ(expected, UINT64_MAX);
  EXPECT_TRUE(zrtAtomic64CompareExchange(&wide, &expected, 9, kOrder, ZMEMORY_ACQUIRE));
  EXPECT_EQ(zrtAtomic64Load(&wide, ZMEMORY_RELAXED), 9u);
}

TEST(Atomic, RefusesWrongOrdersAndAddresses) {
  // For each order: load, store, and a compare-exchange with each order for its failure.
  const std::string kAccepted[] = {"LS0", "L01", "S0", "01", "LS014", ""};
  // The last value, 5, lies beyond the valid orders, so nothing accepts it.
  for (int i = 0; i < 6; ++i) {
    zatomicptr pointer = ZRT_ATOMICPTR_INIT(&i);
    std::string accepted = zrtAtomicPtrLoad(&pointer, zmemoryorder(i)) ? "L" : "";
    zrtAtomicPtrStore(&pointer, nullptr, zmemoryorder(i));
    if (!pointer.Value) accepted += 'S';
    for (int failure = 0; failure < 6; ++failure) {
      // `seen` is the current value, so the exchange can fail only because an order is refused.
      ptr seen = pointer.Value;
      if (zrtAtomicPtrCompareExchange(&pointer, &seen, seen, zmemoryorder(i),
                                      zmemoryorder(failure))) {
        accepted += '0' + failure;
      }
    }
    EXPECT_EQ(accepted, kAccepted[i]);
  }
  alignas(8) uint32 words[3] = {1, 1, 1};
  // The array is aligned to 8, so its second word is aligned to 4 only.
  EXPECT_FAILS(zrtAtomic64Load(reinterpret_cast<zatomic64*>(words + 1), ZMEMORY_RELAXED),
               ZERR_ARGUMENT);
  EXPECT_FAILS(zrtAtomic32FetchAdd(nullptr, 1, ZMEMORY_RELAXED), ZERR_ARGUMENT);
}

}  // namespace
