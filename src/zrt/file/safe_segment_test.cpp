/*
 * Checks which entry paths and single segments are accepted as names on every system.
 */
#include "testing/test.h"
#include "zrt/path.h"

namespace zrt::file {
namespace {

TEST(SafeEntry, AcceptsOnlyWhatIsHarmlessEverywhere) {
  // "con    x" passes because its base, spaces included, is longer than any device name.
  for (cstr path : {"a", "dir/file.txt", "données/été.txt", ".hidden", "a..b", "cons", "com0",
                    "console.nul", "con    x"}) {
    EXPECT_TRUE(zrtPathIsSafeEntry(strView(path), false)) << path;
  }
  // With `directory` set one trailing slash is dropped, so "a//" still ends in an empty name.
  for (cstr path : {"",       "/",    "/a",    "a\\b",      "a//b", "a//",  "./a",
                    "a/../b", "a/.",  "name.", "name ",     "c:x",  "a*b",  "a\nb",
                    "a\x7f",  "\xff", "nul",   "x/NUL.txt", "COM1", "lpt²", "CON         .tar.gz",
                    "conout$"}) {
    EXPECT_FALSE(zrtPathIsSafeEntry(strView(path), true)) << path;
  }
  EXPECT_TRUE(zrtPathIsSafeEntry(strView("dir/sub/"), true));
  EXPECT_FALSE(zrtPathIsSafeEntry(strView("dir/sub/"), false));
}

TEST(SafeEntry, ASegmentStaysUnsafe) {
  zpathsafesegment segment;
  zrtPathSafeSegmentInit(&segment);
  EXPECT_TRUE(zrtPathSafeSegmentFeed(&segment, 'a') && zrtPathSafeSegmentFinish(&segment));
  // The slash spoils the segment for good, so the harmless "b" is refused as well.
  EXPECT_FALSE(zrtPathSafeSegmentFeed(&segment, '/') || zrtPathSafeSegmentFeed(&segment, 'b') ||
               zrtPathSafeSegmentFinish(&segment));
}

}  // namespace
}  // namespace zrt::file
