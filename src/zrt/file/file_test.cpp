/*
 * Runs the file, link and path functions against real files in temporary directories. Besides the
 * returned results, the tests read the contents back from the directory, and they check that
 * refusals carry the right kind of error and that a failed full read still reports its partial
 * count.
 */
#include "zrt/file/file.h"

#include <fcntl.h>

#include "testing/test.h"

namespace zrt::file {
namespace {

TEST(File, RefusesBadOptionsAndDirectories) {
  test::TempDir dir;
  std::string path = dir.write("f", "x");
  // Each entry breaks one rule, in this order: no access bit, an unknown flag, truncating without
  // write access, exclusive without create, append with async, a mode above 07777, and a share
  // mask above ZFILE_SHARE_ALL.
  for (zfileoptions options : {zfileoptions{ZFILE_NOFOLLOW},
                               {ZFILE_READ | 0x200},
                               {ZFILE_READ | ZFILE_TRUNCATE},
                               {ZFILE_WRITE | ZFILE_EXCLUSIVE},
                               {ZFILE_WRITE | ZFILE_APPEND | ZFILE_ASYNC},
                               {ZFILE_READ, 010000},
                               {ZFILE_READ, 0, 8}}) {
    EXPECT_FAILS(zrtFileOpen(path.c_str(), &options), ZERR_ARGUMENT);
  }
  EXPECT_FAILS(zrtOpen(path.c_str(), ZFILE_WRITE | ZFILE_CREATE | ZFILE_EXCLUSIVE), ZERR_EXISTS,
               "failed to open the file");
  // Null options select the defaults, so it is the directory that is refused here.
  EXPECT_FAILS(zrtFileOpen(dir.path().c_str(), nullptr), ZERR_TYPE);
  ASSERT_TRUE(zrtLinkCreate("f", (dir / "link").c_str(), false));
  EXPECT_FAILS(zrtOpen((dir / "link").c_str(), ZFILE_READ | ZFILE_NOFOLLOW), ZERR_IO);

  FilePtr reader = openFile(path.c_str(), ZFILE_READ);
  // Opening with ZFILE_ASYNC works; the plain zrtRead below is what gets refused.
  FilePtr overlapped = openFile(path.c_str(), ZFILE_READ | ZFILE_ASYNC);
  char byte;
  EXPECT_FAILS(zrtWrite(reader.get(), "y", 1, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtRead(overlapped.get(), &byte, 1, nullptr), ZERR_STATE);
  // Programs started by this process must not inherit the descriptor.
  EXPECT_EQ(fcntl(zrtFileNative(reader.get()), F_GETFD), FD_CLOEXEC);
}

TEST(File, TransfersAtOffsetsWithoutMovingTheCursor) {
  test::TempDir dir;
  FilePtr owner = openFile((dir / "f").c_str(), ZFILE_READ | ZFILE_WRITE | ZFILE_CREATE);
  zfile* file = owner.get();
  // Leaves the cursor at 6 - 2 = 4, where zrtTell must still find it after the transfers at
  // offsets and the resize to 2.
  ASSERT_TRUE(zrtWriteFull(file, "abcdef", 6, nullptr) && zrtSeek(file, -2, ZSEEK_END, nullptr));
  ASSERT_TRUE(zrtWriteAtFull(file, 1, "XY", 2, nullptr));

  char buffer[8] = {};
  size_t count;
  // The file now holds "aXYdef", so only 4 of the 7 bytes exist from offset 2 on.
  EXPECT_FAILS(zrtReadAtFull(file, 2, buffer, 7, &count), ZERR_IO,
               "the file ended before the requested bytes were read");
  EXPECT_EQ(std::string(buffer, count), "Ydef");
  // One byte at INT64_MAX is still in range and merely meets the end of the file; a second byte
  // would lie outside.
  EXPECT_TRUE(zrtReadAt(file, INT64_MAX, buffer, 1, &count) && count == 0);
  EXPECT_FAILS(zrtReadAt(file, INT64_MAX, buffer, 2, &count), ZERR_RANGE);
  EXPECT_FAILS(zrtSeek(file, -1, ZSEEK_START, nullptr), ZERR_ARGUMENT,
               "failed to move the file position");

  uint64 position, size;
  ASSERT_TRUE(zrtFileResize(file, 2) && zrtFlush(file));
  EXPECT_TRUE(zrtTell(file, &position) && position == 4);
  EXPECT_TRUE(zrtFileSize(file, &size) && size == 2);
  EXPECT_EQ(dir.read("f"), "aX");
}

TEST(File, AppendsWhereverTheCursorIs) {
  test::TempDir dir;
  FilePtr file = openFile(dir.write("f", "ab").c_str(), ZFILE_WRITE | ZFILE_APPEND);
  // A plain write after this seek would give "cb".
  ASSERT_TRUE(zrtSeek(file.get(), 0, ZSEEK_START, nullptr) &&
              zrtWrite(file.get(), "c", 1, nullptr));
  EXPECT_EQ(dir.read("f"), "abc");
  EXPECT_FAILS(zrtWriteAt(file.get(), 0, "x", 1, nullptr), ZERR_STATE);
  EXPECT_FAILS(zrtFileResize(file.get(), 0), ZERR_STATE, "an append-only file cannot be resized");
}

TEST(Metadata, DescribesAndChangesPaths) {
  test::TempDir dir;
  std::string file = dir.write("f", "abc"), link = dir / "link", fifo = dir / "fifo";
  ASSERT_TRUE(zrtLinkCreate("f", link.c_str(), false) && zrtFifoCreate(fifo.c_str(), 0600));
  // Negative and not round, to catch a conversion that truncates toward zero.
  ztime before1970 = -1'500'001;
  ASSERT_TRUE(zrtPathSetTimes(link.c_str(), true, nullptr, &before1970));
  ASSERT_TRUE(zrtPathSetMode(link.c_str(), true, 0640));

  zfileinfo info;
  ASSERT_TRUE(zrtPathStat(link.c_str(), true, &info));
  EXPECT_EQ(std::tuple(info.Type, info.Size, info.Mode, info.Modified),
            std::tuple(ZFILE_TYPE_FILE, 3, 0640, before1970));
  EXPECT_TRUE(zrtFileTouch(file.c_str()) && zrtPathStat(file.c_str(), false, &info));
  EXPECT_GT(info.Modified, 0);
  EXPECT_TRUE(zrtPathStat(fifo.c_str(), false, &info) && info.Type == ZFILE_TYPE_FIFO);
  EXPECT_FAILS(zrtLinkDelete(file.c_str()), ZERR_TYPE, "the path is not a symbolic link");

  EXPECT_FAILS(zrtPathRename(file.c_str(), fifo.c_str(), false), ZERR_EXISTS);
  ASSERT_TRUE(zrtPathRename(file.c_str(), fifo.c_str(), true));
  // Set beforehand to show that the queries below leave the current error alone, even for a
  // missing path.
  zrtSetErrorKind(ZERR_TIMEOUT);
  bool exists;
  EXPECT_TRUE(zrtPathStatOrMissing(file.c_str(), true, &exists, &info) && !exists);
  // The rename has left the link dangling: the link itself still exists, but no file stands behind
  // it.
  EXPECT_TRUE(zrtPathExists(link.c_str()) && !zrtFileExists(link.c_str()));
  EXPECT_ERROR(ZERR_TIMEOUT);
  EXPECT_EQ(test::takeText(zrtLinkRead(link.c_str())), "f");
  EXPECT_TRUE(zrtLinkDelete(link.c_str()));
}

TEST(File, TouchesWhatItMayNotRead) {
  // Root passes the permission checks, so the test gives up that identity first. This can't be
  // undone, hence the separate process, and the directory is made afterwards so that the new user
  // owns it. Mode 0200 then allows writing but not reading.
  IN_FRESH_PROCESS({
    constexpr uid_t kNobody = 65534;
    ASSERT_TRUE(getuid() != 0 || setuid(kNobody) == 0);
    test::TempDir dir;
    std::string path = dir.write("drop-box", "");
    ASSERT_TRUE(zrtPathSetMode(path.c_str(), true, 0200));
    EXPECT_TRUE(zrtFileTouch(path.c_str()));
  });
}

}  // namespace
}  // namespace zrt::file
