// Locks, maps, readers and writers on an open file.
#include <fcntl.h>

#include "testing/async_testing.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

using MapPtr = Handle<zfilemap, zrtFileUnmap>;

class Access : public testing::Test {
 protected:
  FilePtr open(uint32 flags = ZFILE_READ | ZFILE_WRITE) { return openFile(path.c_str(), flags); }

  // What the system would tell anybody else about the first bytes: free, shared or exclusive.
  std::string locks() {
    std::string text;
    for (off_t offset = 0; offset < 8; ++offset) {
      // A write lock conflicts with shared and exclusive locks alike, so this probe finds either.
      // The call overwrites it with the lock in the way, hence a new one for each offset.
      struct flock probe = {.l_type = F_WRLCK, .l_start = offset, .l_len = 1};
      // These locks belong to the open file description and never conflict with their own, so the
      // probe needs a file opened afresh.
      fcntl(open()->descriptor.get(), F_OFD_GETLK, &probe);
      text += probe.l_type == F_UNLCK ? '.' : probe.l_type == F_RDLCK ? 's' : 'X';
    }
    return text;
  }

  test::TempDir dir;
  // Digit d is at offset 5000 + d. `path` is initialized from `dir` and `content` and must stay
  // declared after them.
  std::string content = std::string(5000, '-') + "0123456789", path = dir.write("f", content);
};

TEST_F(Access, EachLockIsAThingOfItsOwn) {
  FilePtr file = open(), other = open(ZFILE_WRITE | ZFILE_APPEND);
  auto lock = [&](zfilelock mode, uint64 offset, uint64 size) {
    return zrtFileLockRange(file.get(), mode, offset, size, false);
  };
  // Size 0 reaches to the end of the file and beyond, so the last lock covers everything from byte
  // 6 on.
  EXPECT_TRUE(lock(ZFILE_LOCK_SHARED, 3, 1) && lock(ZFILE_LOCK_SHARED, 0, 5) &&
              lock(ZFILE_LOCK_SHARED, 1, 1) && lock(ZFILE_LOCK_EXCLUSIVE, 6, 0));
  // Byte 4 is under this file's own shared lock. The system would just convert that lock, so the
  // refusal has to come from the library.
  EXPECT_FAILS(lock(ZFILE_LOCK_EXCLUSIVE, 4, 1), ZERR_AGAIN);
  EXPECT_FAILS(zrtFileLock(other.get(), ZFILE_LOCK_EXCLUSIVE, false), ZERR_AGAIN,
               "the requested file range is already locked");
  EXPECT_FAILS(zrtFileUnlock(other.get()), ZERR_IO, "failed to unlock the file range");
  // Bytes 0 to 3 lie inside a lock but are not the range of one, so nothing is released.
  EXPECT_FAILS(zrtFileUnlockRange(file.get(), 0, 4), ZERR_IO);
  EXPECT_EQ(locks(), "sssss.XX");
  EXPECT_TRUE(zrtFileUnlockRange(file.get(), 0, 5));
  // The system keeps no count of overlapping locks. Bytes 1 and 3 stay shared because their own
  // locks are still held.
  EXPECT_EQ(locks(), ".s.s..XX");

  EXPECT_FAILS(lock(ZFILE_LOCK_SHARED, INT64_MAX, 2), ZERR_RANGE);
  // A shared lock needs a file open for reading, and `other` is open for writing alone.
  EXPECT_FAILS(zrtFileLock(other.get(), ZFILE_LOCK_SHARED, false), ZERR_STATE);
  file.reset();
  EXPECT_EQ(locks(), "........");
}

TEST_F(Access, WaitingLocksExcludeOtherFilesAndOtherThreads) {
  FilePtr shared = open(), own = open();
  test::Counter inside = 0;
  auto contend = [&](zfile* file) {
    // `file` is captured by value, since the parameter is gone when the thread runs.
    return [&, file] {
      for (int i = 0; i < 300; ++i) {
        ASSERT_TRUE(zrtFileLock(file, ZFILE_LOCK_EXCLUSIVE, true));
        EXPECT_EQ(++inside, 1);
        EXPECT_EQ(locks(), "XXXXXXXX");
        // Must come before the unlock, or the next holder could count two inside.
        --inside;
        ASSERT_TRUE(zrtFileUnlock(file));
      }
    };
  };
  // Two threads share one file, between which the system's lock does not exclude; the third has
  // its own and is kept out by it.
  test::race({contend(shared.get()), contend(shared.get()), contend(own.get())});
}

