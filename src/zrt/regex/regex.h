// A compiled expression, and the state of a search with it.
#pragma once

#include "zrt/core/ownership.h"
#include "zrt/core/view.h"
#include "zrt/regex/engine.h"
#include "zrt/regex/error.h"

struct zregex {
  zrt::RefCount refs;
  uint32 flags;
  zrt::Owned<char> pattern;
  size_t patternSize;
  zrt::regex::Program program;
};

namespace zrt::regex {

using RegexPtr = Handle<zregex, zrtRegexRelease>;

[[nodiscard]] bool checkConfig(const zregexconfig* config);

// The engine tells an empty capture from an absent one by its address, so no text may be null.
inline std::string_view textOf(zstrview text) { return text.Data ? asText(text) : ""; }

// Where the search for the match after this one starts; ZRT_NPOS if there can be none.
size_t resumeAfter(std::string_view text, zregexspan match);

}  // namespace zrt::regex

struct zregexmatcher {
 public:
  // Only the captures below `captureCount` are found, and may be asked for.
  [[nodiscard]] bool open(const zregex* regex, size_t captureCount);

  zregexresult search(zstrview text, size_t start, zrt::regex::Anchor anchor);
  zregexresult next();

  const zregex* regex() const { return regex_.get(); }
  zstrview text() const { return text_; }
  bool matched() const { return state_ >= kMatched; }
  size_t captureCount() const { return captures_.size(); }
  zregexcapture capture(size_t index) const;

 private:
  enum State { kNoInput, kNoMatch, kMatched, kResumable };

  zrt::regex::RegexPtr regex_;
  zrt::Vector<zstrview> captures_;
  zstrview text_{};
  const char* base_ = nullptr;  // What the captures point into.
  State state_ = kNoInput;
};
