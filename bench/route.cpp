// Routing among 200 patterns, captures included, beside an RE2::Set of the same routes.
#include <re2/re2.h>
#include <re2/set.h>

#include <cstdio>
#include <deque>
#include <string>
#include <vector>

#include "measure.h"
#include "zrt/pattern.h"

// Builds 200 routes, 40 resources in five shapes, as one zpattern program and as an RE2::Set, and
// times how long each side takes to route a text of every shape and resource. Both must find the
// route and its captures, and a miss aborts the run. It prints nanoseconds per route and their
// ratio.
int main() {
  constexpr int kRounds = 2000;
  const struct {
    const char *pattern, *expression, *text;
  } kShapes[] = {{"", "", ""},
                 {"/{id}", "/([^/]+)", "/48213"},
                 {"/{id}/comments/{comment}", "/([^/]+)/comments/([^/]+)", "/48213/comments/77"},
                 {"/{id}/v{version}.json", "/([^/]+)/v([^/]+)\\.json", "/48213/v12.json"},
                 {"/{id}/files/{*path}", "/([^/]+)/files/(.*)", "/48213/files/2026/report.pdf"}};
  // A deque leaves its elements in place as it grows, so the pointers that specs holds into
  // patterns stay valid.
  std::deque<std::string> patterns, texts;
  std::vector<zpatternspec> specs;
  std::deque<RE2> expressions;
  // Anchored at both ends, or /api/things1 would also match within /api/things12.
  RE2::Set set(RE2::DefaultOptions, RE2::ANCHOR_BOTH);
  for (int resource = 0; resource < 40; ++resource) {
    const std::string base = "/api/things" + std::to_string(resource);
    for (auto [pattern, expression, text] : kShapes) {
      patterns.push_back(base + pattern);
      specs.push_back({{patterns.back().data(), patterns.back().size()}});
      set.Add(expressions.emplace_back(base + expression).pattern(), nullptr);
      texts.push_back(base + text);
    }
  }
  zpattern* program = zrtPatternCompileMany(specs.data(), specs.size());
  if (!program || !set.Compile()) return 1;

  auto nanoseconds = [&](auto route) {
    // One timing covers 2000 * 200 routes, so 0.04 s comes to 100 ns.
    return 1e9 / kRounds / texts.size() * bench::bestSeconds([&] {
             for (int round = 0; round < kRounds; ++round) {
               for (const std::string& text : texts) {
                 if (!route(text)) std::abort();
               }
             }
           });
  };
  const double ours = nanoseconds([&](const std::string& text) {
    zstrview captures[2];
    zpatternmatch match;
    return zrtPatternMatch(program, {text.data(), text.size()}, captures, 2, &match) ==
           ZPATTERN_MATCH;
  });
  std::vector<int> hits;
  const double theirs = nanoseconds([&](const std::string& text) {
    // One more than the two captures, since RE2 puts the whole match first.
    re2::StringPiece captures[3];
    if (!set.Match(text, &hits)) return false;
    // The set numbers its expressions from 0 in the order of Add, as the deque does: resource 2
    // with the fourth shape is 13 in both. The set tells only which expression matched, so
    // captures take a second match.
    const RE2& hit = expressions[hits[0]];
    const int count = hit.NumberOfCapturingGroups();
    return count == 0 || hit.Match(text, 0, text.size(), RE2::ANCHOR_BOTH, captures, count + 1);
  });
  std::printf("a route: ours %.0f ns, RE2 %.0f ns, %.1f times as fast\n", ours, theirs,
              theirs / ours);
  zrtPatternRelease(program);
}
