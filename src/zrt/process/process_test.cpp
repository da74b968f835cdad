/*
 * The tests start real programs and judge them by what they print, how they end and whether a
 * process is left. `start` puts pipes on the child's input and output, `readFrom` empties the
 * output, and `exitOf` waits for the exit with a limit; `outputOf` chains the three. Steps that
 * would spoil the test program itself, such as closing its standard streams, run in a process of
 * their own.
 */
#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>

#include <optional>

#include "zrt/core/thread.h"
#include "zrt/environment.h"
#include "zrt/file/file.h"
#include "zrt/process/process_testing.h"

namespace zrt::process {
namespace {

using test::kPatience;

ProcessPtr start(zprocessconfig config) {
  config.Stdin = config.Stdout = {ZPROCESS_IO_PIPE};
  return ProcessPtr(zrtProcessSpawn(&config));
}

// Up to and with `last`, or else to the end.
std::string readFrom(const ProcessPtr& child, std::optional<char> last = {}) {
  std::string text;
  // One byte at a time, so that nothing after `last` is taken from the pipe and the next call can
  // go on there. The end and a failed read both stop the loop.
  for (char c; zrtProcessRead(child.get(), ZPROCESS_STDOUT, &c, 1) == 1;) {
    text += c;
    if (c == last) break;
  }
  return text;
}

zprocessstatus exitOf(const ProcessPtr& child) {
  zprocessstatus status{};
  EXPECT_EQ(zrtProcessWaitFor(child.get(), kPatience), ZWAIT_OK);
  EXPECT_TRUE(zrtProcessStatus(child.get(), &status));
  return status;
}

std::string outputOf(const zprocessconfig& config) {
  ProcessPtr child = start(config);
  if (!child) return zrtErrorMessage(zrtGetError());
  // Before the wait: a child that fills the pipe can't exit until someone reads it.
  std::string output = readFrom(child);
  exitOf(child);
  return output;
}

// The configuration points into `arguments`, so the array has to outlive the spawn.
zprocessconfig program(cstr name, std::span<const cstr> arguments = {}) {
  zprocessconfig config;
  zrtProcessConfigInit(&config);
  config.Program = name;
  config.Args = arguments.data();
  config.ArgCount = arguments.size();
  return config;
}

TEST(Spawn, PassesArgumentsEnvironmentAndDirectoryUnchanged) {
  // printf repeats its format for each argument, so four pairs of brackets show that the empty
  // one, the space, the quote and the invalid UTF-8 byte arrive as they are.
  const cstr words[] = {"[%s]", "", "a b", "\"$HOME\\", "\xff"};
  EXPECT_EQ(outputOf(program("printf", words)), "[][a b][\"$HOME\\][\xff]");

  const cstr own[] = {"/proc/self/cmdline"};
  zprocessconfig config = program("cat", own);
  config.Arg0 = "other";
  // In the command line that cat prints, a zero byte ends each argument, so the comparison as C
  // strings sees Arg0 alone.
  EXPECT_STREQ(outputOf(config).c_str(), "other");

  // Later entries win: the second A replaces the first, and GONE without a value removes the one
  // before it. Case matters, so `a` stays.
  const zprocessenv entries[] = {{"A", "1"}, {"a", ""}, {"A", "2"}, {"GONE", "1"}, {"GONE"}};
  config = program("env");
  config.Env = entries;
  config.EnvCount = std::size(entries);
  config.InheritEnv = false;
  EXPECT_EQ(outputOf(config), "a=\nA=2\n");

  for (cstr name : {"A", "GONE", "KEPT"}) zrtEnvSet(name, "parent");
  config.Target = ZPROCESS_SHELL;
  // The command starts with a dash, which the shell must not take for an option. `-x` fails as a
  // command, its complaint is dropped, and the echo still runs.
  config.Command = "-x 2>/dev/null; echo $A ${GONE-unset} $KEPT $(pwd)";
  config.InheritEnv = true;
  config.WorkDir = "/usr";
  EXPECT_EQ(outputOf(config), "2 unset parent /usr\n");

  // Nor does a variable come back that the process itself was started with.
  const std::string path = test::takeText(zrtEnvGet("PATH"));
  ASSERT_TRUE(zrtEnvRemove("PATH"));
  EXPECT_EQ(outputOf(program("/usr/bin/env")).find("PATH=" + path), std::string::npos);
  zrtEnvSet("PATH", path.c_str());
}

TEST(Spawn, ChildInheritsNoOtherDescriptorAndNoSignalState) {
  // Opened without O_CLOEXEC, so a plain exec would hand it down.
  platform::Descriptor leaky(open("/dev/null", O_RDONLY));
  EXPECT_EQ(outputOf(shell("exec ls /proc/self/fd")), "0\n1\n2\n3\n");  // The last is ls's own.

  // SIGPIPE is ignored here by now, and a runtime thread has three signals blocked.
  test::Step step = [] {
    const cstr arguments[] = {"-E", "^Sig(Blk|Ign)", "/proc/self/status"};
    EXPECT_EQ(outputOf(program("grep", arguments)),
              "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
  };
  // A signal mask belongs to a thread and passes to the children it starts, so the spawn has to
  // happen on a runtime thread.
  ThreadPtr thread(zrtThreadCreate([](ptr step) { return test::runStep(step), 0; }, &step, 0));
  zrtThreadWait(thread.get());
}

TEST(Spawn, CopesWithAParentThatLacksStreamsAndIgnoresChildren) {
  // With 0 and 1 closed, the error file gets number 0, which the child needs for its own stdin.
  // The first exit is still known although SIGCHLD was ignored. It is ignored once more before the
  // second child, whose status the kernel then discards, so both ways of waiting must fail.
  IN_FRESH_PROCESS({
    test::TempDir dir;
    signal(SIGCHLD, SIG_IGN);
    close(STDIN_FILENO);
    close(STDOUT_FILENO);
    file::FilePtr errors = file::openFile((dir / "errors").c_str(), ZFILE_WRITE | ZFILE_CREATE);
    ASSERT_EQ(zrtFileNative(errors.get()), 0);
    zprocessconfig config = shell("a=$(readlink /proc/$$/fd/0 /proc/$$/fd/1); echo $a >&2");
    config.Stderr = zrtProcessFile(errors.get());
    EXPECT_EQ(exitOf(ProcessPtr(zrtProcessSpawn(&config))).Code, 0);
    EXPECT_EQ(dir.read("errors"), "/dev/null /dev/null\n");

    signal(SIGCHLD, SIG_IGN);
    ProcessPtr lost = start(program("true"));
    EXPECT_EQ(zrtProcessWait(lost.get()), ZWAIT_ERROR);
    EXPECT_ERROR(ZERR_IO, "process wait failed");
    EXPECT_EQ(test::endOf(async::FuturePtr(zrtProcessWaitAsync(lost.get())).get()), ZFUTURE_FAILED);
  });
}

TEST(Spawn, NeverRunsAFilePlantedInTheWorkingDirectory) {
  // The empty entry, `.` and `data` in PATH depend on the working directory and are passed over;
  // the absolute data directory has no executable `tool`, so the search goes on to bin. A name
  // with a slash is resolved against the parent's directory: `./tool` is the planted one although
  // WorkDir is bin. `--help` must reach xdg-open as a full path, or it would look like an option.
  IN_FRESH_PROCESS({
    test::TempDir dir;
    chmod(dir.write("tool", "#!/bin/sh\necho planted").c_str(), 0700);
    chmod(dir.write("bin/tool", "#!/bin/sh\necho installed").c_str(), 0700);
    chmod(dir.write("bin/plain", "echo no interpreter line").c_str(), 0700);
    dir.write("data/tool", "not executable");
    ASSERT_TRUE(zrtPathSetCwd(dir.path().c_str()));
    zrtEnvSet("PATH", (":.:data:" + (dir / "data") + ":" + (dir / "bin")).c_str());
    EXPECT_EQ(outputOf(program("tool")), "installed\n");

    zprocessconfig relative = program("./tool");
    relative.WorkDir = "bin";
    EXPECT_EQ(outputOf(relative), "planted\n");
    EXPECT_FAILS(start(program("plain")), ZERR_IO, "process could not be started");
    EXPECT_FAILS(start(program("data/tool")), ZERR_PERMISSION);
    EXPECT_FAILS(start(program("missing")), ZERR_NOT_FOUND,
                 "process program could not be resolved");
    EXPECT_TRUE(hasNoChildren());

    EXPECT_FAILS(zrtProcessOpen("mailto:x"), ZERR_NOT_FOUND);
    chmod(dir.write("bin/xdg-open", "#!/bin/sh\necho \"$@\" >opened").c_str(), 0700);
    EXPECT_FAILS(zrtProcessOpen("--help"), ZERR_NOT_FOUND);
    dir.write("--help", "");
    EXPECT_TRUE(zrtProcessOpen("--help"));
    EXPECT_TRUE(test::eventually([&] { return dir.read("opened").ends_with("/--help\n"); }));
  });
}

TEST(Spawn, RefusesBadConfigurations) {
  static constexpr cstr kNull = nullptr;
  static constexpr zprocessenv kBadName{"A=B", ""};
  using Config = zprocessconfig&;
  // Each case spoils a valid configuration in one place, which the error's operation must name.
  // The lambdas have to capture nothing to become function pointers, so the constants they point
  // to are static.
  const std::pair<void (*)(Config), cstr> cases[] = {
      {[](Config c) { c.Target = zprocesstarget(2); }, "spawn.target"},
      {[](Config c) { c.Program = ""; }, "spawn.program"},
      {[](Config c) { c.Target = ZPROCESS_SHELL; }, "spawn.command"},
      {[](Config c) { c.Args = &kNull, c.ArgCount = 1; }, "spawn.args"},
      {[](Config c) { c.Env = &kBadName, c.EnvCount = 1; }, "spawn.environment"},
      {[](Config c) { c.Stdout.Mode = ZPROCESS_IO_MERGE; }, "spawn.stdio"},
      {[](Config c) { c.Stdin = zrtProcessFile(nullptr); }, "spawn.stdio"},
      {[](Config c) {
         c.Stdin = {ZPROCESS_IO_HANDLE, INT32_MAX};
       },
       "spawn.stdin"},
      {[](Config c) { c.NewConsole = c.HideWindow = true; }, "spawn.console"},
      {[](Config c) { c.Terminal = true, c.Rows = 32768; }, "spawn.terminal"},
      {[](Config c) { c.WorkDir = "/dev/null/none"; }, "spawn.exec"}};
  for (auto [spoil, operation] : cases) {
    zprocessconfig config = program("true");
    spoil(config);
    EXPECT_FALSE(zrtProcessSpawn(&config));
    EXPECT_STREQ(zrtErrorOperation(ErrorPtr(zrtTakeError()).get()), operation);
  }
}

TEST(Process, TalksWaitsAndReportsItsExit) {
  // The child blocks in `read` until it gets a line, so the checks before the write find it
  // running, whatever the timing.
  ProcessPtr child = start(shell("read line; echo got $line; exit 7"));
  async::FuturePtr future(zrtProcessWaitAsync(child.get()));
  async::CancelPtr token(zrtCancelCreate());
  zprocessstatus status;
  EXPECT_FAILS(zrtProcessStatus(child.get(), &status), ZERR_STATE);
  EXPECT_EQ(zrtProcessWaitFor(child.get(), 0), ZWAIT_TIMEOUT);
  auto wait = [&] { return zrtProcessWaitUntilCancel(child.get(), UINT64_MAX, token.get()); };
  test::race({[&] { EXPECT_EQ(wait(), ZWAIT_CANCELLED); }, [&] { zrtCancelRequest(token.get()); }});

  EXPECT_EQ(zrtProcessWrite(child.get(), "it\n", 3), 3);
  ASSERT_EQ(test::endOf(future.get()), ZFUTURE_RESOLVED);
  // The token is still cancelled from before, but an exit that has happened takes precedence.
  EXPECT_EQ(wait(), ZWAIT_OK);
  EXPECT_EQ(readFrom(child), "got it\n");
  EXPECT_EQ(async::FuturePtr(zrtProcessWaitAsync(child.get())), future);
  EXPECT_EQ(zrtProcessWrite(child.get(), "x", 1), -1);
  EXPECT_ERROR(ZERR_CLOSED, "process input pipe is closed");
  // Killing a child that has exited succeeds and changes nothing: the status below still names no
  // stop request.
  EXPECT_TRUE(zrtProcessKill(child.get()));
  child.reset();
  status = *static_cast<zprocessstatus*>(zrtFutureValue(future.get()));
  EXPECT_EQ(std::tuple(status.Kind, status.Code, status.Stop),
            std::tuple(ZPROCESS_EXIT_CODE, 7, ZPROCESS_STOP_NONE));

  start(program("cat"));  // Dropped while it runs, it sees the end of its input.
  EXPECT_TRUE(test::eventually(hasNoChildren));
}

TEST(Process, StatusNamesTheRequestThatEndedIt) {
  const std::tuple<bool (*)(zprocess*), int, zprocessstop> cases[] = {
      {zrtProcessInterrupt, SIGINT, ZPROCESS_STOP_INTERRUPT},
      {zrtProcessTerminate, SIGTERM, ZPROCESS_STOP_TERMINATE},
      {zrtProcessKill, SIGKILL, ZPROCESS_STOP_KILL},
      {zrtProcessKillTree, SIGKILL, ZPROCESS_STOP_KILL_TREE}};
  const cstr seconds[] = {"1000"};
  for (size_t round = 0; round < test::rounds(10, 500); ++round) {
    for (auto [request, number, stop] : cases) {
      zprocessconfig config = program("sleep", seconds);
      // Killing a tree needs a group of the child's own. The other requests must work with and
      // without one, so they alternate.
      config.NewGroup = round % 2 || stop == ZPROCESS_STOP_KILL_TREE;
      ProcessPtr child = start(config);
      if (!config.NewGroup) {
        EXPECT_FAILS(zrtProcessKillTree(child.get()), ZERR_UNSUPPORTED);
      }
      EXPECT_TRUE(request(child.get()));
      zprocessstatus status = exitOf(child);
      ASSERT_EQ(std::tuple(status.Kind, status.Signal, status.Stop),
                std::tuple(ZPROCESS_EXIT_SIGNAL, number, stop));
    }
  }
}

TEST(Process, KillingTheTreeReachesOtherGroupsOfTheSession) {
  // `set -m` puts the background job in a group of its own within the session, so a signal to
  // bash's group alone would miss it.
  const cstr arguments[] = {"-c", "set -m; sleep 1000 & echo $!; wait"};
  ProcessPtr child = start(program("bash", arguments));
  int grandchild = std::stoi(readFrom(child, '\n'));
  EXPECT_TRUE(zrtProcessKillTree(child.get()));
  EXPECT_TRUE(test::eventually([&] { return !isAlive(grandchild); }));
  exitOf(child);
}

TEST(Process, ClosingWakesATransferAndNeverRedirectsIt) {
  test::TempDir dir;
  const std::string input(1 << 20, 'x'), bystander = dir.write("bystander", "");
  std::atomic<bool> done = false;
  // `true` exits without reading, so the writes soon meet a pipe that is going away. They
  // alternate between one byte and 1 MiB, which is more than a pipe holds by default.
  auto feed = [&] {
    for (size_t round = 0; round < test::rounds(50, 2000); ++round) {
      ProcessPtr child = start(program("true"));
      while (zrtProcessWrite(child.get(), input.data(), round % 2 ? input.size() : 1) > 0) continue;
      exitOf(child);
    }
    done = true;
  };
  // Each open takes the lowest free number, often one that was just a pipe's. A write to a stale
  // number would land in this file, which must stay empty.
  auto takeNumbers = [&] {
    while (!done) file::openFile(bystander.c_str(), ZFILE_WRITE);
  };
  test::race({feed, takeNumbers});
  EXPECT_EQ(dir.read("bystander").size(), 0u);

  ProcessPtr deaf = start(shell("exec sleep 1000"));
  // The write fills the pipe and blocks until the close. It then returns a short count or -1, both
  // below 1 MiB.
  test::race({[&] { EXPECT_LT(zrtProcessWrite(deaf.get(), input.data(), input.size()), 1 << 20); },
              [&] {
                EXPECT_EQ(readFrom(deaf), "");
                EXPECT_ERROR(ZERR_CLOSED, "process output pipe is closed");
              },
              [&] {
                zrtSleep(10);
                for (auto end : {ZPROCESS_STDIN, ZPROCESS_STDOUT}) zrtProcessClose(deaf.get(), end);
              }});
  zrtProcessKill(deaf.get());
  exitOf(deaf);
}

TEST(Process, TerminalHasItsSizeAndEndsWithTheChild) {
  ASSERT_TRUE(zrtProcessTerminalSupported());
  // Echo is off so that the newline sent below doesn't show up in the output. `read` holds the
  // second stty back until the resize is done. The background sleep ignores the hangup and keeps
  // the terminal open.
  zprocessconfig config = shell(
      "stty -echo; stty size </dev/tty; read line; stty size; trap '' HUP; sleep 1000 & echo $!");
  config.Terminal = true;
  ProcessPtr child = start(config);
  EXPECT_EQ(readFrom(child, '\n'), "30 120\r\n");
  // Columns come first here, while stty prints rows first.
  EXPECT_TRUE(zrtProcessResize(child.get(), 80, 24));
  zrtProcessWrite(child.get(), "\n", 1);
  EXPECT_EQ(readFrom(child, '\n'), "24 80\r\n");
  exitOf(child);
  // The read ends although the sleep still holds the terminal, since the child's exit is what ends
  // it. The text left over is the sleep's id.
  kill(std::stoi(readFrom(child)), SIGKILL);
  EXPECT_FAILS(zrtProcessResize(child.get(), 80, 24), ZERR_CLOSED, "process terminal is closed");
}

}  // namespace
}  // namespace zrt::process
