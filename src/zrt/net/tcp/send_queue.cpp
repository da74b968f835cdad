/*
 * Takes blocks from the senders' inbox to the socket. hand() and collectMail() move blocks under
 * the mutex, and write() offers the front of the chain, drops what the socket took and refunds
 * those bytes to the budget.
 */
#include "zrt/net/tcp/send_queue.h"

#include "zrt/net/buffer.h"

namespace zrt::net {
namespace {

constexpr size_t kMaxSpans = 64;

}  // namespace

bool SendQueue::charge(size_t size, size_t limit) {
  if (budget_.tryCharge(size, limit)) return true;
  // The caller still owns its blocks, as nothing was queued.
  refusals_++;
  return false;
}

bool SendQueue::hand(znetbuf* blocks) {
  Lock lock(mutex_);
  if (sealed_) return false;
  zrtNetBufMove(&inbox_, blocks);
  hasMail_ = true;
  return true;
}

bool SendQueue::collectMail() {
  Lock lock(mutex_);
  hasMail_ = false;
  return zrtNetBufMove(&chain_, &inbox_);
}

void SendQueue::seal() {
  if (sealed_) return;
  Lock lock(mutex_);
  sealed_ = true;
}

Outcome SendQueue::offer(Socket& socket) const {
  const znetblock* block = chain_.Head;
  if (block->isFile()) {
    auto* range = reinterpret_cast<const znetfilerange*>(block->data);
    // With Offset 1000 and 300 bytes consumed, begin moves the start to 1300.
    return socket.sendFile(range->Handle, range->Offset + block->begin, block->size());
  }
  znetspan spans[kMaxSpans];
  size_t count = 0;
  for (; block && !block->isFile() && count < kMaxSpans; block = block->next) {
    spans[count++] = block->readable();
  }
  // What is left shares a packet with these bytes: a file with the head before it.
  return block ? socket.sendMore({spans, count}) : socket.send({spans, count});
}

Outcome SendQueue::write(Socket& socket) {
  Outcome outcome = offer(socket);
  // A partial write leaves the rest at the front for the next call.
  if (outcome.bytes) {
    sent_ += outcome.bytes;
    writes_ += 1;
    zrtNetBufConsume(&chain_, outcome.bytes);
    refund(outcome.bytes);
  }
  return outcome;
}

void SendQueue::clear() {
  // Read before the chain is emptied, or the refund would be lost.
  size_t size = chain_.Size;
  zrtNetBufClear(&chain_);
  refund(size);
}

}  // namespace zrt::net
