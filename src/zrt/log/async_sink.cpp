// A queue of heap copies under a mutex. A record is copied before the mutex is taken and freed
// after it is released, so the mutex is held only for moving pointers, and once a record on each
// side.
#include "zrt/log/wrapper.h"

namespace zrt::log {
namespace {

constexpr Call kCreate{kLogErrors, ZLOG_ERROR_ASYNC_CONFIG, "async-create"};
// Shares its operation name with kCreate, so only the code tells a failed thread start from a bad
// configuration.
constexpr Call kStart{kLogErrors, ZLOG_ERROR_ASYNC_THREAD, "async-create"};
constexpr Call kCopy{kLogErrors, ZLOG_ERROR_ASYNC_RECORD, "async-copy"};
constexpr Call kEnqueue{kLogErrors, ZLOG_ERROR_ASYNC_CLOSED, "async-enqueue"};
constexpr Call kFlush{kLogErrors, ZLOG_ERROR_ASYNC_FLUSH, "async-flush"};

// Wrapper reports with these. enqueue borrows the message of .closed but reports it under its own
// operation.
constexpr WrapperErrors kErrors{
    .rejected = {{kLogErrors, ZLOG_ERROR_ASYNC_TARGET, "async-target"},
                 "asynchronous log target rejected a record"},
    .flushFailed = {kFlush, "asynchronous log target flush failed"},
    .shutdownFailed = {{kLogErrors, ZLOG_ERROR_ASYNC_FLUSH, "async-shutdown"},
                       "asynchronous log target shutdown flush failed"},
    .ownFlush = {kFlush, "asynchronous log target cannot flush its own queue"},
    .closed = {{kLogErrors, ZLOG_ERROR_ASYNC_CLOSED, "async-flush"},
               "asynchronous log sink is closed"},
    .abandoned = "asynchronous log sink closed before flush"};

constexpr zlogasyncconfig kDefaults{.Full = ZLOG_ASYNC_DROP_NEWEST,
                                    .Capacity = ZLOG_ASYNC_CAPACITY_DEFAULT,
                                    .RecordLimit = ZLOG_ASYNC_RECORD_LIMIT_DEFAULT,
                                    .ByteLimit = ZLOG_ASYNC_BYTE_LIMIT_DEFAULT};

// Those who wait for room are woken when the queue is half empty, so that one wake-up serves many
// records. Behind a slow target that takes long, and they look for themselves this often.
constexpr uint64 kLookForRoom = 10 * ZRT_TIME_MILLISECOND;

// An Entry in the queue is either a Node, whose size is never 0, or a Barrier, whose size is 0.
// The code below tells them apart by that before it casts.
struct Node : Entry {
  ~Node() { releaseCopy(copy); }

  // Has to stay the last member, because the allocation goes on behind it.
  zlogrecord copy;  // Its fields and texts follow.
};
static_assert(sizeof(Node) == 136, "as zrt/logger.h counts it");

// The casts to uint32 turn negative values into large ones, so one comparison covers both ends.
// The limits carry other code: RecordLimit keeps the subtraction in newNode from wrapping, and
// ByteLimit ensures that any record newNode accepts fits an empty queue. Without that, a blocked
// caller would wait forever and makeRoom could ask an empty queue for its front.
bool isConfig(const zlogasyncconfig& config) {
  return (config.Name.Data || !config.Name.Size) && isThreshold(config.Level) &&
         uint32(config.Full) <= ZLOG_ASYNC_DROP_OLDEST &&
         uint32(config.Shutdown) <= ZLOG_ASYNC_DISCARD && config.Capacity &&
         config.RecordLimit >= sizeof(Node) && config.ByteLimit >= config.RecordLimit;
}

Owned<Node> newNode(const zlogrecord& record, size_t limit) {
  std::optional<size_t> size = copySize(record);
  if (!size) return kCopy.fail(ZERR_RANGE, "asynchronous log record size overflowed");
  // Entry's size is taken from the limit and not added to the record's, as that sum could
  // overflow.
  if (*size > limit - sizeof(Entry)) {
    return kCopy.fail(ZERR_RANGE, "asynchronous log record exceeds the configured byte limit");
  }
  // copySize includes the zlogrecord itself, which Node already holds, so only the rest is added
  // to the allocation.
  Owned<Node> node(new (onHeap(*size - sizeof record)) Node);
  if (!node) return kCopy.wrapAs(ZERR_MEMORY, "failed to copy asynchronous log record");
  // This is the size that counts against ByteLimit, with Entry's own part included.
  node->size = sizeof(Entry) + *size;
  copyRecord(record, &node->copy);
  return node;
}

// Records that were taken off the queue under the mutex, and are freed after it.
struct Unwanted : Entries {
  ~Unwanted() {
    while (Entry* entry = popFront()) destroy(static_cast<Node*>(entry));
  }
};

// Logging threads copy records into the queue through enqueue, and one worker takes them out in
// order in work. A flush puts a Barrier into the same queue, so the worker reaches it only after
// the entries that were queued before it.
class AsyncSink final : public Wrapper {
 public:
  static constexpr Kind kKind = Kind::kAsync;

