// Items a second through the lock-free queues, singly and in batches, beside a deque under a mutex.
#include "zrt/queue.h"

#include <cstdio>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "measure.h"

namespace {

// Measures how many million pointers a second pass through zrt's queues and, for comparison,
// through LockedDeque. RING wraps a queue's C functions in the same push and pop that LockedDeque
// has, so millionsPerSecond can drive either. Its threads run moveAll until their shares have
// moved, which ends only if producers and consumers expect the same total.
constexpr size_t kItems = 3 << 19, kCapacity = 1024, kBatch = 32;

// `push` and `pop` move up to `count` items and return how many.
template <class Queue, auto create, auto destroy, auto tryPush, auto tryPop, auto pushBatch,
          auto popBatch>
struct Ring {
  ~Ring() { destroy(queue); }
  size_t push(ptr* items, size_t count) {
    // A count of one takes the single-item call, whose success converts to 1 and anything else to
    // 0.
    return count > 1 ? pushBatch(queue, items, count).Count : tryPush(queue, *items) == ZQUEUE_OK;
  }
  size_t pop(ptr* items, size_t count) {
    return count > 1 ? popBatch(queue, items, count).Count : tryPop(queue, items) == ZQUEUE_OK;
  }
  Queue* queue = create(kCapacity);
};
// Pastes the function names together: zrtSPSCQueue gives zrtSPSCQueueCreate, zrtSPSCQueueTryPush
// and so on.
#define RING(Queue, Name)                                                                \
  Ring<Queue, Name##Create, Name##Destroy, Name##TryPush, Name##TryPop, Name##PushBatch, \
       Name##PopBatch>

struct LockedDeque {
  size_t push(ptr* items, size_t count) {
    std::lock_guard lock(mutex);
    // Keeps the deque to the rings' capacity: with 1000 items inside, a batch of 32 puts in 24.
    count = std::min(count, kCapacity - deque.size());
    for (size_t i = 0; i < count; i++) deque.push_back(items[i]);
    return count;
  }
  size_t pop(ptr* items, size_t count) {
    std::lock_guard lock(mutex);
    count = std::min(count, deque.size());
    for (size_t i = 0; i < count; i++, deque.pop_front()) items[i] = deque.front();
    return count;
  }
  std::mutex mutex;
  std::deque<ptr> deque;
};

void moveAll(size_t count, size_t batch, auto move) {
  ptr items[kBatch] = {};
  while (count > 0) {
    size_t moved = move(items, std::min(batch, count));
    // Nothing moves when the queue is full or empty, so the thread lets the other side run.
    if (moved == 0) std::this_thread::yield();
    count -= moved;
  }
}

// Without consumers, the one producer pops each item itself.
template <class Queue>
double millionsPerSecond(size_t producers, size_t consumers, size_t batch) {
  Queue queue;
  // Rounds down to equal shares: 7 producers push 224694 each, 1572858 in all. The number of
  // consumers must divide the total too, or items would be left over.
  size_t total = kItems / producers * producers;
  auto push = [&](ptr* items, size_t count) {
    size_t moved = queue.push(items, count);
    // Popping just what was pushed keeps the queue from filling up.
    return consumers ? moved : queue.pop(items, moved);
  };
  auto pop = [&](ptr* items, size_t count) { return queue.pop(items, count); };
  auto run = [&] {
    // The threads join when this vector goes out of scope, so a run lasts until the last item has
    // moved.
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < producers; i++) {
      threads.emplace_back([&] { moveAll(total / producers, batch, push); });
    }
    for (size_t i = 0; i < consumers; i++) {
      threads.emplace_back([&] { moveAll(total / consumers, batch, pop); });
    }
  };
  return total / bench::bestSeconds(run, 3) / 1e6;
}

template <class Queue>
void compare(const char* name, std::initializer_list<std::pair<size_t, size_t>> crews) {
  for (auto [producers, consumers] : crews) {
    std::printf("%s %zu + %zu threads", name, producers, consumers);
    for (size_t batch : {size_t{1}, kBatch}) {
      std::printf("   by %2zu: %6.1f M/s (mutex %6.1f)", batch,
                  millionsPerSecond<Queue>(producers, consumers, batch),
                  millionsPerSecond<LockedDeque>(producers, consumers, batch));
    }
    std::printf("\n");
  }
}

}  // namespace

int main() {
  compare<RING(zspscqueue, zrtSPSCQueue)>("SPSC", {{1, 0}, {1, 1}});
  compare<RING(zmpscqueue, zrtMPSCQueue)>("MPSC", {{1, 0}, {1, 1}, {3, 1}, {7, 1}});
  compare<RING(zmpmcqueue, zrtMPMCQueue)>("MPMC", {{1, 0}, {1, 1}, {2, 2}, {4, 4}});
}
