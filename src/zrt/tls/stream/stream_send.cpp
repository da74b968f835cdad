// A stream's output. Records wait in the session only while the TCP queue is at its limit; that is
// the back pressure on zrtTlsStreamSend, and on a peer who provokes answers without reading them.
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

// How far the sealing of a file runs ahead of the socket.
constexpr size_t kSealAhead = 64 << 10;

}  // namespace

ztlsresult ztlsstream::write(std::span<const znetspan> spans, size_t size, size_t* written) {
  sealBacklog();
  ztlsresult result = backlog_.empty() ? session().write(spans, written) : ZTLS_AGAIN;
  if (result == ZTLS_ERROR) failWith({});
  drainOwed_ |= *written != 0;
  transmit(transport_->config().WriteLimit);
  if (*written < size) {
    writableOwed_ = true;
    if (hasRoom()) wake();
  }
  return failed() ? ZTLS_ERROR : result;
}

// Moves the session's records to the TCP queue, unless that would take it past `limit`.
void ztlsstream::transmit(size_t limit) {
  Queue& records = session().sendQueue();
  while (!records.empty() && transport_->sendBlocks(&records, limit) == ZNET_RESULT_OK) {
    session().sent();
  }
  // A TCP stream that is closing will soon tell why.
  if (!records.empty() && !transport_->takesSends() && !transport_->isClosing()) {
    failWith(Call{kErrors, "flush-tls-stream"}.fail(
        ZERR_IO, ZTLS_ERROR_CLOSED, "TLS ciphertext could not enter the TCP send queue"));
  }
  unsent_ = backlog_.size() + records.Size;
}

void ztlsstream::sendQueued() {
  if (!started_ || requested(kAbort)) return;
  if (!hasRoom()) {
    transmit(transport_->config().WriteLimit);
    sealBacklog();
    changed_ |= hasRoom();  // Input may have waited for that.
  }
  sendPayloads();
}

void ztlsstream::reportProgress() {
  if (writableOwed_ && state() == ZTLS_STREAM_OPEN && hasRoom()) {
    writableOwed_ = false;
    if (events_.Writable) events_.Writable(this, data_);
  }
  if (drainOwed_ && queuedBytes() == 0 && !broken()) {
    drainOwed_ = false;
    if (events_.Drain) events_.Drain(this, data_);
  }
}

// ---- The backlog ----

std::span<uint8> ztlsstream::reserve(size_t size) {
  return takesSends() ? backlog_.reserve(size) : std::span<uint8>();
}

void ztlsstream::commit(size_t size) {
  backlog_.commit(size);
  addedToBacklog(size != 0);
}

bool ztlsstream::sendLasting(ByteSpan data) {
  return takesSends() && (data.empty() || addedToBacklog(backlog_.borrow(data)));
}

bool ztlsstream::sendFile(platform::Descriptor file, uint64 offset, size_t size) {
  return takesSends() &&
         (size == 0 || addedToBacklog(backlog_.addFile(std::move(file), offset, size)));
}

bool ztlsstream::addedToBacklog(bool added) {
  if (!added) return false;
  drainOwed_ = true;
  unsent_ = backlog_.size() + session().sendQueue().Size;
  if (backlog_.size() >= kSealAhead) sealBacklog();
  wake();
  return true;
}

// Leaves a file or lasting memory for later when the socket is behind.
void ztlsstream::sealBacklog() {
  if (backlog_.empty()) return;
  IsolateError isolated;  // This may be inside a send, which has succeeded.
  // Records of a round size fill the pool's blocks.
  size_t mostContent = kMaxContent - session().recordOverhead();
  while (!backlog_.empty() && !broken() && transport_->takesSends()) {
    size_t sealed = session().sendQueue().Size;
    bool behind = transport_->queuedBytes() >= kSealAhead;
    if (behind && sealed == 0 && backlog_.hasExtent()) break;
    size_t size = std::min(backlog_.size(), mostContent);
    ztlsresult result = session().writeRecord(size, [&](bytes content) {
      return backlog_.read({content, size});
    });
    if (result == ZTLS_ERROR || result == ZTLS_CLOSED) failWith({});
    if (result != ZTLS_OK || backlog_.empty() || session().sendQueue().Size >= kSealAhead) {
      transmit(SIZE_MAX);
    }
  }
  if (broken() || !transport_->takesSends()) backlog_.clear();
  unsent_ = backlog_.size() + session().sendQueue().Size;
}