  explicit AsyncSink(const zlogasyncconfig& config) : Wrapper(kKind, kErrors), config_(config) {}

  zlogasyncstats stats() {
    Lock lock(mutex_);
    zlogasyncstats stats = stats_;
    // Read once, so that Processed and Failed are built from the same number. With 5 written, 2
    // skipped, 1 dropped by the target and 1 rejected, Processed is 9, and 2 failed flushes make
    // Failed 3.
    const uint64 rejected = rejected_;
    stats.Written = written_;
    stats.Skipped = skipped_;
    stats.DroppedTarget = targetDropped_;
    stats.Processed = stats.Written + stats.Skipped + stats.DroppedTarget + rejected;
    stats.ReentrantDrops = reentrant_;
    stats.Failed = rejected + failedFlushes_;
    stats.Flushes = flushes_;
    return stats;
  }

 private:
  zlogresult enqueue(const zlogrecord& record) override {
    Owned<Node> node = newNode(record, config_.RecordLimit);
    if (!node) return ZLOG_RESULT_ERROR;
    // Declared outside the scope of the lock, so that the records pushed out by this one are freed
    // after the mutex is released.
    Unwanted unwanted;
    {
      Lock lock(mutex_);
      if (!makeRoom(node->size, unwanted)) {
        ++stats_.DroppedNewest;
        return ZLOG_RESULT_DROPPED;
      }
      // makeRoom also returns true for a closed sink, which may have been closed while this thread
      // waited. The node then still belongs to this function and is freed on return.
      if (!closed_) {
        ++stats_.Enqueued;
        push(node.release());
        return ZLOG_RESULT_WRITTEN;
      }
    }
    return kEnqueue.fail(ZERR_CLOSED, kErrors.closed.message).as(ZLOG_RESULT_ERROR);
  }

  // Waits for a place whatever config_.Full says, since a flush can't be dropped like a record. A
  // barrier takes one place of Capacity but no bytes, hence the size of 0.
  bool enqueueBarrier(Barrier* barrier) REQUIRES(mutex_) override {
    while (!closed_ && !hasRoom(0)) awaitRoom();
    if (closed_) return false;
    push(barrier);
    return true;
  }

  void close() override {
    // Has to be declared before lock. Destructors run in reverse, so the mutex is released first
    // and the records are freed after it.
    Unwanted unwanted;
    Lock lock(mutex_);
    closed_ = true;
    // Without ZLOG_ASYNC_DISCARD the entries stay, and the worker goes through them before it
    // ends.
    while (config_.Shutdown == ZLOG_ASYNC_DISCARD && !queue_.empty()) {
      if (Entry* entry = pop(); entry->size) {
        unwanted.pushBack(entry);
        ++stats_.Discarded;
      } else {
        // The queue doesn't own a barrier, so it is marked and not freed. The state tells the
        // flush that waits on it that it won't be served.
        static_cast<Barrier*>(entry)->state = Barrier::kAbandoned;
      }
    }
    // The worker, those who wait for room and those who wait for a flush all have to look at the
    // new state, or they could sleep on.
    for (Condition* sleepers : {&work_, &room_, &served_}) sleepers->notifyAll();
  }

  void work() override {
    while (Entry* entry = awaitEntry()) {
      if (entry->size) {
        // The temporary Owned lives until the end of the statement, so the record is freed right
        // after deliver returns.
        deliver(Owned<Node>(static_cast<Node*>(entry))->copy);
      } else {
        serve(static_cast<Barrier*>(entry));
      }
    }
  }

  // Null at the end.
  Entry* awaitEntry() {
    Lock lock(mutex_);
    while (queue_.empty() && !closed_) {
      // Set before every wait, because push clears it when it sends a wake-up.
      workerAsleep_ = true;
      work_.wait(mutex_);
    }
    // A closed sink ends the worker only when the queue is empty, so entries left by close are
    // still handled.
    if (queue_.empty()) return nullptr;
    Entry* entry = pop();
    // Both the places and the bytes have to be down to half. With a Capacity of 8 that is 4
    // entries, and with a Capacity of 1 it is an empty queue.
    bool halfEmpty =
        stats_.Queued <= config_.Capacity / 2 && stats_.QueueBytes <= config_.ByteLimit / 2;
    if (halfEmpty && std::exchange(roomWanted_, false)) room_.notifyAll();
    return entry;
  }

