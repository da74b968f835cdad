/*
 * Walks, copies, moves and removes real directory trees and compares what is left with what was
 * there before. The fixture builds a source tree with nested and empty directories, a file link
 * and a link that leads out to a directory whose content must stay as it is. Trees are compared as
 * maps from relative path to content, listed by the standard library instead of by the walk under
 * test. The last two tests change the root of a child process and race link swaps against the
 * operations.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <map>

#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/file/file.h"
#include "zrt/file_tree.h"

namespace zrt::file {
namespace {

using namespace std::string_literals;
using std::string;
namespace fs = std::filesystem;
using Contents = std::map<string, string>;

constexpr uint32 kReplacing = ZTREE_COPY_MERGE | ZTREE_COPY_REPLACE;

zfileinfo infoOf(const string& path) {
  zfileinfo info;
  EXPECT_TRUE(lookAt(path.c_str(), &info));
  return info;
}

// By the standard library's account: a file's text, "->" and a link's, or "/" for a directory.
Contents contentsOf(const string& root, bool withMetadata = false) {
  Contents contents;
  // The iterator does not descend through links to directories, so a link is one entry here
  // wherever it leads.
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root)) {
    const string path = entry.path();
    // Drops the root and one slash, so root must not end in a slash: under "/t/source",
    // "/t/source/sub" becomes "sub".
    string& text = contents[path.substr(root.size() + 1)];
    // Links are asked about first because is_regular_file follows them.
    text = entry.is_symlink()        ? "->" + fs::read_symlink(path).string()
           : entry.is_regular_file() ? test::takeText(str(zrtFileReadAll(path.c_str(), nullptr)))
                                     : "/";
    const zfileinfo info = infoOf(path);
    if (withMetadata) text += testing::PrintToString(std::pair(info.Mode, info.Modified));
  }
  return contents;
}

class Tree : public testing::Test {
 protected:
  Tree() {
    umask(022);
    dir.write("source/file", "12345");
    dir.write("source/sub/deep/\xff", string(200'000, 'x'));
    dir.write("outside/precious", "kept");
    fs::create_directory(source + "/empty");
    fs::create_symlink("file", source + "/link");
    fs::create_symlink("../../outside", source + "/sub/out");
  }
  // Runs after each test of the fixture, so a write or removal that went through source/sub/out
  // fails the test that caused it.
  ~Tree() { EXPECT_EQ(contentsOf(outside), (Contents{{"precious", "kept"}})); }

  bool copy(uint32 flags) {
    ztreecopyoptions options{flags};
    return zrtFileTreeCopy(source.c_str(), target.c_str(), &options, nullptr);
  }
  // Starts at two, source and outside, and so also notices a temporary left beside them.
  size_t topLevelCount() { return std::distance(fs::directory_iterator(dir.path()), {}); }

  using Visit = std::function<zwalkcontrol(const zwalkentry&)>;
  // The C interface takes a plain function and a pointer, so a lambda without captures receives
  // the address of visit. The local lives long enough because the callbacks come before
  // zrtFileWalk returns.
  bool walkSource(zwalkoptions options, Visit visit) {
    auto call = [](const zwalkentry* entry, ptr visit) {
      return (*static_cast<Visit*>(visit))(*entry);
    };
    return zrtFileWalk(source.c_str(), &options, call, &visit, &stats);
  }

  // Must stay first: members are initialised in order of declaration, and the paths below are
  // built from it.
  test::TempDir dir;
  string source = dir / "source", target = dir / "target", outside = dir / "outside";
  zwalkstats stats{};
};

auto countsOf(const zwalkstats& stats) {
  return std::vector{stats.Items, stats.Files,  stats.Directories,
                     stats.Links, stats.Others, stats.Bytes};
}

TEST_F(Tree, WalkNestsItsEventsAndCounts) {
  mkfifo((source + "/fifo").c_str(), 0600);
  std::vector<string> open;
  // This error must still be there after a successful walk, although the callback sets another
  // one.
  zrtSetErrorKind(ZERR_TIMEOUT);
  EXPECT_TRUE(walkSource({.MaxDepth = SIZE_MAX}, [&](const zwalkentry& entry) {
    // A LEAVE takes its directory off the stack first, so the checks below see the same depth and
    // parent as at its ENTER.
    if (entry.Event == ZWALK_LEAVE) {
      EXPECT_EQ(open.back(), entry.Path);
      open.pop_back();
    }
    EXPECT_EQ(entry.Depth, open.size());
    EXPECT_EQ(asText(entry.Parent), open.empty() ? dir.path() : open.back());
    EXPECT_EQ(!(entry.Flags & ZWALK_ENTRY_UTF8), asText(entry.Name) == "\xff");
    if (entry.Event == ZWALK_ENTER) open.push_back(entry.Path);
    zrtSetErrorKind(ZERR_IO);
    return ZWALK_CONTINUE;
  }));
  EXPECT_ERROR(ZERR_TIMEOUT);
  // The nine are source, file, sub, deep, its file, empty, the fifo and two links. Unfollowed
  // links add no bytes: 5 + 200,000.
  EXPECT_EQ(countsOf(stats), countsOf({9, 2, 4, 2, 1, 200'005}));
  EXPECT_TRUE(zrtDirStats(source.c_str(), false, &stats));
  EXPECT_EQ(countsOf(stats), countsOf({6, 1, 3, 1, 1, 5}));

  fs::create_symlink("..", source + "/sub/up");
  int cycles = 0;
  EXPECT_TRUE(walkSource({ZWALK_FOLLOW_LINKS, SIZE_MAX}, [&](const zwalkentry& entry) {
    cycles += entry.Event == ZWALK_ENTER && entry.Flags & ZWALK_ENTRY_CYCLE;
    return ZWALK_CONTINUE;
  }));
  EXPECT_EQ(cycles, 1);
  // Followed, a link counts as a link and as what it leads to. The two new items are up and
  // outside/precious, and the bytes grow by 5 for link and 4 for precious.
  EXPECT_EQ(countsOf(stats), countsOf({11, 4, 6, 3, 1, 200'014}));
}

TEST_F(Tree, WalkObeysItsProcedures) {
  auto always = [&](zwalkcontrol control) {
    return walkSource({.MaxDepth = SIZE_MAX}, [=](auto&) { return control; });
  };
  // The root is counted before its ENTER is reported, so a walk stopped there has one item, and
  // stopping is a success.
  EXPECT_TRUE(always(ZWALK_STOP) && stats.Stopped && stats.Items == 1);
  EXPECT_FAILS(always(ZWALK_ERROR), ZERR_INTERNAL);
  EXPECT_FAILS(always(ZWALK_SKIP), ZERR_VALUE);  // At the LEAVE, which follows at once.

  fs::create_symlink("nowhere", source + "/dangling");
  // Static because a lambda that becomes a plain function pointer cannot capture it.
  static zwalkerroraction action;
  zwalkoptions options{ZWALK_FOLLOW_LINKS, 1, [](cstr path, const zerror*, ptr) {
                         EXPECT_TRUE(string(path).ends_with("source/dangling"));
                         return action;
                       }};
  auto answering = [&](zwalkerroraction answer) {
    action = answer;
    return zrtFileWalk(source.c_str(), &options, nullptr, nullptr, &stats);
  };
  // Counted are source, file, link, sub and empty. At MaxDepth 1 the last two directories are
  // reported but not listed, and dangling fails before it is counted.
  EXPECT_TRUE(answering(ZWALK_ERROR_SKIP) && !stats.Stopped && stats.Items == 5);
  EXPECT_TRUE(answering(ZWALK_ERROR_STOP) && stats.Stopped);
  EXPECT_FAILS(answering(ZWALK_ERROR_ABORT), ZERR_NOT_FOUND);

  // What is removed under the walk is passed over.
  EXPECT_TRUE(walkSource({.MaxDepth = SIZE_MAX}, [&](const zwalkentry& entry) {
    // Whichever entry comes first was counted before this removes it. With the root that makes
    // two.
    if (entry.Depth == 1) zrtDirClean(source.c_str());
    return ZWALK_CONTINUE;
  }));
  EXPECT_EQ(stats.Items, 2u);
}

TEST_F(Tree, CopyEqualsItsSourceInContentModesAndTimes) {
  // The umask of 022 applies and the set-user-ID bit is dropped: 04766 becomes 0744, and 0557
  // becomes 0555.
  chmod((source + "/file").c_str(), 04766);
  chmod((source + "/empty").c_str(), 0557);
  ASSERT_TRUE(copy(0));
  EXPECT_EQ(contentsOf(target), contentsOf(source));
  EXPECT_EQ(infoOf(target).Mode, 0755u);
  EXPECT_EQ(infoOf(target + "/file").Mode, 0744u);
  EXPECT_EQ(infoOf(target + "/empty").Mode, 0555u);
  EXPECT_FAILS(copy(0), ZERR_EXISTS, "the target directory already exists");

  const ztime past = 1'000'000'000'123'456;
  // Writing entries into a directory changes its modification time, so sub can match only if its
  // time is set after its content.
  for (cstr name : {"/sub", "/link", "/file"}) {
    zrtPathSetTimes((source + name).c_str(), false, nullptr, &past);
  }
  ASSERT_TRUE(copy(kReplacing | ZTREE_COPY_METADATA));
  // With metadata the umask does not apply, but the set-user-ID bit is still not expected in the
  // copy, so the source drops it before the comparison.
  chmod((source + "/file").c_str(), 0766);
  EXPECT_EQ(contentsOf(target, true), contentsOf(source, true));
}

TEST_F(Tree, CopyTreatsLinksAndConflictsAsTold) {
  ASSERT_TRUE(copy(ZTREE_COPY_SKIP_LINKS));
  // Left are file, sub, deep, its file and empty.
  EXPECT_EQ(contentsOf(target).size(), 5u);
  EXPECT_FAILS(copy(ZTREE_COPY_MERGE), ZERR_EXISTS, "the copy target already exists");
  ASSERT_TRUE(copy(kReplacing | ZTREE_COPY_FOLLOW_LINKS));
  EXPECT_EQ(contentsOf(target)["link"] + contentsOf(target)["sub/out/precious"], "12345kept");

  // Each kind in the way of another, and no link in the target is written through.
  for (cstr name : {"/file", "/empty"}) fs::remove(target + name);
  // The target now has links where the source has a file and a directory, and, from the followed
  // copy, a file and a directory where the source has links.
  fs::create_symlink("../outside/precious", target + "/file");
  fs::create_symlink("../outside", target + "/empty");
  ASSERT_TRUE(copy(kReplacing));
  EXPECT_EQ(contentsOf(target), contentsOf(source));

  // Following this link would make the copy read the target that it is writing.
  fs::create_symlink("../target", source + "/loop");
  EXPECT_FAILS(copy(kReplacing | ZTREE_COPY_FOLLOW_LINKS), ZERR_ARGUMENT);
  EXPECT_FAILS(copy(ZTREE_COPY_REPLACE), ZERR_ARGUMENT);
}

TEST_F(Tree, AFailedCopyLeavesNothing) {
  // The copied sub must lose its write permission too, so its entries have to be made before its
  // final mode is set.
  chmod((source + "/sub").c_str(), 0500);
  Defer writable([&] { chmod((source + "/sub").c_str(), 0700); });
  test::failEachAllocation([&] {
    bool copied = copy(0);
    EXPECT_EQ(topLevelCount(), copied ? 3u : 2u);
    // The copied sub must become writable before its entries can be removed. The target has to go
    // because copy(0) refuses an existing one.
    chmod((target + "/sub").c_str(), 0700);
    fs::remove_all(target);
    return copied;
  });

  mkfifo((source + "/fifo").c_str(), 0600);
  // Copied as a link this is no obstacle, so the first failure is the fifo's. Followed, it leads
  // back to source and is a cycle.
  fs::create_symlink(".", source + "/self");
  EXPECT_FAILS(copy(0), ZERR_UNSUPPORTED);
  EXPECT_FAILS(copy(ZTREE_COPY_SKIP_SPECIAL | ZTREE_COPY_FOLLOW_LINKS), ZERR_VALUE);
  EXPECT_EQ(topLevelCount(), 2u);
}

TEST_F(Tree, NoCopyOrMoveConsumesItsSource) {
  fs::create_symlink("source/sub", dir / "alias");
  const Contents before = contentsOf(dir.path());
  // alias leads to source/sub, so "alias/new" lies inside source and "alias/.." is source itself.
  for (cstr inside : {"source", "source/sub/new/newer", "alias/new", "alias/.."}) {
    target = dir / inside;
    EXPECT_FAILS(copy(kReplacing), ZERR_ARGUMENT,
                 "the tree copy target is the source or its descendant");
    EXPECT_FALSE(zrtDirMove(source.c_str(), target.c_str(), true));
  }
  EXPECT_EQ(contentsOf(dir.path()), before);

  // Flattening t/a/x into t, where an entry lands on x or on the way to it.
  for (cstr entry : {"a", "a/x", "a/x/inner"}) {
    test::TempDir t;
    source = t / "a/x";
    target = t.path();
    // Nothing is in the way of 0 and z, so they would turn up in the target if the move began
    // before it found the clash.
    for (cstr name : {entry, "0", "z"}) t.write("a/x/"s + name, "data");
    const Contents whole = contentsOf(target), own = contentsOf(source);
    EXPECT_FAILS(zrtDirMove(source.c_str(), target.c_str(), true), ZERR_ARGUMENT);
    EXPECT_EQ(contentsOf(target), whole);
    EXPECT_FAILS(copy(kReplacing), ZERR_ARGUMENT);
    EXPECT_EQ(contentsOf(source), own);
  }
  test::TempDir t;
  // The inner y lands on t/a/y, beside x and not on the way to it, so this merge is allowed.
  t.write("a/x/a/y", "data");
  EXPECT_TRUE(zrtDirMove((t / "a/x").c_str(), t.path().c_str(), true));
  EXPECT_EQ(contentsOf(t.path()), (Contents{{"a", "/"}, {"a/y", "data"}}));
  EXPECT_EQ(infoOf(t.path()).Mode, 0700u);

  // The move replaces the link by which its source was named.
  dir.write("far/x/way/x/data", "data");
  // The entry way lands on the link t/way. From then on t/way/x names the moved directory, so
  // removing the source by its old name would delete the result.
  fs::create_symlink(dir / "far", t / "way");
  EXPECT_TRUE(zrtDirMove((t / "way/x").c_str(), t.path().c_str(), true));
  EXPECT_EQ(t.read("way/x/data"), "data");
}

TEST_F(Tree, MoveRenamesOrCarriesEverythingToAnotherFileSystem) {
  const uint64 identity = infoOf(source).Identity;
  EXPECT_FAILS(zrtDirMove(source.c_str(), outside.c_str(), false), ZERR_EXISTS);
  // An unchanged identity shows that the directory was renamed and not copied.
  ASSERT_TRUE(zrtDirMove((source + "/").c_str(), target.c_str(), false));
  EXPECT_EQ(infoOf(target).Identity, identity);

  Owned<char> volume(zrtDirTemp("/dev/shm", nullptr, nullptr));
  if (!volume) GTEST_SKIP() << "no second file system";
  // Declared after volume so that it runs first, while the path is still allocated.
  Defer removeVolume([&] { fs::remove_all(volume.get()); });
  if (infoOf(volume.get()).Device == infoOf(target).Device) GTEST_SKIP() << "only one file system";
  const string far = volume.get() + "/moved"s;
  mkfifo((target + "/sub/fifo").c_str(), 0600);
  Contents before = contentsOf(target, true);
  EXPECT_FAILS(zrtDirMove(target.c_str(), far.c_str(), false), ZERR_UNSUPPORTED);
  EXPECT_EQ(contentsOf(target, true), before);
  EXPECT_TRUE(fs::is_empty(volume.get()));

  fs::remove(target + "/sub/fifo");
  // 0777 has bits that the umask would take away. The state is recorded anew because removing the
  // fifo also changed the time of sub.
  chmod((target + "/sub").c_str(), 0777);
  before = contentsOf(target, true);
  ASSERT_TRUE(zrtDirMove(target.c_str(), far.c_str(), false));
  EXPECT_EQ(contentsOf(far, true), before);
  EXPECT_FALSE(fs::exists(target));
}

TEST_F(Tree, RemovalTakesLinksButNotWhatTheyLeadTo) {
  const string link = source + "/sub/out/";
  EXPECT_FAILS(zrtDirRemoveAll(link.c_str()), ZERR_TYPE);
  EXPECT_FAILS(zrtDirEnsureEmpty(link.c_str()), ZERR_TYPE);
  EXPECT_TRUE(zrtFileTreeRemove(source.c_str(), true, &stats) && fs::is_empty(source));
  // The root is counted although it stays.
  EXPECT_EQ(stats.Items, 8u);

  // Deeper than any path may be long.
  platform::Descriptor deep;
  platform::openAnchor(source.c_str(), false, &deep);
  // Fifty names of 200 bytes make over 10,000, more than Linux takes in one path, so each
  // directory is made relative to the descriptor of the one above.
  for (int depth = 0; depth < 50; ++depth) {
    const string name(200, 'd');
    platform::makeDirectory({deep.get(), name.c_str()}, 0700);
    ASSERT_EQ(platform::openAnchor({deep.get(), name.c_str()}, false, &deep), 0);
  }
  EXPECT_TRUE(copy(0) && zrtDirRemoveAll(target.c_str()) && !fs::exists(target));
  EXPECT_TRUE(zrtDirEnsureEmpty(source.c_str()) && fs::is_empty(source));
  EXPECT_TRUE(zrtDirEnsureEmpty((target + "/a/b").c_str()) && fs::exists(target + "/a/b"));
  EXPECT_TRUE(zrtDirRemoveAll((target + "/a/..").c_str()) && !fs::exists(target));
}

// Only ever tried where "/" is the test's own folder.
TEST(TreeRemoval, RefusesTheRootUnderAnyName) {
  test::TempDir dir;
  dir.write("sub/file", "kept");
  auto tryInside = [&] {
    // Changing the root needs a privilege, which a new user namespace can give to an ordinary
    // process.
    if (chroot(dir.path().c_str()) != 0 && (unshare(CLONE_NEWUSER) || chroot(dir.path().c_str()))) {
      return true;  // Not permitted here.
    }
    // Nothing is removed until this file proves that "/" is the test's folder. chroot leaves the
    // working directory where it was, so it is moved too before "." is tried.
    if (chdir("/") != 0 || !zrtFileExists("/sub/file")) return false;
    auto refuses = [](cstr path) {
      return !zrtDirClean(path) && zrtErrorCode(zrtGetError()) == ZTREE_ERROR_ROOT;
    };
    return refuses("/") && refuses("//") && refuses(".") && refuses("sub/..");
  };
  // The fast style forks without running the test anew, so the child and the last check below
  // share one folder.
  GTEST_FLAG_SET(death_test_style, "fast");
  EXPECT_EXIT(std::_Exit(!tryInside()), testing::ExitedWithCode(0), "");
  EXPECT_EQ(dir.read("sub/file"), "kept");
}

TEST_F(Tree, NothingFollowsALinkThatIsSwappedIn) {
  // A directory and a link to the outside keep changing places, on either side.
  const string swapped[] = {source, target};
  for (size_t round = 0; round < test::rounds(60, 3000); ++round) {
    // The parity picks the side that is swapped. Of each four rounds, the first two end with a
    // removal and the last two with a move.
    const string& root = swapped[round % 2];
    for (const string& tree : swapped) fs::remove_all(tree);
    // These files are empty, so the text "kept" can only come from outside, and a write through
    // the link would blank the file there.
    for (cstr name : {"source/d/precious", "source/d/new", "target/d/precious"})
      dir.write(name, "");
    fs::create_symlink(outside, root + "/l");
    std::atomic<bool> done = false;
    auto swap = [&] {
      const string one = root + "/d", other = root + "/l";
      while (!done) renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
    };
    auto work = [&] {
      copy(kReplacing);
      // The target is read only if the source was the side being swapped, since otherwise it would
      // change during the reading.
      for (const auto& [name, text] : root == source ? contentsOf(target) : Contents{}) {
        EXPECT_NE(text, "kept") << name;
      }
      round % 4 < 2 ? zrtDirRemoveAll(root.c_str())
                    : zrtDirMove(source.c_str(), target.c_str(), true);
      done = true;
    };
    test::race({swap, work});
    ASSERT_EQ(contentsOf(outside), (Contents{{"precious", "kept"}}));
  }
}

}  // namespace
}  // namespace zrt::file
