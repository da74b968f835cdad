/*
 * Mathematical functions with settled answers for NaN, signed zeros and infinities. Many pass
 * straight to the standard library; the others add rules for the cases where a plain comparison or
 * subtraction would go wrong.
 */
#include "zrt/math.h"

#include <algorithm>
#include <cmath>

#include "zrt/core/error.h"

namespace {

// Orders negative zero below positive zero, which `<` takes for equal.
bool isBelow(double left, double right) {
  return left == right ? std::signbit(left) && !std::signbit(right) : left < right;
}

}  // namespace

double zrtMathMin(double left, double right) {
  // A NaN on the left is returned by the first test. One on the right makes `isBelow` false, so it
  // is returned too.
  return std::isnan(left) || isBelow(left, right) ? left : right;
}

double zrtMathMax(double left, double right) {
  return std::isnan(left) || isBelow(right, left) ? left : right;
}

double zrtMathClamp(double value, double low, double high) {
  for (double argument : {value, low, high}) {
    if (std::isnan(argument)) return argument;
  }
  // The bounds may come in either order, but `std::clamp` needs the lower one first.
  return low <= high ? std::clamp(value, low, high) : std::clamp(value, high, low);
}

// NaN gives 0, as both comparisons are false.
int zrtMathSign(double value) { return (value > 0) - (value < 0); }

double zrtMathTrunc(double value) { return std::trunc(value); }

double zrtMathFract(double value) {
  double fraction = value - std::floor(value);
  return fraction == 1 ? std::nextafter(1.0, 0.0) : fraction;  // A tiny negative value rounds up.
}

double zrtMathMod(double value, double divisor) { return std::fmod(value, divisor); }
double zrtMathRad(double degrees) { return degrees * (ZRT_PI / 180); }
double zrtMathDeg(double radians) { return radians * (180 / ZRT_PI); }

bool zrtMathIsNaN(double value) { return std::isnan(value); }
bool zrtMathIsInf(double value) { return std::isinf(value); }
bool zrtMathIsFinite(double value) { return std::isfinite(value); }

double zrtMathLog2(double value) { return std::log2(value); }
double zrtMathExp2(double value) { return std::exp2(value); }
double zrtMathLog1p(double value) { return std::log1p(value); }
double zrtMathExpm1(double value) { return std::expm1(value); }
// The library's root of a double misses some perfect cubes by one bit.
double zrtMathCbrt(double value) { return std::cbrt(static_cast<long double>(value)); }
double zrtMathHypot(double x, double y) { return std::hypot(x, y); }

bool zrtMathNear(double left, double right, double absolute, double relative) {
  // Written as a negation so that a NaN tolerance fails too.
  if (!(absolute >= 0 && relative >= 0)) return zrt::fail(ZERR_ARGUMENT);
  if (left == right) return true;
  // Equal infinities have returned above. Without this line an infinite tolerance would accept an
  // infinite distance.
  if (!std::isfinite(left) || !std::isfinite(right)) return false;
  double distance = std::abs(left - right);
  return distance <= absolute || distance <= std::max(std::abs(left), std::abs(right)) * relative;
}

bool zrtMathIntNear(int64 left, int64 right, uint64 tolerance) {
  // Unsigned subtraction wraps to the true distance, even where a signed one would overflow: 2 and
  // -3 give 5.
  return static_cast<uint64>(std::max(left, right)) - std::min(left, right) <= tolerance;
}
