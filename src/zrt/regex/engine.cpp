/*
 * Compiles patterns with RE2 and searches texts with them. Program::compile() first has Source
 * rewrite the pattern into RE2's syntax; Source remembers each byte it adds, so that a fault can
 * be reported at its place in the caller's pattern. A Sieve joins compiled programs into one RE2
 * set, which tells in a single pass which of them match. It is only a short cut: when sift()
 * returns false, the question is still open and the programs have to be searched one by one.
 */
#include "zrt/regex/engine.h"

#include <re2/re2.h>
#include <re2/set.h>

#include "zrt/regex/error.h"
#include "zrt/text/unicode.h"

namespace zrt::regex {

struct Program::Compiled : RE2 {
  using RE2::RE2;
};

struct Sieve::Compiled : RE2::Set {
  using Set::Set;
};

namespace {

using std::string_view;

// Newer versions of RE2 take Abseil's string view, which doesn't convert from the standard one.
re2::StringPiece piece(string_view text) { return {text.data(), text.size()}; }

RE2::Options optionsWith(int64 memory) {
  RE2::Options options(RE2::Quiet);
  options.set_max_mem(memory);
  return options;
}

RE2::Options optionsFor(size_t patternSize) {
  // At least 8 MiB, and 64 bytes for each byte of pattern once it is longer than 128 KiB.
  return optionsWith(std::max<int64>(8 << 20, 64 * patternSize));
}

// Where the piece of syntax ends that begins at `at`: an escape, a quotation, a class or one byte.
size_t endOfPiece(string_view pattern, size_t at, size_t lastNamedClassEnd) {
  auto behind = [&](string_view closer, size_t from) {
    size_t found = pattern.find(closer, from);
    return found == pattern.npos ? pattern.size() : found + closer.size();
  };
  if (pattern.substr(at).starts_with("\\Q")) return behind("\\E", at + 2);
  if (pattern[at] == '\\') return std::min(at + 2, pattern.size());
  if (pattern[at++] != '[') return at;
  // A ] directly behind [ or [^ is a member and doesn't close the class: "[]a]" is one piece of
  // four bytes.
  at += pattern.substr(at).starts_with('^');
  at += pattern.substr(at).starts_with(']');
  while (at < pattern.size() && pattern[at] != ']') {
    // "[:" opens a named class only if a ":]" begins at least two bytes further on. Otherwise it
    // is two plain members, and looking for the closer would swallow the rest of the pattern.
    bool named = pattern.substr(at).starts_with("[:") && at + 2 < lastNamedClassEnd;
    at = named ? behind(":]", at + 2) : at + 1 + (pattern[at] == '\\');
  }
  // A class that is never closed has brought `at` to the end already, and one more would be past
  // it.
  return std::min(at + 1, pattern.size());
}

// A pattern as RE2 takes it: the flags in front, and a P in each (?<name>.
class Source {
 public:
  Source(string_view pattern, uint32 flags) {
    for (auto [flag, inlined] : {std::pair(ZREGEX_IGNORE_CASE, "(?i)"),
                                 {ZREGEX_MULTILINE, "(?m)"},
                                 {ZREGEX_DOT_ALL, "(?s)"},
                                 {ZREGEX_UNGREEDY, "(?U)"}}) {
      if (flags & flag) add(inlined);
    }
    const size_t lastNamedClassEnd = pattern.rfind(":]") + 1;  // 0 without one.
    for (size_t at = 0, end; at < pattern.size(); at = end) {
      string_view rest = pattern.substr(at);
      bool names =
          rest.starts_with("(?<") && !rest.starts_with("(?<=") && !rest.starts_with("(?<!");
      // A group's name is cut after "(?" so that the P lands before the "<": "(?<n>a)" becomes
      // "(?P<n>a)". Other pieces are copied whole, which leaves a "(?<" inside a class or a
      // quotation as it is. Lookbehinds are not changed either, and RE2 rejects them.
      end = names ? at + 2 : endOfPiece(pattern, at, lastNamedClassEnd);
      text += pattern.substr(at, end - at);
      if (names) add("P");
    }
  }

  // Subtracts the added bytes that lie in front. In "(?i)(?P<n>a)" these are at 0 to 3 and at 6,
  // so offset 7 becomes 2, the "<" in "(?<n>a)".
  size_t offsetInPattern(size_t offset) const {
    return offset - std::ranges::count_if(added_, [&](size_t at) { return at < offset; });
  }

  std::string text;

 private:
  void add(string_view piece) {
    for (char byte : piece) {
      added_.push_back(text.size());
      text += byte;
    }
  }

