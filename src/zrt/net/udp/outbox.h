// The datagrams that a UDP socket has accepted and not yet sent.
//
// Any thread adds to the mail, which the worker collects into its own line. Sealing the mail is
// what keeps a close from overtaking a send: that send is either collected or refused.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/owned.h"
#include "zrt/net/buffer.h"
#include "zrt/net/udp/load.h"
#include "zrt/net_dgram.h"

namespace zrt::net {

// It lives at the start of a buffer block, so that a worker reuses the memory of what it has sent.
struct Datagram {
  // With `room` bytes behind it. `pool` may be null.
  static Datagram* create(znetbufpool* pool, size_t room) {
    znetblock* block = newBlock(pool, sizeof(Datagram) + room);
    return block ? new (block->data) Datagram{block} : nullptr;
  }
  // Leaves a borrowed payload with its owner.
  static void free(Datagram* datagram) { releaseBlock(datagram->block); }

  uint8* room() { return reinterpret_cast<uint8*>(this + 1); }

  znetblock* block;
  Link<Datagram> link;
  znetaddr remote;
  znetdgramcontrol control;
  znetref payload;  // Without a release procedure if it was copied.
  int error;        // Of the first try, or 0.
};

using DatagramPtr = Handle<Datagram, Datagram::free>;

class Outbox {
 public:
  using Line = LinkedList<Datagram, &Datagram::link>;

  Outbox(size_t packetLimit, size_t byteLimit) : load_(packetLimit, byteLimit) {}

  // ---- Any thread ----

  const Load& load() const { return load_; }
  uint64 refusals() const { return refusals_; }

  // OK, AGAIN or CLOSED.
  znetresult add(DatagramPtr datagram) {
    Lock lock(mutex_);
    if (sealed_) return ZNET_RESULT_CLOSED;
    if (!load_.fits(datagram->payload.Size)) {
      refusals_++;
      return ZNET_RESULT_AGAIN;
    }
    load_.charge(datagram->payload.Size);
    mail_.pushBack(datagram.release());
    return ZNET_RESULT_OK;
  }

  // ---- The worker ----

  // What has been collected, oldest first.
  const Line& line() const { return line_; }

  // With `seal`, for the last time.
  void collect(bool seal) {
    Lock lock(mutex_);
    sealed_ |= seal;
    line_.splice(mail_);
  }

  // Ends the first of the line, sent or not. Its release procedure may send.
  void finishFirst() {
    znetref payload = DatagramPtr(line_.popFront())->payload;
    if (payload.Release) payload.Release(payload.Context, payload.Data, payload.Size);
    load_.refund(payload.Size);
  }

 private:
  Line line_;
  Load load_;
  std::atomic<uint64> refusals_ = 0;

  Mutex mutex_;  // Also held for charging the load.
  Line mail_ GUARDED_BY(mutex_);
  bool sealed_ GUARDED_BY(mutex_) = false;
};

}  // namespace zrt::net
