// A record as one line of text.
#include "zrt/core/ascii.h"
#include "zrt/core/time/calendar.h"
#include "zrt/log/format.h"
#include "zrt/text/words.h"

namespace zrt::log {
namespace {

constexpr Call kFormat{kLogErrors, ZLOG_ERROR_TEXT_OUTPUT, "format-text"};

// An empty name isn't bare, so it shows as "" and not as nothing.
bool isBare(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    return ascii::isAlnum(c) || c == '-' || c == '.' || c == '/' || c == '\\' || c == '_';
  });
}

// Returns `end` when nothing needs an escape. Control characters, 0x7F and the backslash count
// everywhere, but a quote only inside quotes: in a plain message it can't end anything.
const char* findEscape(const char* at, const char* end, bool quoted) {
  using namespace text::words;
  return findMarked(at, end, [quoted](uint64 word) {
    return markBelow(word, ' ') | markEqual(word, 0x7F) | markEqual(word, '\\') |
           (quoted ? markEqual(word, '"') : 0);
  });
}

// Fills from the right, which pads with zeros and loses digits beyond `count`. The separator '-'
// with the value 7 gives "-07". Returns the place after the last digit, so that calls can be
// chained.
char* putDigits(char* out, char separator, uint32 value, int count = 2) {
  *out++ = separator;
  for (int i = count; i-- > 0; value /= 10) out[i] = '0' + value % 10;
  return out + count;
}

// The sign is put apart from the magnitude. For -19800, 19800 / 3600 is 5 and 19800 / 60 % 60 is
// 30, which gives "-05:30". Seconds appear only if they aren't zero.
char* putOffset(char* out, int offset) {
  if (offset == 0) return std::fill_n(out, 1, 'Z');
  uint32 seconds = text::magnitudeOf(offset);
  out = putDigits(out, offset < 0 ? '-' : '+', seconds / 3600);
  out = putDigits(out, ':', seconds / 60 % 60);
  return seconds % 60 ? putDigits(out, ':', seconds % 60) : out;
}

// Builds the line from many small puts. Most of their results are ignored, since the caller asks
// ok() once at the end.
class TextLine : public Output {
 public:
  TextLine(const zlogtextconfig& config, zlogwriteproc write, ptr data)
      : Output(write, data), config_(config) {}

  void putRecord(const zlogrecord& record) {
    putPrefix(record);
    // Nothing is written yet if the prefix came out empty, and then the message starts the line
    // without a dash.
    if (written()) put(" - ");
    if (has(ZLOG_TEXT_RAW_MESSAGE)) {
      put(asText(record.Message));
    } else {
      putEscaped(asText(record.Message), false);
    }
    if (has(ZLOG_TEXT_FIELDS)) {
      for (const zlogfield& field : fieldsOf(record)) putField(field);
    }
    if (has(ZLOG_TEXT_NEWLINE)) put("\n");
  }

 private:
  bool has(zlogtextflag flag) const { return config_.Flags & flag; }

  // Whether a part of the prefix is wanted. If so, it is set off from the one before.
  bool begin(zlogtextflag part) {
    // The first part to be written gets no space before it, whichever part that is.
    if (has(part) && written()) put(" ");
    return has(part);
  }

  void putPrefix(const zlogrecord& record) {
    if (begin(ZLOG_TEXT_TIME)) putTime(record.Time);
    if (begin(ZLOG_TEXT_LEVEL)) put(zrtLogLevelName(record.Level));
    // The size is tested before begin, which already writes the space; the other way round, an
    // absent logger would leave a stray one.
    if (record.Logger.Size && begin(ZLOG_TEXT_LOGGER)) putName(record.Logger);
    if (record.File.Size && begin(ZLOG_TEXT_SOURCE)) {
      putName(record.File);
      if (record.Line && put(":")) putInteger(record.Line);
      if (record.Function.Size && put(" ")) putName(record.Function);
    }
    if (record.ThreadId && begin(ZLOG_TEXT_THREAD) && put("thread=")) putInteger(record.ThreadId);
  }

  void putField(const zlogfield& field) {
    put(" ");
    putName(field.Name);
    put("=");
    if (field.Type == ZLOG_FIELD_STRING) return putQuoted(asText(field.Value.String));
    if (field.Type == ZLOG_FIELD_TIME) return putTime(field.Value.Time);
    // An error field that holds null has nothing to take apart, and goes on to putScalar.
    if (field.Type == ZLOG_FIELD_ERROR && field.Value.Error) return putError(field.Value.Error);
    putScalar(field);
  }

