// The part of a child's output that a run keeps.
#pragma once

#include <algorithm>

#include "zrt/buffer.h"
#include "zrt/core/view.h"
#include "zrt/process.h"
#include "zrt/process/parent_end.h"

namespace zrt::process {

// Fills a buffer up to the limit, after which the overflow setting decides whether more output is
// an error, is dropped or replaces the oldest bytes.
class Capture {
 public:
  Capture(size_t limit, zprocessoverflow overflow) : limit_(limit), overflow_(overflow) {}
  // A copy would free the same buffer a second time.
  Capture(const Capture&) = delete;
  ~Capture() { zrtBufferUnit(&kept_); }

  [[nodiscard]] bool add(ByteSpan chunk) {
    size_t fitting = std::min(chunk.size(), limit_ - kept_.Size);
    if (fitting < chunk.size()) truncated_ = true;
    if (truncated_ && overflow_ == ZPROCESS_OVERFLOW_ERROR) {
      return kErrors.fail(ZERR_RANGE, ZPROCESS_ERROR_LIMIT, "run.capture",
                          "process output exceeded its capture limit");
    }
    if (!zrtBufferAppend(&kept_, bytesView(chunk.first(fitting)))) return false;
    // With limit 5 and "abc" kept, the chunk "defg" first fills up to "abcde"; then "fg"
    // overwrites the front, giving "fgcde" with the oldest byte at 2. handOver rotates that into
    // "cdefg".
    if (overflow_ == ZPROCESS_OVERFLOW_KEEP_LAST) overwriteOldest(chunk.subspan(fitting));
    return true;
  }

  void handOver(bytes* data, size_t* size, bool* truncated) {
    std::rotate(kept_.Data, kept_.Data + oldest_, kept_.Data + kept_.Size);
    *data = zrtBufferTake(&kept_, size, nullptr);
    *truncated = truncated_;
  }

 private:
  // The full buffer serves as a ring, since moving it for every chunk would take quadratic time.
  void overwriteOldest(ByteSpan rest) {
    // Bytes are left over only when the buffer is full, so each index below the limit exists. A
    // limit of zero must stay out, as the loop would never advance.
    while (limit_ && !rest.empty()) {
      size_t count = std::min(rest.size(), limit_ - oldest_);
      std::copy_n(rest.data(), count, kept_.Data + oldest_);
      oldest_ = (oldest_ + count) % limit_;
      rest = rest.subspan(count);
    }
  }

  const size_t limit_;
  const zprocessoverflow overflow_;
  zbuffer kept_{};
  size_t oldest_ = 0;
  bool truncated_ = false;
};

}  // namespace zrt::process
