/*
 * Runs file sinks against real files in a temporary directory and compares the complete contents
 * afterwards. The fixture holds the options, which a test changes before open() builds the sink
 * from them. Failures are real as well: process limits take away descriptors or file space, and a
 * directory stands where a backup should go. The last test sends records from eight threads
 * through several wrappers into one file, and balances the lines found there against the sink's
 * and the logger's own counts.
 */
#include <filesystem>
#include <set>
#include <thread>

#include "testing/limit.h"
#include "zrt/log/log_testing.h"

namespace zrt::log {
namespace {

namespace fs = std::filesystem;

using test::Limit;

struct FileSink : testing::Test {
  FileSink() { zrtLogFileOptionsInit(&options, path.c_str()); }

  void open() { sink.reset(zrtLogTextFile(&options, &kPlainLines)); }
  void write(const Messages& messages) {
    for (const std::string& message : messages) EXPECT_EQ(say(sink, message), ZLOG_RESULT_WRITTEN);
  }
  zlogfilestats stats() { return statsOf(zrtLogFileStats, sink); }

  using Files = std::map<std::string, std::string>;
  // Directories are left out, so an obstacle in a backup's place doesn't show up in the
  // comparison.
  Files files() {
    Files found;
    for (const auto& entry : fs::directory_iterator(dir.path())) {
      std::string name = entry.path().filename();
      if (entry.is_regular_file()) found[name] = dir.read(name);
    }
    return found;
  }

  // Members are destroyed in reverse order: the sink goes before the directory it writes to, and
  // the leak check ends last. The options point into `path`, which therefore has to outlive them.
  test::ExpectNoLeaks noLeaks;
  test::TempDir dir;
  const std::string path = dir / "log";
  zlogfileoptions options;
  SinkPtr sink;
};

TEST_F(FileSink, RotatesBeforeARecordThatDoesNotFit) {
  dir.write("log", "old\n");
  options.MaxBytes = 8;
  options.BackupCount = 2;
  open();
  write({"abc", "too long for one", "d"});
  // "old\n" and "abc\n" fill the 8 bytes exactly, so they share a file. The next record has 17
  // bytes and gets an empty file to itself, and "d" then forces the second rotation.
  EXPECT_EQ(files(),
            (Files{{"log.2", "old\nabc\n"}, {"log.1", "too long for one\n"}, {"log", "d\n"}}));
  EXPECT_TRUE(zrtLogFileRotate(sink.get()));
  EXPECT_EQ(files(), (Files{{"log.2", "too long for one\n"}, {"log.1", "d\n"}, {"log", ""}}));
  // Two rotations by size and one by request make 3. The bytes are 4 + 17 + 2 = 23, without the 4
  // that were there before the sink opened.
  EXPECT_EQ(std::tuple(stats().Rotations, stats().Records, stats().WrittenBytes),
            std::tuple(3, 3, 23));
}

TEST_F(FileSink, TruncatesAtTheStartAndWithoutBackupsButNeverOnReopening) {
  dir.write("log", "old\n");
  options.Mode = ZLOG_FILE_TRUNCATE;
  options.MaxBytes = 8;
  open();
  write({"a"});
  fs::rename(path, dir / "moved");
  dir.write("log", "new\n");
  // The sink still holds the renamed file open, so "b" follows "a" there and not in the new file
  // at the path.
  write({"b"});
  EXPECT_TRUE(zrtLogFileReopen(sink.get()));
  write({"c"});
  EXPECT_EQ(files(), (Files{{"moved", "a\nb\n"}, {"log", "new\nc\n"}}));
  // "new\nc\n" has 6 bytes and 4 more would exceed 8. With no backups to keep, the rotation
  // discards the old content.
  write({"def"});
  EXPECT_EQ(files(), (Files{{"moved", "a\nb\n"}, {"log", "def\n"}}));
}

TEST_F(FileSink, SinksThatRotateTheSameFileLoseNoLine) {
  options.MaxBytes = 1000;
  // 28,000 bytes in files of up to 994 need about 29 files, so 100 backups are enough that none is
  // deleted and the total can be exact.
  options.BackupCount = 100;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this] {
      // Each thread opens a sink of its own, so the rotations meet in the file system and not at a
      // lock inside one sink.
      SinkPtr own(zrtLogTextFile(&options, &kPlainLines));
      for (int line = 0; line < 1000; ++line) EXPECT_EQ(say(own, "a line"), ZLOG_RESULT_WRITTEN);
    });
  }
  for (std::thread& thread : threads) thread.join();
  size_t total = 0;
  for (auto& [name, content] : files()) total += content.size();
  EXPECT_EQ(total, 4 * 1000 * std::string("a line\n").size());
}

