#include <random>
#include <vector>

#include "zrt/text/text.h"
#include "zrt/text/text_testing.h"

namespace zrt::test {
namespace {

using namespace text;

using Strings = std::vector<std::string>;

std::string lower(std::string text) {
  for (char& c : text) c = c == 'A' ? 'a' : c == 'B' ? 'b' : c;
  return text;
}

TEST(Views, SearchesAgreeWithTheStandardLibrary) {
  std::mt19937 random(1);
  auto draw = [&](size_t most) {
    std::string text(random() % most, 0);
    size_t letters = 3 + random() % 4;  // Few letters make texts that repeat themselves.
    for (char& c : text) c = "abAB\xC1\xE1"[random() % letters];
    return text;
  };
  for (size_t round = rounds(20'000, 1'000'000); round > 0; round--) {
    std::string text = draw(round % 50 ? 24 : 900);
    std::string part =
        round % 2 ? draw(7) : text.substr(random() % (text.size() + 1), random() % 400);
    size_t start = random() % 26;
    zstrview t = V(text), p = V(part);
    ASSERT_EQ(zrtStrFind(t, p, start), text.find(part, start));
    ASSERT_EQ(zrtStrCaseFind(t, p, start), lower(text).find(lower(part), start));
    ASSERT_EQ(zrtStrRFind(t, p), text.rfind(part));
    ASSERT_EQ(zrtStrCaseRFind(t, p), lower(text).rfind(lower(part)));
    ASSERT_EQ(zrtStrFindAny(t, p, start), text.find_first_of(part, start));
    ASSERT_EQ(zrtStrCaseStarts(t, p), lower(text).starts_with(lower(part)));
    ASSERT_EQ(zrtStrEnds(t, p), text.ends_with(part));
    ASSERT_EQ(zrtStrCompare(t, p), std::clamp(text.compare(part), -1, 1));
    ASSERT_EQ(zrtStrCaseCompare(t, p), std::clamp(lower(text).compare(lower(part)), -1, 1));
  }
  EXPECT_EQ(zrtStrCount(V("aaaaa"), V("aa")), 2u);
  EXPECT_EQ(zrtStrCaseCount(V("aAAa"), V("")), 0u);
}

// Comparing window by window would take hours.
TEST(Views, SearchesTakeLinearTime) {
  std::string run(1'000'000, 'a'), part = run + "b" + run, text(8 * run.size(), 'a');
  EXPECT_EQ(zrtStrCaseFind(V(text + part), V(part), 0), text.size());
  EXPECT_EQ(zrtStrCaseRFind(V(part + text), V(part)), 0u);
  EXPECT_EQ(zrtStrRFind(V(part + text), V(part)), 0u);
}

TEST(Views, CutAndTrim) {
  zstrview before, after;
  EXPECT_TRUE(zrtStrCut(V("k=v=w"), V("="), &before, &after));
  EXPECT_EQ(std::pair(asText(before), asText(after)), std::pair(asText(V("k")), asText(V("v=w"))));
  EXPECT_TRUE(zrtStrRCut(V("k=v=w"), V("="), &before, nullptr));
  EXPECT_EQ(asText(before), "k=v");
  EXPECT_FALSE(zrtStrCut(V("k"), V("="), &before, &after));
  EXPECT_TRUE(asText(before) == "k" && !after.Data);
  EXPECT_TRUE(zrtStrCutSuffix(V("a.txt"), V(".txt"), &after) && asText(after) == "a");
  EXPECT_TRUE(zrtStrCutPrefix(V("a.txt"), V("a."), &after) && asText(after) == "txt");
  EXPECT_TRUE(!zrtStrCutPrefix(V("a"), V("ab"), &after) && asText(after) == "a");

  zstrview blank = ZRT_STR_LITERAL("\t\n\v\f\r ");
  EXPECT_TRUE(zrtStrBlank(blank));
  EXPECT_EQ(zrtStrTrim(blank).Data, blank.Data + 6);
  EXPECT_EQ(zrtStrTrimRight(blank).Data, blank.Data);
  EXPECT_EQ(asText(zrtStrTrim(V(" \xA0x "))), "\xA0x");
  EXPECT_EQ(asText(zrtStrTrimLeftSet(V("xyaxy"), V("yx"))), "axy");
  EXPECT_EQ(zrtStrSlice(blank, 9, 2).Data, blank.Data + 6);
}

TEST(Views, BrokenViewsAreRefused) {
  EXPECT_FAILS(!zrtStrEmpty(kBrokenView), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrBlank(kBrokenView), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrContains(V("a"), kBrokenView), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrTrimSet(V("a"), kBrokenView).Data, ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrJoin(V(","), &kBrokenView, 1), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrPadLeft(V("a"), 0, kBrokenView), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtStrEqual(zrtStrView(nullptr), V("")));
}

TEST(Strings, NewStrings) {
  zstrview items[] = {V("a"), {}, V("c")};
  std::pair<char*, const char*> cases[] = {{zrtStrDup(nullptr), ""},
                                           {zrtStrConcat({}, V("b")), "b"},
                                           {zrtStrJoin(V(", "), items, 3), "a, , c"},
                                           {zrtStrJoin(V(","), nullptr, 0), ""},
                                           {zrtStrRepeat(V("ab"), 5), "ababababab"},
                                           {zrtStrRepeat({}, 5), ""},
                                           {zrtStrReplace(V("aaaaa"), V("aa"), V("b")), "bba"},
                                           {zrtStrReplace(V("a.b."), V("."), V("..")), "a..b.."},
                                           {zrtStrReplace(V("ab"), V(""), V("x")), "ab"},
                                           {zrtStrInsert(V("ab"), 9, V("c")), "abc"},
                                           {zrtStrRemove(V("abcdef"), 1, 2), "adef"},
                                           {zrtStrRemove(V("abcdef"), 4, SIZE_MAX), "abcd"},
                                           {zrtStrReverseBytes(V("abc")), "cba"},
                                           {zrtStrUpper(V("a\xE9z{")), "A\xE9Z{"},
                                           {zrtStrFilter(V("a-b_\xFF"), V("_-\xFF")), "ab"},
                                           {zrtStrPadCenter(V("ab"), 9, V("xy")), "xyxabxyxy"},
                                           {zrtStrPadRight(V("ab"), 3, {}), "ab "},
                                           {zrtStrPadLeft(V("abc"), 2, V("x")), "abc"}};
  for (auto [made, expected] : cases) EXPECT_EQ(takeText(made), expected);
  EXPECT_FAILS(zrtStrRepeat(V("ab"), SIZE_MAX / 2 + 1), ZERR_RANGE, "memory size overflow");
  EXPECT_FAILS(zrtStrPadLeft(V("ab"), SIZE_MAX, {}), ZERR_RANGE, "memory size overflow");
}

TEST(Strings, InPlace) {
  char text[8] = "Ab-C";
  size_t size;
  EXPECT_TRUE(zrtStrLowerTo({text, 4}, text, 5) && zrtStrReverseBytesTo({text, 4}, text, 5));
  EXPECT_TRUE(zrtStrFilterTo({text, 4}, {text + 1, 1}, text, 4, &size));
  EXPECT_STREQ(text, "cba");
  EXPECT_FAILS(zrtStrUpperTo({text, 3}, text + 1, 7), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrUpperTo({text, 3}, text, 3), ZERR_RANGE);
  EXPECT_FAILS(zrtStrUpperTo({text, 3}, nullptr, 0), ZERR_ARGUMENT);
}

Strings takeList(zstrlist* list) {
  Strings pieces;
  for (zstrview* item = list->Items; item->Data; item++) {
    pieces.emplace_back(item->Data);
    EXPECT_EQ(pieces.back().size(), item->Size);
  }
  EXPECT_EQ(pieces.size(), list->Count);
  zrtStrListFree(list);
  return pieces;
}

TEST(Split, Pieces) {
  EXPECT_EQ(takeList(zrtStrSplit(V("a, b, , "), V(", "))), (Strings{"a", "b", "", ""}));
  EXPECT_EQ(takeList(zrtStrSplit({}, V(","))), Strings{""});
  EXPECT_EQ(takeList(zrtStrSplit(V("abc"), {})), Strings{"abc"});
  EXPECT_EQ(takeList(zrtStrSplitLines(V("a\r\nb\rc\n\nd\n"))), (Strings{"a", "b", "c", "", "d"}));
  EXPECT_EQ(takeList(zrtStrSplitLines(V("\n\ra"))), (Strings{"", "", "a"}));
  EXPECT_EQ(takeList(zrtStrSplitLines({})), Strings{});
  EXPECT_EQ(takeList(zrtStrFields(V("  a \t bc\n"))), (Strings{"a", "bc"}));
  EXPECT_EQ(takeList(zrtStrFields(V("   "))), Strings{});
}

TEST(Split, Misuse) {
  zstrsplit unprepared{};
  zstrview piece;
  EXPECT_FAILS(zrtStrSplitNext(&unprepared, &piece), ZERR_STATE);
  EXPECT_FAILS(zrtStrListAlloc(SIZE_MAX, 0), ZERR_RANGE);
  zstrlist *list = zrtStrListAlloc(1, 3), copy = *list;
  size_t offset = 0;
  EXPECT_FAILS(zrtStrListWrite(list, 0, V("abc"), &offset), ZERR_RANGE);
  EXPECT_FAILS(zrtStrListWrite(list, 1, V("ab"), &offset), ZERR_RANGE);
  EXPECT_FAILS(zrtStrListWrite(&copy, 0, V("ab"), &offset), ZERR_STATE);
  EXPECT_TRUE(zrtStrListWrite(list, 0, V("ab"), &offset) && offset == 3);
  EXPECT_EQ(takeList(list), Strings{"ab"});
}

TEST(Glob, Matches) {
  struct {
    cstr pattern, text;
    bool exact, folded;
  } cases[] = {{"*.txt", "a.txt.txt", 1, 1},
               {"*.txt", "a.txt.bak", 0, 0},
               {"**", "", 1, 1},
               {"", "a", 0, 0},
               {"?", "é", 1, 1},
               {"*??", "é", 0, 0},
               {"a*b*c", "aXbbYc", 1, 1},
               {"A*", "ab", 0, 1},
               {"É", "é", 0, 0},
               {"[]]", "]", 1, 1},
               {"[!]]", "]", 0, 0},
               {"[^a]", "A", 1, 0},
               {"[a-]", "-", 1, 1},
               {"[\\]x]", "]", 1, 1},
               {"[a-z]", "Q", 0, 1},
               {"[Z-a]", "z", 0, 0},
               {"[à-ü]", "é", 1, 1},
               {"\\*", "a", 0, 0}};
  zrtClearError();
  for (auto [pattern, text, exact, folded] : cases) {
    EXPECT_EQ(zrtStrGlob(V(text), V(pattern), 0), exact) << pattern;
    EXPECT_EQ(zrtStrGlob(V(text), V(pattern), ZSTR_GLOB_CASE_ASCII), folded) << pattern;
  }
  EXPECT_EQ(zrtGetError(), nullptr);
}

TEST(Glob, MistakesAreFoundEvenWithoutAMatch) {
  std::pair<cstr, cstr> cases[] = {
      {"x[z-a]", "glob: glob character range is reversed (offset=3)"},
      {"x[a-", "glob: glob character class is not closed (offset=1)"},
      {"x[!]", "glob: glob character class is not closed (offset=1)"},
      {"x[a-\\", "glob: incomplete glob escape (offset=4)"},
      {"ab\\", "glob: incomplete glob escape (offset=2)"},
      {"x\xFF", "string-glob-pattern: invalid Unicode encoding (offset=1)"}};
  for (auto [pattern, expected] : cases) {
    EXPECT_FALSE(zrtStrGlob(V("y"), V(pattern), 0));
    EXPECT_EQ(takeDescription(), expected);
  }
  EXPECT_FAILS(zrtStrGlob(V("a"), V("a"), 2), ZERR_ARGUMENT);
}

TEST(StringBuffer, AppendsItsOwnContentsWhileGrowing) {
  zstrbuf buffer{};
  std::string model = "a";
  ASSERT_TRUE(zrtStrBufAppendByte(&buffer, 'a'));
  EXPECT_EQ(buffer.Capacity, 64u);
  for (int round = 0; round < 4; round++) {
    ASSERT_TRUE(zrtStrBufAppendRepeat(&buffer, zrtStrBufView(&buffer), 2));
    ASSERT_TRUE(zrtStrBufAppendFormat(&buffer, "%d%s", round, buffer.Data));
    model += model + model;
    model += std::to_string(round) + model;
  }
  EXPECT_EQ(buffer.Capacity, 1607u);
  EXPECT_FAILS(zrtStrBufAppend(&buffer, {buffer.Data + buffer.Size, 1}), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtStrBufAppendRepeat(&buffer, V("ab"), SIZE_MAX / 2), ZERR_RANGE);
  EXPECT_FAILS(zrtStrBufAppendFormat(&buffer, "x%5ln", nullptr), ZERR_VALUE,
               "%n is not allowed by the safe string formatter");
  EXPECT_EQ(buffer.Data, model);

  EXPECT_TRUE(zrtStrBufResize(&buffer, 1) && zrtStrBufResize(&buffer, 3));
  EXPECT_EQ(std::string(buffer.Data, 4), std::string("a\0\0\0", 4));
  EXPECT_EQ(takeText(zrtStrBufTake(&buffer)), "a");
  EXPECT_EQ(takeText(zrtStrBufTake(&buffer)), "");
  buffer.Size = 3;
  EXPECT_FAILS(zrtStrBufAppend(&buffer, {}), ZERR_STATE);
}

TEST(StringBuilder, NeverReleasesATextWithAHole) {
  std::string filler(600, 'x');
  EXPECT_GE(failEachAllocation([&] {
              StringBuilder text;
              if (char* out = text.room(0)) text.setEnd(out);
              text.append('<');
              text.appendFormat("%s", filler.c_str());
              text.append(text.view());
              text.append(">");
              char* made = text.release();
              if (made) {
                EXPECT_EQ(takeText(made), "<" + filler + "<" + filler + ">");
              }
              return made != nullptr;
            }),
            3u);
  EXPECT_EQ(takeText(zrtFormat("%s%d", filler.c_str(), 7)), filler + "7");
}

}  // namespace
}  // namespace zrt::test
