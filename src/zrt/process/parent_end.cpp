/*
 * Reads and writes one stream of a child while other threads may close or drain it. Each transfer
 * counts itself in, fetches the descriptor under the mutex and then waits without holding it.
 * close and drain ring the bell to end that wait, and the transfer looks at the state again. The
 * descriptor is released by close if no transfer is under way, otherwise by the last one to leave.
 */
#include "zrt/process/parent_end.h"

#include "platform/system_error.h"
#include "zrt/process.h"

namespace zrt::process {
namespace {

constexpr Call kRead{kErrors, ZPROCESS_ERROR_READ, "read"};
constexpr Call kWrite{kErrors, ZPROCESS_ERROR_WRITE, "write"};

// More than a pipe or a terminal holds. Beyond it, a drain is reading a writer that never pauses.
constexpr size_t kDrainLimit = 128 << 10;

}  // namespace

// Keeps the descriptors from being closed for a scope.
class ParentEnd::Transfer {
 public:
  explicit Transfer(ParentEnd& end) : end_(end) {
    Lock lock(end_.mutex_);
    ++end_.transfers_;
  }
  Transfer(const Transfer&) = delete;
  ~Transfer() {
    Lock lock(end_.mutex_);
    if (--end_.transfers_ == 0 && !end_.open_) end_.release();
  }

 private:
  ParentEnd& end_;
};

int ParentEnd::open(platform::Descriptor descriptor) {
  // The bell comes first: if it fails, open_ stays false and a later close does nothing.
  if (int code = bell_.open()) return code;
  descriptor_ = std::move(descriptor);
  open_ = true;
  return 0;
}

int ParentEnd::close() {
  Lock lock(mutex_);
  // A second close finds false here and reports success without touching the descriptor.
  if (!std::exchange(open_, false)) return 0;
  if (transfers_ == 0) return release();
  bell_.ring();
  return 0;
}

// The caller holds the mutex, and no transfer may be using either descriptor.
int ParentEnd::release() {
  bell_ = {};
  return descriptor_.close();
}

int ParentEnd::native() const {
  Lock lock(mutex_);
  return open_ ? descriptor_.get() : -1;
}

void ParentEnd::drain() {
  Lock lock(mutex_);
  draining_ = true;
  if (open_) bell_.ring();
}

int64 ParentEnd::read(void* buffer, size_t size) {
  Transfer transfer(*this);
  for (int end; (end = native()) >= 0;) {
    bool wasDraining;
    {
      Lock lock(mutex_);
      if (drained_ >= kDrainLimit) return 0;
      // Noted before the read. If draining starts during it, being woken doesn't show that the
      // pipe is empty, so the loop must go round once more.
      wasDraining = draining_;
    }
    size_t count;
    int code = platform::readPipe(end, bell_, buffer, size, &count);
    if (platform::wouldBlock(code)) {
      if (wasDraining) return 0;
      continue;
    }
    if (!kRead.check(code, "process output read failed")) return -1;
    Lock lock(mutex_);
    // The total runs across calls, so a writer that never pauses is cut off once 131072 bytes have
    // been drained.
    if (wasDraining) drained_ += count;
    return count;
  }
  return kRead.fail(ZERR_CLOSED, "process output pipe is closed").as(-1);
}

int64 ParentEnd::write(const void* data, size_t size) {
  Transfer transfer(*this);
  size_t total = 0;
  int code = 0;
  for (int end; !code && total < size && (end = native()) >= 0;) {
    size_t count;
    code = platform::writePipe(end, bell_, static_cast<cbytes>(data) + total, size - total, &count);
    total += count;
    // Being woken is no failure. The loop goes on and native() tells whether the end is still
    // open.
    if (platform::wouldBlock(code)) code = 0;
  }
  // Bytes already written take precedence over an error or a close, because the caller must know
  // how far it got.
  if (total) return total;
  if (code) return kWrite.failSystem(code, "process input write failed").as(-1);
  return kWrite.fail(ZERR_CLOSED, "process input pipe is closed").as(-1);
}

}  // namespace zrt::process
