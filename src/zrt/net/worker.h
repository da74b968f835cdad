// One thread of the engine, with everything that it owns.
//
// Its turn is: embedded posts, commands, due timers, a poll unless completions are at hand, then
// completions. Each step is bounded, so none starves another. If the completions take long, it
// polls again among them, so that whoever comes meanwhile is next. Other threads hand work in
// through the gate, and wake the worker only when it has announced that it goes to sleep.
#pragma once

#include <atomic>

#include "platform/clock.h"
#include "zrt/core/owned.h"
#include "zrt/net/gate.h"
#include "zrt/net/node_cache.h"
#include "zrt/net/port.h"
#include "zrt/net/post_list.h"
#include "zrt/net/timer_heap.h"
#include "zrt/net_engine.h"
#include "zrt/thread.h"

namespace zrt::net {

// What the bounded queue carries. This and a Timer are blocks of the node cache's smallest size.
struct Command {
  PostNode node;
  enum Kind { kRunTask, kAddTimer, kCancelTimer } kind;
  znettaskproc procedure;
  union {
    ptr data;
    Timer* timer;
    uint64 timerId;
  };
  const znettaskownershipv1* policy;  // If the task owns its data.
};

struct EngineRules;

}  // namespace zrt::net

struct znetworker {
 public:
  using Counter = uint64 znetworkerstats::*;

  znetworker(znetengine* engine, uint32 index) : engine(engine), index(index) {}

  // ---- For network objects, which pin the engine while they use these ----

  // Null on other threads.
  static znetworker* current() { return current_; }
  bool isCurrent() const { return current_ == this; }

  // Only on the worker's thread.
  zrt::net::Proactor& proactor() { return port_->proactor; }
  znetbufpool* pool() { return pool_; }
  // Memory to read into, good until the next call. Null with an error.
  uint8* scratch(size_t size) { return scratch_.reserve(size) ? scratch_.data() : nullptr; }

  // From any thread: for how many microseconds it has not come back to look for work. 0 while it
  // waits for some, and when it doesn't run.
  uint64 turnTime(uint64 now = zrtClock()) const;
  // Whether a new client had better go to another worker. Never so for the calling one.
  bool isHeldUp() const { return !isCurrent() && turnTime() > kLongTurn; }
  // Whether it has been held up for much longer than the calling worker has just been.
  bool isStuck() const { return isHeldUp() && turnTime() > 2 * current_->lastTurnTime_; }

  // Tells other threads which procedure the calling worker is about to call. Returns what it told
  // before, to go back to. Does nothing on a thread that is no worker.
  static const void* exchangeCallee(const void* callee) {
    if (!current_) return nullptr;
    const void* outer = current_->callee();
    current_->calleeSince_.store(zrt::platform::coarseMicroseconds(), std::memory_order_relaxed);
    current_->callee_.store(callee, std::memory_order_release);
    return outer;
  }
  const void* callee() const { return callee_.load(std::memory_order_acquire); }
  // For how long, or since turnTime() began. It belongs to the callee that was asked for before it.
  uint64 calleeTime() const;

  // The system's id of the thread, from any other; 0 when it doesn't run.
  uint32 threadId() const { return threadId_; }

  // From any thread: runs the procedure once on the worker, after earlier embedded posts. The node
  // is not posted again until then. False, without an error, only when the engine is stopping.
  bool post(zrt::net::PostNode& node, znettaskproc procedure, ptr data);

  // ---- For the engine ----

  bool start();
  // Ends the thread soon. The gate is sealed and empty.
  void requestStop();
  // Waits for that, and gives up what start() took. False when the work did not come to an end, or
  // when the pool still lends blocks; it is kept for the next start then.
  bool join();

  bool isRunning() const { return running_.load(); }
  znetport* port() { return port_.get(); }
  // For a caller who may leave operations there that the engine knows nothing of.
  znetport* lendPort();

  // Lets the caller in while the engine runs.
  zrt::net::Gate::Pass admit();
  // Both are for a caller who was let in.
  bool push(const zrt::net::Command& command, zrt::Call call);
  uint64 schedule(zrt::net::Timer timer);
  // Only on the worker's thread.
  bool cancelTimer(uint64 id);

  void count(Counter counter) {
    std::atomic_ref(stats_.*counter).fetch_add(1, std::memory_order_relaxed);
  }
  uint64 counted(Counter counter) const {
    return std::atomic_ref(stats_.*counter).load(std::memory_order_relaxed);
  }
  // All but the counters.
  znetworkerstats levels() const;

  ptr allocate(size_t size);
  void free(ptr memory, size_t size) { nodes_.free(memory, size); }

  znetengine* const engine;
  const uint32 index;
  zrt::net::Gate gate;

 private:
  friend zrt::net::EngineRules;

  bool acquire();
  bool release();

  void run();
  size_t runQueued(size_t limit);
  static void execute(znetworker* worker, ptr node);
  bool hasQueued() const;
  void sleep(uint64 timeout);
  int pollParked(uint64 timeout);
  void wake();
  void dispatch();
  void deliver(const znetportevent& event);
  void drain();
  void settleOrStall();

  // Returns how long the worker may sleep.
  uint64 fireTimers();
  // False when there was none.
  bool finishTimersUpTo(zdeadline limit, znetresult result);
  void finishTimer(zrt::net::Timer* timer, znetresult result);
  bool placeTimer(zrt::net::Timer* timer);
  uint64 nextTimerId();

  // Longer than a turn takes with nothing but short callbacks in it.
  static constexpr uint64 kLongTurn = 5000;

  static inline thread_local constinit znetworker* current_ = nullptr;

  zthread* thread_ = nullptr;
  zrt::Owned<znetport> port_;
  znetbufpool* pool_ = nullptr;
  zrt::Vector<uint8> scratch_;
  zrt::net::TimerHeap timers_;
  zdeadline earliestAllowed_ = 0;  // For new timers, while others fire.
  bool refusesPosts_ = false;      // Even its own, at the end of the drain.
  bool stalled_ = false;

  std::atomic<bool> running_ = false, stopping_ = false, sleeping_ = false;
  std::atomic<uint32> threadId_ = 0;
  std::atomic<uint64> turnBegan_ = 0;  // 0 while it polls or doesn't run.
  uint64 lastTurnTime_ = 0;
  std::atomic<const void*> callee_ = nullptr;
  std::atomic<uint64> calleeSince_ = 0;
  std::atomic<bool> parked_ = false;  // Touches no work until it has been through a mutation scope.
  std::atomic<bool> portLent_ = false;
  zrt::net::PostList posts_, commands_;
  std::atomic<size_t> activeTimers_ = 0;  // Those on their way to the heap included.
  zrt::net::NodeCache nodes_;
  std::atomic<int> lastWaitCode_ = 0;
  mutable znetworkerstats stats_ = {};
};
