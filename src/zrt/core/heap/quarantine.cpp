// The quarantine starts as one queue. Each time that two threads meet in a queue, the number of
// queues doubles and the limits are shared out among them, until busy threads have one each. A
// queue's lock comes before the registry's.
#include "zrt/core/heap/quarantine.h"

#include "zrt/core/heap/direct.h"
#include "zrt/core/lock.h"

namespace zrt::heap::quarantine {
namespace {

// Poisons a freed block and keeps it in a ring until newer ones push it out, oldest first, to
// direct::release. admit picks the ring by thread number and trims it around the push; finding its
// lock taken leads to split. summarise and clear visit all 32 rings, since a ring may hold blocks
// whatever the current count is.
constexpr size_t kMostBlocks = 256, kMostBytes = 64 << 20, kMostQueues = 32;

struct alignas(128) Queue {
  struct Entry {
    void* block;
    size_t size;
  };

  void push(Entry entry) REQUIRES(mutex) {
    // Only the index wraps: 250 + 10 lands in entry 4. The caller must leave count below
    // kMostBlocks, or this overwrites the oldest entry.
    entries[(oldest + count++) % kMostBlocks] = entry;
    byteCount += entry.size;
  }

  void shrinkTo(size_t mostBlocks, size_t mostBytes) REQUIRES(mutex) {
    for (; count > mostBlocks || byteCount > mostBytes; --count) {
      Entry entry = entries[oldest++ % kMostBlocks];
      byteCount -= entry.size;
      direct::release(entry.block);
    }
  }

  Mutex mutex;
  size_t oldest GUARDED_BY(mutex) = 0;
  size_t count GUARDED_BY(mutex) = 0, byteCount GUARDED_BY(mutex) = 0;
  Entry entries[kMostBlocks] GUARDED_BY(mutex) = {};
};

constinit Queue gQueues[kMostQueues];
constinit std::atomic<size_t> gQueueCount = 1;

size_t threadNumber() {
  static constinit std::atomic<size_t> threads;
  thread_local constinit size_t number = 0;
  return number ? number : number = ++threads;
}

void split(size_t queueCount) {
  size_t doubled = 2 * queueCount;
  // Of the threads that saw the same count, one doubles it. From 1 to 2, each queue is left 128
  // blocks and 32 MiB. The caller must hold no queue's lock, as the loop takes each in turn.
  if (doubled > kMostQueues || !gQueueCount.compare_exchange_strong(queueCount, doubled)) return;
  for (Queue& queue : gQueues) {
    Lock lock(queue.mutex);
    queue.shrinkTo(kMostBlocks / doubled, kMostBytes / doubled);
  }
}

void lock(Queue& queue, size_t queueCount) ACQUIRES(queue.mutex) {
  if (queue.mutex.tryLock()) return;
  split(queueCount);
  queue.mutex.lock();
}

}  // namespace

void admit(void* block, size_t size) {
  if (kSanitized || size > kMostBytes / gQueueCount) return direct::release(block);
  std::memset(block, kFreedFill, size);
  size_t found = gQueueCount;
  Queue& queue = gQueues[threadNumber() % found];
  lock(queue, found);
  size_t queueCount = gQueueCount;
  // Makes room for one: with 32 queues, 7 older blocks stay. Bytes are trimmed after the push, to
  // include the new block.
  queue.shrinkTo(kMostBlocks / queueCount - 1, kMostBytes);
  queue.push({block, size});
  queue.shrinkTo(kMostBlocks, kMostBytes / queueCount);
  queue.mutex.unlock();
}

void summarise(zmemdebugsnapshot* snapshot) {
  snapshot->QuarantineCount = snapshot->QuarantineBytes = 0;
  for (Queue& queue : gQueues) {
    Lock lock(queue.mutex);
    snapshot->QuarantineCount += queue.count;
    snapshot->QuarantineBytes += queue.byteCount;
  }
}

void clear() {
  for (Queue& queue : gQueues) {
    Lock lock(queue.mutex);
    queue.shrinkTo(0, 0);
  }
  gQueueCount = 1;
}

}  // namespace zrt::heap::quarantine