TEST_F(FileSink, ADeviceIsNeverRenamed) {
  fs::create_symlink("/dev/null", path);
  options.MaxBytes = options.BackupCount = 1;
  open();
  write({"a", "b"});
  EXPECT_FAILS(zrtLogFileRotate(sink.get()), ZERR_TYPE, "only a regular file can be rotated");
  EXPECT_EQ(fs::read_symlink(path), "/dev/null");
}

TEST_F(FileSink, RecordsGoOnWhileARenameFails) {
  // A directory with something in it can't be replaced by renaming a file onto it, so each
  // rotation fails until it is removed.
  dir.write("log.1/obstacle", "");
  options.MaxBytes = options.BackupCount = 1;
  open();
  write({"a", "b", "c"});
  // The records were written, so the failed rotations behind them must not leave an error with the
  // caller.
  EXPECT_EQ(zrtGetError(), nullptr);
  EXPECT_FAILS(zrtLogFileRotate(sink.get()), ZERR_IO, "failed to rotate the log file");
  fs::remove_all(dir / "log.1");
  write({"d"});
  EXPECT_EQ(files(), (Files{{"log.1", "a\nb\nc\n"}, {"log", "d\n"}}));
}

TEST_F(FileSink, ARotationThatKeepsFailingCostsNoBackup) {
  options.MaxBytes = 1;
  options.BackupCount = 3;
  open();
  write({"a", "b", "c"});
  {
    // With a limit of 0 no new descriptor can be opened, while the one the sink already holds goes
    // on working.
    Limit noDescriptors(RLIMIT_NOFILE, 0);
    for (cstr message : {"d", "e", "f", "g", "h"}) say(sink, message);
    zrtLogFileReopen(sink.get());
  }
  EXPECT_ERROR(ZERR_IO, "failed to reopen the log file");
  write({"i"});
  // Five records met a failing rotation, yet the backups moved up only once, and the five lines
  // joined "c" in the file that was still open.
  EXPECT_EQ(
      files(),
      (Files{{"log.3", "a\n"}, {"log.2", "b\n"}, {"log.1", "c\nd\ne\nf\ng\nh\n"}, {"log", "i\n"}}));
}

TEST_F(FileSink, AFileThatAppearsAfterAFailedRotationIsKept) {
  options.MaxBytes = 1;
  options.BackupCount = 2;
  open();
  write({"a"});
  {
    Limit noDescriptors(RLIMIT_NOFILE, 0);
    say(sink, "b");
  }
  // "b" has joined "a" in the file that was open before the failed rotation. The file that now
  // appears at the path must become a backup of its own and not be overwritten.
  dir.write("log", "new\n");
  write({"c"});
  EXPECT_EQ(files(), (Files{{"log.2", "a\nb\n"}, {"log.1", "new\n"}, {"log", "c\n"}}));
}

TEST_F(FileSink, ARecordAfterAShortWriteStartsOnANewLine) {
  open();
  // Each limit is the size the file may reach. 0 lets nothing in, 3 lets in "par", and 3 again
  // leaves no room. 4 has room only for the line feed that ends the broken line, and 6 then lets
  // in "mo".
  const std::pair<rlim_t, cstr> kAttempts[] = {
      {0, "none"}, {3, "part"}, {3, "none"}, {4, "none"}, {6, "more"}};
  for (auto [room, message] : kAttempts) {
    // The temporary Limit lives to the end of the full expression, so it covers the write and is
    // lifted before the checks.
    zlogresult result = (Limit(RLIMIT_FSIZE, room), say(sink, message));
    EXPECT_EQ(result, ZLOG_RESULT_ERROR);
    EXPECT_ERROR(ZERR_IO, "failed to write the complete log record");
  }
  EXPECT_TRUE(zrtLogFileReopen(sink.get()));
  write({"a", "b"});
  // The line feed after "mo" comes with the first record after the reopening, so the sink still
  // knows that the file ends in the middle of a line.
  EXPECT_EQ(dir.read("log"), "par\nmo\na\nb\n");
  EXPECT_EQ(std::tuple(stats().Records, stats().CurrentBytes), std::tuple(2, 11));
}

