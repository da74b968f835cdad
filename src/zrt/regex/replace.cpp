// Replacing matches by a text with references, or by what a caller's procedure appends.
#include <charconv>

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/core/record.h"
#include "zrt/regex/regex.h"

namespace zrt::regex {
namespace {

using std::string_view;

// Where a text lies in the buffer that is about to grow, `copy` takes its place.
bool detach(zstrview& text, const zstrbuf* output, Owned<char>& copy) {
  bool aliased;
  size_t offset;
  // This comes first because the aliasing check and the copy both rely on a valid view.
  if (!isValid(text)) return refuse();
  if (!zrtStrBufAlias(output, text, &aliased, &offset)) return false;
  // The size stays as it is. A failed copy makes the pointer null and so the result false. `copy`
  // must live as long as `text` is used.
  return !aliased || (text.Data = (copy = concat({asText(text)})).get());
}

// A replacement text is parsed once into literals and captures, then appended for each match. The
// literals are views, so the text must outlive this object and must not lie in the buffer that
// grows.
class Replacement {
 public:
  bool parse(const zregex* regex, string_view text) {
    for (string_view rest = text; !rest.empty();) {
      Part part;
      // The offset is that of the part's first byte: in "$$$x" the first two bytes are one part,
      // and the fault is at 2.
      const size_t offset = text.size() - rest.size();
      if (cstr fault = take(regex, rest, part)) {
        return kErrors.failAt(ZERR_VALUE, ZREGEX_ERROR_REPLACEMENT, "replace", fault, offset);
      }
      if (!parts_.push(part)) return false;
      // A literal has capture 0 and so does not raise the count, while "$2" makes it 3. The
      // matcher is then asked for no captures beyond those used.
      captureCount_ = std::max(captureCount_, part.capture + 1);
    }
    return true;
  }

  size_t captureCount() const { return captureCount_; }

  bool append(const zregexmatcher& match, zstrbuf* output) const {
    // This stops at the first append that fails. A capture that took no part has an empty text and
    // adds nothing.
    return std::ranges::all_of(parts_, [&](const Part& part) {
      return zrtStrBufAppend(
          output, part.literal.empty() ? match.capture(part.capture).Text : strView(part.literal));
    });
  }

 private:
  struct Part {
    string_view literal;  // Empty for a capture.
    size_t capture = 0;
  };

  // Takes a part from the front, or says what is wrong there.
  static cstr take(const zregex* regex, string_view& rest, Part& part) {
    if (rest[0] != '$' || rest.starts_with("$$")) {
      rest.remove_prefix(rest[0] == '$');
      // The search for the next dollar sign starts at 1, so a literal has at least one byte, and
      // an empty one can stand for a capture. "a$$b" gives "a" and then "$b".
      part.literal = rest.substr(0, rest.find('$', 1));
      rest.remove_prefix(part.literal.size());
      return nullptr;
    }
    if (rest.size() == 1) return "replacement ends with an incomplete dollar token";
    if (rest[1] == '{') {
      const size_t end = rest.find('}');
      // An `end` of 2 means that nothing stands between the braces.
      if (end == rest.npos || end == 2) return "replacement capture name is incomplete";
      part.capture = zrtRegexCaptureIndex(regex, strView(rest.substr(2, end - 2)));
      rest.remove_prefix(end + 1);
      return part.capture == ZRT_NPOS ? "replacement capture name was not found" : nullptr;
    }
    if (!ascii::isDigit(rest[1])) return "replacement contains an unknown dollar token";
    // All digits that follow are taken, so "$10" is capture 10 and not capture 1 before a zero.
    auto [end, problem] = std::from_chars(rest.begin() + 1, rest.end(), part.capture);
    if (problem != std::errc()) return "replacement capture index overflows";
    rest = {end, rest.end()};
    return part.capture < regex->program.captureCount()
               ? nullptr
               : "replacement capture index is out of range";
  }

