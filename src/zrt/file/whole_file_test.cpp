/*
 * Tests reading, writing, copying and moving single files, mostly by looking at what a failure
 * leaves behind. Size limits on the process stand in for a full disk, and a child process is
 * killed in the middle of its writes. After such failures the target must hold one whole version.
 * Counting the entries of the temporary directory shows whether a draft was left beside it.
 */
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>
#include <thread>

#include "testing/limit.h"
#include "testing/test.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

using std::string;

class WholeFile : public testing::Test {
 protected:
  // The expected modes below depend on this mask.
  WholeFile() { umask(022); }

  static zfileinfo stat(const string& path) {
    zfileinfo info{};
    zrtPathStat(path.c_str(), false, &info);
    return info;
  }
  size_t entryCount() const {
    return std::distance(std::filesystem::directory_iterator(dir.path()), {});
  }

  test::TempDir dir;
  string path = dir / "f", other = dir / "g";
};

TEST_F(WholeFile, ReadsUpToTheLimitWithATerminator) {
  size_t size = 1;
  ASSERT_TRUE(zrtFileWriteAll(path.c_str(), {}));
  EXPECT_EQ(test::takeText(str(zrtFileReadAllLimit(path.c_str(), 0, &size))), "");
  EXPECT_EQ(size, 0u);
  ASSERT_TRUE(zrtFileAppend(path.c_str(), bytesView("abc")) &&
              zrtFileAppend(path.c_str(), bytesView("d")));
  EXPECT_EQ(test::takeText(str(zrtFileReadAllLimit(path.c_str(), 4, nullptr))), "abcd");
  EXPECT_FAILS(zrtFileReadAllLimit(path.c_str(), 3, &size), ZERR_RANGE,
               "the file exceeds the configured read limit");
  // This device never ends, so only the limit can stop the reading.
  EXPECT_FAILS(zrtFileReadAllLimit("/dev/zero", 100'000, &size), ZERR_RANGE);
}

TEST_F(WholeFile, ReadsMoreThanTheSizeAnnounced) {
  string content(300'000, 'x');
  // A pipe announces no size, so the buffer has to grow while reading. The limit equals the
  // content's length, which must still be accepted.
  ASSERT_TRUE(zrtFifoCreate(path.c_str(), 0600));
  std::jthread writer([&] { zrtFileWriteAll(path.c_str(), bytesView(content)); });
  EXPECT_EQ(test::takeText(str(zrtFileReadAllLimit(path.c_str(), content.size(), nullptr))),
            content);
}

TEST_F(WholeFile, AtomicWriteKeepsTheModeUnlessItStoresASecret) {
  ASSERT_TRUE(zrtFileWriteAtomic(path.c_str(), bytesView("one")));
  EXPECT_EQ(stat(path).Mode, 0644u);
  zrtPathSetMode(path.c_str(), true, 0760);
  ASSERT_TRUE(zrtFileWriteAtomic(path.c_str(), bytesView("two")));
  EXPECT_EQ(stat(path).Mode, 0760u);
  // The private mode takes away what group and others had but leaves the owner's bits: 0760
  // becomes 0700.
  ASSERT_TRUE(writeFileAtomic(path.c_str(), bytesView("key"), kPrivateFileMode));
  EXPECT_EQ(stat(path).Mode, 0700u);
  EXPECT_EQ(dir.read("f"), "key");

  zrtLinkCreate("f", other.c_str(), false);
  EXPECT_FAILS(zrtFileWriteAtomic(other.c_str(), {}), ZERR_TYPE,
               "the atomic write target is not a regular file");
  // The link is replaced by a new file with its own mode, and f, to which it led, keeps its text.
  ASSERT_TRUE(writeFileAtomic(other.c_str(), bytesView("new"), kPrivateFileMode));
  EXPECT_EQ(stat(other).Mode, 0600u);
  EXPECT_EQ(dir.read("f"), "key");
  EXPECT_EQ(entryCount(), 2u);
}

TEST_F(WholeFile, FailedWritesLeaveTheTargetAndNothingElse) {
  dir.write("f", "old");
  string large(5000, 'x');
  dir.write("g", large);
  {
    test::Limit fullDisk(RLIMIT_FSIZE, 1000);
    EXPECT_FAILS(zrtFileWriteAtomic(path.c_str(), bytesView(large)), ZERR_IO);
    EXPECT_FAILS(zrtFileCopy(other.c_str(), path.c_str(), true), ZERR_IO,
                 "failed to write the file");
  }
  EXPECT_EQ(dir.read("f"), "old");
  EXPECT_EQ(entryCount(), 2u);
}

TEST_F(WholeFile, AtomicWriteSurvivesAKillAtAnyMoment) {
  // The versions differ in letter and length, so a mixture or a cut-off file matches neither.
  const string versions[] = {string(300'000, 'a'), string(70'000, 'b')};
  dir.write("f", versions[0]);
  std::minstd_rand random;
  for (size_t round = test::rounds(100, 3000); round--;) {
    int started[2];
    ASSERT_EQ(pipe(started), 0);
    pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
      close(started[1]);
      // Writes the two versions in turn until it is killed. If a write fails, the loop ends and
      // the normal exit makes the WIFSIGNALED check fail.
      for (size_t i = round; zrtFileWriteAtomic(path.c_str(), bytesView(versions[i % 2]));) ++i;
      _exit(1);
    }
    // The read below returns 0 once both processes have closed the writing end, which shows that
    // the child is running. Without this close it would wait forever.
    close(started[1]);
    char byte;
    EXPECT_EQ(read(started[0], &byte, 1), 0);
    close(started[0]);
    usleep(random() % 5000);
    kill(child, SIGKILL);
    int status;
    ASSERT_TRUE(waitpid(child, &status, 0) == child && WIFSIGNALED(status));

    string found = dir.read("f");
    ASSERT_TRUE(found == versions[0] || found == versions[1]) << found.size();
    for (auto& entry : std::filesystem::directory_iterator(dir.path())) {
      // A killed write may leave its draft behind. That is allowed, so it is removed before the
      // entries are counted.
      if (entry.path().filename().string().starts_with(".zrt-write-")) remove(entry);
    }
    ASSERT_EQ(entryCount(), 1u);
  }
}

TEST_F(WholeFile, CopiesAndMovesOnlyRegularFiles) {
  string content(200'000, 'c'), twin = dir / "twin", link = dir / "link";
  dir.write("f", content);
  zrtPathSetMode(path.c_str(), true, 0770);
  ASSERT_TRUE(zrtFileCopy(path.c_str(), other.c_str(), false));
  EXPECT_EQ(dir.read("g"), content);
  // A new copy is subject to the umask: 0770 becomes 0750.
  EXPECT_EQ(stat(other).Mode, 0750u);

  ASSERT_TRUE(zrtLinkHard(path.c_str(), twin.c_str()) && zrtLinkCreate("f", link.c_str(), false));
  for (auto relocate : {zrtFileCopy, zrtFileMove}) {
    EXPECT_FAILS(relocate(path.c_str(), other.c_str(), false), ZERR_EXISTS);
    EXPECT_FAILS(relocate(link.c_str(), other.c_str(), true), ZERR_TYPE);
    EXPECT_FAILS(relocate(path.c_str(), link.c_str(), true), ZERR_TYPE);
    // twin is a second name of the same file, so replacing it would gain nothing and is refused.
    EXPECT_FAILS(relocate(path.c_str(), twin.c_str(), true), ZERR_ARGUMENT,
                 "source and target refer to the same file");
  }
  ASSERT_TRUE(zrtFileMove(path.c_str(), other.c_str(), true));
  // f and twin were one file, so an equal identity shows that the move renamed f instead of
  // copying it.
  EXPECT_EQ(stat(other).Identity, stat(twin).Identity);
}

TEST_F(WholeFile, MovesToAnotherFileSystem) {
  if (!zrtDirExists("/dev/shm") || stat("/dev/shm").Device == stat(dir.path()).Device) GTEST_SKIP();
  string away = "/dev/shm/corvane-test-" + std::to_string(getpid());
  dir.write("f", "content");
  ztime modified = 1234567;
  zrtPathSetMode(path.c_str(), true, 0664);
  zrtPathSetTimes(path.c_str(), true, nullptr, &modified);
  {
    // The 7 bytes of "content" do not fit into 3, so the move fails. The source must survive, as
    // the next move needs it.
    test::Limit fullDisk(RLIMIT_FSIZE, 3);
    EXPECT_FAILS(zrtFileMove(path.c_str(), away.c_str(), true), ZERR_IO);
  }
  ASSERT_TRUE(zrtFileMove(path.c_str(), away.c_str(), true));
  ASSERT_TRUE(zrtFileMove(away.c_str(), other.c_str(), false));
  EXPECT_EQ(dir.read("g"), "content");
  // The mode and time have crossed file systems twice. The umask would have turned 0664 into 0644.
  EXPECT_EQ(std::pair(stat(other).Mode, stat(other).Modified), std::pair(0664u, modified));
  EXPECT_FALSE(zrtPathExists(path.c_str()) || zrtPathExists(away.c_str()));
}

}  // namespace
}  // namespace zrt::file
