/*
 * Checks listing, creating and removing directories, and the names and modes of temporary files,
 * on a real file system. Each test works in a temporary directory of its own. The helpers reduce a
 * directory to a map of its entries and a path to its mode, while tests that depend on the order
 * of calls drive the iterator by hand.
 */
#include <fnmatch.h>

#include <map>

#include "testing/test.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

using DirPtr = Handle<zdir, zrtDirClose>;

// The key holds a copy of the name, as the directory is closed on return. A failure to open or
// read just ends the map early, so callers check its size.
std::map<std::string, zdirentry> list(const std::string& path, uint32 flags) {
  DirPtr dir(zrtDirOpen(path.c_str(), flags));
  std::map<std::string, zdirentry> entries;
  for (zdirentry entry; zrtDirNext(dir.get(), &entry) == ZDIR_NEXT_ITEM;) {
    entries[entry.Name.Data] = entry;
  }
  return entries;
}

uint32 modeOf(const std::string& path) {
  zfileinfo info{};
  zrtPathStat(path.c_str(), false, &info);
  return info.Mode;
}

TEST(Directory, ListsEntriesWhateverTheirNames) {
  test::TempDir dir;
  // The pattern characters in the directory's name have to be taken literally, and "\xff" isn't
  // valid UTF-8.
  dir.write("a*?/f", "12345");
  dir.write("a*?/\xff", "");
  zrtLinkCreate("f", (dir / "a*?/link").c_str(), false);

  auto plain = list(dir / "a*?", 0);
  EXPECT_EQ(plain.size(), 3u);
  EXPECT_EQ(plain["f"].Info.Size, 5u);
  EXPECT_EQ(plain["f"].Flags, ZDIR_ENTRY_UTF8);
  EXPECT_EQ(plain["\xff"].Flags, 0u);
  EXPECT_EQ(plain["link"].Info.Type, ZFILE_TYPE_LINK);
  auto full = list(dir / "a*?", ZDIR_STAT | ZDIR_FOLLOW_LINKS | ZDIR_INCLUDE_DOTS);
  // The three entries plus "." and "..".
  EXPECT_EQ(full.size(), 5u);
  EXPECT_EQ(full["link"].Info.Identity, full["f"].Info.Identity);

  EXPECT_FAILS(zrtDirOpen((dir / "a*?/f").c_str(), 0), ZERR_TYPE, "the path is not a directory");
  EXPECT_FAILS(zrtDirOpen(dir.path().c_str(), ZDIR_FOLLOW_LINKS), ZERR_ARGUMENT);
}

TEST(Directory, SkipsRemovedEntriesButFailsOnADanglingLink) {
  test::TempDir dir;
  for (cstr name : {"a", "b", "c"}) dir.write(name, "");
  DirPtr listing(zrtDirOpen(dir.path().c_str(), ZDIR_STAT));
  zdirentry entry;
  // Whichever file comes first, the other two are deleted before they are returned and have to be
  // skipped, even if their names were already read.
  ASSERT_EQ(zrtDirNext(listing.get(), &entry), ZDIR_NEXT_ITEM);
  for (cstr name : {"a", "b", "c"}) zrtFileDelete((dir / name).c_str());
  EXPECT_EQ(zrtDirNext(listing.get(), &entry), ZDIR_NEXT_END);

  zrtLinkCreate("nowhere", (dir / "link").c_str(), false);
  listing.reset(zrtDirOpen(dir.path().c_str(), ZDIR_STAT | ZDIR_FOLLOW_LINKS));
  // The first call gives the real error. The failure is final, so the second gives ZERR_STATE.
  for (zerrkind kind : {ZERR_NOT_FOUND, ZERR_STATE}) {
    EXPECT_EQ(zrtDirNext(listing.get(), &entry), ZDIR_NEXT_ERROR);
    EXPECT_ERROR(kind);
  }
}

TEST(Directory, EntryPathsNameWhatTheSystemListed) {
  test::TempDir dir;
  dir.write("deep/er/f", "");
  zrtLinkCreate("deep/er", (dir / "link").c_str(), true);
  // The system resolves "link/.." to deep, whose one entry is er. Shortened as text, it would name
  // the test directory, which has no er.
  DirPtr listing(zrtDirOpen((dir / "link/..").c_str(), 0));
  zdirentry entry;
  ASSERT_EQ(zrtDirNext(listing.get(), &entry), ZDIR_NEXT_ITEM);
  EXPECT_TRUE(zrtDirExists(test::takeText(zrtDirEntryPath(listing.get(), &entry)).c_str()));
}

TEST(Directory, CreatesAndRemoves) {
  test::TempDir dir;
  std::string inner = dir / "a//b/c/";
  EXPECT_FAILS(zrtDirCreate(inner.c_str()), ZERR_NOT_FOUND, "failed to create the directory");
  ASSERT_TRUE(zrtDirCreateAllMode(inner.c_str(), 0500));
  EXPECT_EQ(modeOf(dir / "a"), 0700u);
  EXPECT_EQ(modeOf(inner), 0500u);
  EXPECT_TRUE(zrtDirCreateAll(inner.c_str()) && zrtDirCreateAll("/"));
  EXPECT_FAILS(zrtDirCreate(inner.c_str()), ZERR_EXISTS);
  // Existing directories are accepted, but a file in the same place is not.
  EXPECT_FAILS(zrtDirCreateAll(dir.write("file", "").c_str()), ZERR_EXISTS);

  bool empty;
  EXPECT_TRUE(zrtDirEmpty((dir / "a/b").c_str(), &empty) && !empty);
  EXPECT_FAILS(zrtDirRemove((dir / "a/b").c_str()), ZERR_IO);
  EXPECT_TRUE(zrtDirRemove(inner.c_str()) && zrtDirEmpty((dir / "a/b").c_str(), &empty) && empty);

  zdirroots roots;
  ASSERT_TRUE(zrtDirRoots(&roots));
  EXPECT_STREQ(roots.Items[0], "/");
  zrtDirRootsFree(&roots);
}

TEST(Temporary, NamesAreRandomAndModesPrivate) {
  test::TempDir dir;
  // A kind set beforehand must still be there after both calls, which shows that success leaves
  // the last error alone.
  zrtSetErrorKind(ZERR_TIMEOUT);
  std::string folder = test::takeText(zrtDirTemp(dir.path().c_str(), nullptr, nullptr));
  str name;
  FilePtr file(zrtFileTemp(folder.c_str(), nullptr, nullptr, &name));
  EXPECT_ERROR(ZERR_TIMEOUT);
  std::string path = test::takeText(name);
  std::string digits;
  for (int i = 0; i < 16; ++i) digits += "[0-9a-f]";
  // Without flags, fnmatch lets * match slashes too, so it covers the whole leading path.
  EXPECT_EQ(fnmatch(("*/.zrt-dir-" + digits + "/.zrt-" + digits + ".tmp").c_str(), path.c_str(), 0),
            0);
  EXPECT_EQ(modeOf(folder), 0700u);
  EXPECT_EQ(modeOf(path), 0600u);

  EXPECT_FAILS(zrtDirTemp(nullptr, "../", nullptr), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtDirTemp(nullptr, nullptr, "."), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtFileTemp("", nullptr, nullptr, &name), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtFileTemp((dir / "missing").c_str(), nullptr, nullptr, &name), ZERR_NOT_FOUND);
}

}  // namespace
}  // namespace zrt::file
