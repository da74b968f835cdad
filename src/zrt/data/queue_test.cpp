#include "zrt/queue.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "testing/memory_testing.h"

namespace zrt::data {
namespace {

#define DEFINE_KIND(Kind, Name, producers, consumers)                       \
  struct Kind {                                                             \
    static constexpr size_t kProducers = producers, kConsumers = consumers; \
    static constexpr auto create = Name##Create;                            \
    static constexpr auto destroy = Name##Destroy, close = Name##Close;     \
    static constexpr auto tryPush = Name##TryPush;                          \
    static constexpr auto tryPop = Name##TryPop;                            \
    static constexpr auto pushBatch = Name##PushBatch;                      \
    static constexpr auto popBatch = Name##PopBatch;                        \
    static constexpr auto count = Name##Count;                              \
    static constexpr auto isDrained = Name##IsDrained;                      \
    static constexpr auto drain = Name##Drain;                              \
    static constexpr auto reset = Name##Reset;                              \
  }
DEFINE_KIND(Spsc, zrtSPSCQueue, 1, 1);
DEFINE_KIND(Mpsc, zrtMPSCQueue, 3, 1);
DEFINE_KIND(Mpmc, zrtMPMCQueue, 3, 3);

template <class Kind>
struct Queue : testing::Test {
  static constexpr size_t kCapacity = 256;

  // The cursors start just below their wrap.
  Queue() {
    uint32 start = -uint32{2 * kCapacity};
    queue->Head.Position = queue->Tail.Position = {start};
    if constexpr (Kind::kProducers > 1) {
      for (uint32 i = 0; i < kCapacity; i++) queue->Slots[i].Sequence.Value = start + i;
    }
  }
  ~Queue() { Kind::destroy(queue); }

  // A count of 1 goes through the single operations.
  zqueuebatchresult push(size_t first, size_t count) {
    std::vector<ptr> items;
    for (size_t i = 0; i < count; i++) items.push_back(reinterpret_cast<ptr>(first + i));
    return count == 1 ? single(Kind::tryPush(queue, items[0]))
                      : Kind::pushBatch(queue, items.data(), count);
  }
  zqueuebatchresult pop(size_t* numbers, size_t count) {
    auto* items = reinterpret_cast<ptr*>(numbers);
    return count == 1 ? single(Kind::tryPop(queue, items)) : Kind::popBatch(queue, items, count);
  }
  static zqueuebatchresult single(zqueueresult result) { return {result, result == ZQUEUE_OK}; }

  test::ExpectNoLeaks noLeaks;
  decltype(Kind::create(0)) queue = Kind::create(kCapacity - 1);
};

using Kinds = testing::Types<Spsc, Mpsc, Mpmc>;
TYPED_TEST_SUITE(Queue, Kinds);

TYPED_TEST(Queue, MovesAsManyItemsAsFitInOrder) {
  std::mt19937 random(1);
  size_t pushed = 0, popped = 0, items[300];
  for (size_t round = test::rounds(5'000, 1'000'000); round-- > 0;) {
    size_t count = random() % 2 ? 1 : 1 + random() % 300, held = pushed - popped;
    ASSERT_EQ(TypeParam::count(this->queue), held);
    if (random() % 2) {
      auto [result, moved] = this->push(pushed, count);
      ASSERT_EQ(moved, std::min(count, this->kCapacity - held));
      ASSERT_EQ(result, moved ? ZQUEUE_OK : ZQUEUE_FULL);
      pushed += moved;
    } else {
      auto [result, moved] = this->pop(items, count);
      ASSERT_EQ(moved, std::min(count, held));
      ASSERT_EQ(result, moved ? ZQUEUE_OK : ZQUEUE_EMPTY);
      for (size_t i = 0; i < moved; i++) ASSERT_EQ(items[i], popped++);
    }
  }
}

TYPED_TEST(Queue, YieldsItsItemsAfterTheCloseAndReopensWhenEmpty) {
  using Kind = TypeParam;
  auto* queue = this->queue;
  this->push(0, 3);
  Kind::close(queue);
  EXPECT_EQ(Kind::tryPush(queue, nullptr), ZQUEUE_CLOSED);
  EXPECT_FAILS(Kind::reset(queue), ZERR_AGAIN);
  EXPECT_FAILS(Kind::tryPop(queue, &queue->Allocation) != ZQUEUE_ERROR, ZERR_ARGUMENT);
  EXPECT_FAILS(Kind::popBatch(queue, static_cast<ptr*>(queue->Allocation), 2).Count, ZERR_ARGUMENT);
  EXPECT_TRUE(!Kind::isDrained(queue) && Kind::drain(queue, nullptr, nullptr) == 3);
  ptr item = this;
  EXPECT_TRUE(Kind::tryPop(queue, &item) == ZQUEUE_CLOSED && !item && Kind::isDrained(queue));
  EXPECT_TRUE(Kind::reset(queue) && this->push(0, 1000).Count == this->kCapacity);
}

TYPED_TEST(Queue, ThreadsGetEveryItemOnceAndEachProducersInOrder) {
  const size_t each = test::rounds(30'000, 3'000'000);
  std::vector<std::atomic<uint8>> seen(TypeParam::kProducers * each);
  auto produce = [&](size_t next, size_t end) {
    while (next < end) {
      size_t moved = this->push(next, std::min(end - next, 1 + next % 3)).Count;
      if (moved == 0) std::this_thread::yield();
      next += moved;
    }
  };
  auto consume = [&] {
    size_t items[4], lowest[TypeParam::kProducers] = {};
    for (size_t turn = 0;; turn++) {
      auto [result, moved] = this->pop(items, 1 + turn % 4);
      if (result == ZQUEUE_EMPTY) std::this_thread::yield();
      if (result == ZQUEUE_CLOSED || result == ZQUEUE_ERROR) return;
      for (size_t item : std::span(items, moved)) {
        EXPECT_GE(item, std::exchange(lowest[item / each], item + 1));
        seen[item].fetch_add(1, std::memory_order_relaxed);
      }
    }
  };
  std::vector<std::jthread> producers, consumers;
  for (size_t i = 0; i < TypeParam::kConsumers; i++) consumers.emplace_back(consume);
  for (size_t i = 0; i < seen.size(); i += each) producers.emplace_back(produce, i, i + each);
  producers.clear();
  TypeParam::close(this->queue);
  consumers.clear();
  EXPECT_TRUE(std::all_of(seen.begin(), seen.end(), [](auto& count) { return count == 1; }));
}

TEST(QueueCapacity, IsAPowerOfTwo) {
  EXPECT_EQ(zrtQueueCapacity(3), 4u);
  EXPECT_EQ(zrtQueueCapacity(1 << 30), 1u << 30);
  EXPECT_FAILS(zrtQueueCapacity(0), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtQueueCapacity((1 << 30) + 1), ZERR_RANGE);

  zmpscqueue queue;
  EXPECT_TRUE(zrtMPSCQueueInit(&queue, 1) && queue.Capacity == 2);
  zrtMPSCQueueUnit(&queue);
  zqueueslot slots[4];
  EXPECT_TRUE(zrtMPSCQueueInitBuffer(&queue, slots, 4) && !queue.Allocation);
  for (size_t capacity : {1, 3}) {
    EXPECT_FAILS(zrtMPSCQueueInitBuffer(&queue, slots, capacity), ZERR_ARGUMENT);
  }
  EXPECT_FAILS(zrtMPSCQueueTryPush(&queue, nullptr) != ZQUEUE_ERROR, ZERR_STATE);
}

}  // namespace
}  // namespace zrt::data
