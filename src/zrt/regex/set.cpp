// Which of many expressions match a text. Asking each in turn is always right; the sieve, where it
// can, gives the same answer in one pass.
#include <cstdio>

#include "zrt/regex/regex.h"

using namespace zrt;
using namespace zrt::regex;

// A pattern is known by its position in `members`, and every index reported later counts from
// there. The sieve is built from the programs inside these same members, so the list stays as it
// is after createSet.
struct zregexset {
  RefCount refs;
  Vector<RegexPtr> members;
  Sieve sieve;
};

// Holds its own reference to the set, so the set outlives the caller's handle to it. `hits` keeps
// pattern indexes in ascending order, and `hasRun` parts "nothing matched" from "not asked yet".
struct zregexsetmatcher {
  Handle<zregexset, zrtRegexSetRelease> set;
  Vector<uint32> hits;  // Has room for all.
  bool hasRun = false;
};

namespace {

// `member(index)` makes a reference to each.
zregexset* createSet(const void* items, size_t count, auto member) {
  // A null list goes through if the count is zero, which gives an empty set.
  if (!items && count) return refuse();
  // Hits are stored as uint32, so each index has to fit one.
  if (count > UINT32_MAX) return failOverflow();
  Owned<zregexset> set(new (onHeap()) zregexset);
  Vector<const Program*> programs;
  // With all room reserved here, the pushes in the loop cannot fail halfway.
  if (!set || !set->members.reserve(count) || !programs.reserve(count)) return nullptr;
  for (size_t i = 0; i < count; ++i) {
    RegexPtr regex(member(i));
    if (!regex) return nullptr;
    // The address has to be taken before the move below, which empties `regex`. It stays good
    // afterwards, as only the pointer moves and not the expression.
    programs.pushReserved(&regex->program);
    set->members.pushReserved(std::move(regex));
  }
  set->sieve.build(programs);
  return set.release();
}

// Wraps the pending error with the position of the pattern, such as "pattern=3", which
// zrtRegexSetErrorIndex reads back. Running out of memory says nothing about a pattern and is
// passed on as it is.
Failed blamePattern(size_t index) {
  if (zrtErrorKind(zrtGetError()) == ZERR_MEMORY) return {};
  // Enough for any index: 8 bytes of label, at most 20 digits for 64 bits and the terminator make
  // 29.
  char data[32];
  std::snprintf(data, sizeof data, "pattern=%zu", index);
  return wrap({ZERR_INTERNAL, zrtErrorCode(zrtGetError()), 0, kErrors.name, "set_compile",
               "regular expression set pattern failed to compile", data});
}

// False comes with an error set: a refused argument for null, a state error before the first
// match.
bool checkHasRun(const zregexsetmatcher* matcher) {
  return matcher ? matcher->hasRun || failState() : refuse();
}

}  // namespace

// The set takes a further reference to each expression and the caller keeps its own. One given
// twice becomes two members.
zregexset* zrtRegexSetCreate(zregex* const* regexes, size_t count) {
  return createSet(regexes, count, [=](size_t i) { return zrtRegexRef(regexes[i]); });
}

zregexset* zrtRegexSetCompileConfig(const zstrview* patterns, size_t count,
                                    const zregexconfig* config) {
  // Checked ahead of the patterns, so that a bad configuration isn't blamed on the first of them.
  if (!checkConfig(config)) return nullptr;
  return createSet(patterns, count, [=](size_t i) -> zregex* {
    zregex* regex = zrtRegexCompileConfig(patterns[i], config);
    return regex ? regex : blamePattern(i);
  });
}

zregexset* zrtRegexSetCompile(const zstrview* patterns, size_t count) {
  zregexconfig config;
  zrtRegexConfigInit(&config);
  return zrtRegexSetCompileConfig(patterns, count, &config);
}

bool zrtRegexSetErrorIndex(const zerror* error, size_t* index) {
  return readErrorNumber(error, "pattern=", index);
}

