/* Helpers for doubles, with a fixed meaning for NaN, the infinities and signed zeros. */
#ifndef ZRT_MATH_H
#define ZRT_MATH_H

#include "zrt/error.h"

#define ZRT_PI 3.14159265358979323846264338327950288
#define ZRT_TAU (2.0 * ZRT_PI)
#define ZRT_E 2.71828182845904523536028747135266250

/* Any NaN among the arguments is the result. Min and Max put -0 below +0; Clamp takes its bounds in
 * either order. */
ZRT_API double zrtMathMin(double fLeft, double fRight);
ZRT_API double zrtMathMax(double fLeft, double fRight);
ZRT_API double zrtMathClamp(double fValue, double fLow, double fHigh);
/* -1, 0 or 1; 0 for NaN. */
ZRT_API int zrtMathSign(double fValue);
ZRT_API double zrtMathTrunc(double fValue);
/* The distance from the next whole number below: in [0, 1), for negative values too. */
ZRT_API double zrtMathFract(double fValue);
/* The exact remainder, with the sign of the value. */
ZRT_API double zrtMathMod(double fValue, double fDivisor);
ZRT_API double zrtMathRad(double fDegrees);
ZRT_API double zrtMathDeg(double fRadians);

ZRT_API bool zrtMathIsNaN(double fValue);
ZRT_API bool zrtMathIsInf(double fValue);
ZRT_API bool zrtMathIsFinite(double fValue);

/* As C99's functions of the same names. */
ZRT_API double zrtMathLog2(double fValue);
ZRT_API double zrtMathExp2(double fValue);
ZRT_API double zrtMathLog1p(double fValue);
ZRT_API double zrtMathExpm1(double fValue);
ZRT_API double zrtMathCbrt(double fValue);
ZRT_API double zrtMathHypot(double fX, double fY);

/* Whether two values are equal, or finite and within either tolerance; the relative one counts from
 * the larger magnitude. A negative or NaN tolerance is the ARGUMENT error. */
ZRT_API bool zrtMathNear(double fLeft, double fRight, double fAbsolute, double fRelative);
ZRT_API bool zrtMathIntNear(int64 iLeft, int64 iRight, uint64 iTolerance);

#endif
