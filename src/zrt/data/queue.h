// How items move through the lock-free rings. These functions trust the record.
//
// Tail counts pushes and Head pops. Both wrap at 2^32, and only their differences are used, which
// is exact because no ring has more than 2^30 places.
//
// With one producer and one consumer the cursors themselves publish the items. With many producers
// a cursor only hands out positions, and each slot's Sequence says whose turn it is: p when it is
// free for the push of position p, p + 1 when that item is there, and p + Capacity, the next lap's
// position, once it has been popped.
#pragma once

#include <algorithm>
#include <concepts>
#include <utility>

#include "platform/thread.h"
#include "zrt/core/error.h"
#include "zrt/queue.h"

namespace zrt::data::ring {

inline uint32 load(const zatomic32& word) { return __atomic_load_n(&word.Value, __ATOMIC_ACQUIRE); }
inline void store(zatomic32& word, uint32 value) {
  __atomic_store_n(&word.Value, value, __ATOMIC_RELEASE);
}

inline bool claim(zqueuecursor32& cursor, uint32 position, uint32 count) {
  return __atomic_compare_exchange_n(&cursor.Position.Value, &position, position + count, false,
                                     __ATOMIC_SEQ_CST, __ATOMIC_RELAXED);
}

// Head is read first, so that a bystander never sees it ahead of Tail.
inline uint32 used(const auto* queue) {
  uint32 head = load(queue->Head.Position);
  return load(queue->Tail.Position) - head;
}

inline zqueuebatchresult failState() { return {fail(ZERR_STATE).as(ZQUEUE_ERROR)}; }

// Below, `count` is at least 1, and `accept(n)` may still refuse before n items move. A pop reads
// Closed first: it then sees every item that was pushed before the close.

zqueuebatchresult push(zspscqueue* queue, const ptr* items, size_t count, auto accept) {
  if (load(queue->Closed)) return {ZQUEUE_CLOSED};
  uint32 tail = load(queue->Tail.Position), taken = tail - load(queue->Head.Position);
  if (taken > queue->Capacity) return failState();
  count = std::min(count, queue->Capacity - taken);
  if (count == 0) return {ZQUEUE_FULL};
  if (!accept(count)) return {ZQUEUE_ERROR};
  for (size_t i = 0; i < count; i++) queue->Items[(tail + i) & queue->Mask] = items[i];
  store(queue->Tail.Position, tail + count);
  return {ZQUEUE_OK, count};
}

zqueuebatchresult pop(zspscqueue* queue, ptr* items, size_t count, auto accept) {
  bool closed = load(queue->Closed);
  uint32 head = load(queue->Head.Position), ready = load(queue->Tail.Position) - head;
  if (ready > queue->Capacity) return failState();
  count = std::min<size_t>(count, ready);
  if (count == 0) return {closed ? ZQUEUE_CLOSED : ZQUEUE_EMPTY};
  if (!accept(count)) return {ZQUEUE_ERROR};
  for (size_t i = 0; i < count; i++) {
    items[i] = std::exchange(queue->Items[(head + i) & queue->Mask], nullptr);
  }
  store(queue->Head.Position, head + count);
  return {ZQUEUE_OK, count};
}

template <class Queue>
concept Sequenced = std::same_as<Queue, zmpscqueue> || std::same_as<Queue, zmpmcqueue>;

// The slots from a position on whose turn has come.
struct Run {
  uint32 length;
  bool stale;  // There is none because another thread has used that position already.
};

// `phase` is 0 for free slots and 1 for filled ones.
Run findRun(const Sequenced auto* queue, uint32 position, uint32 phase, size_t limit) {
  uint32 length = 0;
  for (; length < limit; length++, position++) {
    int32 lead = load(queue->Slots[position & queue->Mask].Sequence) - (position + phase);
    if (lead != 0) return {length, length == 0 && lead > 0};
  }
  return {length, false};
}

zqueuebatchresult push(Sequenced auto* queue, const ptr* items, size_t count, auto accept) {
  for (;; platform::pauseProcessor()) {
    if (load(queue->Closed)) return {ZQUEUE_CLOSED};
    uint32 tail = load(queue->Tail.Position);
    Run run = findRun(queue, tail, 0, count);
    if (run.stale) continue;
    if (run.length == 0) return {ZQUEUE_FULL};
    if (!accept(run.length)) return {ZQUEUE_ERROR};
    if (!claim(queue->Tail, tail, run.length)) continue;
    for (uint32 i = 0; i < run.length; i++, tail++) {
      zqueueslot& slot = queue->Slots[tail & queue->Mask];
      slot.Item = items[i];
      store(slot.Sequence, tail + 1);
    }
    return {ZQUEUE_OK, run.length};
  }
}

template <Sequenced Queue>
zqueuebatchresult pop(Queue* queue, ptr* items, size_t count, auto accept) {
  constexpr bool kAlone = std::same_as<Queue, zmpscqueue>;
  for (;; platform::pauseProcessor()) {
    bool closed = load(queue->Closed);
    uint32 head = load(queue->Head.Position);
    Run run = findRun(queue, head, 1, count);
    if (run.stale && kAlone) return failState();
    if (run.stale) continue;
    if (run.length == 0) {
      // A producer that has claimed a position and not filled it yet keeps the queue from ending.
      return {closed && head == load(queue->Tail.Position) ? ZQUEUE_CLOSED : ZQUEUE_EMPTY};
    }
    if (!accept(run.length)) return {ZQUEUE_ERROR};
    if (!kAlone && !claim(queue->Head, head, run.length)) continue;
    for (uint32 i = 0; i < run.length; i++, head++) {
      zqueueslot& slot = queue->Slots[head & queue->Mask];
      items[i] = std::exchange(slot.Item, nullptr);
      store(slot.Sequence, head + queue->Capacity);
    }
    if (kAlone) store(queue->Head.Position, head);
    return {ZQUEUE_OK, run.length};
  }
}

zqueueresult tryPush(auto* queue, ptr item) {
  return push(queue, &item, 1, [](size_t) { return true; }).Result;
}

zqueueresult tryPop(auto* queue, ptr* item) {
  zqueueresult result = pop(queue, item, 1, [](size_t) { return true; }).Result;
  if (result == ZQUEUE_EMPTY || result == ZQUEUE_CLOSED) *item = nullptr;
  return result;
}

}  // namespace zrt::data::ring