TEST_F(Access, MapsStartAtAnyByteAndOutliveTheFile) {
  auto textOf = [](const MapPtr& map) { return static_cast<char*>(zrtFileMapData(map.get())); };
  // The system maps from page borders only. With pages of 4096 bytes, offset 5002 is 906 bytes
  // into the second page. The file is closed at the end of this statement.
  MapPtr through(zrtFileMap(open().get(), 5002, 0, ZFILE_MAP_READ | ZFILE_MAP_WRITE));
  MapPtr copy(zrtFileMap(open(ZFILE_READ).get(), 5001, 3, ZFILE_MAP_READ | ZFILE_MAP_COPY));
  EXPECT_EQ(std::string(textOf(through), zrtFileMapSize(through.get())), "23456789");
  textOf(through)[1] = 'T';
  textOf(copy)[0] = 'C';
  EXPECT_TRUE(zrtFileMapFlush(through.get(), 1, 0));
  // Index 1 of the first map is offset 5003, where the 3 was. The C went to offset 5001 of the
  // private copy and must not show here.
  EXPECT_EQ(dir.read("f").substr(5000), "012T456789");
  // The map has 8 bytes, and 1 + 8 is one too many.
  EXPECT_FAILS(zrtFileMapFlush(through.get(), 1, 8), ZERR_RANGE);
  EXPECT_FAILS(zrtFileMapFlush(copy.get(), 0, 0), ZERR_STATE);
  EXPECT_TRUE(zrtFileUnmap(through.release()));

  FilePtr file = open(ZFILE_READ);
  // Starting right at the end is legal and gives a map without data, though the system refuses to
  // map zero bytes.
  MapPtr empty(zrtFileMap(file.get(), content.size(), 0, ZFILE_MAP_READ));
  EXPECT_TRUE(empty && !textOf(empty));
  EXPECT_FAILS(zrtFileMap(file.get(), 1, content.size(), ZFILE_MAP_READ), ZERR_RANGE);
  EXPECT_FAILS(zrtFileMap(file.get(), 0, 0, ZFILE_MAP_READ | ZFILE_MAP_WRITE), ZERR_STATE);
  EXPECT_FAILS(zrtFileMap(file.get(), 0, 0, ZFILE_MAP_COPY), ZERR_ARGUMENT);
}

TEST_F(Access, StreamsBorrowOrOwnTheirFile) {
  zfile* file = open(ZFILE_READ).release();
  EXPECT_FAILS(zrtWriterTakeFile(&file), ZERR_STATE, "file was not opened for writing");
  // Borrows the file: destroying this reader leaves it open, and its position, three bytes before
  // the end, is where the next reader starts.
  zreader* reader = zrtReaderFromFile(file);
  EXPECT_TRUE(zrtReaderSeek(reader, -3, ZSEEK_END, nullptr) && zrtReaderDestroy(reader));
  const int descriptor = zrtFileNative(file);
  reader = zrtReaderTakeFile(&file);
  EXPECT_EQ(file, nullptr);

  const std::string copy = dir.write("copy", "old");
  zwriter* writer = zrtWriterOpen(copy.c_str());
  EXPECT_TRUE(zrtReaderCopy(reader, writer, nullptr) && zrtWriterFlush(writer));
  EXPECT_TRUE(zrtReaderDestroy(reader) && zrtWriterDestroy(writer));
  // The reader that took the file has closed it. This must be asked before another file is opened,
  // which could get the same number.
  EXPECT_EQ(fcntl(descriptor, F_GETFD), -1);
  writer = zrtWriterOpenAppend(copy.c_str());
  // Appending ignores the position, so the mark lands behind the 789 despite the seek.
  EXPECT_TRUE(zrtWriterSeek(writer, 0, ZSEEK_START, nullptr) &&
              zrtWriterWriteFull(writer, "!", 1, nullptr) && zrtWriterDestroy(writer));
  EXPECT_EQ(dir.read("copy"), "789!");
}

}  // namespace
}  // namespace zrt::file
