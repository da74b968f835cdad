// Plaintext that a protocol driver has sent and that is not sealed yet.
//
// Small pieces wait here until the turn ends, so that they share a record. A file, or memory that
// lasts, waits until the peer has taken what came before, and so is never held as a whole. Either
// is read straight into the record that will carry it.
#pragma once

#include "platform/descriptor.h"
#include "zrt/core/view.h"
#include "zrt/net_buffer.h"

namespace zrt::tls {

class Backlog {
 public:
  Backlog() = default;
  Backlog(const Backlog&) = delete;
  ~Backlog() { clear(); }

  void usePool(znetbufpool* pool) { chain_.Pool = pool; }

  size_t size() const { return chain_.Size; }
  bool empty() const { return chain_.Size == 0; }
  // Whether any of it is a file or borrowed.
  bool hasExtent() const;

  // Empty when memory is short; else commit() is the next call.
  std::span<uint8> reserve(size_t size);
  void commit(size_t size) { zrtNetBufCommit(&chain_, size); }
  // Neither of these takes 0 bytes.
  [[nodiscard]] bool borrow(ByteSpan data);
  [[nodiscard]] bool addFile(platform::Descriptor file, uint64 offset, size_t size);

  // Moves bytes from the front, no more than there are. False when a file fails or has shrunk.
  [[nodiscard]] bool read(std::span<uint8> output);
  void clear();

 private:
  void dropFromHead(size_t size);

  znetbuf chain_ = {};
};

}  // namespace zrt::tls