zregexset* zrtRegexSetRef(zregexset* set) {
  if (!set) return refuse();
  return set->refs.tryRetain() ? set : failState();
}

void zrtRegexSetRelease(zregexset* set) {
  if (set && set->refs.release()) destroy(set);
}

size_t zrtRegexSetCount(const zregexset* set) {
  // Zero stands both for an empty set and for null, but null also sets an error.
  return set ? set->members.size() : refuse().as(0u);
}

zregex* zrtRegexSetRegex(const zregexset* set, size_t index) {
  if (!set) return refuse();
  // The pointer is borrowed. A caller who needs it beyond the life of the set takes a reference.
  return index < set->members.size() ? set->members[index].get() : failRange();
}

// Makes a matcher for this one call. For many texts, a matcher that is kept saves the allocations.
zregexresult zrtRegexSetTest(const zregexset* set, zstrview text) {
  Owned<zregexsetmatcher> matcher(zrtRegexSetMatcherCreate(set));
  return matcher ? zrtRegexSetMatcherMatch(matcher.get(), text, 0) : ZREGEX_ERROR;
}

zregexsetmatcher* zrtRegexSetMatcherCreate(const zregexset* set) {
  Owned<zregexsetmatcher> matcher(new (onHeap()) zregexsetmatcher);
  if (!matcher) return nullptr;
  matcher->set.reset(zrtRegexSetRef(const_cast<zregexset*>(set)));
  // A member adds at most one hit, so room for all members lets matching push without checks.
  return matcher->set && matcher->hits.reserve(set->members.size()) ? matcher.release() : nullptr;
}

void zrtRegexSetMatcherFree(zregexsetmatcher* matcher) { destroy(matcher); }

zregexresult zrtRegexSetMatcherMatch(zregexsetmatcher* matcher, zstrview text, size_t start) {
  if (!matcher || !isValid(text) || start > text.Size) return refuse().as(ZREGEX_ERROR);
  const zregexset& set = *matcher->set;
  Vector<uint32>& hits = matcher->hits;
  // Set ahead of the search, so that after a failed one the accessors report no hits and not a
  // state error.
  matcher->hasRun = true;
  hits.clear();
  // The sieve isn't told of `start`, so a search from further on asks each member in turn.
  if (start != 0 || !set.sieve.sift(textOf(text), hits)) {
    // Rising order keeps `hits` sorted, which First and the binary search in Matched rely on.
    for (uint32 i = 0; i < set.members.size(); ++i) {
      zregexresult result = set.members[i]->program.search(textOf(text), start, Anchor::kNone);
      // Drops the hits found so far, so that a partial list isn't taken for an answer.
      if (result == ZREGEX_ERROR) return hits.clear(), result;
      if (result == ZREGEX_MATCH) hits.pushReserved(i);
    }
  }
  return hits.empty() ? ZREGEX_NONE : ZREGEX_MATCH;
}

size_t zrtRegexSetMatcherCount(const zregexsetmatcher* matcher) {
  return checkHasRun(matcher) ? matcher->hits.size() : 0;
}

size_t zrtRegexSetMatcherIndex(const zregexsetmatcher* matcher, size_t hit) {
  if (!checkHasRun(matcher)) return ZRT_NPOS;
  // `hit` counts within the hits. If patterns 2 and 5 matched, hit 1 gives 5.
  return hit < matcher->hits.size() ? matcher->hits[hit] : failRange().as(ZRT_NPOS);
}

size_t zrtRegexSetMatcherFirst(const zregexsetmatcher* matcher) {
  return checkHasRun(matcher) && !matcher->hits.empty() ? matcher->hits[0] : ZRT_NPOS;
}

bool zrtRegexSetMatcherMatched(const zregexsetmatcher* matcher, size_t pattern) {
  // Stands before the check for a run, so a pattern out of range is reported as such even on a
  // matcher that hasn't run.
  if (matcher && pattern >= matcher->set->members.size()) return failRange();
  return checkHasRun(matcher) && std::ranges::binary_search(matcher->hits, pattern);
}