TEST_F(FileSink, SynchronisesByItsPolicyAndOnAFlush) {
  for (auto [policy, interval, syncs] : {std::tuple(ZLOG_FILE_SYNC_MANUAL, uint64{1}, 0u),
                                         {ZLOG_FILE_SYNC_RECORD, UINT64_MAX, 2},
                                         {ZLOG_FILE_SYNC_INTERVAL, zrtClock(), 1}}) {
    options.Sync = policy;
    options.SyncInterval = interval;
    open();
    write({"a", "b"});
    EXPECT_TRUE(zrtLogSinkFlush(sink.get()));
    EXPECT_EQ(stats().Syncs, syncs + 1);
  }
}

TEST_F(FileSink, AFormatterCanNeitherReenterNorExceedTheLimit) {
  static int drops;
  // The counter is static because the Drop callback can't capture, so it has to be reset for a
  // repeated run.
  drops = 0;
  options.RecordLimit = 4;
  zlogfileconfig config{options,
                        [](const zlogrecord* record, zlogwriteproc write, ptr data, ptr own) {
                          auto& sink = *static_cast<SinkPtr*>(own);
                          EXPECT_EQ(say(sink, "inner"), ZLOG_RESULT_DROPPED);
                          EXPECT_TRUE(zrtLogSinkFlush(sink.get()));
                          EXPECT_FAILS(zrtLogFileRotate(sink.get()), ZERR_STATE);
                          // The results of both writes are ignored on purpose: the sink itself has
                          // to remember that it refused a piece.
                          write(bytesView(asText(record->Message)), data);
                          write(bytesView(";"), data);
                          return record->Message.Size > 0;
                        },
                        [](ptr) { ++drops; }, &sink};
  sink.reset(zrtLogFile(&config));
  // "abcd" uses up the 4 bytes and ";" is refused. The formatter still returns true, yet the
  // record fails with the error of the limit.
  EXPECT_FAILS(say(sink, "abcd") != ZLOG_RESULT_ERROR, ZERR_RANGE,
               "formatted log record exceeds the configured byte limit");
  EXPECT_FAILS(say(sink, "") != ZLOG_RESULT_ERROR, ZERR_IO, "failed to format the log record");
  write({"abc"});
  EXPECT_EQ(dir.read("log"), "abc;");

  // The path is now a directory, which can't be opened as a log file.
  config.Options.Path = dir.path().c_str();
  EXPECT_FAILS(zrtLogFile(&config), ZERR_IO, "failed to open the log file");
  config.Options.RecordLimit = 0;
  EXPECT_FAILS(zrtLogFile(&config), ZERR_ARGUMENT, "invalid log file configuration");
  EXPECT_FAILS(zrtLogRingTarget(sink.get()), ZERR_ARGUMENT);
  sink.reset();
  // Only the sink that was created dropped its data. The two failed creations left it with the
  // caller.
  EXPECT_EQ(drops, 1);
}

// A way into the file, and how many records it says that it has lost on the way.
struct Road {
  cstr name;
  zlogsink* (*wrap)(zlogsink* file);
  uint64 (*lost)(const SinkPtr& wrapper);
};

template <zlogasyncfull kFull>
zlogsink* wrapAsync(zlogsink* file) {
  zlogasyncconfig config;
  zrtLogAsyncConfigInit(&config);
  config.Full = kFull;
  config.Capacity = 32;
  return zrtLogAsync(file, &config);
}

// Adds up all the ways in which a record can vanish. The blocking road counts only failures, since
// it waits instead of dropping.
uint64 lostByAsync(const SinkPtr& wrapper) {
  zlogasyncstats stats = statsOf(zrtLogAsyncStats, wrapper);
  return stats.DroppedNewest + stats.DroppedOldest + stats.Failed;
}

const Road kRoads[] = {
    {"Direct", zrtLogSinkRef, [](auto& file) { return statsOf(zrtLogSinkStats, file).Failed; }},
    {"Blocking", wrapAsync<ZLOG_ASYNC_BLOCK>,
     [](auto& wrapper) { return statsOf(zrtLogAsyncStats, wrapper).Failed; }},
    {"DroppingNewest", wrapAsync<ZLOG_ASYNC_DROP_NEWEST>, lostByAsync},
    {"DroppingOldest", wrapAsync<ZLOG_ASYNC_DROP_OLDEST>, lostByAsync},
    {"Ring",
     [](zlogsink* file) {
       zlogringconfig config;
       zrtLogRingConfigInit(&config);
       config.Capacity = 32;
       return zrtLogRing(file, &config);
     },
     [](auto& wrapper) {
       zlogringstats stats = statsOf(zrtLogRingStats, wrapper);
       return stats.Dropped + stats.Failed;
     }}};

