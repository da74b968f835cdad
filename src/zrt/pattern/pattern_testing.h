// What a program has to answer, worked out from its patterns one by one.
#pragma once

#include <string>
#include <vector>

#include "zrt/core/view.h"
#include "zrt/pattern/program.h"

namespace zrt::test {

// Whether it picks the most specific pattern that matches by itself, with the same captures.
inline bool agreesWithExtract(const zpattern* program, std::string_view text,
                              const zpatternconfig& config) {
  std::vector<zstrview> found(zrtPatternMaxCaptureCount(program)), expected(found.size());
  zpatternmatch match;
  zpatternresult result =
      zrtPatternMatch(program, strView(text), found.data(), found.size(), &match);
  for (size_t index : program->patternOfRank) {
    size_t count;
    if (zrtPatternExtractConfig(zrtPatternSource(program, index), strView(text), &config,
                                expected.data(), expected.size(), &count) == ZPATTERN_MATCH) {
      auto same = [](zstrview a, zstrview b) { return a.Data == b.Data && a.Size == b.Size; };
      return match.PatternIndex == index && match.CaptureCount == count &&
             std::equal(found.begin(), found.begin() + count, expected.begin(), same);
    }
  }
  return result == ZPATTERN_NONE;
}

}  // namespace zrt::test
