// A ring of slots that many threads fill and the worker empties, without a lock.
//
// Every accepted record has a position, counted from 0, which gives its slot and its lap. A slot's
// turn is twice the lap while it is free and one more while it is filled. A writer claims the next
// position if that slot's turn has come, copies the record and advances the turn; the worker
// delivers the record and advances the turn again. The mutex serves only flushing and closing.
#include <bit>

#include "platform/thread.h"
#include "zrt/log/wrapper.h"

namespace zrt::log {
namespace {

constexpr Call kCreate{kLogErrors, ZLOG_ERROR_RING_CONFIG, "ring-create"};
constexpr Call kFlush{kLogErrors, ZLOG_ERROR_RING_FLUSH, "ring-flush"};

constexpr WrapperErrors kErrors{
    .rejected = {{kLogErrors, ZLOG_ERROR_RING_TARGET, "ring-target"},
                 "ring log target rejected a record"},
    .flushFailed = {kFlush, "ring log target flush failed"},
    .shutdownFailed = {{kLogErrors, ZLOG_ERROR_RING_FLUSH, "ring-shutdown"},
                       "ring log target shutdown flush failed"},
    .ownFlush = {kFlush, "ring log target cannot flush its own queue"},
    .closed = {{kLogErrors, ZLOG_ERROR_RING_CLOSED, "ring-flush"}, "ring log sink is closed"}};

constexpr zlogringconfig kDefaults{.Capacity = ZLOG_RING_CAPACITY_DEFAULT,
                                   .RecordLimit = ZLOG_RING_RECORD_LIMIT_DEFAULT,
                                   .Batch = ZLOG_RING_BATCH_DEFAULT,
                                   .IdleWait = ZLOG_RING_IDLE_WAIT_DEFAULT};

constexpr size_t kMaxCapacity = 1 << 30;

struct Slot {
  std::atomic<uint64> turn;
  size_t size;
  zlogrecord copy;  // Its fields and texts follow.
};

bool isConfig(const zlogringconfig& config) {
  return (config.Name.Data || !config.Name.Size) && isThreshold(config.Level) &&
         config.Capacity >= 1 && config.Capacity <= kMaxCapacity &&
         config.RecordLimit >= sizeof(zlogrecord) && config.Batch >= 1 &&
         config.Batch <= ZLOG_RING_BATCH_MAX;
}

void raise(std::atomic<size_t>& peak, size_t value) {
  for (size_t seen = peak; seen < value && !peak.compare_exchange_weak(seen, value);) {
  }
}

class RingSink final : public Wrapper {
 public:
  static constexpr Kind kKind = Kind::kRing;

  explicit RingSink(const zlogringconfig& config)
      : Wrapper(kKind, kErrors), config_(config), lapBits_(std::bit_width(config.Capacity - 1)) {}

  [[nodiscard]] bool allocateSlots() {
    size_t total;
    if (!addSizes(config_.RecordLimit, offsetof(Slot, copy) + alignof(Slot) - 1, &stride_))
      return false;
    stride_ -= stride_ % alignof(Slot);
    if (!multiplySizes(stride_, slotCount(), &total)) return false;
    slots_.reset(static_cast<char*>(zrtCalloc(1, total)));
    return slots_ != nullptr;
  }

  zlogringstats stats() const {
    const uint64 head = head_, tail = tail_;
    return {.Enqueued = tail,
            .Processed = head,
            .Written = written_,
            .Skipped = skipped_,
            .TargetDropped = targetDropped_,
            .Dropped = dropped_,
            .Oversized = oversized_,
            .ReentrantDrops = reentrant_,
            .Failed = rejected_ + failedFlushes_,
            .Flushes = flushes_,
            .Queued = tail - head,
            .QueueBytes = bytes_,
            .PeakQueued = peakQueued_,
            .PeakBytes = peakBytes_};
  }

 private:
  size_t slotCount() const { return size_t{1} << lapBits_; }
  uint64 freeTurn(uint64 position) const { return (position >> lapBits_) * 2; }
  Slot& slotAt(uint64 position) const {
    return *reinterpret_cast<Slot*>(slots_.get() + (position & (slotCount() - 1)) * stride_);
  }

