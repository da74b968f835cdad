// The checks and the life cycle of the three queues, written once.
#include "zrt/data/queue.h"

#include <bit>

#include "zrt/core/record.h"

namespace zrt::data {
namespace {

auto& ringOf(auto* queue) {
  if constexpr (requires { queue->Items; }) {
    return queue->Items;
  } else {
    return queue->Slots;
  }
}

// With a single slot, "filled in this lap" and "free for the next" would be the same Sequence.
template <class Queue>
constexpr size_t kMinCapacity = ring::Sequenced<Queue> ? 2 : 1;

bool isArrayOutside(const auto* queue, const void* array, size_t size) {
  return zrtMemRangeValid(array, size) && isAligned(array, alignof(ptr)) &&
         !zrtMemRangesOverlap(array, size, queue, sizeof *queue);
}

template <class Queue>
bool isRing(const Queue* queue, const auto* places, size_t capacity) {
  return isPowerOfTwo(capacity) && capacity >= kMinCapacity<Queue> &&
         capacity <= ZRT_QUEUE_MAX_CAPACITY &&
         isArrayOutside(queue, places, capacity * sizeof *places);
}

inline bool check(const auto* queue) {
  if (!queue) return fail(ZERR_ARGUMENT);
  return (isRing(queue, ringOf(queue), queue->Capacity) && queue->Mask == queue->Capacity - 1 &&
          (!queue->Allocation || queue->Allocation == ringOf(queue))) ||
         fail(ZERR_STATE);
}

inline bool checkItems(const auto* queue, const ptr* items, size_t count) {
  size_t size = count * sizeof(ptr), ringSize = queue->Capacity * sizeof *ringOf(queue);
  return (isArrayOutside(queue, items, size) &&
          !zrtMemRangesOverlap(items, size, ringOf(queue), ringSize)) ||
         fail(ZERR_ARGUMENT);
}

template <class Queue>
void reopen(Queue* queue) {
  for (uint32 i = 0; i < queue->Capacity; i++) {
    ringOf(queue)[i] = {};
    if constexpr (ring::Sequenced<Queue>) queue->Slots[i].Sequence.Value = i;
  }
  ring::store(queue->Head.Position, 0);
  ring::store(queue->Tail.Position, 0);
  ring::store(queue->Closed, 0);
}

bool initBuffer(auto* queue, auto* places, size_t capacity) {
  if (queue) *queue = {};
  if (!queue || !isRing(queue, places, capacity)) return fail(ZERR_ARGUMENT);
  *queue = {places, nullptr, capacity, capacity - 1};
  reopen(queue);
  return true;
}

template <class Queue>
bool init(Queue* queue, size_t capacity) {
  if (!queue) return fail(ZERR_ARGUMENT);
  *queue = {};
  if (!(capacity = zrtQueueCapacity(capacity))) return false;
  capacity = std::max(capacity, kMinCapacity<Queue>);
  using Place = std::remove_reference_t<decltype(*ringOf(queue))>;
  auto* places = static_cast<Place*>(zrtMalloc(capacity * sizeof(Place)));
  if (!places) return false;
  *queue = {places, places, capacity, capacity - 1};
  reopen(queue);
  return true;
}

void unit(auto* queue) {
  if (!queue) return;
  zrtFree(queue->Allocation);
  *queue = {};
}

void destroyQueue(auto* queue) {
  unit(queue);
  zrtFree(queue);
}

zqueueresult tryPush(auto* queue, ptr item) {
  return check(queue) ? ring::tryPush(queue, item) : ZQUEUE_ERROR;
}

zqueueresult tryPop(auto* queue, ptr* item) {
  if (!item) return fail(ZERR_ARGUMENT).as(ZQUEUE_ERROR);
  return check(queue) && checkItems(queue, item, 1) ? ring::tryPop(queue, item) : ZQUEUE_ERROR;
}

// Pushes from a const array and pops into any other.
template <class Item>
zqueuebatchresult moveBatch(auto* queue, Item* items, size_t count) {
  if (!check(queue)) return {ZQUEUE_ERROR};
  if (count == 0) return {ZQUEUE_OK};
  if (!items) return {fail(ZERR_ARGUMENT).as(ZQUEUE_ERROR)};
  auto accept = [&](size_t moved) { return checkItems(queue, items, moved); };
  if constexpr (std::is_const_v<Item>) {
    return ring::push(queue, items, count, accept);
  } else {
    return ring::pop(queue, items, count, accept);
  }
}

size_t count(const auto* queue) {
  return check(queue) ? std::min<size_t>(ring::used(queue), queue->Capacity) : 0;
}

void closeQueue(auto* queue) {
  if (check(queue)) ring::store(queue->Closed, 1);
}

bool isClosed(const auto* queue) { return check(queue) && ring::load(queue->Closed); }
bool isDrained(const auto* queue) { return isClosed(queue) && ring::used(queue) == 0; }

size_t drain(auto* queue, zqueuedrainfn procedure, ptr context) {
  size_t drained = 0;
  for (ptr item; tryPop(queue, &item) == ZQUEUE_OK; drained++) {
    if (procedure) procedure(item, context);
  }
  return drained;
}

template <class Queue>
bool reset(Queue* queue) {
  if (!check(queue)) return false;
  uint32 used = ring::used(queue);
  if (!ring::Sequenced<Queue> && used > queue->Capacity) return fail(ZERR_STATE);
  if (used != 0) return fail(ZERR_AGAIN);
  reopen(queue);
  return true;
}

}  // namespace
}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

