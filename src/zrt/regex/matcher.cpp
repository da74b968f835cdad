// Searching, and the captures of the last match.
#include "zrt/regex/regex.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::regex;

size_t zrt::regex::resumeAfter(std::string_view text, zregexspan match) {
  // A match that took some text ends further on, so its end is progress enough.
  if (match.Begin != match.End) return match.End;
  if (match.End == text.size()) return ZRT_NPOS;
  text::Decoded next = text::decodeScalar(text.substr(match.End));
  // An empty match would be found again at the same place for ever, so this steps over one
  // character, or over one byte where the text is not valid UTF-8. In "é" an empty match at 0
  // leads to 2, not 1.
  return match.End + (next.status == ZUTF_OK ? next.length : 1);
}

// The matcher takes a reference of its own, so the caller may release the expression. A null
// `regex` fails before its program is read. SIZE_MAX asks for all captures, among them number 0,
// the whole match.
bool zregexmatcher::open(const zregex* regex, size_t captureCount) {
  regex_.reset(zrtRegexRef(const_cast<zregex*>(regex)));
  return regex_ && captures_.resize(std::min(captureCount, regex->program.captureCount()));
}

zregexresult zregexmatcher::search(zstrview text, size_t start, Anchor anchor) {
  // This refuses before anything is changed, so the former match can still be read. A start at the
  // very end is allowed, as an empty match may lie there.
  if (!isValid(text) || start > text.Size) return refuse().as(ZREGEX_ERROR);
  const std::string_view input = textOf(text);
  // Only a view is kept, so the text must outlive the use of its captures and of next().
  text_ = text;
  base_ = input.data();
  zregexresult result = regex_->program.search(input, start, anchor, captures_);
  // Only an unanchored search can be resumed. After an anchored match next() finds nothing, but
  // leaves kMatched, so the captures stay readable.
  state_ = result != ZREGEX_MATCH ? kNoMatch : anchor == Anchor::kNone ? kResumable : kMatched;
  return result;
}

zregexresult zregexmatcher::next() {
  if (state_ == kNoInput) return failState().as(ZREGEX_ERROR);
  if (state_ != kResumable) return ZREGEX_NONE;
  // The old span has to be read before the new search fills the same captures.
  const size_t start = resumeAfter(asText(text_), capture(0).Span);
  if (start != ZRT_NPOS) return search(text_, start, Anchor::kNone);
  state_ = kNoMatch;
  return ZREGEX_NONE;
}

zregexcapture zregexmatcher::capture(size_t index) const {
  const zstrview found = captures_[index];
  if (!found.Data) return {};
  const size_t begin = found.Data - base_;
  return {true, {begin, begin + found.Size}, found};
}

zregexmatcher* zrtRegexMatcherCreate(const zregex* regex) {
  Owned<zregexmatcher> matcher(new (onHeap()) zregexmatcher);
  return matcher && matcher->open(regex, SIZE_MAX) ? matcher.release() : nullptr;
}

void zrtRegexMatcherFree(zregexmatcher* matcher) { destroy(matcher); }

zregexresult zrtRegexMatcherFind(zregexmatcher* matcher, zstrview text, size_t start) {
  return matcher ? matcher->search(text, start, Anchor::kNone) : refuse().as(ZREGEX_ERROR);
}

zregexresult zrtRegexMatcherAt(zregexmatcher* matcher, zstrview text, size_t start) {
  return matcher ? matcher->search(text, start, Anchor::kStart) : refuse().as(ZREGEX_ERROR);
}

zregexresult zrtRegexMatcherFull(zregexmatcher* matcher, zstrview text) {
  return matcher ? matcher->search(text, 0, Anchor::kBoth) : refuse().as(ZREGEX_ERROR);
}

zregexresult zrtRegexMatcherNext(zregexmatcher* matcher) {
  return matcher ? matcher->next() : refuse().as(ZREGEX_ERROR);
}

bool zrtRegexMatcherMatched(const zregexmatcher* matcher) {
  return matcher ? matcher->matched() : refuse();
}

zstrview zrtRegexMatcherText(const zregexmatcher* matcher) {
  return matcher ? matcher->text() : refuse().as(zstrview{});
}

bool zrtRegexMatcherCapture(const zregexmatcher* matcher, size_t index, zregexcapture* capture) {
  if (!matcher || !capture) return refuse();
  // The index is checked before the state, so a bad index is a range error even where nothing has
  // matched yet.
  if (index >= matcher->captureCount()) return failRange();
  if (!matcher->matched()) return failState();
  *capture = matcher->capture(index);
  return true;
}

bool zrtRegexMatcherCaptureNamed(const zregexmatcher* matcher, zstrview name,
                                 zregexcapture* capture) {
  if (!matcher || !isValid(name)) return refuse();
  // An unknown name becomes ZRT_NPOS, which then fails as an index out of range.
  return zrtRegexMatcherCapture(matcher, zrtRegexCaptureIndex(matcher->regex(), name), capture);
}
