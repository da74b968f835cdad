/*
 * Runs whole commands to their end through zrtProcessRun and zrtProcessPipeline. `Options` adds a
 * deadline, so that a hanging run fails instead of blocking the tests, and a token to cancel by.
 * `Result` performs the run while it is constructed, checks that no child is left, even after a
 * failure, and frees the output when it goes.
 */
#include <signal.h>

#include "zrt/process/process_testing.h"

namespace zrt::process {
namespace {

constexpr size_t kMebibyte = 1 << 20;

struct Options : zprocessrunoptions {
  Options() {
    zrtProcessRunOptionsInit(this);
    Deadline = zrtDeadlineAfter(test::kPatience);
  }

  // Has the run cancelled as soon as the child says something.
  void cancelOnOutput() {
    // The callback is handed UserData, hence the token in both. It accepts the chunk, so that the
    // run ends as cancelled and not as rejected.
    UserData = Cancel = token.get();
    Output = [](zprocessstream, zbytesview, ptr token) {
      return zrtCancelRequest(static_cast<zcancel*>(token)), true;
    };
  }

  async::CancelPtr token{zrtCancelCreate()};
};

struct Result : zprocessresult {
  Result(const zprocessconfig& config, const Options& options = {})
      : performed(zrtProcessRun(&config, &options, this)) {
    EXPECT_TRUE(hasNoChildren());
  }
  ~Result() { zrtProcessResultUnit(this); }

  std::string output() const { return textOf(Stdout, StdoutSize); }