size_t zrtQueueCapacity(size_t minimum) {
  if (minimum == 0) return fail(ZERR_ARGUMENT).as(0);
  if (minimum > ZRT_QUEUE_MAX_CAPACITY) return failSizeOverflow().as(0);
  return std::bit_ceil(minimum);
}

// clang-format off
#define DEFINE_QUEUE(Name, Queue, Place)                                                          \
  bool Name##Init(Queue* queue, size_t capacity) { return init(queue, capacity); }                \
  bool Name##InitBuffer(Queue* queue, Place* places, size_t capacity) {                           \
    return initBuffer(queue, places, capacity);                                                   \
  }                                                                                               \
  Queue* Name##Create(size_t capacity) { return createRecord(Name##Init)(capacity); }             \
  void Name##Unit(Queue* queue) { unit(queue); }                                                  \
  void Name##Destroy(Queue* queue) { destroyQueue(queue); }                                       \
  zqueueresult Name##TryPush(Queue* queue, ptr item) { return tryPush(queue, item); }             \
  zqueueresult Name##TryPop(Queue* queue, ptr* item) { return tryPop(queue, item); }              \
  zqueuebatchresult Name##PushBatch(Queue* queue, const ptr* items, size_t count) {               \
    return moveBatch(queue, items, count);                                                        \
  }                                                                                               \
  zqueuebatchresult Name##PopBatch(Queue* queue, ptr* items, size_t capacity) {                   \
    return moveBatch(queue, items, capacity);                                                     \
  }                                                                                               \
  size_t Name##Count(const Queue* queue) { return count(queue); }                                 \
  void Name##Close(Queue* queue) { closeQueue(queue); }                                           \
  bool Name##IsClosed(const Queue* queue) { return isClosed(queue); }                             \
  bool Name##IsDrained(const Queue* queue) { return isDrained(queue); }                           \
  size_t Name##Drain(Queue* queue, zqueuedrainfn procedure, ptr context) {                        \
    return drain(queue, procedure, context);                                                      \
  }                                                                                               \
  bool Name##Reset(Queue* queue) { return reset(queue); }
// clang-format on

DEFINE_QUEUE(zrtSPSCQueue, zspscqueue, ptr)
DEFINE_QUEUE(zrtMPSCQueue, zmpscqueue, zqueueslot)
DEFINE_QUEUE(zrtMPMCQueue, zmpmcqueue, zqueueslot)
