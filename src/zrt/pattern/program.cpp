// Running a program, and what can be asked of one.
#include "zrt/pattern/program.h"

#include "zrt/core/view.h"

namespace zrt::pattern {
namespace {

using std::string_view;

uint32 stepOn(std::span<const Step> steps, char byte, uint32 otherwise) {
  for (const Step& step : steps) {
    if (step.byte == byte) return step.target;
  }
  return otherwise;
}

uint32 afterField(const zpattern& program, const State& state, string_view field) {
  const std::span<const Literal> slots = state.literals.of(program.literals);
  auto is = [&](const Literal& literal) {
    return string_view(program.text.data() + literal.textAt, literal.size) == field;
  };
  // Short lists are searched in order; larger sets are hash tables with a power of two of slots,
  // as homeSlot and the wrap below mask with the size less one. The probe stops at a match or an
  // empty slot, so a table needs at least one empty slot.
  if (slots.size() <= kListedLiterals) {
    if (auto found = std::ranges::find_if(slots, is); found != slots.end()) return found->target;
  } else {
    for (size_t i = homeSlot(field, slots.size()); slots[i].target != kNone;
         ++i &= slots.size() - 1) {
      if (is(slots[i])) return slots[i].target;
    }
  }
  return program.afterUnlistedField(state, field);
}

struct Winner {
  uint32 rank = kNone;
  string_view tail;
};

Winner run(const zpattern& program, string_view text) {
  Winner best;
  // Each turn consumes one separator or one whole field. Reaching kNone does not lose the match:
  // best still holds the tail pattern of lowest rank met on the way, so /f/{*rest} can win on
  // /f/a/b after its more specific rivals have dropped out.
  for (uint32 at = 0; at != kNone;) {
    const State& state = program.states[at];
    // The rest of the text is kept with the rank, since this is where the tail's capture begins.
    if (state.tail < best.rank) best = {state.tail, text};
    if (text.empty()) return state.ends < best.rank ? Winner{state.ends} : best;
    if (program.separators.has(text[0])) {
      at = stepOn(state.separators.of(program.steps), text[0], kNone);
      text.remove_prefix(1);
    } else {
      at = afterField(program, state, program.separators.takeField(text));
    }
  }
  return best;
}

void cutCaptures(const zpattern& program, const Pattern& pattern, string_view text,
                 string_view tail, zstrview* out) {
  string_view field;
  uint32 fieldsTaken = 0;
  for (const Capture& capture : pattern.captures.of(program.captures)) {
    // A tail occupies the final field, so no capture follows it.
    if (capture.isTail) {
      *out = strView(tail);
      return;
    }
    // Captures have to come in field order, as one pass over the text serves them all. For
    // /users/{id} the capture's field is 1: the loop takes users, then 42.
    for (; fieldsTaken <= capture.field; ++fieldsTaken) {
      while (program.separators.has(text[0])) text.remove_prefix(1);
      // Cutting the prefix and suffix from i7.png for i{n}.png leaves 6 - 1 - 4 = 1 byte, the 7.
      field = program.separators.takeField(text);
    }
    *out++ = {field.data() + capture.prefixSize,
              field.size() - capture.prefixSize - capture.suffixSize};
  }
}

zpatternresult find(const zpattern* program, zstrview text, zpatternmatch* match,
                    string_view* tail) {
  // Cleared before the checks, so that after a refusal or no match the index reads ZRT_NPOS.
  if (match) *match = {.PatternIndex = ZRT_NPOS};
  if (!match || !program || !isValid(text)) return refuse().as(ZPATTERN_ERROR);
  const Winner winner = run(*program, asText(text));
  if (winner.rank == kNone) return ZPATTERN_NONE;
  const size_t index = program->patternOfRank[winner.rank];
  const Pattern& pattern = program->patterns[index];
  *match = {pattern.id, index, pattern.value, pattern.captures.count};
  *tail = winner.tail;
  return ZPATTERN_MATCH;
}

const Pattern* patternAt(const zpattern* program, size_t index) {
  if (!program) return refuse();
  return index < program->patterns.size() ? &program->patterns[index] : failRange();
}

string_view nameOf(const zpattern& program, const Pattern& pattern, size_t index) {
  const Capture& capture = pattern.captures.of(program.captures)[index];
  return program.sourceOf(pattern).substr(capture.nameAt, capture.nameSize);
}

}  // namespace
}  // namespace zrt::pattern

using namespace zrt;
using namespace zrt::pattern;