  bool hasRoom(size_t size) const REQUIRES(mutex_) {
    // The subtraction can't wrap, because an entry is pushed only after this test has passed for
    // its size under the same lock.
    return stats_.Queued < config_.Capacity && size <= config_.ByteLimit - stats_.QueueBytes;
  }

  // False if the new record has to be dropped. Otherwise there is room, or the sink is closed.
  bool makeRoom(size_t size, Unwanted& unwanted) REQUIRES(mutex_) {
    while (!closed_ && !hasRoom(size)) {
      if (config_.Full == ZLOG_ASYNC_BLOCK) {
        // The wait releases the mutex and may end without room, so the loop tests closed_ and the
        // room again.
        awaitRoom();
      } else if (config_.Full == ZLOG_ASYNC_DROP_OLDEST && queue_.front()->size) {
        // Several old records may have to go before a large one fits. A barrier at the front is
        // never dropped, so in that case the new record is dropped instead.
        unwanted.pushBack(pop());
        ++stats_.DroppedOldest;
      } else {
        return false;
      }
    }
    return true;
  }

  void awaitRoom() REQUIRES(mutex_) {
    roomWanted_ = true;
    room_.wait(mutex_, zrtDeadlineAfter(kLookForRoom));
  }

  void push(Entry* entry) REQUIRES(mutex_) {
    queue_.pushBack(entry);
    // Queued is raised inside the call, so the peak already includes this entry. The next line
    // does the same with the bytes.
    stats_.PeakQueued = std::max(stats_.PeakQueued, ++stats_.Queued);
    stats_.PeakBytes = std::max(stats_.PeakBytes, stats_.QueueBytes += entry->size);
    if (std::exchange(workerAsleep_, false)) work_.notifyOne();
  }

  // The queue must not be empty. Entries leave only through here, which keeps Queued and
  // QueueBytes true to the queue.
  Entry* pop() REQUIRES(mutex_) {
    Entry* entry = queue_.popFront();
    --stats_.Queued;
    stats_.QueueBytes -= entry->size;
    return entry;
  }

  // Never changes, so enqueue can read RecordLimit before it takes the mutex.
  const zlogasyncconfig config_;
  Condition room_;
  Entries queue_ GUARDED_BY(mutex_);
  zlogasyncstats stats_ GUARDED_BY(mutex_) = {};  // Those that Wrapper doesn't keep.
  // With these a sleeper is woken once, and not by every record until it gets to run.
  bool workerAsleep_ GUARDED_BY(mutex_) = false, roomWanted_ GUARDED_BY(mutex_) = false;
};

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

bool zrtLogAsyncConfigInit(zlogasyncconfig* config) { return initConfig(config, kDefaults); }

zlogsink* zrtLogAsync(zlogsink* target, const zlogasyncconfig* config) {
  if (!config) config = &kDefaults;
  if (!target || !isConfig(*config))
    return kCreate.refuse("invalid asynchronous log sink configuration");
  Owned<AsyncSink> sink = newWrapper<AsyncSink>(target, *config);
  if (!sink) return kCreate.wrapAs(ZERR_MEMORY, "failed to allocate asynchronous log state");
  // Until release the sink belongs to this function, so a failed start destroys it.
  if (!sink->start(target, config->StackSize))
    return kStart.wrapAs(ZERR_IO, "failed to start asynchronous log worker");
  return sink.release();
}

bool zrtLogAddAsync(zlogger* logger, zlogsink* target, const zlogasyncconfig* config) {
  return addSink(logger, zrtLogAsync, target, config);
}

zlogsink* zrtLogAsyncTarget(const zlogsink* sink) {
  AsyncSink* self = sinkAs<AsyncSink>(sink);
  return self ? self->target() : nullptr;
}

bool zrtLogAsyncStats(zlogsink* sink, zlogasyncstats* stats) {
  // A null stats is passed on as a null sink, so one test of self covers both.
  AsyncSink* self = sinkAs<AsyncSink>(stats ? sink : nullptr);
  if (self) *stats = self->stats();
  return self;
}

zerror* zrtLogAsyncLastError(zlogsink* sink) {
  AsyncSink* self = sinkAs<AsyncSink>(sink);
  return self ? self->lastError() : nullptr;
}