  Vector<Part> parts_;
  size_t captureCount_ = 1;
};

// Goes on from the match that it saw, not from the matcher's: `append` may have searched with it.
bool rewrite(zregexmatcher& matcher, zstrview text, size_t limit, zstrbuf* output, size_t& count,
             auto append) {
  // The same address must be used here as in the search, and it is not null even for a null text.
  const string_view input = textOf(text);
  size_t copied = 0;
  // `count` rises only after a replacement is complete. A limit of 0 skips the loop, and the whole
  // text is copied below.
  for (size_t start = 0; count < limit && start != ZRT_NPOS; ++count) {
    zregexresult result = matcher.search(text, start, Anchor::kNone);
    if (result == ZREGEX_ERROR) return false;
    if (result == ZREGEX_NONE) break;
    // The span is taken before `append` runs, which may change the matcher.
    const zregexspan match = matcher.capture(0).Span;
    // The search starts at or after `copied`, so this length cannot go below zero. A character
    // skipped after an empty match is copied here on the next round.
    if (!zrtStrBufAppend(output, strView(input.substr(copied, match.Begin - copied))) ||
        !append(matcher, output)) {
      return false;
    }
    copied = match.End;
    start = resumeAfter(input, match);
  }
  return zrtStrBufAppend(output, strView(input.substr(copied)));
}

bool replace(const zregex* regex, size_t captureCount, zstrview text, size_t limit, zstrbuf* output,
             size_t* count, auto append) {
  zregexmatcher matcher;
  Owned<char> copy;
  // The text is detached before the first append, which could move the buffer it lies in.
  if (!detach(text, output, copy) || !matcher.open(regex, captureCount)) return false;
  const size_t sizeBefore = output->Size;
  size_t replaced = 0;
  if (rewrite(matcher, text, limit, output, replaced, append)) {
    setOptional(count, replaced);
    return true;
  }
  IsolateError isolated;
  // What was in the output before the call stays, and only what this call appended is cut off.
  // `count` is not written on failure.
  if (output->Size > sizeBefore) zrtStrBufResize(output, sizeBefore);
  return false;
}

bool appendByCallback(zregexreplacefn procedure, ptr data, const zregexmatcher& match,
                      zstrbuf* output) {
  FreshError fresh;
  const size_t sizeBefore = output->Size;
  // A callback may only append. If it reports success but leaves the buffer invalid or shorter
  // than before, that counts as failure.
  const bool sound =
      procedure(&match, output, data) && zrtStrBufValid(output) && output->Size >= sizeBefore;
  // Running out of memory is passed on as it is, so that callers see that kind and not a faulty
  // value.
  if (!sound && zrtErrorKind(zrtGetError()) == ZERR_MEMORY) return false;
  if (!sound) {
    return kErrors.wrapAs(ZERR_VALUE, ZREGEX_ERROR_CALLBACK, "replace_callback",
                          "regular expression replacement callback failed");
  }
  zrtClearError();
  return true;
}

char* replaceIntoNew(const zregex* regex, zstrview text, zstrview replacement, size_t limit) {
  zstrbuf output{};
  Defer free([&] { zrtStrBufFree(&output); });
  // The buffer is freed on both paths, and its text goes to the caller only on success.
  return zrtRegexReplaceTo(regex, text, replacement, limit, &output, nullptr)
             ? zrtStrBufTake(&output)
             : nullptr;
}

}  // namespace
}  // namespace zrt::regex

using namespace zrt;
using namespace zrt::regex;

bool zrtRegexReplaceTo(const zregex* regex, zstrview text, zstrview replacementText, size_t limit,
                       zstrbuf* output, size_t* count) {
  if (!regex) return refuse();
  Owned<char> copy;
  Replacement replacement;
  auto append = [&](const zregexmatcher& match, zstrbuf* to) {
    return replacement.append(match, to);
  };
  // The order matters: the parts point into the replacement text, so it must have its final place
  // before it is parsed.
  return detach(replacementText, output, copy) &&
         replacement.parse(regex, asText(replacementText)) &&
         replace(regex, replacement.captureCount(), text, limit, output, count, append);
}

bool zrtRegexReplaceFuncTo(const zregex* regex, zstrview text, size_t limit,
                           zregexreplacefn procedure, ptr data, zstrbuf* output, size_t* count) {
  if (!regex || !procedure) return refuse();
  auto append = [=](const zregexmatcher& match, zstrbuf* to) {
    return appendByCallback(procedure, data, match, to);
  };
  // The callback may ask for whichever capture it likes, so all of them are found.
  return replace(regex, SIZE_MAX, text, limit, output, count, append);
}

str zrtRegexReplace(const zregex* regex, zstrview text, zstrview replacement) {
  return replaceIntoNew(regex, text, replacement, SIZE_MAX);
}

str zrtRegexReplaceFirst(const zregex* regex, zstrview text, zstrview replacement) {
  return replaceIntoNew(regex, text, replacement, 1);
}
