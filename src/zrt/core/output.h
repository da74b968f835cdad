// The two places where a producer of text or bytes can put its result: a caller's buffer or a new
// block. Both have the same two steps, so a producer is written once, as a template:
//
//   if (!output.accepts(input)) return fail(ZERR_ARGUMENT);
//   …validate and measure…
//   return output.deliver(length, [&](char* out) { …write exactly `length` bytes… });
//
// In a caller's buffer `out` may be the input's own address, so a producer that expands its input
// writes from back to front.
#pragma once

#include <algorithm>
#include <string_view>

#include "zrt/core/bytes.h"
#include "zrt/core/record.h"
#include "zrt/core/region.h"
#include "zrt/core/view.h"

namespace zrt {

// Whether a result can be stored there without touching any of the `others`.
template <class T>
bool isOutput(T* object, auto... others) {
  Region region = Region::of(object);
  return object && region.valid() && !(region.overlaps(others) || ...);
}

template <class T>
bool isOptionalOutput(T* object, auto... others) {
  return !object || isOutput(object, others...);
}

// A new block of `length` bytes, which `write` fills, and a terminator.
char* newText(size_t length, auto write, Site site = {}) {
  if (length == SIZE_MAX) return failSizeOverflow();
  char* text = static_cast<char*>(zrtMallocAt(length + 1, site.file, site.line));
  if (!text) return nullptr;
  write(text);
  text[length] = 0;
  return text;
}

enum class Terminator { kNone, kZero };

class CallerBuffer {
 public:
  using Result = bool;

  CallerBuffer(void* data, size_t capacity, size_t* size, Terminator terminator = Terminator::kZero)
      : data_(static_cast<char*>(data)),
        capacity_(capacity),
        size_(size),
        terminated_(terminator == Terminator::kZero) {}

  bool accepts(Region input = {}) {
    input_ = input;
    return input.valid() && room().valid() && isOutput(size_, input, room());
  }
  // Whether delivering could change a second input.
  bool touches(Region other) const { return room().overlaps(other) || !isOutput(size_, other); }

  bool deliver(size_t length, auto write) const {
    if (length == SIZE_MAX) return failSizeOverflow();
    size_t needed = length + terminated_;
    bool fits = data_ && needed <= capacity_;
    if (fits && input_.overlapsPartly({data_, needed})) return fail(ZERR_ARGUMENT);
    storeUnaligned(size_, length);
    if (!fits) return !data_ || fail(ZERR_RANGE);
    write(data_);
    if (terminated_) data_[length] = 0;
    return true;
  }

 private:
  Region room() const { return {data_, capacity_}; }

  char* data_;
  size_t capacity_;
  size_t* size_;
  bool terminated_;
  Region input_;
};

class NewBlock {
 public:
  using Result = char*;

  explicit NewBlock(size_t* size = nullptr, Site site = {}) : size_(size), site_(site) {}

  bool accepts(Region input = {}) const { return input.valid() && !touches(input); }
  bool touches(Region other) const { return !isOptionalOutput(size_, other); }

  char* deliver(size_t length, auto write) const {
    char* block = newText(length, write, site_);
    if (block && size_) storeUnaligned(size_, length);
    return block;
  }

 private:
  size_t* size_;
  Site site_;
};

template <class Output>
using ResultOf = typename Output::Result;

// Copies the text to `out` and returns the end of the copy. The two may overlap if `out` is first.
inline char* put(char* out, std::string_view text) {
  return std::copy(text.begin(), text.end(), out);
}

template <class Output>
ResultOf<Output> deliverText(const Output& output, std::string_view text) {
  return output.deliver(text.size(), [&](char* out) { put(out, text); });
}

// For a producer that doesn't know its length ahead. `emit(ByteWriter&)` runs twice, to measure and
// to write, and returns false for input that can't be written, which is the VALUE error.
template <class Output>
ResultOf<Output> deliverEmitted(const Output& output, auto emit) {
  ByteWriter counter;
  if (!emit(counter)) return fail(ZERR_VALUE);
  if (counter.overflowed()) return failSizeOverflow();
  return output.deliver(counter.size(), [&](char* out) {
    ByteWriter writer(out, counter.size());
    emit(writer);
  });
}

}  // namespace zrt
