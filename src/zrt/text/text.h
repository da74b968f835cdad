// Building a string inside the runtime.
#pragma once

#include <algorithm>
#include <string_view>

#include "zrt/core/error.h"
#include "zrt/core/view.h"
#include "zrt/string.h"

namespace zrt::text {

// A zstrbuf that frees itself. A step that fails returns false with the current error set, and is
// remembered: a row of appends needs only one check at its end, of failed() or of release().
class StringBuilder {
 public:
  constexpr StringBuilder() = default;
  StringBuilder(StringBuilder&& other) { swap(other); }
  StringBuilder& operator=(StringBuilder other) {
    swap(other);
    return *this;
  }
  ~StringBuilder() { zrtStrBufFree(&buffer_); }

  size_t size() const { return buffer_.Size; }
  bool empty() const { return buffer_.Size == 0; }
  std::string_view view() const { return {c_str(), buffer_.Size}; }
  const char* c_str() const { return buffer_.Data ? buffer_.Data : ""; }
  bool failed() const { return failed_; }

  // The text may be part of this builder's own.
  bool append(std::string_view text) {
    if (text.size() >= spare()) return note(zrtStrBufAppend(&buffer_, strView(text)));
    setEnd(std::copy(text.begin(), text.end(), end()));
    return true;
  }
  bool append(char byte) { return append({&byte, 1}); }
  [[gnu::format(printf, 2, 3)]] bool appendFormat(cstr format, ...);

  // For writing in place: room() gives the end of the text with space for `count` more bytes, or
  // null, and setEnd() makes what was written there part of the text.
  char* room(size_t count) { return count < spare() || grow(count) ? end() : nullptr; }
  void setEnd(char* end) {
    buffer_.Size = end - buffer_.Data;
    *end = 0;
  }

  void truncate(size_t size) {
    if (size < buffer_.Size) setEnd(buffer_.Data + size);
  }
  // Keeps the memory and forgets a failure.
  void clear() {
    truncate(0);
    failed_ = false;
  }

  // Hands the text over, to be freed with zrtFree. Null if a step has failed.
  [[nodiscard]] char* release() { return failed_ ? nullptr : zrtStrBufTake(&buffer_); }

 private:
  char* end() const { return buffer_.Data + buffer_.Size; }
  size_t spare() const { return buffer_.Capacity - buffer_.Size; }
  bool grow(size_t count);
  bool note(bool succeeded) {
    failed_ |= !succeeded;
    return succeeded;
  }
  void swap(StringBuilder& other) {
    std::swap(buffer_, other.buffer_);
    std::swap(failed_, other.failed_);
  }

  zstrbuf buffer_{};
  bool failed_ = false;
};

}  // namespace zrt::text
