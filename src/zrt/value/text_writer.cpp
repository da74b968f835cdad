#include "zrt/value/text_writer.h"

#include <algorithm>

#include "zrt/core/view.h"

namespace zrt::value {

Failed TextWriter::fail(zerrkind kind, int32 code, cstr message) {
  failed_ = true;
  return config.format.errors.fail(kind, code, "write", message);
}

Failed TextWriter::failState(cstr message) {
  return fail(ZERR_STATE, config.format.state, message);
}

bool TextWriter::open(std::string_view opener, Next entry) {
  if (depth_ == config.maxDepth) {
    return fail(ZERR_RANGE, config.format.limit, "output nesting exceeds configured depth");
  }
  if (!beginValue()) return false;
  outer_[depth_++] = std::exchange(frame_, {entry, entry, false});
  return emit(opener);
}

bool TextWriter::close() {
  if (depth_ == 0) return failState("no container is open");
  if (frame_.next == kKeyedValue) return failState("mapping key has no value");
  const Frame closed = std::exchange(frame_, outer_[--depth_]);
  return (!closed.filled || !config.pretty || breakLine()) &&
         emit(closed.entry == kItem ? "]" : "}");
}

bool TextWriter::beginRoot() {
  if (frame_.next == kNothing) return failState("writer accepts exactly one root value");
  if (frame_.next != kRoot) return failState("mapping value requires a key");
  frame_.next = kNothing;
  return true;
}

bool TextWriter::breakLine() {
  constexpr std::string_view kSpaces = "                ";
  if (!emit("\n")) return false;
  for (size_t done = 0, width = depth_ * config.indent; done < width; done += kSpaces.size()) {
    if (!emit(kSpaces.substr(0, width - done))) return false;
  }
  return true;
}

bool TextWriter::quoteInPieces(std::string_view text) {
  text::JsonQuote result =
      text::quoteJson(text, config.escapes, [&](auto piece) { return emit(piece); });
  if (result != text::JsonQuote::kInvalid) return result == text::JsonQuote::kDone;
  return failValue(ZERR_VALUE, "string is not valid UTF-8");
}

bool TextWriter::emitSlowly(std::string_view piece) {
  const size_t written = sink_ ? sent_ : at_ - text_.get();
  if (piece.size() > config.maxOutputBytes - written) {
    return fail(ZERR_RANGE, config.format.limit, "output exceeds configured limit");
  }
  if (!sink_) return grow(written + piece.size()) && emit(piece);
  sent_ += piece.size();
  return runCallback([&] { return sink_(bytesView(piece), sinkData_) && !failed_; },
                     [&] { fail(ZERR_IO, config.format.output, "output callback failed"); });
}

bool TextWriter::grow(size_t size) {
  const size_t written = at_ - text_.get();
  const size_t capacity =
      std::min(std::max({size, written * 2, size_t{255}}), config.maxOutputBytes);
  char* larger = static_cast<char*>(zrtRealloc(text_.get(), capacity + 1));
  if (!larger) return false;
  text_.release();
  text_.reset(larger);
  at_ = larger + written;
  stop_ = larger + capacity;
  return true;
}

bool TextWriter::finish() {
  if (busy_) return failState("writer cannot finish during a callback");
  if (finished_) return !failed_;
  if (failed_ || frame_.next != kNothing) {
    return failState("writer root or containers are incomplete");
  }
  finished_ = true;
  return true;
}

char* TextWriter::take(size_t* size) {
  if (failed_ || !finished_ || !text_) return failState("writer result is not available");
  *at_ = '\0';
  if (size) *size = at_ - text_.get();
  return text_.release();
}

}  // namespace zrt::value
