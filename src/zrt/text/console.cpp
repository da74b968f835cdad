// Errors are set after the stream's lock is released: an error handler may well write here.
#include "zrt/console.h"

#include "platform/console.h"
#include "zrt/core/error.h"
#include "zrt/core/lock.h"
#include "zrt/core/view.h"
#include "zrt/text/unicode.h"

namespace zrt::text {
namespace {

using platform::Console;

// Writes text to standard output or error and flushes what was buffered before, so that direct
// writes come out in order. Each write checks stream and text first, then flushes and writes under
// the stream's lock, carrying the platform's codes out of the locked block to be reported.
constexpr ErrorDomain kErrors{"zrt.console"};

// One lock for each stream keeps a text and its line ending together when several threads write.
constinit Mutex gOutputMutex, gErrorMutex;

bool checkStream(zconsolestream stream) {
  return stream == ZCONSOLE_STDOUT || stream == ZCONSOLE_STDERR ||
         kErrors.fail(ZERR_ARGUMENT, ZCONSOLE_ERROR_STREAM, "stream", "invalid console stream");
}

bool write(zconsolestream stream, zstrview text, std::string_view ending) {
  if (!checkStream(stream)) return false;
  if (!isValid(text)) return fail(ZERR_ARGUMENT);
  const Console console = platform::Console(stream);
  // Only a terminal needs valid UTF-8; a redirected stream gets the bytes as they are.
  if (!isUtf8(asText(text)) && platform::isTerminal(console)) {
    return kErrors.failSystem(ZCONSOLE_ERROR_UTF8, "write", platform::kInvalidText,
                              "console text is not valid UTF-8");
  }
  int flushCode, writeCode;
  {
    Lock lock(stream == ZCONSOLE_STDOUT ? gOutputMutex : gErrorMutex);
    flushCode = platform::flushConsole(console);
    // After a failed flush nothing is written, since the text would overtake what is still
    // buffered.
    writeCode = flushCode ? 0 : platform::writeConsole(console, asText(text), ending);
  }
  if (flushCode) {
    return kErrors.failSystem(ZCONSOLE_ERROR_FLUSH, "open", flushCode,
                              "failed to flush console before direct write");
  }
  if (!writeCode) return true;
  return kErrors.failSystem(ZCONSOLE_ERROR_WRITE, "write", writeCode,
                            platform::isTerminal(console)
                                ? "failed to write console"
                                : "failed to write redirected console stream");
}

}  // namespace
}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

bool zrtConsoleWrite(zconsolestream stream, zstrview text) { return write(stream, text, ""); }

bool zrtConsoleWriteLine(zconsolestream stream, zstrview text) { return write(stream, text, "\n"); }

bool zrtConsoleFlush(zconsolestream stream) {
  if (!checkStream(stream)) return false;
  int code = platform::flushConsole(Console(stream));
  return code == 0 ||
         kErrors.failSystem(ZCONSOLE_ERROR_FLUSH, "flush", code, "failed to flush console");
}

bool zrtConsoleIsTerminal(zconsolestream stream) {
  // False also for an invalid stream, in which case an error is set.
  return checkStream(stream) && platform::isTerminal(Console(stream));
}
