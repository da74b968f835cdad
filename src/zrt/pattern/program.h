// A compiled set of patterns: a deterministic automaton whose steps are a separator or a whole
// field.
//
// A field is looked up among the state's literals. If it is none of them, the state's affix
// automaton, which runs over the field's bytes, says where it leads; failing that, it is just some
// field. Patterns are known by their rank, of which the lowest wins.
#pragma once

#include "zrt/core/hash.h"
#include "zrt/core/ownership.h"
#include "zrt/core/range.h"
#include "zrt/pattern/entry.h"

namespace zrt::pattern {

// No state and no pattern. As a rank it loses to all.
inline constexpr uint32 kNone = UINT32_MAX;

struct Step {
  uint32 target;
  char byte;
};

struct Literal {
  size_t textAt;
  uint32 size;
  uint32 target = kNone;  // None in an empty slot.
};

struct State {
  Range literals;  // A list, or beyond kListedLiterals a hash table.
  Range separators;
  uint32 affixes = kNone;  // Where its affix automaton starts.
  uint32 anyField = kNone;
  uint32 ends = kNone;  // The best pattern that ends here,
  uint32 tail = kNone;  // and the best whose tail starts here.
};

inline constexpr size_t kListedLiterals = 4;

inline size_t homeSlot(std::string_view literal, size_t slotCount) {
  return keyHash(literal.data(), literal.size()) & (slotCount - 1);
}

struct AffixState {
  Range steps;
  uint32 anyByte = kNone;
  uint32 fieldLeadsTo = kNone;  // A State, for a field that ends here.
};

struct Capture {
  uint32 nameAt, nameSize;  // In the source.
  uint32 field;             // How many fields come before it.
  uint32 prefixSize, suffixSize;
  bool isTail;
};

struct Pattern {
  zpatternid id;
  ptr value;
  size_t sourceAt, sourceSize;
  Range captures;
};

}  // namespace zrt::pattern

struct zpattern {
  // Follows a field through the affix automaton.
  uint32 afterUnlistedField(const zrt::pattern::State& state, std::string_view field) const;

  std::string_view sourceOf(const zrt::pattern::Pattern& pattern) const {
    return {text.data() + pattern.sourceAt, pattern.sourceSize};
  }

  zrt::RefCount refs;
  zrt::pattern::Separators separators;
  size_t separatorCount = 0;  // They begin the text.
  size_t mostCaptures = 0;
  size_t countedBytes = 0;
  zrt::Vector<zrt::pattern::State> states;  // A text starts in the first.
  zrt::Vector<zrt::pattern::Literal> literals;
  zrt::Vector<zrt::pattern::Step> steps;
  zrt::Vector<zrt::pattern::AffixState> affixStates;
  zrt::Vector<uint32> patternOfRank;
  zrt::Vector<zrt::pattern::Pattern> patterns;
  zrt::Vector<zrt::pattern::Capture> captures;
  zrt::Vector<char> text;
};

namespace zrt::pattern {

using ProgramPtr = Handle<zpattern, zrtPatternRelease>;

ProgramPtr compile(std::span<const Entry* const> entries, const Settings& settings, Work work);

}  // namespace zrt::pattern
