/*
 * Tests a logger through recorders that stand in for real sinks. The fixture gives each test a
 * logger named "app" at DEBUG and two recorders, whose callbacks a test replaces to choose
 * results, to log again or to detach. What arrived is then compared with the logger's results, its
 * counters and the number of sinks dropped. The last test leaves the fixture aside and runs real
 * file, queue and ring sinks under failing allocations.
 */
#include "zrt/log/log_testing.h"

namespace zrt::log {
namespace {

struct Logger : testing::Test {
  void attach(Recorder& recorder, zloglevel level = ZLOG_TRACE) {
    // The handle from newSink() ends with this statement, which leaves the logger as the sink's
    // owner.
    EXPECT_TRUE(zrtLogAttach(logger.get(), recorder.newSink(level).get()));
  }
  zlogresult info() { return zrtLog(logger.get(), ZLOG_INFO, strView("info")); }

  test::ExpectNoLeaks noLeaks;
  Recorder first, second;
  // Declared last and so destroyed first: its sinks still point to the recorders as they are
  // dropped. The leak check, declared first, ends after all of them.
  LoggerPtr logger{zrtLogCreate(strView("app"), ZLOG_DEBUG)};
};

TEST_F(Logger, FiltersByItsOwnLevelAndThenByEachSinks) {
  EXPECT_EQ(info(), ZLOG_RESULT_SKIPPED);
  attach(first);
  attach(second, ZLOG_WARN);
  for (zloglevel level : {ZLOG_TRACE, ZLOG_DEBUG, ZLOG_WARN}) {
    zrtLogPrintf(logger.get(), level, "%s %d", zrtLogLevelName(level), level);
  }
  EXPECT_TRUE(zrtLogSetLevel(logger.get(), ZLOG_OFF));
  zrtLog(logger.get(), ZLOG_FATAL, {});
  EXPECT_EQ(first.messages(), (Messages{"DEBUG 1", "WARN 3"}));
  EXPECT_EQ(second.messages(), Messages{"WARN 3"});
  // Records are counted, not deliveries: WARN reached two sinks but is one of the two written. The
  // three skipped are the one sent before any sink was attached, TRACE below the logger's level,
  // and FATAL after the level went to OFF.
  zlogstats stats = statsOf(zrtLogStats, logger);
  EXPECT_EQ(std::tuple(stats.Submitted, stats.Written, stats.Skipped), std::tuple(5, 2, 3));
}

TEST_F(Logger, RefusesBadRecordsWithoutCountingThem) {
  // Type 8 lies just past the last field type, and `hollow` claims one byte at a null address.
  const zlogfield unknown{.Type = zlogfieldtype(8)}, hollow = zrtLogFieldString({}, {nullptr, 1});
  for (const zlogrecord& record :
       std::initializer_list<zlogrecord>{{.Level = ZLOG_OFF},
                                         {.Level = zloglevel(-1)},
                                         {.Message = {nullptr, 1}},
                                         {.FieldCount = 1},
                                         {.Fields = &unknown, .FieldCount = 1},
                                         {.Fields = &hollow, .FieldCount = 1}}) {
    EXPECT_FAILS(zrtLogSubmit(logger.get(), &record) != ZLOG_RESULT_ERROR, ZERR_ARGUMENT);
  }
  // Formatting fails before there is a record, hence another kind of error than above.
  EXPECT_FAILS(zrtLogPrintf(logger.get(), ZLOG_INFO, "%n", nullptr) != ZLOG_RESULT_ERROR,
               ZERR_VALUE);
  EXPECT_EQ(statsOf(zrtLogStats, logger).Submitted, 0u);
}

TEST_F(Logger, PassesSourceAndFieldsOnUnderItsOwnName) {
  std::string line;
  first.onWrite = [&](const zlogrecord& record) {
    zlogtextconfig format;
    zrtLogTextConfigInit(&format, ZLOG_TEXT_FULL);
    // The time differs with each run and would spoil the comparison below.
    format.Flags &= ~ZLOG_TEXT_TIME;
    line = test::takeText(zrtLogText(&record, &format, nullptr));
    return ZLOG_RESULT_WRITTEN;
  };
  attach(first);
  zlogfield field = zrtLogFieldInt(strView("id"), 7);
  zrtLogSourcePrintf(logger.get(), ZLOG_WARN, &field, 1, strView("a.c"), strView("f"), 3, 9, "%.1f",
                     0.5);
  EXPECT_EQ(line, "WARN app a.c:3 f thread=9 - 0.5 id=7\n");
}

TEST_F(Logger, CombinesResultsAndKeepsTheFirstFailureOrTheCallersError) {
  attach(first);
  attach(second);
  const struct {
    int first, second;
    zlogresult combined;
    // The error left after the call. On success it is the TIMEOUT that the caller had set before,
    // even where the first sink raised PERMISSION. On failure the first failing sink decides: its
    // own error if it set one, IO if it set none, and INTERNAL for the result 3, which is no valid
    // one.
    zerrkind error;
  } kCases[] = {{ZLOG_RESULT_WRITTEN, ZLOG_RESULT_DROPPED, ZLOG_RESULT_WRITTEN, ZERR_TIMEOUT},
                {ZLOG_RESULT_DROPPED, ZLOG_RESULT_WRITTEN, ZLOG_RESULT_WRITTEN, ZERR_TIMEOUT},
                {ZLOG_RESULT_DROPPED, ZLOG_RESULT_SKIPPED, ZLOG_RESULT_DROPPED, ZERR_TIMEOUT},
                {ZLOG_RESULT_ERROR, ZLOG_RESULT_ERROR, ZLOG_RESULT_ERROR, ZERR_PERMISSION},
                {ZLOG_RESULT_WRITTEN, ZLOG_RESULT_ERROR, ZLOG_RESULT_ERROR, ZERR_IO},
                {3, ZLOG_RESULT_WRITTEN, ZLOG_RESULT_ERROR, ZERR_INTERNAL}};
  for (const auto& one : kCases) {
    first.onWrite = [&](auto&) {
      EXPECT_EQ(zrtGetError(), nullptr);
      return fail(ZERR_PERMISSION).as(zlogresult(one.first));
    };
    second.onWrite = [&](auto&) { return zlogresult(one.second); };
    zrtSetErrorKind(ZERR_TIMEOUT);
    EXPECT_EQ(info(), one.combined);
    EXPECT_ERROR(one.error);
  }
  first.onFlush = [] { return false; };
  EXPECT_FAILS(zrtLogFlush(logger.get()), ZERR_IO, "log sink flush callback failed");
  // One message for each of the six cases and one "(flush)": a failing first sink doesn't keep the
  // second from its turn.
  EXPECT_EQ(second.messages().size(), std::size(kCases) + 1);
}

TEST_F(Logger, ASinkThatDetachesItselfLivesUntilTheRecordIsThrough) {
  SinkPtr sink = first.newSink();
  zlogsink* borrowed = sink.get();
  EXPECT_TRUE(zrtLogAttach(logger.get(), borrowed));
  EXPECT_FAILS(zrtLogAttach(logger.get(), borrowed), ZERR_EXISTS);
  attach(second);
  // From here on only the logger owns the sink.
  sink.reset();
  first.onWrite = [&](auto&) {
    EXPECT_TRUE(zrtLogDetach(logger.get(), borrowed));
    // Detaching what isn't attached returns false but sets no error.
    EXPECT_FALSE(zrtLogDetach(logger.get(), borrowed) || zrtGetError());
    EXPECT_EQ(first.drops, 0);
    // The inner record takes the new list, where only the second sink is left. The outer one goes
    // on through the old list afterwards, so "inner" arrives before "info".
    return zrtLog(logger.get(), ZLOG_INFO, strView("inner"));
  };
  EXPECT_EQ(info(), ZLOG_RESULT_WRITTEN);
  EXPECT_EQ(first.drops, 1);
  EXPECT_EQ(second.messages(), (Messages{"inner", "info"}));
  EXPECT_EQ(zrtLogDetachAll(logger.get()), 1u);
}

TEST_F(Logger, ThreadsAttachAndDetachWhileTheyLog) {
  attach(first);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([&] {
      for (int round = 0; round < 200; round++) {
        SinkPtr own = second.newSink();
        EXPECT_TRUE(zrtLogAttach(logger.get(), own.get()));
        info();
        EXPECT_TRUE(zrtLogDetach(logger.get(), own.get()));
      }
    });
  }
  // Joins the threads, so that the counts below are final.
  threads.clear();
  // Eight threads times 200 rounds. A list replaced on the basis of an outdated one could lose a
  // sink or bring one back, and these numbers would be off.
  EXPECT_EQ(first.messages().size(), 1600u);
  EXPECT_EQ(second.drops, 1600);
  EXPECT_EQ(zrtLogSinkCount(logger.get()), 1u);
}

TEST_F(Logger, TheDefaultKeepsItsLoggerAlive) {
  attach(first);
  // Having no default is not an error: the result is null and no error is set.
  EXPECT_FALSE(zrtLogDefault() || zrtGetError());
  EXPECT_TRUE(zrtLogSetDefault(logger.get()));
  logger.reset();
  // zrtLogDefault() hands out a reference of its own, which the temporary handle gives back.
  EXPECT_EQ(asText(zrtLogName(LoggerPtr(zrtLogDefault()).get())), "app");
  EXPECT_EQ(first.drops, 0);
  // Takes away the last reference, so the logger goes and drops its sink.
  EXPECT_TRUE(zrtLogSetDefault(nullptr));
  EXPECT_EQ(first.drops, 1);
}

TEST(Logging, SurvivesEachFailedAllocation) {
  test::TempDir dir;
  const std::string path = dir / "log";
  test::failEachAllocation([&] {
    zlogfileoptions options;
    zrtLogFileOptionsInit(&options, path.c_str());
    // With a backup the rotation has to build names and rename, instead of merely cutting the
    // file.
    options.BackupCount = 1;
    zlogringconfig ring;
    zrtLogRingConfigInit(&ring);
    ring.Capacity = 2;
    LoggerPtr logger(zrtLogCreate(strView("app"), ZLOG_INFO));
    SinkPtr file(logger ? zrtLogJsonFile(&options, nullptr) : nullptr);
    // The chain stops at the first step that fails, and the handles then release whatever was
    // built before it.
    return file && zrtLogAddTextFile(logger.get(), &options, nullptr) &&
           zrtLogAddAsync(logger.get(), file.get(), nullptr) &&
           zrtLogAddRing(logger.get(), file.get(), &ring) &&
           zrtLogPrintf(logger.get(), ZLOG_INFO, "%d", 1) == ZLOG_RESULT_WRITTEN &&
           zrtLogFileRotate(file.get());
  });
}

}  // namespace
}  // namespace zrt::log
