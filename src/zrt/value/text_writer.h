// Writes one value as text, step by step: it checks that the steps fit together, lays the text out
// and counts it against a limit. The text goes to a sink piece by piece, or into memory.
//
// All output passes one test, whether it fits between `at_` and `stop_`. That room is never more
// than the limit allows, and always empty with a sink, so everything but plain copying is left to
// `emitSlowly`.
#pragma once

#include <charconv>

#include "zrt/text/json_quote.h"
#include "zrt/text/number.h"
#include "zrt/value/text_format.h"

namespace zrt::value {

// Copies a text a word at a time, as long as it needs neither escapes nor a check of its UTF-8.
inline bool copyIfPlain(std::string_view text, char* out) {
  auto copy = [&]<class Word>(Word word, size_t offset) {
    std::memcpy(&word, text.data() + offset, sizeof word);
    std::memcpy(out + offset, &word, sizeof word);
    return Word(text::markJsonSpecial(word)) == 0;
  };
  const size_t size = text.size();
  if (size >= 8) {
    for (size_t offset = 0; offset + 8 < size; offset += 8) {
      if (!copy(uint64(), offset)) return false;
    }
    return copy(uint64(), size - 8);
  }
  if (size >= 4) return copy(uint32(), 0) && copy(uint32(), size - 4);
  return size >= 2 ? copy(uint16(), 0) && copy(uint16(), size - 2) : size == 0 || copy(uint8(), 0);
}

class TextWriter {
 public:
  struct Config {
    const TextFormat& format;
    bool pretty;
    uint32 escapes;  // JsonEscapes
    uint32 maxDepth;
    uint32 indent;
    size_t maxOutputBytes;
  };

  // Without a sink it writes into memory.
  TextWriter(const Config& config, zjsonwriteproc sink, ptr sinkData)
      : config(config), sink_(sink), sinkData_(sinkData) {}

  bool hasSink() const { return sink_; }
  bool failed() const { return failed_; }

  // Runs some of the steps below. Keeps the sink from calling the writer; a failure is final.
  bool guard(auto steps) {
    if (busy_) return failState("text value writer cannot be reentered");
    if (failed_ || finished_) return failState("text value writer is not writable");
    busy_ = true;
    if (!steps()) failed_ = true;
    busy_ = false;
    return !failed_;
  }

  bool openArray() { return open("[", kItem); }
  bool openObject() { return open("{", kName); }
  bool close();

  bool name(std::string_view text) { return beginKey(kName) && quote(text) && endKey(); }

  bool null() { return beginValue() && emit("null"); }
  bool boolean(bool flag) { return beginValue() && (flag ? emit("true") : emit("false")); }
  bool string(std::string_view text) { return beginValue() && quote(text); }
  bool integer(std::integral auto number) {
    return emitNumber([=](char* out) { return std::to_chars(out, out + kMaxNumber, number).ptr; });
  }
  bool finiteFloat(double number) {
    return emitNumber([=](char* out) { return text::putShortest(out, number); });
  }

  // Called without the guard.
  bool finish();
  char* take(size_t* size);
  bool checkFreeable() { return !busy_ || failState("writer cannot be freed during a callback"); }

  [[gnu::cold]] Failed fail(zerrkind kind, int32 code, cstr message);
  Failed failValue(zerrkind kind, cstr message) {
    return fail(kind, config.format.unsupported, message);
  }

  const Config config;

 protected:
  enum Next : uint8 { kRoot, kNothing, kItem, kName, kIntegerKey, kKeyedValue };

  // `entry` is what each entry of the container begins with.
  bool open(std::string_view opener, Next entry);

  bool beginValue() {
    if (frame_.next == kItem) return separate();
    if (frame_.next != kKeyedValue) return beginRoot();
    frame_.next = frame_.entry;
    return true;
  }

  bool beginKey(Next kind) {
    if (frame_.next != kind) return failState("key is not valid at the current writer position");
    frame_.next = kKeyedValue;
    return separate();
  }
  bool endKey() { return emit(":") && (!config.pretty || emit(" ")); }

  bool quote(std::string_view text) {
    if (config.escapes || text.size() + 2 > room() || !copyIfPlain(text, at_ + 1)) {
      return quoteInPieces(text);
    }
    at_[0] = at_[text.size() + 1] = '"';
    at_ += text.size() + 2;
    return true;
  }

  bool emit(std::string_view piece) {
    if (piece.size() > room()) return emitSlowly(piece);
    at_ = std::copy(piece.begin(), piece.end(), at_);
    return true;
  }

 private:
  struct Frame {
    Next next, entry;
    bool filled;
  };

  static constexpr size_t kMaxNumber = text::kMaxShortestDouble;

  bool beginRoot();

  // What comes before each item of a sequence and each key of a mapping.
  bool separate() {
    return (!std::exchange(frame_.filled, true) || emit(",")) && (!config.pretty || breakLine());
  }
  bool breakLine();

  bool quoteInPieces(std::string_view text);

  size_t room() const { return stop_ - at_; }

  bool emitSlowly(std::string_view piece);
  bool grow(size_t size);

  // `put` writes at most kMaxNumber bytes and returns their end.
  bool emitNumber(auto put) {
    if (!beginValue()) return false;
    if (room() >= kMaxNumber) return (at_ = put(at_));
    char text[kMaxNumber];
    return emit({text, put(text)});
  }

  [[gnu::cold]] Failed failState(cstr message);

  const zjsonwriteproc sink_;
  const ptr sinkData_;
  size_t sent_ = 0;  // To the sink.

  Owned<char> text_;  // Has one byte more than `stop_` says, for the terminator.
  char* at_ = nullptr;
  char* stop_ = nullptr;

  Frame frame_ = {kRoot};  // Of the innermost open container, or of the text as a whole.
  Frame outer_[ZRT_VALUE_DEPTH_MAX];
  uint32 depth_ = 0;

  bool busy_ = false;
  bool failed_ = false;
  bool finished_ = false;
};

}  // namespace zrt::value