  std::vector<size_t> added_;
};

// RE2 quotes the piece that is wrong, but not its place. That piece is the last of its kind in the
// shortest beginning of the pattern which has the same fault.
size_t offsetOfFault(const RE2& failed) {
  const string_view pattern = failed.pattern();
  const RE2::ErrorCode code = failed.error_code();
  if (code == RE2::ErrorMissingParen) return pattern.size();
  if (code == RE2::ErrorTrailingBackslash) return pattern.size() - 1;
  if (code == RE2::ErrorBadUTF8) return std::min(text::findInvalidUtf8(pattern), pattern.size());

  const bool quotesAll = code == RE2::ErrorUnexpectedParen;
  size_t tooShort = 0, enough = pattern.size();
  // The beginning of length `enough` has the fault and the one of length `tooShort` doesn't, until
  // they are one byte apart. For "a)b", 1 is too short and 2 is enough, and the last ")" in "a)"
  // is at 1.
  while (enough - tooShort > 1) {
    const size_t size = (tooShort + enough) / 2;
    const RE2 attempt(piece(pattern.substr(0, size)), optionsWith(1));  // Stops after parsing.
    bool same =
        attempt.error_code() == code && (quotesAll || attempt.error_arg() == failed.error_arg());
    (same ? enough : tooShort) = size;
  }
  return pattern.substr(0, enough).rfind(quotesAll ? ")" : failed.error_arg());
}

Failed reportFault(const RE2& failed, const Source& source) {
  // What follows the colon quotes the pattern, with our additions.
  const std::string message = failed.error().substr(0, failed.error().find(": "));
  // Size is a matter of the whole pattern, so this error carries no offset.
  if (failed.error_code() == RE2::ErrorPatternTooLarge) {
    return kErrors.fail(ZERR_RANGE, ZREGEX_ERROR_LIMIT, "compile", message.c_str());
  }
  return kErrors.failAt(ZERR_VALUE, ZREGEX_ERROR_PATTERN, "compile", message.c_str(),
                        source.offsetInPattern(offsetOfFault(failed)));
}

// `at` itself, or the end of the character that it lies inside.
size_t nextBoundary(string_view text, size_t at) {
  // A UTF-8 character has at most four bytes, so one that covers `at` begins no more than three
  // before it. In a text of one two-byte character, 1 becomes 2. Where nothing valid covers `at`,
  // it is returned unchanged.
  for (size_t lead = at - std::min<size_t>(at, 3); lead < at; ++lead) {
    text::Decoded character = text::decodeScalar(text.substr(lead));
    if (character.status == ZUTF_OK && lead + character.length > at) return lead + character.length;
  }
  return at;
}

}  // namespace

Program::~Program() { delete compiled_; }

bool Program::compile(string_view pattern, uint32 flags) try {
  const Source source(pattern, flags);
  compiled_ = new Compiled(source.text, optionsFor(pattern.size()));
  if (!compiled_->ok()) return reportFault(*compiled_, source);
  // One more than the groups, as index 0 is the whole match.
  if (!names_.resize(compiled_->NumberOfCapturingGroups() + 1)) return false;
  for (const auto& [index, name] : compiled_->CapturingGroupNames()) names_[index] = name;
  // RE2 can match \B between the bytes of one character. Finding these two bytes where they mean
  // something else, as behind an escaped backslash, only costs search() an extra check.
  mayCutCharacters_ = pattern.find("\\B") != pattern.npos;
  return true;
} catch (const std::exception&) {
  return failMemory();
}

zregexresult Program::search(string_view text, size_t start, Anchor anchor,
                             std::span<zstrview> captures) const try {
  static_assert(sizeof(re2::StringPiece) == sizeof(zstrview), "both are data, then size");
  constexpr RE2::Anchor kAnchors[] = {RE2::UNANCHORED, RE2::ANCHOR_START, RE2::ANCHOR_BOTH};
  zstrview whole;
  // The place of the match is needed for the check below, even if the caller wants no captures.
  if (mayCutCharacters_ && captures.empty()) captures = {&whole, 1};
  // Gets the whole text and a start, not the rest of the text, so that assertions such as \b still
  // see what comes before.
  while (compiled_->Match(piece(text), start, text.size(), kAnchors[size_t(anchor)],
                          reinterpret_cast<re2::StringPiece*>(captures.data()), captures.size())) {
    if (!mayCutCharacters_ || captures[0].Size != 0) return ZREGEX_MATCH;
    const size_t at = captures[0].Data - text.data();
    // An empty match inside a character doesn't count, and the search goes on from that
    // character's end. This moves `start` forward each time, so the loop ends.
    if ((start = nextBoundary(text, at)) == at) return ZREGEX_MATCH;
    // An anchored match may not begin any later.
    if (anchor != Anchor::kNone) break;
  }
  return ZREGEX_NONE;
} catch (const std::exception&) {
  return failMemory().as(ZREGEX_ERROR);
}

Sieve::~Sieve() { delete compiled_; }

void Sieve::build(std::span<const Program* const> programs) try {
  size_t size = 0;
  for (const Program* program : programs) size += program->compiled_->pattern().size();
  auto set = std::make_unique<Compiled>(optionsFor(size), RE2::UNANCHORED);
  for (const Program* program : programs) {
    // One program that can't join leaves the sieve unbuilt, as a set without it would miss its
    // matches. A set tells no positions either, so empty matches inside characters couldn't be
    // sorted out. Adding in order makes the index in the set the one in `programs`.
    if (program->mayCutCharacters_ || set->Add(program->compiled_->pattern(), nullptr) < 0) return;
  }
  if (!programs.empty() && set->Compile()) compiled_ = set.release();
} catch (const std::exception&) {
  // Without the short cut, then.
}

bool Sieve::sift(string_view text, Vector<uint32>& hits) const try {
  std::vector<int> found;
  RE2::Set::ErrorInfo outcome{RE2::Set::kNoError};
  if (!compiled_) return false;
  // Match() returns false both for no match and for a failure such as running out of memory. Only
  // the first is an answer, with no hits added.
  if (!compiled_->Match(piece(text), &found, &outcome)) return outcome.kind == RE2::Set::kNoError;
  // RE2 promises no order, so the hits are sorted to follow that of the programs.
  std::ranges::sort(found);
  for (int index : found) hits.pushReserved(index);
  return true;
} catch (const std::exception&) {
  return false;
}

}  // namespace zrt::regex
