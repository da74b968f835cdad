// The channel itself: everything that doesn't wait.
#include "zrt/async/channel.h"

#include <algorithm>

#include "zrt/core/checked.h"

namespace zrt::async {

// An offer that is queued already keeps its place. For selects it also tracks whether they have
// different runners: A, A gives false, a following B gives true, and that stands until one joins
// an empty list. Comparing with the last is enough, since while the flag is false they all share a
// runner.
void OfferQueue::add(Offer* offer) {
  List& list = listOf(offer);
  if (list.contains(offer)) return;
  if (!offer->wait->plain) {
    severalRunners_ =
        !list.empty() && (severalRunners_ || list.back()->wait->runner != offer->wait->runner);
  }
  list.pushBack(offer);
}

// False when a claim or a wake has taken the offer off already.
bool OfferQueue::remove(Offer* offer) {
  List& list = listOf(offer);
  if (!list.contains(offer)) return false;
  list.remove(offer);
  return true;
}

// Finds a partner for a direct handover, plain waits first. The caller's own offers are skipped,
// so a select that both sends and receives on one channel can't meet itself.
const Offer* OfferQueue::claim(const ChannelWait* own) {
  for (List* list : {&plain_, &selects_}) {
    for (Offer* offer : *list) {
      if (offer->wait == own) continue;
      list->remove(offer);
      // Set anew for each offer, because a failed exchange overwrites it.
      size_t none = ZCHANNEL_SELECT_NONE;
      // Fails when the wait has already been chosen through another offer. That offer is spent, so
      // it stays off the list and the next is tried.
      if (!offer->wait->chosen.compare_exchange_strong(none, offer->index)) continue;
      offer->wait->waiter.notify();  // It can't go on before it has had the channel's mutex.
      return offer;
    }
  }
  return nullptr;
}

// A woken offer leaves the queue without being chosen, so its wait must try again and compete for
// what is there.
bool OfferQueue::wakeFirst(List& list) {
  Offer* offer = list.popFront();
  if (offer) offer->wait->waiter.notify();
  return offer;
}

// A coroutine's scheduler may be busy for long, so it doesn't stand in for any other runner.
void OfferQueue::wakeForOne() {
  wakeFirst(plain_);
  while (wakeFirst(selects_) && severalRunners_) continue;
}

void OfferQueue::wakeAll() {
  while (wakeFirst(plain_) || wakeFirst(selects_)) continue;
}

Channel* Channel::checked(const zchannel* storage) {
  if (!isAlignedArray(storage, 1)) return fail(ZERR_ARGUMENT);
  auto* channel = reinterpret_cast<Channel*>(const_cast<zchannel*>(storage));
  if (channel->tag_ != kTag) return fail(ZERR_STATE);
  return channel;
}

// The ring may lie outside the channel's storage, so both ranges count.
bool Channel::overlaps(const void* data, size_t size) const {
  return zrtMemRangesOverlap(data, size, this, sizeof(zchannel)) ||
         zrtMemRangesOverlap(data, size, ring_.data(), ring_.size_bytes());
}

zchannelresult Channel::attempt(const zchannelcase& request, const ChannelWait* own) {
  return request.Operation == ZCHANNEL_OP_SEND ? send(request.Value, own)
                                               : receive(request.Output, own);
}

zchannelresult Channel::send(ptr item, const ChannelWait* own) {
  if (closed_) return ZCHANNEL_CLOSED;
  if (count_ < capacity()) {
    // Wraps without a division: with capacity 4, head 3 and count 2 the tail is 5, which is slot
    // 1.
    size_t tail = head_ + count_++;
    ring_[tail < capacity() ? tail : tail - capacity()] = item;
    receivers_.wakeForOne();
    return ZCHANNEL_OK;
  }
  // Only a channel without a ring hands items over directly. With a ring, a receiver takes its
  // item from a slot.
  const Offer* receiver = ring_.empty() ? receivers_.claim(own) : nullptr;
  if (!receiver) return ZCHANNEL_FULL;
  *receiver->request.Output = item;
  return ZCHANNEL_OK;
}

// Buffered items come before the check for closing, so a closed channel still gives out what it
// holds. The output becomes null when closed and stays untouched when empty.
zchannelresult Channel::receive(ptr* output, const ChannelWait* own) {
  if (count_ > 0) {
    *output = std::exchange(ring_[head_], nullptr);
    if (++head_ == capacity()) head_ = 0;
    --count_;
    senders_.wakeForOne();
    return ZCHANNEL_OK;
  }
  if (closed_) {
    *output = nullptr;
    return ZCHANNEL_CLOSED;
  }
  // The sender can't go on while the mutex is held, so its request is still there to read.
  const Offer* sender = ring_.empty() ? senders_.claim(own) : nullptr;
  if (!sender) return ZCHANNEL_EMPTY;
  *output = sender->request.Value;
  return ZCHANNEL_OK;
}

void Channel::leave(Offer* offer, bool chosen) {
  --offers_;
  OfferQueue& queue = queueOf(offer);
  // An offer still in the queue was never woken, and a chosen one has used its wake. Otherwise the
  // wake must be passed on: if a receiver is woken for an item but times out, the next would sleep
  // beside that item.
  if (queue.remove(offer) || chosen) return;
  // The wait may have been woken for something that it leaves to the next one.
  if (&queue == &senders_ ? count_ < capacity() : count_ > 0) queue.wakeForOne();
}

void Channel::close() {
  closed_ = true;
  senders_.wakeAll();
  receivers_.wakeAll();
}

// Refuses while there are waits or buffered items, as both belong to the time before the reset.
bool Channel::reopen() {
  if (offers_ || count_) return false;
  closed_ = false;
  head_ = 0;
  return true;
}

// Waits block this, but buffered items don't: they are forgotten, and whoever owns what they point
// to must drain them first.
bool Channel::end() {
  if (offers_) return false;
  if (ownsRing_) zrtFree(ring_.data());
  return true;
}

namespace {

// `use` gets the channel with its mutex held. A channel that fails its check gives zero.
template <class Use>
auto withChannel(const zchannel* storage, Use use) -> decltype(use(nullptr)) {
  Channel* channel = Channel::checked(storage);
  if (!channel) return {};
  Lock lock(channel->mutex);
  return use(channel);
}

// Overwrites the storage without looking at it, so a channel that is in use must be ended before
// it is initialized again.
bool checkAndClear(zchannel* storage) {
  if (!isAlignedArray(storage, 1)) return fail(ZERR_ARGUMENT);
  *storage = {.Storage = {}};
  return true;
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

bool zrtChannelInit(zchannel* channel, size_t capacity) {
  size_t size;
  // The storage is cleared first, so a size that overflows or a failed allocation leaves it blank.
  if (!checkAndClear(channel) || !multiplySizes(capacity, sizeof(ptr), &size)) return false;
  ptr* ring = nullptr;
  // Capacity 0 needs no ring. The null pointer then also says that there is nothing to free.
  if (capacity && !(ring = static_cast<ptr*>(zrtMalloc(size)))) return false;
  new (channel) Channel({ring, capacity}, ring != nullptr);
  return true;
}

bool zrtChannelInitBuffer(zchannel* channel, ptr* ring, size_t capacity) {
  if (!checkAndClear(channel)) return false;
  // A lent ring can't be empty, unlike in zrtChannelInit, and must not share memory with the
  // channel, whose storage has been cleared by now.
  if (capacity == 0 || !isAlignedArray(ring, capacity) ||
      zrtMemRangesOverlap(ring, capacity * sizeof(ptr), channel, sizeof *channel)) {
    return fail(ZERR_ARGUMENT);
  }
  std::fill_n(ring, capacity, nullptr);
  new (channel) Channel({ring, capacity}, false);
  return true;
}

zchannel* zrtChannelCreate(size_t capacity) {
  // Frees the block if the initialization fails.
  Owned<zchannel> channel(new (onHeap()) zchannel);
  return channel && zrtChannelInit(channel.get(), capacity) ? channel.release() : nullptr;
}

bool zrtChannelUnit(zchannel* storage) {
  // A failed check and a refusal both give false below. Checking first keeps the error of the
  // former from being replaced by this function's own.
  if (!Channel::checked(storage)) return false;
  if (!withChannel(storage, [](Channel* channel) { return channel->end(); })) {
    return fail(ZERR_STATE);
  }
  // Comes after withChannel has returned, because the mutex that it unlocks lies in this storage.
  return checkAndClear(storage);
}

bool zrtChannelDestroy(zchannel* channel) {
  // Null counts as destroyed. A refusal leaves the channel and its block as they were.
  if (channel && !zrtChannelUnit(channel)) return false;
  destroy(channel);
  return true;
}

void zrtChannelClose(zchannel* storage) {
  Channel* channel = Channel::checked(storage);
  if (!channel) return;
  Lock lock(channel->mutex);
  channel->close();
}

bool zrtChannelReset(zchannel* storage) {
  if (!Channel::checked(storage)) return false;
  return withChannel(storage, [](Channel* channel) { return channel->reopen(); }) ||
         fail(ZERR_AGAIN);
}

size_t zrtChannelDrain(zchannel* storage, zchanneldrainfn procedure, ptr context) {
  // Read once, so that senders who keep refilling the channel can't make the drain endless.
  size_t limit = withChannel(storage, [](Channel* channel) { return channel->drainable(); });
  size_t drained = 0;
  for (ptr item; drained < limit && zrtChannelTryRecv(storage, &item) == ZCHANNEL_OK; ++drained) {
    // Runs without the channel's mutex, so the procedure may use the channel. Without a procedure
    // the items are discarded.
    if (procedure) procedure(item, context);
  }
  return drained;
}

// The number may be out of date once the mutex is released. A channel that fails its check gives
// 0.
size_t zrtChannelCount(const zchannel* storage) {
  return withChannel(storage, [](Channel* channel) { return channel->count(); });
}

size_t zrtChannelCapacity(const zchannel* storage) {
  return withChannel(storage, [](Channel* channel) { return channel->capacity(); });
}

bool zrtChannelIsClosed(const zchannel* storage) {
  return withChannel(storage, [](Channel* channel) { return channel->closed(); });
}

bool zrtChannelIsDrained(const zchannel* storage) {
  // Both are read under one lock, so they hold at the same moment.
  return withChannel(storage,
                     [](Channel* channel) { return channel->closed() && channel->count() == 0; });
}
