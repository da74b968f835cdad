/*
 * Exercises the pattern module through its public functions. compile and route turn patterns and a
 * text into a short answer, the winner's source with its captures, to compare with what is
 * expected. A randomised test instead checks programs against extraction by single patterns. The
 * rest cover error positions, limits, failed allocations, threads and the builder's ids.
 */
#include <random>
#include <thread>

#include "testing/memory_testing.h"
#include "zrt/pattern/pattern_testing.h"

namespace zrt::test {
namespace {

using pattern::kDefaults;
using pattern::ProgramPtr;
using std::string;
using Builder = Handle<zpatternbuilder, zrtPatternBuilderFree>;

ProgramPtr compile(const std::vector<string>& patterns, const zpatternconfig& config = kDefaults,
                   const std::vector<int32>& priorities = {}) {
  // Priorities are either left out, which gives 0 to each pattern, or given one per pattern. A
  // failed compile yields a null handle.
  std::vector<zpatternspec> specs;
  for (size_t i = 0; i < patterns.size(); ++i) {
    specs.push_back({strView(patterns[i]), nullptr, priorities.empty() ? 0 : priorities[i]});
  }
  return ProgramPtr(zrtPatternCompileManyConfig(specs.data(), specs.size(), &config));
}

// The winner's source, and its captures by name.
string route(const zpattern* program, std::string_view text) {
  zstrview captures[4], name;
  zpatternmatch match;
  if (zrtPatternMatch(program, strView(text), captures, 4, &match) != ZPATTERN_MATCH) return "none";
  string answer(asText(zrtPatternSource(program, match.PatternIndex)));
  for (size_t i = 0; i < match.CaptureCount; ++i) {
    zrtPatternCaptureName(program, match.PatternIndex, i, &name);
    // Going from index to name and back to index puts both lookups to the test.
    zstrview value = captures[zrtPatternCaptureIndex(program, match.PatternIndex, name)];
    answer += " " + string(asText(name)) + "=" + string(asText(value));
  }
  return answer;
}

TEST(Pattern, TheMostSpecificWins) {
  ProgramPtr program =
      compile({"/{*all}", "/users/{id}", "/users/me", "/users/{id}/edit", "/f/{*rest}", "/f/{name}",
               "/f/", "/f/i{n}", "/f/i{n}.png", "/f/{n}g", "/{{x}}", "a//b", ""});
  // A capture needs a byte, so /users/ falls to the tail and /f/i to {name}; i{n}.png would leave
  // n empty on /f/i.png, so i{n} takes it. Both slashes of a//b count, hence a/b finds nothing.
  for (auto [text, answer] :
       std::initializer_list<std::pair<cstr, cstr>>{{"/users/me", "/users/me"},
                                                    {"/users/42", "/users/{id} id=42"},
                                                    {"/users/me/edit", "/users/{id}/edit id=me"},
                                                    {"/users/", "/{*all} all=users/"},
                                                    {"/f/", "/f/"},
                                                    {"/f/a/b", "/f/{*rest} rest=a/b"},
                                                    {"/f/i", "/f/{name} name=i"},
                                                    {"/f/i7.png", "/f/i{n}.png n=7"},
                                                    {"/f/i.png", "/f/i{n} n=.png"},
                                                    {"/{x}", "/{{x}}"},
                                                    {"a//b", "a//b"},
                                                    {"a/b", "none"},
                                                    {"", ""}}) {
    EXPECT_EQ(route(program.get(), text), answer);
  }
  zpatternmatch match;
  EXPECT_FAILS(
      zrtPatternMatch(program.get(), strView("/users/7"), nullptr, 0, &match) != ZPATTERN_ERROR,
      ZERR_RANGE);
  // The failed call still reports the winner: slot 1 of generation 1 has the id (1 << 32) + 2.
  EXPECT_EQ(std::tuple(match.Id, match.CaptureCount), std::tuple((1ull << 32) + 2, 1));
}

TEST(Pattern, RandomSetsAnswerAsTheirPatternsDoAlone) {
  std::mt19937 random(1);
  auto pick = [&](std::initializer_list<cstr> choices) {
    return choices.begin()[random() % choices.size()];
  };
  auto word = [&] { return string(pick({"", "a", "b", "ab"})) + pick({"", "", "a", "b", "{{"}); };
  for (size_t round = rounds(300, 100'000); round--;) {
    zpatternconfig config = kDefaults;
    config.Separators = {"/.", round % 3};
    std::vector<string> patterns(1 + random() % 30);
    std::vector<int32> priorities;
    for (string& pattern : patterns) {
      // Without separators there can be just one field. Counting down gives each capture in a
      // pattern its own name and makes field 1 the last, the one place where the fifth form, the
      // tail, is allowed.
      for (size_t field = config.Separators.Size ? random() % 4 : 1; field > 0; --field) {
        string capture = "{c" + std::to_string(field) + "}";
        const string forms[] = {word(), word(), capture, word() + capture + word(), "{*rest}"};
        pattern += forms[random() % (field == 1 ? 5 : 4)];
        if (field > 1) pattern += config.Separators.Data[random() % config.Separators.Size];
      }
      // Each pattern gets a different priority, so that equal patterns do not conflict.
      priorities.push_back(priorities.size());
    }
    ProgramPtr program = compile(patterns, config, priorities);
    ASSERT_TRUE(program) << zrtErrorMessage(zrtGetError());
    for (int i = 0; i < 100; ++i) {
      string text;
      while (random() % 6) text += pick({"a", "a", "b", "b", "/", "/", ".", "{"});
      ASSERT_TRUE(agreesWithExtract(program.get(), text, config))
          << text << testing::PrintToString(patterns);
    }
  }
}

TEST(Pattern, FaultsNameTheirPatternAndByte) {
  // Offsets count from the start of the faulty pattern. In {a}/{*a} the second name begins at byte
  // 6, and in {a/b} the unclosed brace is at byte 0.
  const struct {
    cstr pattern;
    size_t offset;
    cstr message;
  } kCases[] = {{"{a/b}", 0, "capture is missing its closing brace"},
                {"a}b", 1, "literal brace must be escaped by doubling it"},
                {"{a}}", 3, "literal brace must be escaped by doubling it"},
                {"{a{b}", 2, "capture contains an unexpected brace"},
                {"{*}", 2, "capture name is not a valid ASCII identifier"},
                {"{9a}", 1, "capture name is not a valid ASCII identifier"},
                {"{a}{", 3, "a pattern field cannot contain multiple captures"},
                {"x{*rest}", 1, "tail capture must occupy the final pattern field"},
                {"{*rest}/", 0, "tail capture must occupy the final pattern field"},
                {"{a}/{*a}", 6, "capture name is duplicated in the pattern"}};
  for (auto [pattern, expectedOffset, message] : kCases) {
    // The valid pattern in front makes the faulty one index 1, and its own {a} shows that names
    // need be unique only within a pattern.
    EXPECT_FALSE(compile({"/a/{a}", pattern}));
    size_t index, offset;
    EXPECT_TRUE(zrtPatternErrorPattern(zrtGetError(), &index) && index == 1);
    EXPECT_TRUE(zrtPatternErrorOffset(zrtGetError(), &offset) && offset == expectedOffset)
        << pattern;
    EXPECT_ERROR(ZERR_VALUE, message);
  }
}

TEST(Pattern, PriorityDecidesOnlyBetweenTwins) {
  const std::vector<string> twins = {"/{a}", "/{b}", "/{c}", "/x"};
  // The two 5s are accepted here, with the 7 between them; /x wins its text at -1 because it is
  // more specific.
  ProgramPtr program = compile(twins, kDefaults, {5, 7, 5, -1});
  EXPECT_EQ(route(program.get(), "/y"), "/{b} b=y");
  EXPECT_EQ(route(program.get(), "/x"), "/x");
  // Now the 5s of /{a} and /{b} stand side by side ahead of the 7, which is a conflict, and the
  // later of the two is named.
  EXPECT_FALSE(compile(twins, kDefaults, {5, 5, 7, 0}));
  EXPECT_STREQ(zrtErrorData(zrtGetError()), "pattern=1");
  EXPECT_ERROR(ZERR_EXISTS);
}

TEST(Pattern, KeepsToItsLimits) {
  // The table below uses 184 as one byte too few, so the two numbers have to change together.
  EXPECT_EQ(zrtPatternCompiledBytes(compile({}).get()), 185u);
  using Config = zpatternconfig;
  const struct {
    size_t Config::*limit;
    size_t tooLittle;
    std::vector<string> patterns;
    cstr message;
  } kCases[] = {{&Config::MaxCompiledBytes, 184, {}, "compiled matcher exceeds its byte limit"},
                {&Config::MaxPatternBytes, 1, {"ab"}, "pattern exceeds its byte limit"},
                {&Config::MaxPatterns, 1, {"a", "b"}, "pattern set exceeds its pattern limit"},
                {&Config::MaxCaptures, 1, {"{a}/{b}"}, "pattern exceeds its capture limit"},
                {&Config::MaxStates, 1, {"/"}, "logical pattern trie exceeds its state limit"},
                {&Config::MaxStates, 4, {"a{x}"}, "determinized matcher exceeds its state limit"}};
  for (auto [limit, tooLittle, patterns, message] : kCases) {
    Config config = kDefaults;
    config.*limit = tooLittle;
    EXPECT_FAILS(compile(patterns, config), ZERR_RANGE, message);
    // Each limit in the table is one short, so a single step up must be enough.
    ++(config.*limit);
    EXPECT_TRUE(compile(patterns, config)) << message;
  }
}

TEST(Pattern, CompilingSurvivesEachFailedAllocation) {
  failEachAllocation([] {
    // After the slash come five literals, a to e, one more than kListedLiterals, so the hash table
    // is built along with an affix and a tail.
    return compile({"/a/{x}", "/v{n}.j/{*r}", "/b", "/c", "/d", "/e"}) != nullptr;
  });
}

TEST(Pattern, ThreadsShareAProgramWithoutAllocating) {
  ProgramPtr program = compile({"/a/{x}", "/v{n}"});
  auto matches = [&] {
    ProgramPtr own(zrtPatternRef(program.get()));
    zstrview capture;
    zpatternmatch match;
    size_t count;
    return zrtPatternMatch(own.get(), strView("/v1"), &capture, 1, &match) == ZPATTERN_MATCH &&
           zrtPatternExtract(strView("/{a}"), strView("/b"), &capture, 1, &count) == ZPATTERN_MATCH;
  };
  EXPECT_EQ(failEachAllocation(matches), 0u);
  // The threads are declared after the program and the lambda, so they are joined before either
  // goes away.
  std::jthread threads[8];
  for (std::jthread& thread : threads) thread = std::jthread([&] { EXPECT_TRUE(matches()); });
}

TEST(PatternBuilder, IdsOutliveChangesButNotTheirPatterns) {
  ExpectNoLeaks noLeaks;
  Builder owner(zrtPatternBuilderCreate());
  zpatternbuilder* builder = owner.get();
  auto compiled = [&] { return ProgramPtr(zrtPatternBuilderCompile(builder)); };
  const zpatternspec specs[] = {
      {strView("/a")}, {strView("/{x}")}, {strView("/{y}")}, {strView("{")}};
  zpatternid ids[4] = {};
  EXPECT_FAILS(zrtPatternBuilderAddMany(builder, specs, 4, ids), ZERR_VALUE);
  // The broken fourth spec fails the whole batch. An id of generation 1 would exceed 1 << 32, so a
  // sum of 1 shows that none was given out.
  EXPECT_EQ(zrtPatternBuilderVersion(builder) + ids[0], 1u);
  ASSERT_TRUE(zrtPatternBuilderAddMany(builder, specs, 2, ids));
  ProgramPtr first = compiled();
  EXPECT_EQ(compiled(), first);

  EXPECT_TRUE(zrtPatternBuilderRemove(builder, ids[0]));
  const zpatternid twin = zrtPatternBuilderAdd(builder, &specs[2]);
  // Slot 0 is used again, but with generation 2, so the removed id no longer fits it; removing
  // that is no error.
  EXPECT_EQ(twin, (2ull << 32) + 1);
  EXPECT_FALSE(zrtPatternBuilderRemove(builder, ids[0]) || zrtGetError());
  // /{x} and /{y} now tie at priority 0, and the failed compile leaves the builder dirty.
  EXPECT_FAILS(compiled(), ZERR_EXISTS);
  EXPECT_TRUE(zrtPatternBuilderDirty(builder));
  EXPECT_TRUE(zrtPatternBuilderSet(builder, ids[1], &specs[0]));
  // The twin sits in slot 0 yet is pattern 1, so a program does not follow slot order.
  EXPECT_EQ(zrtPatternId(compiled().get(), 1), twin);
  EXPECT_EQ(route(compiled().get(), "/b"), "/{y} y=b");
  EXPECT_EQ(route(first.get(), "/b"), "/{x} x=b");

  zrtPatternBuilderClear(builder);
  EXPECT_FALSE(zrtPatternBuilderSet(builder, twin, &specs[0]));
  EXPECT_EQ(zrtPatternBuilderAdd(builder, &specs[0]), (3ull << 32) + 1);
  EXPECT_EQ(zrtPatternCount(compiled().get()), 1u);
}

}  // namespace
}  // namespace zrt::test
