/*
 * Mounts strings, opens them through the calls that libtcc uses, and compares what comes back. A
 * failed open reads as the text of errno, so one comparison covers content and errors alike.
 * Mounts belong to the whole process, so a test that leaves some behind ends with unmountAll().
 */
#include "server/script/vfs.h"

#include <fcntl.h>

#include "server/script/built_in.h"
#include "testing/test.h"

namespace cvn {
namespace {

using std::string;

bool mount(const string& path, const string& content) {
  return tcc_vfs_mount_memory(path.c_str(), content.data(), content.size());
}

string readAndClose(int file) {
  if (file < 0) return strerror(errno);
  string content;
  char buffer[4096];
  for (int64 count; (count = tcc_vfs_read(file, buffer, sizeof buffer)) > 0;) {
    content.append(buffer, count);
  }
  EXPECT_EQ(tcc_vfs_close(file), 0);
  return content;
}

string read(const string& path) { return readAndClose(tcc_vfs_open(path.c_str(), O_RDONLY)); }

TEST(Vfs, MountsHideTheDiskAndTheArchive) {
  zrt::test::TempDir dir;
  for (string path : {dir.write("f", "disk"), string("/cvn/zrt.h")}) {
    string before = read(path);
    ASSERT_TRUE(mount(path, "first"));
    int early = tcc_vfs_open(path.c_str(), O_RDONLY);
    ASSERT_TRUE(mount(path, ""));
    EXPECT_EQ(read(path), "");
    EXPECT_TRUE(tcc_vfs_unmount(path.c_str()));
    EXPECT_FALSE(tcc_vfs_unmount(path.c_str()));
    // Opened before the second mount, this handle has a copy of its own, which neither replacing
    // nor unmounting touches.
    EXPECT_EQ(readAndClose(early), "first");
    EXPECT_EQ(read(path), before);
  }
  mount(dir / "new", "mounted");
  // Opening for writing passes by the mounts, so this creates an empty file on the disk, which
  // shows once they are gone.
  tcc_vfs_close(tcc_vfs_open((dir / "new").c_str(), O_WRONLY | O_CREAT, 0600));
  unmountAll();
  EXPECT_EQ(read(dir / "new"), "");
}

TEST(Vfs, NamesAreNormalisedAndPreferTheirOwnCase) {
  ASSERT_TRUE(mount("M/a.h", "lower") && mount("/M/A.h", "upper") && mount("../up", "up"));
  EXPECT_EQ(read("\\M/./x/..//a.h"), "lower");
  EXPECT_EQ(read("M/A.h"), "upper");
  // Neither name matches exactly, so the one mounted first wins.
  EXPECT_EQ(read("m/A.H"), "lower");
  EXPECT_EQ(read("a/../../UP"), "up");
  EXPECT_EQ(read("/TCC\\Include/sys/../stddef.h"), read("/tcc/include/stddef.h"));
  EXPECT_EQ(read("/cvn/missing.h"), strerror(ENOENT));
  EXPECT_TRUE(!mount("a/..", "x") && errno == EINVAL);
  // 4000 + 1 + 95 makes 4096 characters, and a name must stay shorter than its buffer.
  EXPECT_TRUE(!mount(string(4000, 'x') + "/" + string(95, 'y'), "x") && errno == ENAMETOOLONG);

  FILE* stream = tcc_vfs_fopen("/m/a.h", "rb");
  ASSERT_TRUE(stream);
  EXPECT_EQ(fgetc(stream), 'l');
  EXPECT_EQ(tcc_vfs_lseek(fileno(stream), -1, SEEK_END), 4);
  EXPECT_TRUE(tcc_vfs_lseek(fileno(stream), -6, SEEK_END) == -1 && errno == EINVAL);
  EXPECT_EQ(tcc_vfs_fclose(stream), 0);
  unmountAll();
}

TEST(Vfs, EveryBuiltInFileDecodes) {
  for (const BuiltInFile& file : cvnBuiltInFiles) {
    EXPECT_EQ(read(string("/") + file.name).size(), file.size) << file.name;
  }
}

}  // namespace
}  // namespace cvn
