/* Writing to standard output and standard error. Writes from different threads don't interleave,
 * come after what the C library's stream had buffered, and are not buffered themselves. */
#ifndef ZRT_CONSOLE_H
#define ZRT_CONSOLE_H

#include "zrt/error.h"

typedef enum zconsolestream { ZCONSOLE_STDOUT = 1, ZCONSOLE_STDERR = 2 } zconsolestream;

/* The codes of the domain "zrt.console". */
typedef enum zconsoleerror {
  ZCONSOLE_ERROR_STREAM = 1,
  ZCONSOLE_ERROR_UTF8 = 2,
  ZCONSOLE_ERROR_WRITE = 3,
  ZCONSOLE_ERROR_FLUSH = 4
} zconsoleerror;

/* A terminal takes only valid UTF-8; a file or a pipe takes any bytes. The second adds "\n". */
ZRT_API bool zrtConsoleWrite(zconsolestream eStream, zstrview tText);
ZRT_API bool zrtConsoleWriteLine(zconsolestream eStream, zstrview tText);
/* Flushes the C library's stream. */
ZRT_API bool zrtConsoleFlush(zconsolestream eStream);
ZRT_API bool zrtConsoleIsTerminal(zconsolestream eStream);

#endif
