/*
 * Ties the seeded generator to known outputs and then covers refused calls, the per-thread
 * generator and the secure source. expectDraw carries the first test: it seeds a new generator,
 * makes one draw and then takes one more output, which shows how far the draw has moved the state.
 * The refusals share one generator, whose state is compared at the end with a fresh one.
 */
#include "zrt/random.h"

#include <map>
#include <thread>

#include "testing/memory_testing.h"

namespace zrt {
namespace {

// The outputs of seed 42 in stream 54.
constexpr uint64 kOutputs[] = {0xa15c02b7, 0x7b47f409, 0xba1d3330,
                               0x83d2f293, 0xbfa4784b, 0xcbed606e};
constexpr uint64 kFirstPair = kOutputs[1] << 32 | kOutputs[0];

// Expects a draw from that sequence to give `expected` and to use up `steps` outputs.
void expectDraw(auto draw, auto expected, int steps) {
  zrng rng;
  zrtRngSeed(&rng, 42, 54);
  EXPECT_EQ(draw(&rng), expected);
  EXPECT_EQ(zrtRng32(&rng), kOutputs[steps]);
}

TEST(Random, SeedFixesEveryKindOfDraw) {
  expectDraw(zrtRng32, kOutputs[0], 1);
  expectDraw(zrtRng64, kFirstPair, 2);
  expectDraw(zrtRngReal, (kFirstPair >> 11) * 0x1p-53, 2);
  expectDraw([](zrng* rng) { return zrtRngBelow64(rng, 10); }, kFirstPair % 10, 2);
  expectDraw([](zrng* rng) { return zrtRngRange(rng, -5, 5); }, int64(kOutputs[0] % 10) - 5, 1);
  // The highest result is 2^32 - 1, so the whole output is taken without a modulo.
  expectDraw([](zrng* rng) { return zrtRngRange(rng, 0, 1ll << 32); }, int64(kOutputs[0]), 1);
  expectDraw([](zrng* rng) { return zrtRngRangeClosed(rng, INT64_MIN, INT64_MAX); },
             INT64_MIN + int64(kFirstPair), 2);
  // The second output is below this bound's threshold.
  expectDraw([](zrng* rng) { return zrtRng32(rng), zrtRngBelow32(rng, 0x80000001); },
             kOutputs[2] - 0x80000001, 3);
  // 0xa15c02b7 modulo 64 is 55, the index of t.
  expectDraw([](zrng* rng) { return test::takeText(zrtRngString(rng, 5)); }, "t9mJB", 5);
  expectDraw(
      [](zrng* rng) {
        std::string data(5, 0);
        return zrtRngBytes(rng, data.data(), 5), test::toHex(data);
      },
      "b7025ca109", 2);
  // The draw from 0 to 2 gives 0 and swaps the outer items. The draw from 0 to 1 gives 1, which
  // moves nothing but still uses an output.
  expectDraw(
      [](zrng* rng) {
        std::string items = "aAbBcC";
        return zrtRngShuffle(rng, items.data(), 3, 2), items;
      },
      "cCbBaA", 2);
}

TEST(Random, RefusedCallDrawsNothing) {
  zrng blank{}, rng = ZRT_RNG_INITIALIZER;
  EXPECT_FAILS(zrtRng32(&blank), ZERR_STATE);
  EXPECT_FAILS(zrtRngBelow32(&rng, 0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtRngRange(&rng, 3, 3), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtRngBytes(&rng, &rng.Guard, 1), ZERR_ARGUMENT);
  char text[4];
  EXPECT_FAILS(zrtRngShuffle(&rng, text, SIZE_MAX, 2), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtRngText(&rng, strView("ab"), text, 4, 4), ZERR_RANGE);
  for (cstr alphabet : {"", "a b", "aba", "\x7f", "\xc3\xa9"}) {
    EXPECT_FAILS(zrtRngText(&rng, strView(alphabet), text, 4, 3), ZERR_ARGUMENT);
  }
  EXPECT_EQ(rng.State, (zrng ZRT_RNG_INITIALIZER).State);
}

TEST(Random, EachThreadHasItsOwnGenerator) {
  zrtRandSeed(42, 54);
  uint64 draws[2];
  // Each thread is joined before its result is read. Neither touches the generator that this
  // thread has seeded, as the last check shows.
  for (uint64& draw : draws) std::thread([&] { draw = zrtRand64(); }).join();
  EXPECT_NE(draws[0], draws[1]);
  EXPECT_EQ(zrtFastRand64(), kFirstPair);
}

TEST(Random, SecureTextIsUnbiased) {
  std::string alphabet;
  for (char c = '!'; c <= '~'; ++c) alphabet += c;
  std::map<char, int> counts;
  for (char c : test::takeText(zrtSecureStringFrom(strView(alphabet), 94 * 5000))) ++counts[c];
  // Taking bytes modulo 94 would give 3672 and 5508. The margin is seven standard deviations.
  for (char c : alphabet) EXPECT_NEAR(counts[c], 5000, 490) << c;
  // 22 characters out of 64 carry 132 bits, so equal texts by chance are out of the question.
  EXPECT_NE(test::takeText(zrtSecureString(22)), test::takeText(zrtSecureString(22)));
  EXPECT_FAILS(zrtSecureRandom(nullptr, 1), ZERR_ARGUMENT);
}

}  // namespace
}  // namespace zrt
