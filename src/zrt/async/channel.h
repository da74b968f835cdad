// A channel, and the operations that wait on it.
//
// Every wait, be it a plain send or a select, puts one Offer for each of its cases into a channel's
// queue. What the other side does with an offer depends on the channel. Without a ring it completes
// the offer on the spot; the `chosen` word of the wait lets only one of its offers go that way.
// With a ring it only wakes the wait, which then tries again.
#pragma once

#include <span>

#include "zrt/async/waiter.h"
#include "zrt/channel.h"
#include "zrt/core/record.h"

namespace zrt::async {

// One call that waits.
struct ChannelWait {
  Waiter waiter;
  // Waits of one runner can stand in for one another: they are coroutines of the same scheduler.
  const void* runner;
  bool plain;  // A thread's send or receive, as opposed to a select.
  std::atomic<size_t> chosen = ZCHANNEL_SELECT_NONE;
};

class Channel;

// All but the link is fixed while the call waits.
struct Offer {
  Link<Offer> link;
  ChannelWait* wait;
  size_t index;
  zchannelcase request;

  Channel* channel() const { return reinterpret_cast<Channel*>(request.Channel); }
};

// The offers of one direction: those of plain calls, then those of selects, each oldest first.
class OfferQueue {
 public:
  bool hasPlain() const { return !plain_.empty(); }

  // Each leaves alone an offer that is already where it should be; `remove` then returns false.
  void add(Offer* offer);
  bool remove(Offer* offer);

  // Chooses an offer for its wait, which must not be `own`, and wakes that. Null if there is none.
  const Offer* claim(const ChannelWait* own);
  // Wakes enough waits that one item, or one free place, won't be left unused.
  void wakeForOne();
  void wakeAll();

 private:
  using List = LinkedList<Offer, &Offer::link>;

  List& listOf(const Offer* offer) { return offer->wait->plain ? plain_ : selects_; }
  static bool wakeFirst(List& list);

  List plain_, selects_;
  bool severalRunners_ = false;  // Among the selects.
};

// What a zchannel holds.
class Channel {
 public:
  // Null with the current error set.
  static Channel* checked(const zchannel* storage);

  Channel(std::span<ptr> ring, bool ownsRing) : ring_(ring), ownsRing_(ownsRing) {}

  size_t capacity() const { return ring_.size(); }
  // Whether the bytes overlap the record or the ring.
  bool overlaps(const void* data, size_t size) const;

  // The mutex must be held for all that follows.
  Mutex mutex;

  // Does the operation if that takes no waiting. FULL and EMPTY leave the output alone.
  zchannelresult attempt(const zchannelcase& request, const ChannelWait* own = nullptr);

  // A wait enters each offer, renews it before every sleep, and leaves.
  void enter() { ++offers_; }
  void renew(Offer* offer) { queueOf(offer).add(offer); }
  void leave(Offer* offer, bool chosen);

  size_t count() const { return count_; }
  size_t drainable() const { return ring_.empty() ? senders_.hasPlain() : count_; }
  bool closed() const { return closed_; }
  void close();
  bool reopen();
  // Frees the ring, unless somebody waits.
  bool end();

 private:
  static constexpr uint32 kTag = guardOf("ZCHN");

  OfferQueue& queueOf(const Offer* offer) {
    return offer->request.Operation == ZCHANNEL_OP_SEND ? senders_ : receivers_;
  }
  zchannelresult send(ptr item, const ChannelWait* own);
  zchannelresult receive(ptr* output, const ChannelWait* own);

  uint32 tag_ = kTag;
  const std::span<ptr> ring_;
  const bool ownsRing_;
  bool closed_ = false;
  size_t head_ = 0, count_ = 0;
  size_t offers_ = 0;  // Counts those that were woken or chosen too, until their waits have left.
  OfferQueue senders_, receivers_;
};
static_assert(sizeof(Channel) <= sizeof(zchannel));

// Whether `count` objects can lie at `data`.
template <class T>
bool isAlignedArray(const T* data, size_t count) {
  return data && reinterpret_cast<uintptr_t>(data) % alignof(T) == 0 &&
         count <= SIZE_MAX / sizeof(T) && zrtMemRangeValid(data, count * sizeof(T));
}

}  // namespace zrt::async
