/*
 * Compares the prime fields and the arithmetic for large odd moduli with OpenSSL's big numbers, on
 * random operands and on ones chosen near the edges. Both sides start from the same big-endian
 * byte strings, and results are compared fully reduced, so their internal forms may differ.
 */
#include "zrt/crypto/big_modulus.h"
#include "zrt/crypto/edwards_curve.h"
#include "zrt/crypto/key_testing.h"
#include "zrt/crypto/nist_curve.h"

namespace zrt::test::keys {
namespace {

using namespace crypto;

TEST(Limbs, MontgomeryFactorIsRightInAllBits) {
  // The product must be -1 modulo 2^64, which is all ones: 3 times 0x5555555555555555, for
  // example. Only odd numbers have such a factor, hence the | 1 below.
  for (uint64 m : {1ul, 3ul, 0x7FFFFFFFul, ~0ul})
    EXPECT_EQ(limbs::negatedInverse(m) * m, ~0ul) << m;
  for (int i = 0; i < 1000; i++) {
    uint64 m = zrtRand64() | 1;
    ASSERT_EQ(limbs::negatedInverse(m) * m, ~0ul) << m;
  }
}

template <const auto& kPrime, class Element = Field<kPrime>>
void compareField() {
  using Plain = typename Element::Plain;
  auto text = [](const Plain& value) {
    std::string result(Plain::kBytes, 0);
    value.toBigEndian(result.data());
    return result;
  };
  Bignum prime = bignum(text(kPrime)), result(BN_new());
  auto operand = [&] {
    if (zrtRandBelow(4)) return randomNumber(Plain::kBytes);
    Plain near = zrtRandBelow(2) ? kPrime : Plain{2};
    // Gives 0 to 4, or numbers around the prime, some of them not reduced. A wrap of the lowest
    // limb does no harm, as both sides take whatever number results.
    near.limb[0] += zrtRandRangeClosed(-2, 2);
    return text(near);
  };
  for (size_t round = rounds(2000, 200'000); round-- > 0;) {
    std::string left = operand(), right = operand();
    Plain plainA = Plain::fromBigEndian(left.data()), plainB = Plain::fromBigEndian(right.data());
    Element a = Element::from(plainA), b = Element::from(plainB);
    if constexpr (std::is_same_v<Element, Field25519>) {  // The largest sums that it allows.
      if (round % 2) {
        // 4 + 2 + 1 = 7 copies added without a carry, the most an operand may hold. OpenSSL's
        // operands are multiplied by 7 to match.
        a = a.twice().twice() + a.twice() + a, b = b.twice().twice() + b.twice() + b;
        for (std::string* number : {&left, &right}) {
          Bignum sum = bignum(*number);
          BN_mul_word(sum.get(), 7);
          *number = bytesOf(sum.get());
        }
      }
    }
    for (auto [ours, theirs] :
         {std::pair{a + b, &BN_mod_add}, {a - b, BN_mod_sub}, {a * b, BN_mod_mul}}) {
      theirs(result.get(), bignum(left).get(), bignum(right).get(), prime.get(), scratch());
      ASSERT_EQ(text(ours.plain()), bytesOf(result.get(), Plain::kBytes)) << toHex(left + right);
    }
    ASSERT_EQ(text(a.squared().plain()), text((a * a).plain())) << toHex(left);
    // Field25519 has no such overload. The high half comes first in big-endian text, so left +
    // right matches plainB as low and plainA as high.
    if constexpr (requires { Element::from(plainB, plainA); }) {
      BN_nnmod(result.get(), bignum(left + right).get(), prime.get(), scratch());
      ASSERT_EQ(text(Element::from(plainB, plainA).plain()), bytesOf(result.get(), Plain::kBytes));
    }
  }
}

TEST(Field, AgreesWithOpenSsl) {
  compareField<P256::kPrime>();
  compareField<P256::kOrder>();
  compareField<P384::kPrime>();
  compareField<P384::kOrder>();
  compareField<Field25519::kPrime, Field25519>();
  compareField<EdwardsPoint::kOrder>();
}

TEST_ON_BOTH_PATHS(BigModuli);

TEST_P(BigModuli, AgreeWithOpenSsl) {
  using Number = BigNumber<64>;
  auto span = [](const std::string& text) { return ByteSpan(raw(text), text.size()); };
  for (size_t round = rounds(410, 10'000); round-- > 0;) {
    // Three rounds in four take 2 to 81 bytes. The others take whole limbs, 1 to 34 of them in
    // turn, which 136 rounds cover once.
    std::string m = randomNumber(round % 4 ? 2 + zrtRandBelow(80) : 8 * (1 + round / 4 % 34));
    if (round % 12 == 0) m.assign(m.size(), '\xff');
    m.front() |= 1;
    m.back() |= 1;
    size_t size = limbs::countFor(m.size()) + (zrtRandBelow(4) == 0);
    std::string base = randomNumber(16 * size), exponent = randomNumber(8 * size);
    BigModulus<64> modulus(span(m), size);
    Number x;
    modulus.enterWide(x, BigNumber<128>(span(base)).limb);
    Bignum expected(BN_new());
    BN_gcd(expected.get(), bignum(base).get(), bignum(m).get(), scratch());
    // Reducing the base modulo m leaves their common divisor unchanged, so OpenSSL can be given
    // the full base. This has to come before raise replaces x.
    ASSERT_EQ(modulus.isCoprime(x), BN_is_one(expected.get()));

    modulus.raise(x, Number(span(exponent)));
    modulus.leave(x);
    BN_mod_exp(expected.get(), bignum(base).get(), bignum(exponent).get(), bignum(m).get(),
               scratch());
    ASSERT_TRUE(x.isEqual(Number(span(bytesOf(expected.get()))))) << toHex(m);
  }
}

}  // namespace
}  // namespace zrt::test::keys
