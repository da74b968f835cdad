/*
 * Drives the console functions against real descriptors: a pipe, a pseudo-terminal and /dev/full.
 * Each test swaps descriptor 1 through the helper `redirected`, runs its writes and gets the old
 * output back before it goes on. Descriptor 1 and the error handler belong to the whole process,
 * so a test has to restore what it changes.
 */
#include "zrt/console.h"

#include <fcntl.h>
#include <unistd.h>

#include <thread>

#include "testing/test.h"
#include "zrt/core/owned.h"

namespace zrt::text {
namespace {

// Runs `work` with standard output going to a descriptor, which is closed afterwards.
void redirected(int descriptor, auto work) {
  // Text still buffered from before would otherwise come out in the new descriptor.
  std::fflush(stdout);
  int saved = dup(1);
  dup2(descriptor, 1);
  close(descriptor);
  work();
  dup2(saved, 1);
  close(saved);
}

TEST(Console, LinesStayWholeAndInOrderOnASlowPipe) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // A full pipe now refuses bytes instead of blocking, so the writer has to cope with partial
  // writes and retries.
  fcntl(ends[1], F_SETFL, O_NONBLOCK);
  std::string received;
  std::jthread reader([&] {
    char piece[999];
    for (ssize_t size; (size = read(ends[0], piece, sizeof piece)) > 0;) {
      received.append(piece, size);
    }
    close(ends[0]);
  });
  const std::string first(300000, 'a'), second(300000, '\xff');
  redirected(ends[1], [&] {
    std::printf("buffered");
    // The thread joins at the end of this lambda, before `redirected` restores descriptor 1, so
    // both lines go to the pipe.
    std::jthread other(zrtConsoleWriteLine, ZCONSOLE_STDOUT, strView(first));
    zrtConsoleWriteLine(ZCONSOLE_STDOUT, strView(second));
  });
  // The reader stops at end of file, which comes once `redirected` has closed both copies of the
  // write end.
  reader.join();
  EXPECT_TRUE(received == "buffered" + first + "\n" + second + "\n" ||
              received == "buffered" + second + "\n" + first + "\n");
}

TEST(Console, TerminalTakesOnlyUtf8) {
  int terminal = posix_openpt(O_RDWR | O_NOCTTY);
  if (terminal < 0 || unlockpt(terminal) != 0) GTEST_SKIP() << "no pseudo-terminals";
  Defer closeTerminal([&] { close(terminal); });
  redirected(open(ptsname(terminal), O_WRONLY | O_NOCTTY), [] {
    EXPECT_TRUE(zrtConsoleIsTerminal(ZCONSOLE_STDOUT));
    EXPECT_TRUE(zrtConsoleWrite(ZCONSOLE_STDOUT, strView("aé€😀")));
    // In turn: a byte that UTF-8 never uses, a sequence cut short, an overlong NUL and a
    // surrogate.
    for (cstr text : {"\xff", "\xe2\x82", "\xc0\x80", "\xed\xa0\x80"}) {
      EXPECT_FAILS(zrtConsoleWrite(ZCONSOLE_STDOUT, strView(text)), ZERR_IO,
                   "console text is not valid UTF-8");
    }
  });
}

TEST(Console, HandlerOfAFailedWriteMayWriteAgain) {
  zrtSetErrorHandler([](const zerror*, ptr) { zrtConsoleWrite(ZCONSOLE_STDOUT, strView("x")); },
                     nullptr);
  redirected(open("/dev/full", O_WRONLY), [] { zrtConsoleWrite(ZCONSOLE_STDOUT, strView("x")); });
  zrtSetErrorHandler(nullptr, nullptr);
  EXPECT_EQ(zrtErrorSystemCode(zrtGetError()), ENOSPC);
  EXPECT_ERROR(ZERR_IO, "failed to write redirected console stream");
  EXPECT_FAILS(zrtConsoleFlush(zconsolestream(3)), ZERR_ARGUMENT, "invalid console stream");
}

}  // namespace
}  // namespace zrt::text
