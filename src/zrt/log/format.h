// What the text and the JSON format share.
#pragma once

#include <charconv>

#include "zrt/core/record.h"
#include "zrt/log/error.h"
#include "zrt/log/record.h"
#include "zrt/text/number.h"
#include "zrt/text/text.h"
#include "zrt/text/unicode.h"

namespace zrt::log {

inline constexpr zlogtextconfig kFullText{ZLOG_TEXT_TIME | ZLOG_TEXT_LEVEL | ZLOG_TEXT_LOGGER |
                                          ZLOG_TEXT_SOURCE | ZLOG_TEXT_THREAD | ZLOG_TEXT_FIELDS |
                                          ZLOG_TEXT_NEWLINE};

constexpr bool isTextConfig(const zlogtextconfig& config) {
  constexpr int kDay = 24 * 60 * 60;
  return config.Flags < ZLOG_TEXT_RAW_MESSAGE * 2 && config.UtcOffset > -kDay &&
         config.UtcOffset < kDay;
}

// Passes pieces to a caller's writer. After a failure it passes no more, so a format goes straight
// through its record and asks once at the end.
class Output {
 public:
  Output(zlogwriteproc write, ptr data) : write_(write), data_(data) {}

  bool ok() const { return ok_; }
  size_t written() const { return written_; }

  bool put(std::string_view piece) {
    if (piece.empty()) return ok_;
    ok_ = ok_ && write_(bytesView(piece), data_);
    if (ok_) written_ += piece.size();
    return ok_;
  }

  void putInteger(auto value) {
    char digits[20];
    put({digits, std::to_chars(digits, std::end(digits), value).ptr});
  }

  // For the values that both formats write alike: null, booleans and numbers.
  void putScalar(const zlogfield& field) {
    char digits[text::kMaxShortestDouble];
    switch (field.Type) {
      case ZLOG_FIELD_BOOL:
        put(field.Value.Boolean ? "true" : "false");
        break;
      case ZLOG_FIELD_INT:
        putInteger(field.Value.Integer);
        break;
      case ZLOG_FIELD_UINT:
        putInteger(field.Value.Unsigned);
        break;
      case ZLOG_FIELD_FLOAT:
        put({digits, text::putShortest(digits, field.Value.Float)});
        break;
      default:
        put("null");
    }
  }

 private:
  zlogwriteproc write_;
  ptr data_;
  size_t written_ = 0;
  bool ok_ = true;
};

// Passes the text to `bool take(std::string_view)` in pieces of UTF-8, with U+FFFD for each
// sequence that is none.
bool repairUtf8(std::string_view rest, auto take) {
  for (size_t bad; (bad = text::findInvalidUtf8(rest)) != ZRT_NPOS;) {
    if (!take(rest.substr(0, bad)) || !take("\uFFFD")) return false;
    rest.remove_prefix(bad + text::decodeScalar(rest.substr(bad)).length);
  }
  return take(rest);
}

// A zlogwriteproc for a StringBuilder.
inline bool appendTo(zbytesview piece, ptr builder) {
  return static_cast<text::StringBuilder*>(builder)->append(asText(piece));
}

// zrtLogText and zrtLogJson, from the function that writes their format.
str formatNew(auto write, const zlogrecord* record, const auto* config, size_t* size) {
  text::StringBuilder line;
  size_t written;
  str result = write(record, config, appendTo, &line, &written) ? line.release() : nullptr;
  setOptional(size, result ? written : 0);
  return result;
}

}  // namespace zrt::log