  void putError(const zerror* error) {
    put("{kind=");
    putInteger(int(zrtErrorKind(error)));
    put(",domain=");
    putQuoted(zrtErrorDomain(error));
    put(",code=");
    putInteger(zrtErrorCode(error));
    put(",message=");
    putQuoted(zrtErrorMessage(error));
    put("}");
  }

  void putTime(ztime time) {
    const zdatetime at = calendar::split(time, config_.UtcOffset);
    // Room for the longest result: 20 for the year, 5 * 3 for month to second, 7 for the
    // microseconds and 9 for an offset with seconds, 51 in all. The year isn't padded.
    char text[64];
    char* out = std::to_chars(text, text + 20, at.Year).ptr;
    out = putDigits(out, '-', at.Month);
    out = putDigits(out, '-', at.Day);
    out = putDigits(out, 'T', at.Hour);
    out = putDigits(out, ':', at.Minute);
    out = putDigits(out, ':', at.Second);
    out = putDigits(out, '.', at.Microsecond, 6);
    put({text, putOffset(out, config_.UtcOffset)});
  }

  void putName(zstrview name) {
    if (!isBare(asText(name))) return putQuoted(asText(name));
    put(asText(name));
  }

  void putQuoted(std::string_view text) {
    put("\"");
    putEscaped(text, true);
    put("\"");
  }

  void putEscaped(std::string_view text, bool quoted) {
    // Each round puts the stretch that needs no escape in one piece, then the escape for the byte
    // that ended it. For "a", a newline and "b" that is "a", "\n" and "b". An empty text still
    // makes one empty put, and a failed put ends the loop.
    for (const char *run = text.begin(), *next;; run = next + 1) {
      next = findEscape(run, text.end(), quoted);
      if (!put({run, next}) || next == text.end()) return;
      putEscape(*next);
    }
  }

  // The two strings run in parallel: a tab is at index 3 of the first, and 3 in the second is 't',
  // so only the two characters "\t" are put. A byte that isn't found takes all four, as 0x1B does
  // with "\x1B".
  void putEscape(uint8 byte) {
    constexpr std::string_view kCharacters = "\"\\\b\t\n\f\r", kLetters = "\"\\btnfr";
    size_t index = kCharacters.find(byte);
    bool lettered = index != kCharacters.npos;
    const char escape[] = {'\\', lettered ? kLetters[index] : 'x',
                           ascii::kUpperHexDigits[byte >> 4], ascii::kUpperHexDigits[byte & 0xF]};
    put({escape, lettered ? 2 : sizeof escape});
  }

  const zlogtextconfig config_;
};

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

bool zrtLogTextConfigInit(zlogtextconfig* config, zlogtextstyle style) {
  constexpr uint32 kMessage = ZLOG_TEXT_FIELDS | ZLOG_TEXT_NEWLINE;
  constexpr uint32 kFlags[] = {kFullText.Flags, kMessage | ZLOG_TEXT_LEVEL | ZLOG_TEXT_LOGGER,
                               kMessage};
  // The cast makes a negative style a huge number, so this one comparison keeps the index within
  // kFlags, whose order must follow the styles.
  if (!config || uint32(style) > ZLOG_TEXT_MESSAGE) return fail(ZERR_ARGUMENT);
  *config = {kFlags[style]};
  return true;
}

bool zrtLogTextConfigValidate(const zlogtextconfig* config) {
  return (config && isTextConfig(*config)) || fail(ZERR_ARGUMENT);
}

bool zrtLogTextWrite(const zlogrecord* record, const zlogtextconfig* config, zlogwriteproc write,
                     ptr data, size_t* written) {
  // Set before any check, so a refused call reports 0. A write that fails midway reports what the
  // line has counted.
  setOptional(written, 0);
  if (!zrtLogRecordValidate(record) || !zrtLogTextConfigValidate(config)) return false;
  if (!write) return fail(ZERR_ARGUMENT);
  return runCallback(kFormat, "log text writer failed", [&] {
    TextLine line(*config, write, data);
    line.putRecord(*record);
    setOptional(written, line.written());
    return line.ok();
  });
}

str zrtLogText(const zlogrecord* record, const zlogtextconfig* config, size_t* size) {
  return formatNew(zrtLogTextWrite, record, config, size);
}
