// Compiling expressions, and what can be asked of one.
#include "zrt/regex/regex.h"

#include <charconv>

#include "zrt/core/concat.h"
#include "zrt/core/reserved.h"

namespace zrt::regex {
namespace {

// The limits must be set even where a caller wants no flags, because checkConfig refuses a limit
// of zero.
constexpr zregexconfig kDefaults = {0, ZREGEX_PATTERN_DEFAULT, ZREGEX_CAPTURES_DEFAULT};
constexpr uint32 kFlags = ZREGEX_IGNORE_CASE | ZREGEX_MULTILINE | ZREGEX_DOT_ALL | ZREGEX_UNGREEDY;

Failed failLimit(cstr message) {
  return kErrors.fail(ZERR_RANGE, ZREGEX_ERROR_LIMIT, "compile", message);
}

zregexresult test(const zregex* regex, zstrview text, Anchor anchor) {
  if (!regex || !isValid(text)) return refuse().as(ZREGEX_ERROR);
  return regex->program.search(textOf(text), 0, anchor);
}

// The expression is compiled for this one test and released on return. A pattern that does not
// compile gives ZREGEX_ERROR, which keeps it apart from a text that does not match.
zregexresult testPattern(zstrview pattern, zstrview text, Anchor anchor) {
  RegexPtr regex(zrtRegexCompile(pattern));
  return regex ? test(regex.get(), text, anchor) : ZREGEX_ERROR;
}

}  // namespace

bool checkConfig(const zregexconfig* config) {
  constexpr Call call{kErrors, ZREGEX_ERROR_CONFIG, "compile"};
  if (!config) return refuse();
  // A bit outside kFlags is refused rather than ignored. Zero does not mean "no limit".
  if (config->Flags & ~kFlags || !config->MaxPatternBytes || !config->MaxCaptures) {
    return call.refuse("invalid regular expression configuration");
  }
  return reservedAreZero(config->Reserved) ||
         call.refuse("reserved regular expression configuration fields must be zero");
}

bool readErrorNumber(const zerror* error, std::string_view key, size_t* number) {
  if (!number) return refuse();
  // An error that is absent, or of another domain, is an ordinary "no" and raises nothing. Only a
  // null `number` is refused.
  if (!error || std::string_view(zrtErrorDomain(error)) != kErrors.name) return false;
  const std::string_view data = zrtErrorData(error);
  if (!data.starts_with(key)) return false;
  size_t found;
  auto [end, problem] = std::from_chars(data.begin() + key.size(), data.end(), found);
  // The number must fill the rest of the data: with the key "offset=", the data "offset=12" gives
  // 12 but "offset=12x" gives nothing. `number` is left alone until all of this holds.
  if (problem != std::errc() || end != data.end()) return false;
  *number = found;
  return true;
}

}  // namespace zrt::regex

using namespace zrt;
using namespace zrt::regex;

bool zrtRegexErrorOffset(const zerror* error, size_t* offset) {
  return readErrorNumber(error, "offset=", offset);
}

void zrtRegexConfigInit(zregexconfig* config) {
  if (!config) return void(refuse());
  *config = kDefaults;
}

zregex* zrtRegexCompileConfig(zstrview pattern, const zregexconfig* config) {
  if (!isValid(pattern)) return refuse();
  if (!checkConfig(config)) return nullptr;
  // The size is checked first, so that an oversized pattern is neither copied nor compiled.
  if (pattern.Size > config->MaxPatternBytes) {
    return failLimit("regular expression pattern exceeds its byte limit");
  }
  Owned<zregex> regex(
      new (onHeap()) zregex{RefCount(), config->Flags, concat({asText(pattern)}), pattern.Size});
  // On each failure from here on, the owner frees the half-made expression. The copy of the
  // pattern is checked too, since its allocation can fail on its own.
  if (!regex || !regex->pattern || !regex->program.compile(textOf(pattern), config->Flags)) {
    return nullptr;
  }
  // The count is known only after compiling and includes the whole match, so "(a)(b)" has 3
  // captures and needs a limit of at least 3.
  if (regex->program.captureCount() > config->MaxCaptures) {
    return failLimit("regular expression exceeds its capture limit");
  }
  return regex.release();
}

zregex* zrtRegexCompile(zstrview pattern) { return zrtRegexCompileConfig(pattern, &kDefaults); }

bool zrtRegexValid(zstrview pattern) { return RegexPtr(zrtRegexCompile(pattern)) != nullptr; }

zregex* zrtRegexRef(zregex* regex) {
  if (!regex) return refuse();
  // Retaining can fail, so callers must use the returned pointer and check it for null.
  return regex->refs.tryRetain() ? regex : failState();
}

void zrtRegexRelease(zregex* regex) {
  // The expression is destroyed with its last reference. Null is ignored without an error.
  if (regex && regex->refs.release()) destroy(regex);
}

zstrview zrtRegexPattern(const zregex* regex) {
  return regex ? zstrview{regex->pattern.get(), regex->patternSize} : refuse().as(zstrview{});
}

uint32 zrtRegexFlags(const zregex* regex) { return regex ? regex->flags : refuse().as(0u); }

size_t zrtRegexCaptureCount(const zregex* regex) {
  return regex ? regex->program.captureCount() : refuse().as(0u);
}

bool zrtRegexCaptureName(const zregex* regex, size_t index, zstrview* name) {
  if (!regex || !name) return refuse();
  if (index >= regex->program.captureCount()) return failRange();
  *name = strView(regex->program.captureName(index));
  return true;
}

size_t zrtRegexCaptureIndex(const zregex* regex, zstrview name) {
  if (!regex || !isValid(name)) return refuse().as(ZRT_NPOS);
  // Where two groups share a name, the lower index wins, even if only the later group takes part
  // in a match.
  for (size_t i = 0; i < regex->program.captureCount(); ++i) {
    if (regex->program.captureName(i) == asText(name)) return i;
  }
  // An unknown name raises no error here, though it returns the same value as a refused argument.
  return ZRT_NPOS;
}

zregexresult zrtRegexTest(const zregex* regex, zstrview text) {
  return test(regex, text, Anchor::kNone);
}

zregexresult zrtRegexFullTest(const zregex* regex, zstrview text) {
  return test(regex, text, Anchor::kBoth);
}

zregexresult zrtRegexMatch(zstrview pattern, zstrview text) {
  return testPattern(pattern, text, Anchor::kNone);
}

zregexresult zrtRegexFullMatch(zstrview pattern, zstrview text) {
  return testPattern(pattern, text, Anchor::kBoth);
}