  zlogresult enqueue(const zlogrecord& record) override {
    if (closed_) return ZLOG_RESULT_DROPPED;
    std::optional<size_t> size = copySize(record);
    bool fits = size && *size <= config_.RecordLimit;
    std::optional<uint64> position = fits ? claim() : std::nullopt;
    if (!position) {
      ++(fits ? dropped_ : oversized_);
      return ZLOG_RESULT_DROPPED;
    }
    Slot& slot = slotAt(*position);
    copyRecord(record, &slot.copy);
    slot.size = *size;
    raise(peakQueued_, *position + 1 - head_);
    raise(peakBytes_, bytes_ += *size);
    slot.turn.store(freeTurn(*position) + 1, std::memory_order_release);
    return ZLOG_RESULT_WRITTEN;
  }

  // Nothing when the ring is full.
  std::optional<uint64> claim() {
    for (uint64 position = tail_;;) {
      uint64 turn = slotAt(position).turn;
      if (turn < freeTurn(position)) return std::nullopt;
      // If the turn is ahead, so is the tail, and this only reads it again.
      if (tail_.compare_exchange_weak(position, position + 1)) return position;
    }
  }

  bool enqueueBarrier(Barrier* barrier) REQUIRES(mutex_) override {
    if (closed_) return false;
    barriers_.pushBack(barrier);
    work_.notifyOne();
    return true;
  }

  void close() override {
    Lock lock(mutex_);
    closed_ = true;
    work_.notifyOne();
  }

  void work() override {
    for (bool idle = false, last = false; !last;) {
      Entries due;
      {
        Lock lock(mutex_);
        if (idle && barriers_.empty() && !closed_) rest();
        due.splice(barriers_);
        last = closed_;
      }
      if (last) awaitWriters();
      if (last || !due.empty()) deliverAll();
      while (Entry* barrier = due.popFront()) serve(static_cast<Barrier*>(barrier));

      size_t count = 0;
      while (count < config_.Batch && deliverNext()) ++count;
      idle = count == 0;
    }
  }

  // A flush or the closing cuts the sleep short, but a record doesn't.
  void rest() REQUIRES(mutex_) {
    if (uint64 wait = config_.IdleWait) {
      uint64 rounding = (ZRT_TIME_MILLISECOND - wait % ZRT_TIME_MILLISECOND) % ZRT_TIME_MILLISECOND;
      work_.wait(mutex_, zrtDeadlineAfter(std::max(wait, wait + rounding)));
    } else {
      Unlock unlocked(mutex_);
      platform::yieldThread();
    }
  }

  // Up to the last position claimed, so it may have to wait for a writer who is still copying.
  void deliverAll() {
    for (uint64 end = tail_; head_ < end;) {
      if (!deliverNext()) platform::yieldThread();
    }
  }

  bool deliverNext() {
    const uint64 position = head_;
    Slot& slot = slotAt(position);
    if (slot.turn != freeTurn(position) + 1) return false;
    deliver(slot.copy);
    releaseCopy(slot.copy);
    bytes_ -= slot.size;
    head_.store(position + 1, std::memory_order_release);
    slot.turn.store(freeTurn(position) + 2, std::memory_order_release);
    return true;
  }

  const zlogringconfig config_;
  const int lapBits_;
  size_t stride_ = 0;
  Owned<char> slots_;
  Entries barriers_ GUARDED_BY(mutex_);
  std::atomic<uint64> head_ = 0, tail_ = 0;  // The next positions to deliver and to claim.
  std::atomic<uint64> dropped_ = 0, oversized_ = 0;
  std::atomic<size_t> bytes_ = 0, peakQueued_ = 0, peakBytes_ = 0;
};

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

bool zrtLogRingConfigInit(zlogringconfig* config) { return initConfig(config, kDefaults); }

zlogsink* zrtLogRing(zlogsink* target, const zlogringconfig* config) {
  if (!config) config = &kDefaults;
  if (!target || !isConfig(*config)) return kCreate.refuse("invalid ring log sink configuration");
  Owned<RingSink> sink = newWrapper<RingSink>(target, *config);
  return sink && sink->allocateSlots() && sink->start(target, config->StackSize) ? sink.release()
                                                                                 : nullptr;
}

bool zrtLogAddRing(zlogger* logger, zlogsink* target, const zlogringconfig* config) {
  return addSink(logger, zrtLogRing, target, config);
}

zlogsink* zrtLogRingTarget(const zlogsink* sink) {
  RingSink* self = sinkAs<RingSink>(sink);
  return self ? self->target() : nullptr;
}

bool zrtLogRingStats(zlogsink* sink, zlogringstats* stats) {
  RingSink* self = sinkAs<RingSink>(stats ? sink : nullptr);
  if (self) *stats = self->stats();
  return self;
}

zerror* zrtLogRingLastError(zlogsink* sink) {
  RingSink* self = sinkAs<RingSink>(sink);
  return self ? self->lastError() : nullptr;
}