  const bool performed;
};

TEST(Run, MovesLargeInputAndBothOutputsAtOnce) {
  std::string input(20 * kMebibyte, 0);
  // A period of 251 doesn't line up with chunks of a power of two, so a lost or swapped one shows.
  for (size_t i = 0; i < input.size(); ++i) input[i] = i % 251;
  Options options;
  options.Input = bytesView(input);
  options.StdoutLimit = options.StderrLimit = input.size();
  // A successful run must leave the thread's earlier error as it was.
  zrtSetErrorKind(ZERR_TIMEOUT);
  // All three streams carry 20 MiB, the 20971520 of the command, so serving one pipe at a time
  // would get stuck. The limits equal that size: an exact fit is no overflow.
  Result result(shell("head -c 20971520 /dev/zero >&2 & cat; wait"), options);
  EXPECT_ERROR(ZERR_TIMEOUT);
  EXPECT_TRUE(zrtProcessResultSuccess(&result));
  EXPECT_TRUE(result.output() == input);
  EXPECT_EQ(result.StderrSize, input.size());
  EXPECT_EQ(result.InputWritten, input.size());

  Result ignoring(shell("exit 3"), options);
  EXPECT_TRUE(ignoring.performed && !zrtProcessResultSuccess(&ignoring));
  EXPECT_EQ(ignoring.Status.Code, 3);
  EXPECT_LT(ignoring.InputWritten, input.size());
  EXPECT_EQ(ignoring.Stdout, nullptr);
}

TEST(Run, KeepsWhatTheOverflowPolicySays) {
  const zprocessconfig numbers = shell("seq 30000");
  const std::string all = Result(numbers).output();
  // seq prints 168894 bytes here. The limits keep nothing, a few bytes, a part that ends inside a
  // chunk, all but one byte, and everything, which doesn't count as truncated.
  for (size_t limit : {0ul, 7ul, 50'001ul, all.size() - 1, all.size()}) {
    Options options;
    options.StdoutLimit = limit;
    options.Overflow = ZPROCESS_OVERFLOW_KEEP_FIRST;
    EXPECT_TRUE(Result(numbers, options).output() == all.substr(0, limit)) << limit;
    options.Overflow = ZPROCESS_OVERFLOW_KEEP_LAST;
    Result last(numbers, options);
    EXPECT_TRUE(last.output() == all.substr(all.size() - limit)) << limit;
    EXPECT_EQ(last.StdoutTruncated, limit < all.size());
  }
}

TEST(Run, AFailureStopsTheChild) {
  // Once the capture is full nobody reads on, so cat ends with a broken pipe; the sleep after it
  // has to be stopped.
  Result flood(shell("cat /dev/zero; sleep 1000"));
  EXPECT_ERROR(ZERR_RANGE, "process output exceeded its capture limit");
  EXPECT_TRUE(!flood.performed && flood.StdoutTruncated && flood.Wait == ZWAIT_ERROR);

  Options options;
  options.Output = [](zprocessstream, zbytesview, ptr) { return false; };
  options.Cancel = options.token.get();
  EXPECT_FAILS(Result(shell("echo >&2; sleep 1000"), options).performed, ZERR_IO,
               "process output callback rejected a chunk");
  // The rejection cancels only the run's own token.
  EXPECT_FALSE(zrtCancelRequested(options.Cancel));
}

TEST(Run, StopsWithAsMuchForceAsItTakesAndSweepsTheSession) {
  // Ignored signals stay ignored in children and through exec. The first child gives way to the
  // interrupt. The second and its sleep ignore both requests, so after two waits of 1 ms they are
  // killed. In the third, env restores the default for the child alone, and only the sweep ends
  // its sleep.
  const std::tuple<cstr, uint64, zprocessstop> cases[] = {
      {"echo $$; exec sleep 1000", test::kPatience, ZPROCESS_STOP_INTERRUPT},
      {"trap '' INT TERM; sleep 1000 & echo $!; wait", 1000, ZPROCESS_STOP_KILL_TREE},
      // The child gives way, but its own child does not.
      {"trap '' INT; sleep 1000 & exec env --default-signal bash -c \"echo $!; exec sleep 1000\"",
       test::kPatience, ZPROCESS_STOP_INTERRUPT}};
  for (auto [command, grace, stop] : cases) {
    Options options;
    options.StopGrace = grace;
    options.cancelOnOutput();
    Result result(shell(command), options);
    EXPECT_TRUE(result.performed && result.Wait == ZWAIT_CANCELLED) << command;
    EXPECT_EQ(result.Status.Stop, stop) << command;
    EXPECT_TRUE(test::eventually([&] { return !isAlive(std::stoi(result.output())); })) << command;
    // The token is cancelled by now, so this run starts nothing.
    EXPECT_EQ(Result(shell(command), options).Status.Kind, ZPROCESS_EXIT_NONE);
  }
}

TEST(Run, ABackgroundGrandchildDoesNotOutlastTheDeadline) {
  // On a busy machine the deadline may come before the child's exit, so it is raised until it
  // doesn't.
  for (uint64 timeout = 100'000;; timeout *= 2) {
    Options options;
    options.Deadline = zrtDeadlineAfter(timeout);
    Result result(shell("sleep 1000 & echo $!"), options);
    ASSERT_TRUE(result.performed && result.Wait == ZWAIT_TIMEOUT);
    // The child itself was cut off, which doesn't show the case yet, so the time is doubled.
    if (result.Status.Stop != ZPROCESS_STOP_NONE) continue;
    int grandchild = std::stoi(result.output());
    // The child left by itself, so its session isn't swept.
    EXPECT_TRUE(isAlive(grandchild));
    kill(grandchild, SIGKILL);
    break;
  }
  EXPECT_EQ(Result(shell("(sleep 0.05; echo late) &")).output(), "late\n");

  // Nor one that has escaped the session and writes faster than it is read.
  Options options;
  // setsid takes `yes` out of the sweep's reach. A limit of 0 that keeps the first bytes drops the
  // output without failing, so the cancellation is what ends the run.
  options.cancelOnOutput();
  options.StdoutLimit = 0;
  options.Overflow = ZPROCESS_OVERFLOW_KEEP_FIRST;
  EXPECT_EQ(Result(shell("setsid yes &"), options).Wait, ZWAIT_CANCELLED);
}

TEST(Run, EndsATerminalsInput) {
  zprocessconfig config = shell("test -t 0 && wc -l");
  config.Terminal = true;
  Options options;
  // The run adds a newline after "two" before the Ctrl+D, so wc counts 2 lines and not 1.
  options.Input = bytesView("one\ntwo");
  Result result(config, options);
  EXPECT_TRUE(zrtProcessResultSuccess(&result));
  EXPECT_TRUE(result.output().find("2\r\n") != std::string::npos) << result.output();
}

TEST(Pipeline, ConnectsItsStagesAndReportsEach) {
  zprocessconfig stages[] = {shell("sort; echo first >&2"), shell("cat; echo merged >&2; exit 4"),
                             shell("tr a-z A-Z")};
  stages[1].Stderr.Mode = ZPROCESS_IO_MERGE;
  zprocesspipelineoptions options;
  zrtProcessPipelineOptionsInit(&options);
  options.Input = bytesView("b\na\n");
  // Refuses a chunk that isn't the last stage's stdout or the first one's stderr, so output that
  // turns up elsewhere fails the run.
  options.Output = [](size_t stage, zprocessstream stream, zbytesview, ptr) {
    return stage == (stream == ZPROCESS_STDOUT ? 2 : 0);
  };
  zprocesspipelineresult result;
  ASSERT_TRUE(zrtProcessPipeline(stages, 3, &options, &result));
  EXPECT_EQ(textOf(result.Stdout, result.StdoutSize), "A\nB\nMERGED\n");
  EXPECT_EQ(textOf(result.Stages[0].Stderr, result.Stages[0].StderrSize), "first\n");
  EXPECT_EQ(result.Stages[1].Status.Code, 4);
  EXPECT_FALSE(zrtProcessPipelineSuccess(&result));
  zrtProcessPipelineResultUnit(&result);

  stages[0] = shell("sleep 1000");
  // The last stage can't start when the first two already run, so those have to be stopped and
  // reaped.
  stages[2].WorkDir = "/dev/null/none";
  EXPECT_FAILS(zrtProcessPipeline(stages, 3, &options, &result), ZERR_NOT_FOUND);
  EXPECT_TRUE(hasNoChildren() && !result.Stages);
}

}  // namespace
}  // namespace zrt::process