struct EightThreads : FileSink, testing::WithParamInterface<Road> {
  // Waits for the file to meet a few more records, whatever becomes of them.
  void awaitRecords() {
    // Submitted counts failed records too, so this also ends while writes are failing.
    uint64 goal = statsOf(zrtLogSinkStats, sink).Submitted + 100;
    await([&] { return statsOf(zrtLogSinkStats, sink).Submitted >= goal; });
  }

  // The file can't reach its rotation size, so the disk stays full until the limit is lifted.
  void fillTheDisk() {
    // 20,000 / 4 + 7 = 5007 bytes. A line takes 20 with its line feed, so a file of whole lines
    // that grows up to the limit is cut 7 bytes into a line.
    Limit full(RLIMIT_FSIZE, options.MaxBytes / 4 + 7);
    uint64 goal = statsOf(zrtLogSinkStats, sink).Failed + 20;
    await([&] { return statsOf(zrtLogSinkStats, sink).Failed >= goal; });
  }
};

TEST_P(EightThreads, LoseNoLineUncountedAcrossRotationReopeningAndAFullDisk) {
  constexpr size_t kLength = 19, kRounds = 3;
  options.MaxBytes = 20'000;
  options.BackupCount = 1000;
  open();
  SinkPtr road(GetParam().wrap(sink.get()));
  LoggerPtr logger(zrtLogCreate({}, ZLOG_INFO));
  ASSERT_TRUE(zrtLogAttach(logger.get(), road.get()));

  std::atomic<bool> stop = false;
  std::vector<std::jthread> threads;
  for (int id = 0; id < 8; id++) {
    threads.emplace_back([&, id] {
      for (int number = 0; !stop; number++) {
        zlogresult result = zrtLogPrintf(logger.get(), ZLOG_INFO, "<%d %015d>", id, number);
        if (result != ZLOG_RESULT_WRITTEN || number % 16 == 0) zrtSleep(1);
      }
    });
  }
  for (size_t round = 0; round < kRounds; round++) {
    awaitRecords();
    fillTheDisk();
    awaitRecords();
    EXPECT_TRUE(zrtLogFileRotate(sink.get()));
    awaitRecords();
    std::error_code midRotation;
    // Another thread may be in the middle of a rotation, with no file at the path. The error code
    // keeps that from throwing, and the result doesn't matter.
    fs::rename(path, dir / ("moved" + std::to_string(round)), midRotation);
    EXPECT_TRUE(zrtLogFileReopen(sink.get()));
  }
  stop = true;
  // Destroying the jthreads joins them. Only then does the flush cover every record, and only then
  // do the counts stand still.
  threads.clear();
  ASSERT_TRUE(zrtLogFlush(logger.get()));
  // With more rotations than backups, files would have been deleted and the sums below would mean
  // nothing.
  ASSERT_LE(stats().Rotations, options.BackupCount);

  std::set<std::string> whole;
  size_t fragments = 0;
  for (const auto& [name, content] : files()) {
    std::istringstream text(content);
    std::string latest[8];
    for (std::string line; std::getline(text, line);) {
      // A line that starts otherwise would be the rest of a broken one, or a record glued to it.
      ASSERT_EQ(line.rfind('<'), 0u) << name << ": " << line;
      if (line.size() < kLength) {
        ++fragments;
        continue;
      }
      // Also catches a line that is too long, because the rest from the last expected position
      // must be exactly one character.
      ASSERT_EQ(line.substr(kLength - 1), ">");
      // The numbers are padded to 15 digits, so comparing text compares numbers. Within one file,
      // each thread's lines must keep their order.
      ASSERT_LT(std::exchange(latest[line[1] - '0'], line), line);
      ASSERT_TRUE(whole.insert(line).second) << line;
    }
  }
  // Each full disk may cut one line, since the records that fail after it add nothing.
  EXPECT_LE(fragments, kRounds);
  EXPECT_EQ(whole.size(), stats().Records);
  // Each submitted record is either a whole line in some file or counted as lost by its road.
  EXPECT_EQ(whole.size() + GetParam().lost(road), statsOf(zrtLogStats, logger).Submitted);
}

INSTANTIATE_TEST_SUITE_P(Roads, EightThreads, testing::ValuesIn(kRoads),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace zrt::log
