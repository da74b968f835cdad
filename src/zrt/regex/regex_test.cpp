/*
 * Exercises the public regex calls from pattern to result: compile faults and their offsets,
 * captures, resumed searches, replacing, splitting, escaping, and sets shared by threads. Small
 * helpers compile with chosen flags, run a replacement, and turn the current error into one
 * string, so that many cases fit in tables. Handles own what the calls return, and several tests
 * let the expression's handle die at once, relying on the matcher or splitter to keep it alive. An
 * error has to be looked at directly after the call that raised it, since takeFault reads the
 * current one.
 */
#include "zrt/regex/regex.h"

#include <thread>

#include "testing/memory_testing.h"
#include "testing/test.h"

namespace zrt::test {
namespace {

using regex::RegexPtr;
using std::string;
using Matcher = Handle<zregexmatcher, zrtRegexMatcherFree>;

RegexPtr compile(std::string_view pattern, uint32 flags = 0) {
  // Starting from the defaults gives limits that are not zero, without which each compile would be
  // refused. A failed compile comes back as an empty handle.
  zregexconfig config;
  zrtRegexConfigInit(&config);
  config.Flags = flags;
  return RegexPtr(zrtRegexCompileConfig(strView(pattern), &config));
}

string replaced(cstr pattern, cstr text, cstr replacement) {
  return takeText(zrtRegexReplace(compile(pattern).get(), strView(text), strView(replacement)));
}

// The current error's message and offset.
string takeFault() {
  ErrorPtr error(zrtTakeError());
  size_t offset;
  // The offset is read only if the error has one. The pattern that is too long has none, so its
  // expected text lacks " at ".
  bool located = zrtRegexErrorOffset(error.get(), &offset);
  return zrtErrorMessage(error.get()) + (located ? " at " + std::to_string(offset) : "");
}

TEST(Regex, FaultsHaveTheirPlaceInThePatternAsItWasGiven) {
  // Offsets count bytes of the caller's pattern. In "[a**]a**b" the stars inside the class are
  // plain characters, so the fault is at 6, the first star after it. A group left open is reported
  // at the pattern's end, but an open class at its bracket.
  for (auto [pattern, fault] : std::initializer_list<std::pair<string, cstr>>{
           {"a(b", "missing ) at 3"},
           {"(a))b", "unexpected ) at 3"},
           {"ab\\", "trailing \\ at 2"},
           {"a\xFFz", "invalid UTF-8 at 1"},
           {"*a", "no argument for repetition operator at 0"},
           {"[a**]a**b", "bad repetition operator at 6"},
           {"(?<x>a)(?<y>b)[z-a]", "invalid character class range at 15"},
           {"a[b", "missing ] at 1"},
           {"a(?<=b)", "invalid perl operator at 1"},
           {string(ZREGEX_PATTERN_DEFAULT + 1, 'a'),
            "regular expression pattern exceeds its byte limit"}}) {
    // The same faults must stay at the same offsets when flags are given.
    for (uint32 flags : {0, ZREGEX_IGNORE_CASE | ZREGEX_DOT_ALL}) {
      EXPECT_FALSE(compile(pattern, flags));
      EXPECT_EQ(takeFault(), fault);
    }
  }
  // With the whole match there are three captures, one over the limit of two.
  zregexconfig twoCaptures{.MaxPatternBytes = 9, .MaxCaptures = 2};
  EXPECT_FAILS(zrtRegexCompileConfig(strView("(a)(b)"), &twoCaptures), ZERR_RANGE);
  EXPECT_FAILS(compile("a", 16), ZERR_ARGUMENT, "invalid regular expression configuration");
}

TEST(Regex, NamesGroupsBothWaysButNotInsideOtherSyntax) {
  // Inside a class, after a backslash and between \Q and \E, "(?<" is plain text and must open no
  // group. The real groups are x, y and a second x, spelt both with and without P.
  RegexPtr regex = compile(R"([](?<a>][[:digit:](?<]\(?<b>\Q(?<c>\E(?<x>1)?(?P<y>2)(?<x>3))");
  ASSERT_TRUE(regex);
  // If a P were put into either class, one of these two leading letters would be accepted.
  EXPECT_EQ(zrtRegexFullTest(regex.get(), strView("PP<b>(?<c>23")), ZREGEX_NONE);
  Matcher matcher(zrtRegexMatcherCreate(regex.get()));
  ASSERT_EQ(zrtRegexMatcherFull(matcher.get(), strView("]?<b>(?<c>23")), ZREGEX_MATCH);
  zregexcapture capture;
  // The name x leads to its first group, which is optional and took no part, although the second x
  // matched "3".
  EXPECT_TRUE(zrtRegexMatcherCaptureNamed(matcher.get(), strView("x"), &capture) &&
              !capture.Matched);
  EXPECT_TRUE(zrtRegexMatcherCaptureNamed(matcher.get(), strView("y"), &capture) &&
              asText(capture.Text) == "2");
  // "a" stands inside a class, so it names no group.
  EXPECT_FAILS(zrtRegexMatcherCaptureNamed(matcher.get(), strView("a"), &capture), ZERR_RANGE);
}

TEST(Regex, AMatcherResumesOnlyAFind) {
  // The expression's handle is gone after this line, and the matcher lives on its own reference.
  Matcher matcher(zrtRegexMatcherCreate(compile("b*", ZREGEX_IGNORE_CASE).get()));
  zregexmatcher* m = matcher.get();
  zregexcapture capture;
  // Nothing has been searched yet, which is an error and not merely the end of the matches.
  EXPECT_FAILS(zrtRegexMatcherNext(m) != ZREGEX_ERROR, ZERR_STATE, "invalid state");
  EXPECT_FAILS(zrtRegexMatcherFind(m, strView("a"), 2) != ZREGEX_ERROR, ZERR_ARGUMENT);
  // From 1 the match takes "Bb", so it ends at 3. Being anchored it cannot be resumed, but the
  // failed resumption must leave its captures readable.
  EXPECT_EQ(zrtRegexMatcherAt(m, strView("aBbab"), 1), ZREGEX_MATCH);
  EXPECT_EQ(zrtRegexMatcherNext(m), ZREGEX_NONE);
  EXPECT_TRUE(zrtRegexMatcherCapture(m, 0, &capture) && capture.Span.End == 3);
  // A null text counts as an empty one, and its empty match must still be told from an absent
  // capture.
  EXPECT_EQ(zrtRegexMatcherFind(m, {}, 0), ZREGEX_MATCH);
  EXPECT_TRUE(zrtRegexMatcherCapture(m, 0, &capture) && capture.Matched);
  // An empty match at the end of the text has no successor, and the matcher then holds no match to
  // read.
  EXPECT_EQ(zrtRegexMatcherNext(m), ZREGEX_NONE);
  EXPECT_FAILS(zrtRegexMatcherCapture(m, 0, &capture), ZERR_STATE);
}

TEST(Regex, ReplacesWithoutCuttingCharacters) {
  ExpectNoLeaks noLeaks;
  // Matches are empty at 0, "aaa" from 1 to 4, and empty at 4 and at 5. The one at 4 touches the
  // end of "aaa" and still counts, hence the two dashes in a row.
  EXPECT_EQ(replaced("a*", "baaac", "-"), "-b--c-");
  EXPECT_EQ(replaced("", "é\xFF", "|"), "|é|\xFF|");
  // \B holds only between the two bytes of "é", as the letters beside it are word characters and
  // it is not. A match there would split the character.
  EXPECT_EQ(replaced("\\B", "aéb", "|"), "aéb");
  EXPECT_EQ(zrtRegexMatch(strView("\\B"), strView("aéb")), ZREGEX_NONE);
  // The group that took no part adds nothing, and "$$1" is a dollar sign followed by 1, not a
  // capture.
  EXPECT_EQ(replaced("(?<n>a)|(b)", "ab", "[${n}$2$$1]"), "[a$1][b$1]");
  EXPECT_EQ(replaced("x", "", "y"), "");
  for (auto [replacement, fault] : std::initializer_list<std::pair<cstr, cstr>>{
           {"a$", "replacement ends with an incomplete dollar token at 1"},
           {"$$$x", "replacement contains an unknown dollar token at 2"},
           {"$10", "replacement capture index is out of range at 0"},
           {"$99999999999999999999", "replacement capture index overflows at 0"},
           {"${}", "replacement capture name is incomplete at 0"},
           {"${x}", "replacement capture name was not found at 0"}}) {
    // The text is empty and has no match, so these faults must come from reading the replacement
    // itself.
    EXPECT_EQ(replaced("(a)", "", replacement), "(null)");
    EXPECT_EQ(takeFault(), fault);
  }
}

TEST(Regex, ReplacingIntoABufferIsAllOrNothing) {
  ExpectNoLeaks noLeaks;
  RegexPtr digit = compile("\\d");
  zstrbuf buffer{};
  zrtStrBufAppendRepeat(&buffer, strView("1"), 100);
  size_t count;
  // Text, replacement and output are one buffer, so both inputs must be copied before it grows.
  // The old 100 bytes stay, 50 digits become 100 bytes each, and 50 are left over: 5150 in all.
  ASSERT_TRUE(zrtRegexReplaceTo(digit.get(), zrtStrBufView(&buffer), zrtStrBufView(&buffer), 50,
                                &buffer, &count));
  EXPECT_EQ(buffer.Data, string(100 + 50 * 100 + 50, '1'));
  EXPECT_EQ(count, 50u);

  auto upToTwo = [](const zregexmatcher* match, zstrbuf* output, ptr) -> bool {
    zregexcapture found;
    zrtRegexMatcherCapture(match, 0, &found);
    // Searching with the same matcher moves its match, and the replacing must go on from the old
    // one regardless.
    zrtRegexMatcherFind(const_cast<zregexmatcher*>(match), strView("elsewhere 7"), 0);
    // The "#" is appended before a digit above 2 fails, so the failure leaves output that has to
    // be taken back.
    return zrtStrBufAppend(output, strView("#")) && (*found.Text.Data <= '2' || fail(ZERR_IO));
  };
  zrtStrBufClear(&buffer);
  EXPECT_TRUE(zrtRegexReplaceFuncTo(digit.get(), strView("1a2"), SIZE_MAX, upToTwo, nullptr,
                                    &buffer, nullptr));
  EXPECT_FALSE(zrtRegexReplaceFuncTo(digit.get(), strView("1a3"), SIZE_MAX, upToTwo, nullptr,
                                     &buffer, nullptr));
  // Without the rollback the second call would leave "#a##a#".
  EXPECT_STREQ(buffer.Data, "#a#");
  // The callback's own error is kept as the cause beneath the general one.
  EXPECT_EQ(zrtErrorKind(zrtErrorCause(zrtGetError())), ZERR_IO);
  EXPECT_ERROR(ZERR_VALUE, "regular expression replacement callback failed");
  zrtStrBufFree(&buffer);
}

TEST(Regex, SplitsAsConfigured) {
  // The number is how many times to split, so 1 gives two fields and 0 leaves the text whole. A
  // capture that took no part is shown as absent, unless empty parts are skipped.
  const struct {
    cstr pattern, text;
    zregexsplitconfig config;
    cstr parts;
  } kCases[] = {{",", "a,b,,c", {1}, "[a][b,,c]"},
                {",", "a,b", {0}, "[a,b]"},
                {",", ",a,,", {9, ZREGEX_SPLIT_SKIP_EMPTY}, "[a]"},
                {"(1)|(2)", "a2b", {9, ZREGEX_SPLIT_CAPTURES}, "[a](absent)(2)[b]"},
                {"(1)|(2)", "2", {9, ZREGEX_SPLIT_CAPTURES | ZREGEX_SPLIT_SKIP_EMPTY}, "(2)"}};
  for (auto [pattern, text, config, expected] : kCases) {
    Handle<zregexsplitter, zrtRegexSplitterFree> splitter(
        zrtRegexSplitterCreate(compile(pattern).get(), strView(text), &config));
    string parts;
    for (zregexsplitpart part; zrtRegexSplitterNext(splitter.get(), &part) == ZREGEX_MATCH;) {
      string shown(part.Matched ? asText(part.Text) : "absent");
      // ZRT_NPOS marks a field between matches; other values mean that the part is a capture.
      parts += part.Capture == ZRT_NPOS ? "[" + shown + "]" : "(" + shown + ")";
    }
    EXPECT_EQ(parts, expected);
  }
}

TEST(Regex, AnEscapedTextMatchesOnlyItself) {
  char text[40] = "$()*+.?[\\]^{|}-é";
  const string original = text;
  size_t size;
  // The text has 17 bytes, 14 of them special, so it grows to 31 and needs a buffer of 32.
  EXPECT_FAILS(zrtRegexEscapeWrite(strView(text), text, 31, &size), ZERR_RANGE,
               "value out of range");
  // Output may start exactly where the text does, but may not overlap it otherwise.
  EXPECT_FAILS(zrtRegexEscapeWrite(strView(text), text + 1, 39, &size), ZERR_ARGUMENT);
  ASSERT_TRUE(zrtRegexEscapeWrite(strView(text), text, 32, &size));
  EXPECT_EQ(takeText(zrtRegexEscape(strView(original), nullptr)), text);
  EXPECT_EQ(zrtRegexFullMatch({text, size}, strView(original)), ZREGEX_MATCH);
}

TEST(RegexSet, NamesThePatternThatFails) {
  ExpectNoLeaks noLeaks;
  const zstrview patterns[] = {strView("a"), strView("b("), strView("c")};
  EXPECT_FALSE(zrtRegexSetCompile(patterns, 3));
  size_t index, offset;
  // The set's error tells which pattern failed, and its cause tells where in that pattern.
  EXPECT_TRUE(zrtRegexSetErrorIndex(zrtGetError(), &index) && index == 1);
  EXPECT_TRUE(zrtRegexErrorOffset(zrtErrorCause(zrtGetError()), &offset) && offset == 2);
  EXPECT_ERROR(ZERR_VALUE);
}

TEST(RegexSet, IsSharedByThreadsAndKeepsEachMembersFlags) {
  RegexPtr regexes[] = {compile("^c"), compile("A", ZREGEX_IGNORE_CASE), compile("B"),
                        compile("(b)$")};
  zregex* members[] = {regexes[0].get(), regexes[1].get(), regexes[2].get(), regexes[3].get()};
  Handle<zregexset, zrtRegexSetRelease> set(zrtRegexSetCreate(members, std::size(members)));
  // Declared after the set, the threads are joined before it is released.
  std::vector<std::jthread> threads;
  // From 0 the members 0, 1 and 3 match "cab". From 1, "^c" no longer does, which leaves 2 with
  // member 1 first. "B" fails in both, so the flag of "A" has not spread to it.
  for (size_t start : {0, 1, 0, 1, 0, 1, 0, 1}) {
    threads.emplace_back([&set, &members, start] {
      // Threads share the set, but each has a matcher of its own.
      Handle<zregexsetmatcher, zrtRegexSetMatcherFree> matcher(zrtRegexSetMatcherCreate(set.get()));
      EXPECT_FAILS(zrtRegexSetMatcherCount(matcher.get()), ZERR_STATE);
      for (int round = 0; round < 200; ++round) {
        ASSERT_EQ(zrtRegexSetMatcherMatch(matcher.get(), strView("cab"), start), ZREGEX_MATCH);
        ASSERT_EQ(zrtRegexSetMatcherCount(matcher.get()), 3 - start);
        ASSERT_EQ(zrtRegexSetMatcherFirst(matcher.get()), start);
        ASSERT_FALSE(zrtRegexSetMatcherMatched(matcher.get(), 2));
        ASSERT_EQ(takeText(zrtRegexReplace(members[3], strView("cab"), strView("$1$1"))), "cabb");
      }
    });
  }
}

}  // namespace
}  // namespace zrt::test
