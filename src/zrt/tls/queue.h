// A session's queues of bytes: chains of pooled blocks, which hold no memory while they are empty.
#pragma once

#include <algorithm>

#include "zrt/core/view.h"
#include "zrt/net_buffer.h"

namespace zrt::tls {

class Queue : public znetbuf {
 public:
  explicit Queue(znetbufpool* pool) : znetbuf{.Pool = pool} {}
  Queue(const Queue&) = delete;
  ~Queue() { zrtNetBufClear(this); }

  bool empty() const { return Size == 0; }
  size_t roomBelow(size_t limit) const { return limit - std::min(limit, Size); }

  // Room for `size` bytes at the end, or null. `commit` must follow, if only with 0.
  [[nodiscard]] bytes reserve(size_t size);
  void commit(size_t size) { zrtNetBufCommit(this, size); }
  [[nodiscard]] bool append(ByteSpan data);
};

// For plaintext. A block goes back to a pool that other connections draw on, so it is wiped first.
class SecretQueue : public Queue {
 public:
  using Queue::Queue;
  ~SecretQueue() { clear(); }

  // No more than there is, in these three.
  void consume(size_t size);
  void read(std::span<uint8> output);
  // Makes the first `size` bytes, at least one, contiguous. Null if there is no memory for that.
  [[nodiscard]] cbytes front(size_t size);

  void clear() { consume(Size); }
};

}  // namespace zrt::tls
