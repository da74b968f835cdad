/* Numbers from and to text, correctly rounded and whatever the locale.
 *
 * A parser accepts the whole text or nothing, and leaves its output alone when it fails. A writer
 * with an output stores the length in `*pSize` and needs room for a terminator too, else it fails
 * with RANGE; a NULL output with capacity 0 only measures. New strings are freed with zrtFree. */
#ifndef ZRT_NUMBER_H
#define ZRT_NUMBER_H

#include "zrt/memory.h"

/* Codes of the domain "zrt.number". */
typedef enum znumbererror {
  ZNUMBER_ERROR_CONFIG = 1201,
  ZNUMBER_ERROR_FORMAT = 1202,
  ZNUMBER_ERROR_RANGE = 1203
} znumbererror;

typedef enum znumberparseflag {
  ZNUMBER_PARSE_SPACE = 0x1,     /* whitespace around the number */
  ZNUMBER_PARSE_PREFIX = 0x2,    /* 0b, 0o, 0x; integers only */
  ZNUMBER_PARSE_SEPARATOR = 0x4, /* _ between digits */
  ZNUMBER_PARSE_SPECIAL = 0x8    /* inf, infinity, nan; doubles only */
} znumberparseflag;

/* The base is 2 to 36, or 0 for that of the prefix and else 10. Only the signed form takes a sign.
 */
ZRT_API bool zrtUIntParse(zstrview tText, uint32 iBase, uint32 iFlags, uint64* pValue);
ZRT_API bool zrtIntParse(zstrview tText, uint32 iBase, uint32 iFlags, int64* pValue);
/* A value too small for a double is zero; one too large fails with RANGE. */
ZRT_API bool zrtNumParse(zstrview tText, uint32 iFlags, double* pValue);

typedef enum znumberwriteflag {
  ZNUMBER_UPPER = 0x1,
  ZNUMBER_PREFIX = 0x2, /* bases 2, 8 and 16 only */
  ZNUMBER_PLUS = 0x4
} znumberwriteflag;

/* The base is 2 to 36. */
ZRT_API bool zrtUIntWrite(uint64 iValue, uint32 iBase, char* sOutput, size_t iCapacity,
                          size_t* pSize, uint32 iFlags);
ZRT_API bool zrtIntWrite(int64 iValue, uint32 iBase, char* sOutput, size_t iCapacity, size_t* pSize,
                         uint32 iFlags);
ZRT_API str zrtUIntString(uint64 iValue, uint32 iBase, uint32 iFlags);
ZRT_API str zrtIntString(int64 iValue, uint32 iBase, uint32 iFlags);

typedef enum znumberfloatflag {
  ZNUMBER_FLOAT_COMPACT = 0x1 /* "1" instead of "1.0" */
} znumberfloatflag;

/* The fewest digits that read back as the same double, in at most 25 characters: with an exponent
 * below 1e-6 and from 1e21 on, and "nan", "inf" or "-inf" for those. */
ZRT_API bool zrtNumWrite(double fValue, char* sOutput, size_t iCapacity, size_t* pSize,
                         uint32 iFlags);
ZRT_API str zrtNumString(double fValue, uint32 iFlags);

/* ---- Display formats: [+|-][#][0][width][,|_][.precision][type] ----
 *
 * + writes a plus sign too, # a base prefix or a point that always stays, 0 pads with zeros instead
 * of spaces, and , or _ groups the integer digits. The width counts bytes.
 * Integer types: d (the default), x, X, o, b, B, and c for a Unicode scalar.
 * Double types: f, F, e, E, g, G and %, rounded half to even from the exact value to a precision of
 * at most 1000 (6 by default). Without a type it is f if a precision is given, else the shortest
 * text. */
ZRT_API bool zrtIntFormatTo(int64 iValue, zstrview tFormat, char* sOutput, size_t iCapacity,
                            size_t* pSize);
ZRT_API bool zrtUIntFormatTo(uint64 iValue, zstrview tFormat, char* sOutput, size_t iCapacity,
                             size_t* pSize);
ZRT_API bool zrtNumFormatTo(double fValue, zstrview tFormat, char* sOutput, size_t iCapacity,
                            size_t* pSize);
ZRT_API str zrtIntFormat(int64 iValue, zstrview tFormat);
ZRT_API str zrtUIntFormat(uint64 iValue, zstrview tFormat);
ZRT_API str zrtNumFormat(double fValue, zstrview tFormat);

#endif