uint32 zpattern::afterUnlistedField(const State& state, std::string_view field) const {
  uint32 at = state.affixes;
  for (size_t i = 0; at != kNone && i < field.size(); ++i) {
    // A byte without a step of its own takes anyByte, and kNone ends the walk early.
    at = stepOn(affixStates[at].steps.of(steps), field[i], affixStates[at].anyByte);
  }
  // Only a dead end falls back to anyField. A walk that survives answers with fieldLeadsTo alone,
  // which therefore has to account for patterns that take any field as well.
  return at == kNone ? state.anyField : affixStates[at].fieldLeadsTo;
}

zpatternresult zrtPatternLookup(const zpattern* program, zstrview text, zpatternmatch* match) {
  std::string_view tail;
  return find(program, text, match, &tail);
}

zpatternresult zrtPatternTest(const zpattern* program, zstrview text) {
  zpatternmatch match;
  return zrtPatternLookup(program, text, &match);
}

zpatternresult zrtPatternMatch(const zpattern* program, zstrview text, zstrview* captures,
                               size_t capacity, zpatternmatch* match) {
  std::string_view tail;
  const bool hasOutput = captures || capacity == 0;
  // Passing null makes find refuse a null output with nonzero capacity, and still clear the match.
  zpatternresult result = find(hasOutput ? program : nullptr, text, match, &tail);
  if (result != ZPATTERN_MATCH) return result;
  // The match stays filled in on this failure, so the caller can read CaptureCount and try again
  // with room enough.
  if (capacity < match->CaptureCount) {
    const Work work{"match", match->PatternIndex};
    return work.fail(ZPATTERN_ERROR_CAPACITY, "capture output capacity is insufficient")
        .as(ZPATTERN_ERROR);
  }
  // captures may be null here only if the capacity is 0, and then the pattern has no captures to
  // write.
  cutCaptures(*program, program->patterns[match->PatternIndex], asText(text), tail, captures);
  return result;
}

zpattern* zrtPatternRef(zpattern* program) {
  if (!program) return refuse();
  return program->refs.tryRetain() ? program
                                   : kErrors.fail(ZERR_STATE, 0, nullptr, "invalid state");
}

void zrtPatternRelease(zpattern* program) {
  if (program && program->refs.release()) destroy(program);
}

size_t zrtPatternCount(const zpattern* program) {
  return program ? program->patterns.size() : refuse().as(0u);
}

size_t zrtPatternCompiledBytes(const zpattern* program) {
  return program ? program->countedBytes : refuse().as(0u);
}

size_t zrtPatternMaxCaptureCount(const zpattern* program) {
  return program ? program->mostCaptures : refuse().as(0u);
}

zstrview zrtPatternSeparators(const zpattern* program) {
  return program ? zstrview{program->text.data(), program->separatorCount}
                 : refuse().as(zstrview{});
}

zpatternid zrtPatternId(const zpattern* program, size_t index) {
  const Pattern* pattern = patternAt(program, index);
  return pattern ? pattern->id : ZPATTERN_ID_INVALID;
}

ptr zrtPatternValue(const zpattern* program, size_t index) {
  const Pattern* pattern = patternAt(program, index);
  return pattern ? pattern->value : nullptr;
}

zstrview zrtPatternSource(const zpattern* program, size_t index) {
  const Pattern* pattern = patternAt(program, index);
  return pattern ? strView(program->sourceOf(*pattern)) : zstrview{};
}

size_t zrtPatternCaptureCount(const zpattern* program, size_t index) {
  const Pattern* pattern = patternAt(program, index);
  // Zero stands for a failed lookup as well as for a pattern without captures; only the former
  // records an error.
  return pattern ? pattern->captures.count : 0;
}

bool zrtPatternCaptureName(const zpattern* program, size_t index, size_t capture, zstrview* name) {
  if (!name) return refuse();
  *name = {};
  const Pattern* pattern = patternAt(program, index);
  if (!pattern) return false;
  if (capture >= pattern->captures.count) return failRange();
  *name = strView(nameOf(*program, *pattern, capture));
  return true;
}

size_t zrtPatternCaptureIndex(const zpattern* program, size_t index, zstrview name) {
  const Pattern* pattern = isValid(name) ? patternAt(program, index) : refuse();
  for (size_t i = 0; pattern && i < pattern->captures.count; ++i) {
    if (nameOf(*program, *pattern, i) == asText(name)) return i;
  }
  // An unknown name gives ZRT_NPOS without raising an error, unlike an invalid argument or index.
  return ZRT_NPOS;
}
