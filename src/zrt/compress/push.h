// What the push codecs share: the way out to the caller's procedure, and their life cycle.
#pragma once

#include "zrt/buffer.h"
#include "zrt/core/bytes.h"
#include "zrt/core/error.h"

namespace zrt::compress {

// Done and failed last until a reset.
enum class Phase : uint8 { kReady, kBusy, kDone, kFailed };

// Counts a stream's output, holds it to a limit, and hands it to the procedure of the write.
class Outlet {
 public:
  using Procedure = bool (*)(zbytesview, ptr);

  struct Errors {
    Call limit;
    cstr limitMessage;
    Call stop;  // For a procedure that returns false without an error of its own.
    cstr stopMessage;
  };

  explicit Outlet(const Errors& errors) : errors_(errors) {}

  uint64 size() const { return size_; }

  void restart(uint64 limit) {
    limit_ = limit;
    size_ = 0;
  }
  // A null procedure discards.
  void connect(Procedure procedure, ptr data) {
    procedure_ = procedure;
    data_ = data;
  }

  [[nodiscard]] bool operator()(ByteSpan piece) {
    if (piece.empty()) return true;
    if (piece.size() > limit_ - size_) return errors_.limit.fail(ZERR_RANGE, errors_.limitMessage);
    if (procedure_) {
      FreshError fresh;
      if (!procedure_(bytesView(piece), data_)) {
        return !fresh.raised() && errors_.stop.fail(ZERR_CANCELLED, errors_.stopMessage);
      }
    }
    size_ += piece.size();
    return true;
  }

 private:
  const Errors& errors_;
  Procedure procedure_ = nullptr;
  ptr data_ = nullptr;
  uint64 limit_ = 0;
  uint64 size_ = 0;
};

// All that `write(procedure, data)` puts out, in a new block with a zero behind it.
bytes collect(size_t* size, auto write) {
  zbuffer buffer = {};
  Defer free([&] { zrtBufferUnit(&buffer); });
  auto append = [](zbytesview piece, ptr to) {
    return zrtBufferAppend(static_cast<zbuffer*>(to), piece);
  };
  if (!write(append, &buffer) || !zrtBufferAppendByte(&buffer, 0)) return nullptr;
  storeUnaligned(size, buffer.Size - 1);
  return zrtBufferTake(&buffer, nullptr, nullptr);
}

}  // namespace zrt::compress
