// Cutting a text at the matches of an expression.
#include "zrt/core/reserved.h"
#include "zrt/regex/regex.h"

using namespace zrt;
using namespace zrt::regex;

// Hands out parts one at a time: a field, then the captures of the separator behind it if asked
// for, then the next field. The text isn't copied and has to outlive the splitter and the parts.
struct zregexsplitter {
 public:
  // The limit counts separators, not fields. With a limit of 2, "a,b,c,d" cut at commas gives "a",
  // "b" and "c,d".
  zregexsplitter(zstrview text, const zregexsplitconfig& config)
      : text_(textOf(text)), flags_(config.Flags), separatorsLeft_(config.Limit) {}

  bool open(const zregex* regex) {
    // Without captures only the whole match is asked for, which leaves nothing from index 1 on for
    // nextOfAny to hand out.
    return matcher_.open(regex, flags_ & ZREGEX_SPLIT_CAPTURES ? SIZE_MAX : 1);
  }

  // Skipping drops empty captures as well as empty fields.
  zregexresult next(zregexsplitpart& part) {
    for (;;) {
      zregexresult result = nextOfAny(part);
      if (result != ZREGEX_MATCH || part.Text.Size || !(flags_ & ZREGEX_SPLIT_SKIP_EMPTY))
        return result;
    }
  }

 private:
  zregexresult nextOfAny(zregexsplitpart& part) {
    // Captures go out before the next search, which overwrites them in the matcher. The initial
    // ZRT_NPOS keeps this branch shut until a separator is found.
    if (nextCapture_ < matcher_.captureCount()) {
      zregexcapture capture = matcher_.capture(nextCapture_);
      part = {capture.Text, nextCapture_++, capture.Matched};
      return ZREGEX_MATCH;
    }
    // The last field has gone out, so further calls keep giving ZREGEX_NONE.
    if (fieldStart_ == ZRT_NPOS) return ZREGEX_NONE;

    zregexresult found = separatorsLeft_ == 0 || searchStart_ == ZRT_NPOS
                             ? ZREGEX_NONE
                             : matcher_.search(strView(text_), searchStart_, Anchor::kNone);
    // No position has moved yet when the search fails.
    if (found == ZREGEX_ERROR) return found;
    // The last field is the rest of the text, behind which nothing starts.
    const zregexspan separator =
        found == ZREGEX_MATCH ? matcher_.capture(0).Span : zregexspan{text_.size(), ZRT_NPOS};
    // A separator at the very end still leaves a field: "a," gives "a" and then an empty one. An
    // empty text that has no match gives one empty field.
    part = {strView(text_.substr(fieldStart_, separator.Begin - fieldStart_)), ZRT_NPOS, true};
    fieldStart_ = separator.End;
    if (found == ZREGEX_MATCH) {
      --separatorsLeft_;
      // Kept apart from the start of the field, because after an empty separator a search from the
      // same place would find it again.
      searchStart_ = resumeAfter(text_, separator);
      // Capture 0 is the separator itself and isn't handed out.
      nextCapture_ = 1;
    }
    return ZREGEX_MATCH;
  }

  const std::string_view text_;
  const uint32 flags_;
  zregexmatcher matcher_;
  size_t separatorsLeft_;
  size_t fieldStart_ = 0;  // ZRT_NPOS after the last field.
  size_t searchStart_ = 0;
  size_t nextCapture_ = ZRT_NPOS;
};

namespace {

// What isn't named is zero, so there are no flags and the reserved fields pass their check.
constexpr zregexsplitconfig kDefaults = {.Limit = SIZE_MAX};

}  // namespace

void zrtRegexSplitConfigInit(zregexsplitconfig* config) {
  if (!config) return void(refuse());
  *config = kDefaults;
}

zregexsplitter* zrtRegexSplitterCreate(const zregex* regex, zstrview text,
                                       const zregexsplitconfig* config) {
  constexpr Call call{kErrors, ZREGEX_ERROR_CONFIG, "split"};
  if (!regex || !config || !isValid(text)) return refuse();
  if (config->Flags & ~(ZREGEX_SPLIT_CAPTURES | ZREGEX_SPLIT_SKIP_EMPTY)) {
    return call.refuse("invalid regular expression split flags");
  }
  if (!reservedAreZero(config->Reserved)) {
    return call.refuse("reserved regular expression split fields must be zero");
  }
  Owned<zregexsplitter> splitter(new (onHeap()) zregexsplitter(text, *config));
  // If opening fails, the splitter is freed on return.
  return splitter && splitter->open(regex) ? splitter.release() : nullptr;
}

zregexresult zrtRegexSplitterNext(zregexsplitter* splitter, zregexsplitpart* part) {
  return splitter && part ? splitter->next(*part) : refuse().as(ZREGEX_ERROR);
}

void zrtRegexSplitterFree(zregexsplitter* splitter) { destroy(splitter); }

// Gathers views of all fields first, because the list is allocated in one go and needs their
// number and total size.
zstrlist* zrtRegexSplit(const zregex* regex, zstrview text) {
  Owned<zregexsplitter> splitter(zrtRegexSplitterCreate(regex, text, &kDefaults));
  if (!splitter) return nullptr;
  Vector<zstrview> fields;
  size_t room = 0, offset = 0;
  zregexsplitpart part;
  for (zregexresult result; (result = splitter->next(part)) != ZREGEX_NONE;) {
    if (result == ZREGEX_ERROR || !fields.push(part.Text)) return nullptr;
    // One byte more than its text for each field, so "a,b" asks for room of 4.
    room += part.Text.Size + 1;
  }
  zstrlist* list = zrtStrListAlloc(fields.size(), room);
  // A failed allocation skips the loop and is returned as null. `offset` carries the place in the
  // list from one write to the next.
  for (size_t i = 0; list && i < fields.size(); ++i) zrtStrListWrite(list, i, fields[i], &offset);
  return list;
}
