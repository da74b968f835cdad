// A sink that builds one record at a time in a buffer, and writes it out in one piece.
//
// Its mutex is held while a formatter or the error handler runs, and either may log. So the sink
// knows which thread is inside it, and turns that one away instead of letting it wait for itself.
#pragma once

#include "platform/thread.h"
#include "zrt/core/lock.h"
#include "zrt/log/sink.h"
#include "zrt/text/text.h"

namespace zrt::log {

class SerialSink : public zlogsink {
 public:
  // Runs a step as the only thread in the sink. The STATE error for a thread that is inside.
  bool alone(auto step) {
    if (callerIsInside()) return fail(ZERR_STATE);
    Lock lock(mutex_);
    holder_.store(platform::threadId(), std::memory_order_relaxed);
    Defer leave([&] { holder_.store(0, std::memory_order_relaxed); });
    return step();
  }

 protected:
  SerialSink(Kind kind, size_t bufferLimit) : zlogsink(kind), bufferLimit_(bufferLimit) {}

  text::StringBuilder buffer_;  // Empty between records.

 private:
  virtual bool writeAlone(const zlogrecord& record) = 0;
  virtual bool flushAlone() = 0;

  zlogresult onWrite(const zlogrecord& record) final {
    if (callerIsInside()) return ZLOG_RESULT_DROPPED;
    bool written = alone([&] {
      Defer reset([&] { resetBuffer(); });
      return writeAlone(record);
    });
    return written ? ZLOG_RESULT_WRITTEN : ZLOG_RESULT_ERROR;
  }

  bool onFlush() final {
    return callerIsInside() || alone([&] { return flushAlone(); });
  }

  bool callerIsInside() const {
    return holder_.load(std::memory_order_relaxed) == platform::threadId();
  }

  void resetBuffer() {
    // A builder has at most about half as much room again as it ever needed.
    if (buffer_.size() + buffer_.size() / 2 > bufferLimit_) buffer_ = {};
    buffer_.clear();
  }

  const size_t bufferLimit_;
  Mutex mutex_;
  std::atomic<uint32> holder_ = 0;
};

}  // namespace zrt::log
