/*
 * Logs through real console sinks and compares what arrives at the process's standard streams.
 * Depending on the test, those streams are captured by the test framework, led to a
 * pseudo-terminal or replaced by a descriptor that can't be written. Sinks decide about colour
 * when they are made, so the streams and NO_COLOR have to be set up before newConsole is called.
 */
#include <fcntl.h>
#include <unistd.h>

#include "zrt/environment.h"
#include "zrt/log/log_testing.h"

namespace zrt::log {
namespace {

using testing::internal::CaptureStderr, testing::internal::GetCapturedStderr;
using testing::internal::CaptureStdout, testing::internal::GetCapturedStdout;

SinkPtr newConsole(zlogconsoletarget target, zlogconsolecolor color) {
  zlogconsoleconfig config;
  zrtLogConsoleConfigInit(&config);
  config.Target = target;
  config.Color = color;
  config.Text = kPlainLines;
  return SinkPtr(zrtLogConsole(&config));
}

// Runs `work` with standard error going to a descriptor, which is closed afterwards.
void withErrorsTo(int descriptor, auto work) {
  // The duplicate keeps the real standard error open while descriptor 2 points elsewhere, and it
  // has to be put back before both extra descriptors are closed.
  int saved = dup(2);
  dup2(descriptor, 2);
  work();
  dup2(saved, 2);
  for (int one : {saved, descriptor}) close(one);
}

TEST(ConsoleSink, SplitsByLevelAndColoursOnlyWhenToldTo) {
  CaptureStdout();
  CaptureStderr();
  for (zlogconsolecolor color : {ZLOG_CONSOLE_COLOR_AUTO, ZLOG_CONSOLE_COLOR_ALWAYS}) {
    SinkPtr sink = newConsole(ZLOG_CONSOLE_SPLIT, color);
    for (zloglevel level : {ZLOG_DEBUG, ZLOG_WARN, ZLOG_ERROR})
      say(sink, zrtLogLevelName(level), level);
  }
  // The captured streams aren't terminals, so the first round has no colour and the second has it
  // by force. DEBUG appears nowhere because the default level is INFO.
  EXPECT_EQ(GetCapturedStdout(), "WARN\n\e[33mWARN\n\e[0m");
  EXPECT_EQ(GetCapturedStderr(), "ERROR\n\e[31mERROR\n\e[0m");
}

TEST(ConsoleSink, ATerminalGetsColourAndValidText) {
  int master = posix_openpt(O_RDWR | O_NOCTTY);
  if (master < 0 || unlockpt(master) != 0) GTEST_SKIP() << "no pseudo-terminals";
  // Closing the terminal side afterwards is what lets the read loop below come to an end.
  withErrorsTo(open(ptsname(master), O_WRONLY | O_NOCTTY), [] {
    zrtEnvSet("NO_COLOR", "");
    say(newConsole(ZLOG_CONSOLE_STDERR, ZLOG_CONSOLE_COLOR_AUTO), "a\xff\u009b7m\u00e9");
    zrtEnvRemove("NO_COLOR");
    say(newConsole(ZLOG_CONSOLE_STDERR, ZLOG_CONSOLE_COLOR_AUTO), "b");
  });
  std::string shown;
  for (char byte; read(master, &byte, 1) == 1;) shown += byte;
  close(master);
  // The stray FF and the U+009B each become U+FFFD, while the valid U+00E9 stays. The terminal
  // itself turns LF into CR LF. Only the second line is coloured, as NO_COLOR was still set for
  // the first.
  EXPECT_EQ(shown, "a\uFFFD\uFFFD7m\u00e9\r\n\e[39mb\r\n\e[0m");
}

TEST(ConsoleSink, AnErrorHandlerThatLogsTheSinksOwnFailureIsTurnedAway) {
  test::TempDir dir;
  SinkPtr sink = newConsole(ZLOG_CONSOLE_STDERR, ZLOG_CONSOLE_COLOR_NEVER);
  // The handler logs to the very sink whose failure is being reported. That record has to be
  // dropped, not deadlock or fail in turn.
  zrtSetErrorHandler([](const zerror*, ptr sink) { say(*static_cast<SinkPtr*>(sink), "again"); },
                     &sink);
  // A descriptor opened for reading only makes the write fail.
  withErrorsTo(open(dir.write("unwritable", "").c_str(), O_RDONLY), [&] { say(sink, "lost"); });
  zrtSetErrorHandler(nullptr, nullptr);
  EXPECT_ERROR(ZERR_IO, "failed to write log console");
  zlogstats stats = statsOf(zrtLogSinkStats, sink);
  EXPECT_EQ(stats.Failed, 1u);
  EXPECT_GT(stats.Dropped, 0u);
}

TEST(ConsoleSink, EightThreadsOnTwoSinksKeepTheirLinesWhole) {
  constexpr size_t kLength = 99, kLines = 200;
  CaptureStdout();
  SinkPtr sinks[] = {newConsole(ZLOG_CONSOLE_STDOUT, ZLOG_CONSOLE_COLOR_NEVER),
                     newConsole(ZLOG_CONSOLE_STDOUT, ZLOG_CONSOLE_COLOR_NEVER)};
  std::vector<std::jthread> threads;
  for (char letter = 'a'; letter < 'a' + 8; letter++) {
    threads.emplace_back([&, letter] {
      // Every thread alternates between the two sinks, so both write to the same stream at once
      // and a lock inside one sink wouldn't be enough to keep lines whole.
      for (size_t i = 0; i < kLines; i++) say(sinks[i % 2], std::string(kLength, letter));
    });
  }
  // Destroying a jthread joins it, so all 8 times 200 lines are written before the captured text
  // is read.
  threads.clear();
  std::istringstream text(GetCapturedStdout());
  size_t count = 0;
  for (std::string line; std::getline(text, line); count++)
    ASSERT_EQ(line, std::string(kLength, line[0]));
  EXPECT_EQ(count, 8 * kLines);
}

}  // namespace
}  // namespace zrt::log
