/* printf-style formatting that is safe with a format from anywhere.
 *
 * The conversions are those of C99 without %n, with argument positions (%1$d) and the length
 * modifiers I, I32, I64 and w. Anything else makes a format invalid. */
#ifndef ZRT_ERROR_FORMAT_H
#define ZRT_ERROR_FORMAT_H

#include <stdarg.h>

#include "zrt/error.h"

/* Sets an error with a formatted message. A bad format sets a VALUE error of the domain "zrt.error"
 * instead: code 1 for %n, 2 when it is invalid, 3 when the arguments changed meanwhile. */
ZRT_API void zrtSetErrorFormat(zerrkind eKind, cstr sDomain, int32 iCode, cstr sFormat, ...);

/* False when the format holds a %n conversion. */
ZRT_API bool zrtFormatCheckSafe(cstr sFormat);
/* Both return the length of the whole text, or -1 for a bad format, and consume the arguments. The
 * second stores at most `iSize` - 1 bytes and a terminator. */
ZRT_API int zrtFormatMeasureV(cstr sFormat, va_list tArguments);
ZRT_API int zrtFormatWriteV(str sBuffer, size_t iSize, cstr sFormat, va_list tArguments);

#endif
