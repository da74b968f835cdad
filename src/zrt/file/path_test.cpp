/*
 * Checks the path functions against tables of inputs and expected texts, in the POSIX and the
 * Windows style. Generated POSIX paths are also cleaned, joined and made relative, and the results
 * compared with std::filesystem. Failures are tested for their error kind and often for their
 * message. Most of this is pure text work, but the last test depends on the running process: it
 * reads the current directory and /proc/self/exe, and it changes TMPDIR and HOME and leaves both
 * removed.
 */
#include "zrt/path.h"

#include <filesystem>

#include "testing/test.h"
#include "zrt/environment.h"

namespace zrt::file {
namespace {

using std::string;
using test::takeText;

constexpr zpathstyle kPosix = ZPATH_POSIX, kWindows = ZPATH_WINDOWS;

TEST(Path, ParsesIntoRootParentStemAndExtension) {
  struct Case {
    zpathstyle style;
    // Root, parent, stem and extension, joined by bars in that order.
    cstr path, parts;
    zpathroot kind;
    // In these cases 1 stands for rooted, 2 for absolute and 4 for a trailing separator, so 7 is
    // all three.
    uint32 flags;
  };
  for (Case c : std::initializer_list<Case>{
           {kPosix, "", "|||", ZPATH_ROOT_NONE, 0},
           {kPosix, "/", "/|/||", ZPATH_ROOT_POSIX, 3},
           {kPosix, "//a//b.tar.gz/", "//|//a|b.tar|.gz", ZPATH_ROOT_POSIX, 7},
           {kPosix, "x/.bashrc", "|x|.bashrc|", ZPATH_ROOT_NONE, 0},
           {kPosix, "...", "||..|.", ZPATH_ROOT_NONE, 0},
           {kPosix, "a/..", "|a|..|", ZPATH_ROOT_NONE, 0},
           {ZPATH_NATIVE, R"(c:\a)", R"(||c:\a|)", ZPATH_ROOT_NONE, 0},
           {kWindows, R"(D:\dir/f.c)", R"(D:\|D:\dir|f|.c)", ZPATH_ROOT_DRIVE, 3},
           {kWindows, "D:file", "D:|D:|file|", ZPATH_ROOT_DRIVE_RELATIVE, 1},
           {kWindows, R"(\\srv)", R"(\\|\\|srv|)", ZPATH_ROOT_WINDOWS, 1},
           {kWindows, R"(\\\s\h)", R"(\\\|\\\s|h|)", ZPATH_ROOT_WINDOWS, 1},
           {kWindows, R"(\\s\h\a\b)", R"(\\s\h\|\\s\h\a|b|)", ZPATH_ROOT_UNC, 3},
           {kWindows, R"(\\?\D:\x)", R"(\\?\D:\|\\?\D:\|x|)", ZPATH_ROOT_DEVICE, 3},
           {kWindows, R"(\\?\unc\s\h\f)", R"(\\?\unc\s\h\|\\?\unc\s\h\|f|)", ZPATH_ROOT_DEVICE, 3},
           {kWindows, R"(\\.\pipe\x)", R"(\\.\|\\.\pipe|x|)", ZPATH_ROOT_DEVICE, 3}}) {
    zpathparts p;
    ASSERT_TRUE(zrtPathParse(strView(c.path), c.style, &p));
    string found(asText(p.Root));
    for (zstrview part : {p.Parent, p.Stem, p.Ext}) found += "|" + string(asText(part));
    EXPECT_EQ(std::tuple(found, p.RootKind, p.Flags), std::tuple(c.parts, c.kind, c.flags));
  }
  zpathparts parts;
  EXPECT_FAILS(zrtPathParse({"a\0b", 3}, kPosix, &parts), ZERR_VALUE,
               "path contains an embedded null byte");
  EXPECT_FAILS(zrtPathParse({}, zpathstyle(3), &parts), ZERR_ARGUMENT);
  EXPECT_EQ(takeText(zrtPathParent("foo")), "");
  EXPECT_TRUE(zrtPathIsRoot("//"));
  EXPECT_FALSE(zrtPathIsRoot("/a"));
}

TEST(Path, IteratesOverComponents) {
  zpathiter iterator;
  ASSERT_TRUE(zrtPathIterInit(&iterator, strView(R"(D:..\.//x\)"), kWindows));
  string found;
  zpathcomponent next;
  while (zrtPathNext(&iterator, &next)) {
    found += std::to_string(next.Kind) + string(asText(next.Text));
  }
  // Each kind is printed as its number before the text: root 1, current 2, parent 3, normal 4. The
  // separator at the end gives no component.
  EXPECT_EQ(found, "1D:3..2.4x");
  iterator.Position = 99;
  EXPECT_FAILS(zrtPathNext(&iterator, &next), ZERR_STATE);
}

TEST(Path, TellsLocalPaths) {
  // Apart from the empty path, these fail for a root, a ".." too many, a colon inside, or a device
  // name, even with an extension, a space or a superscript digit.
  for (cstr path : {"", "a/../..", "D:x", "\\x", "a/b:c", "CON.txt", "con .txt", "lpt1", "COM²"}) {
    EXPECT_FALSE(zrtPathIsLocal(strView(path), kWindows)) << path;
  }
  for (cstr path : {".", "a/..", "com0", "console.txt", "aux123456"}) {
    EXPECT_TRUE(zrtPathIsLocal(strView(path), kWindows)) << path;
  }
  for (cstr path : {"a\\b", "a\tb", "a\x7f", "/a", "./.."}) {
    EXPECT_FALSE(zrtPathIsLocalStrict(strView(path))) << path;
  }
  EXPECT_TRUE(zrtPathIsLocalStrict(strView("a:b/con")));
}

TEST(Path, BuildsAndCleansInTheWindowsStyle) {
  using Case = std::array<cstr, 3>;
  // Rows with an empty second part test the cleaning alone, since empty parts are skipped. The
  // others test how two parts combine.
  for (auto [left, right, expected] : {Case{"", "", "."},
                                       {R"(a\..\..\b)", "", R"(..\b)"},
                                       {R"(\a\..\..)", "", R"(\)"},
                                       {R"(c://a\.\b\..\..\..)", "", R"(c:\)"},
                                       {"E:..", "", "E:.."},
                                       {R"(//s//h/../x/)", "", R"(\\s\h\x)"},
                                       {R"(\\?\E:\a\..)", "", R"(\\?\E:\a\..)"},
                                       {"a/../c:/b", "", R"(.\c:\b)"},
                                       {"E:", "x", "E:x"},
                                       {"E:foo", R"(\bar)", R"(E:\bar)"},
                                       {R"(\\s\h)", R"(\y)", R"(\\s\h\y)"},
                                       {"a", R"(\b)", R"(\b)"},
                                       {"a", "D:x", "D:x"}}) {
    zstrview parts[] = {strView(left), strView(right)};
    EXPECT_EQ(takeText(zrtPathBuild(parts, 2, kWindows)), expected);
  }
}

// The standard library is an independent implementation of the POSIX rules.
TEST(Path, AgreesWithTheStandardLibrary) {
  std::vector<string> paths = {"a", "/a", ".", "/"};
  // The list grows while i walks it, so later paths extend earlier ones. From 4 paths, 99 rounds
  // of four suffixes make exactly 400.
  for (size_t i = 0; paths.size() < 400; ++i) {
    for (cstr name : {"/a", "//b", "/..", "/."}) paths.push_back(paths[i] + name);
  }
  // lexically_normal keeps a separator at the end, as in "a/", which zrtPathClean drops; a lone
  // "/" has to stay.
  auto normal = [](const string& path) {
    string text = std::filesystem::path(path).lexically_normal();
    while (text.size() > 1 && text.back() == '/') text.pop_back();
    return text;
  };
  for (const string& base : paths) {
    ASSERT_EQ(takeText(zrtPathClean(strView(base), kPosix)), normal(base)) << base;
    // Every seventh target gives 58 for each base, or 23200 pairs in all.
    for (size_t i = 0; i < paths.size(); i += 7) {
      const string& target = paths[i];
      ASSERT_EQ(takeText(zrtPathJoin(base.c_str(), target.c_str())),
                normal(std::filesystem::path(base) / target));
      string way = takeText(zrtPathRelative(strView(base), strView(target), kPosix));
      if (way == "(null)") {
        // No relative path exists when just one of the two is absolute; the other permitted
        // failure is a base that climbs above its start.
        ASSERT_TRUE((base[0] == '/') != (target[0] == '/') || normal(base).starts_with(".."));
        EXPECT_ERROR(ZERR_VALUE);
      } else {
        // Checks where the path leads rather than how it is spelled: going on from the base must
        // arrive at the target.
        ASSERT_EQ(normal(base + "/" + way), normal(target)) << base << " to " << target;
      }
    }
  }
}

TEST(Path, FindsRelativePathsInTheWindowsStyle) {
  auto relative = [](cstr base, cstr target) {
    return zrtPathRelative(strView(base), strView(target), kWindows);
  };
  // Drive and names match without regard to case, and the result has the spelling of the target.
  EXPECT_EQ(takeText(relative(R"(E:\a\b)", "e:/A/c/d")), R"(..\c\d)");
  // The root of the base has no separator at its end and that of the target has one, yet they are
  // the same share.
  EXPECT_EQ(takeText(relative(R"(\\s\h)", R"(\\s\h\x)")), "x");
  EXPECT_EQ(takeText(relative("a", "a/c:x")), R"(.\c:x)");
  EXPECT_FAILS(relative(R"(E:\a)", R"(\a)"), ZERR_VALUE, "paths have different roots");
  EXPECT_FAILS(relative("../a", "b"), ZERR_VALUE,
               "target cannot be expressed from an unresolved parent base");
  // Both have the root "\\.\", so it is the kind of root that fails, not a difference.
  EXPECT_FAILS(relative(R"(\\.\a)", R"(\\.\b)"), ZERR_UNSUPPORTED);
}

TEST(Path, ReplacesNameAndExtension) {
  EXPECT_EQ(takeText(zrtPathWithName("/a/b/c", "../x")), "/a/x");
  EXPECT_EQ(takeText(zrtPathWithExt("d//f.txt/", "md")), "d//f.md");
  // The dot in ".rc" starts no extension, so the new one is added.
  EXPECT_EQ(takeText(zrtPathWithExt(".rc", ".txt")), ".rc.txt");
  EXPECT_EQ(takeText(zrtPathWithExt("f.txt", "")), "f");
  EXPECT_FAILS(zrtPathWithExt("/", "x"), ZERR_VALUE, "path has no final name");
  EXPECT_FAILS(zrtPathWithExt("a", "x/y"), ZERR_VALUE, "extension contains a path separator");
}

TEST(Path, AsksTheSystem) {
  namespace fs = std::filesystem;
  EXPECT_EQ(takeText(zrtPathAbs("")), fs::current_path());
  EXPECT_EQ(takeText(zrtPathAbs("x/../y/")), fs::current_path() / "y");
  EXPECT_EQ(takeText(zrtPathRel("x", "")), "..");
  EXPECT_EQ(takeText(zrtPathReal("/proc/self/exe")), takeText(zrtPathExecutable()));
  EXPECT_EQ(takeText(zrtPathAppDir()), fs::canonical("/proc/self/exe").parent_path());
  EXPECT_FAILS(zrtPathReal("/no/such/path"), ZERR_NOT_FOUND);

  zrtEnvSet("TMPDIR", "/var//tmp/");
  EXPECT_EQ(takeText(zrtPathTemp()), "/var/tmp");
  zrtEnvRemove("TMPDIR");
  EXPECT_EQ(takeText(zrtPathTemp()), "/tmp");
  // A HOME that is set but empty is an error, whereas without HOME an absolute directory is still
  // found.
  zrtEnvSet("HOME", "");
  EXPECT_FAILS(zrtPathHome(), ZERR_NOT_FOUND, "the user profile directory is empty");
  zrtEnvRemove("HOME");
  EXPECT_TRUE(takeText(zrtPathHome()).starts_with("/"));
}

}  // namespace
}  // namespace zrt::file
