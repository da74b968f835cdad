// The streams of a listener that wait to be pulled, and the futures that wait for a stream. At
// least one of the two is empty. Any thread may use it.
#pragma once

#include "zrt/net/wait_list.h"

namespace zrt::net {

// A Stream has an `acceptLink`. `kRelease` drops a reference to one, and `kAbort` aborts it.
template <class Stream, auto kRelease, auto kAbort>
class AcceptQueue {
 public:
  bool isOpen() const { return open_; }
  // From now on nothing enters or is pulled. True the first time.
  bool shut() { return open_.exchange(false); }

  uint64 admitted() const { return admitted_; }
  uint32 size() const { return size_; }
  uint32 peak() const { return peak_; }
  uint32 waiters() const { return waits_.size(); }

  // True takes over a reference.
  bool offer(Stream* stream, uint32 limit) {
    Owned<Waiter> waiter;
    {
      Lock lock(waits_.mutex);
      if (!open_ || size_ >= limit) return false;
      admitted_ += 1;
      waiter = waits_.take(waits_.oldest());
      if (!waiter) {
        streams_.pushBack(stream);
        size_ += 1;
        peak_ = std::max<uint32>(peak_, size_);
      }
    }
    if (waiter) resolveWith<kRelease>(waiter->promise.get(), stream);
    return true;
  }

  // The oldest stream with its reference, or null. False while futures wait, which come first.
  bool pull(Stream** stream) {
    Lock lock(waits_.mutex);
    *stream = open_ ? take(streams_.front()) : nullptr;
    return waits_.size() == 0;
  }

  zfuture* pullAsync() {
    async::FuturePtr future;
    Owned<Waiter> waiter = waits_.prepare({}, &future);
    if (!waiter) return nullptr;
    Stream* stream = nullptr;
    if (Lock lock(waits_.mutex); open_ && !(stream = take(streams_.front()))) {
      waits_.add(std::move(waiter));
    }
    if (stream) resolveWith<kRelease>(waiter->promise.get(), stream);
    return future.release();
  }

  // Drops the stream if it is still waiting.
  void withdraw(Stream* stream) {
    Lock lock(waits_.mutex);
    if (streams_.contains(stream)) kRelease(take(stream));
  }

  // After shut(): aborts the streams and closes the futures.
  void abandon() {
    Lock lock(waits_.mutex);
    while (Handle<Stream, kRelease> stream{take(streams_.front())}) kAbort(stream.get());
    while (Owned<Waiter> waiter = waits_.take(waits_.oldest())) {
      Unlock unlock(waits_.mutex);
      waiter.reset();  // A promise that is dropped closes its future.
    }
  }

 private:
  struct AnyStream {};
  using Waiter = typename WaitList<AnyStream>::Waiter;

  // Null for null.
  Stream* take(Stream* stream) REQUIRES(waits_.mutex) {
    if (!stream) return nullptr;
    streams_.remove(stream);
    size_ -= 1;
    return stream;
  }

  std::atomic<bool> open_ = true;
  WaitList<AnyStream> waits_;  // Its mutex guards changes of the rest too.
  LinkedList<Stream, &Stream::acceptLink> streams_ GUARDED_BY(waits_.mutex);
  Published<uint64> admitted_;
  Published<uint32> size_, peak_;
};

}  // namespace zrt::net
