/*
 * Pins down the edge cases of the mathematical functions: special values in a table, exact results
 * for powers and cubes, and tolerances at their limits.
 */
#include "zrt/math.h"

#include <cmath>

#include "testing/test.h"

namespace {

TEST(Math, ZerosNaNsAndInfinities) {
  // Both argument orders appear for the zeros, since a plain comparison would just return one
  // side. The clamps from 10 to 0 have their bounds reversed.
  const std::pair<double, double> kCases[] = {{zrtMathMin(0.0, -0.0), -0.0},
                                              {zrtMathMin(-0.0, 0.0), -0.0},
                                              {zrtMathMax(0.0, -0.0), 0.0},
                                              {zrtMathMax(-0.0, 0.0), 0.0},
                                              {zrtMathMin(1, NAN), NAN},
                                              {zrtMathMax(NAN, 1), NAN},
                                              {zrtMathClamp(5, 10, 0), 5},
                                              {zrtMathClamp(20, 10, 0), 10},
                                              {zrtMathClamp(1, 0, NAN), NAN},
                                              {zrtMathFract(-1.25), 0.75},
                                              {zrtMathFract(-1e-20), 1 - 0x1p-53},
                                              {zrtMathSign(NAN), 0},
                                              {zrtMathHypot(NAN, INFINITY), INFINITY},
                                              {zrtMathRad(180), ZRT_PI},
                                              {zrtMathDeg(1), 57.29577951308232}};
  for (auto& entry : kCases) {
    auto [actual, expected] = entry;
    // The sign is compared as well, because 0.0 == -0.0.
    bool same = actual == expected && std::signbit(actual) == std::signbit(expected);
    EXPECT_TRUE(std::isnan(expected) ? std::isnan(actual) : same)
        << &entry - kCases << ": " << actual;
  }
}

TEST(Math, ExactPowersGiveExactResults) {
  for (int power = 1; power < 64; ++power) EXPECT_EQ(zrtMathLog2(std::ldexp(1, power)), power);
  // Cubes up to a billion are exact in a double, so the root has to be exact as well.
  for (double root = -1000; root <= 1000; ++root) EXPECT_EQ(zrtMathCbrt(root * root * root), root);
}

TEST(Math, NearnessDoesNotOverflow) {
  EXPECT_TRUE(zrtMathNear(INFINITY, INFINITY, 0, 0));
  EXPECT_FALSE(zrtMathNear(1e308, INFINITY, INFINITY, 1));
  // The distance is 1 and the larger magnitude allows 101 * 0.01, or 1.01.
  EXPECT_TRUE(zrtMathNear(100, 101, 0, 0.01));
  // Equal values don't excuse a bad tolerance.
  EXPECT_FAILS(zrtMathNear(1, 1, NAN, 0), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtMathIntNear(INT64_MIN, INT64_MAX, UINT64_MAX));
  // The distance is exactly `UINT64_MAX`, one more than is allowed here.
  EXPECT_FALSE(zrtMathIntNear(INT64_MAX, INT64_MIN, UINT64_MAX - 1));
}

}  // namespace
