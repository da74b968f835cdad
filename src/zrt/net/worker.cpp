/*
 * Runs the loop of one worker thread and takes in work from other threads. post() and push() put
 * nodes on two queues and wake the thread if it sleeps; run() works through the queues, fires
 * timers, polls and delivers completions until a stop is asked for, then drains. What acquire()
 * takes before the thread begins, release() gives back after it has ended, so join() must follow
 * requestStop() before the next start().
 */
#include "zrt/net/worker.h"

#include <bit>

#include "platform/thread.h"
#include "zrt/net/engine.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr size_t kTasksPerTurn = 256;
// After so many microseconds a turn polls again, whatever is left to do.
constexpr uint64 kPollInterval = 50'000;
// After so many rounds of posts that post again, a stopping worker stops accepting them.
constexpr size_t kDrainRounds = 1024;

}  // namespace

// ---- Starting and stopping ----

bool znetworker::start() {
  // A worker can be started again after join(); with the old flag its loop would end at once.
  stopping_ = portLent_ = false;
  refusesPosts_ = stalled_ = false;
  if (acquire()) return true;
  running_ = false;
  IsolateError isolated;
  release();
  return false;
}

bool znetworker::acquire() {
  const znetengineconfig& config = engine->config;
  nodes_.reset(config.NodeCacheBytes);
  if (!pool_) pool_ = zrtNetBufPoolCreate(&engine->poolConfig);
  if (!pool_ || !timers_.open()) return false;
  port_ = znetport::create({config.Backend, 0, config.PortPostLimit, config.PortWatchLimit,
                            config.PortOperationLimit, config.PortOperationCache},
                           config.EventBatch);
  if (!port_) return false;
  // Let go by the creating thread, because run() claims it on the worker's.
  port_->proactor.release();

  auto body = [](ptr self) {
    static_cast<znetworker*>(self)->run();
    return 0;
  };
  // Set before the thread exists, because run() clears it at its end. Set afterwards, it could
  // stay true for a thread that is already gone.
  running_ = true;
  thread_ = zrtThreadCreate(body, this, config.ThreadStack);
  return thread_ != nullptr;
}

void znetworker::requestStop() {
  // Stored before wake() reads `sleeping_`, while sleep() sets that before it reads `stopping_`.
  // So the thread sees the stop or is woken.
  stopping_ = true;
  wake();
}

bool znetworker::join() {
  if (thread_) {
    if (zrtThreadWait(thread_) != ZWAIT_OK) return false;
    zrtThreadDestroy(std::exchange(thread_, nullptr));
  }
  bool released = release();
  if (!std::exchange(stalled_, false)) return released;
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_ENGINE_STOP, "stop-worker",
                         "network worker shutdown tasks did not converge");
}

bool znetworker::release() {
  port_.reset();
  timers_ = {};
  scratch_ = {};
  nodes_.reset(0);
  if (!zrtNetBufPoolDestroy(pool_)) return false;
  pool_ = nullptr;
  return true;
}

znetport* znetworker::lendPort() {
  if (!portLent_) {
    MutationScope scope;
    portLent_ = true;
  }
  return port();
}

// ---- Handing work in ----

Gate::Pass znetworker::admit() { return Gate::Pass(gate, engine->takesWork()); }

bool znetworker::post(PostNode& node, znettaskproc procedure, ptr data) {
  // The worker needs no pass, so it can still post while it drains. Others keep theirs until
  // wake() is done, and since the gate must be empty before a stop, the port is still there.
  Gate::Pass pass(gate, !isCurrent());
  if (isCurrent() ? refusesPosts_ : !pass) return false;
  node = {nullptr, procedure, data};
  posts_.push(&node);
  wake();
  return true;
}

bool znetworker::push(const Command& command, Call call) {
  auto* copy = static_cast<Command*>(allocate(sizeof(Command)));
  if (!copy) return false;
  *copy = command;
  copy->node = {nullptr, execute, copy};
  // The limit is rounded up to a power of two: 1000 becomes 1024.
  if (!commands_.push(&copy->node, std::bit_ceil(engine->config.CommandCapacity))) {
    free(copy, sizeof(Command));
    return call.fail(ZERR_AGAIN, "network worker command queue is full");
  }
  wake();
  return true;
}

// Work is published before `sleeping_` is read here, and the worker sets `sleeping_` before it
// looks for work, so one of the two sees the other.
void znetworker::wake() {
  // Of several callers only the one that turns the flag to false makes the system call. The load
  // before it spares a busy worker the write.
  if (!sleeping_.load() || !sleeping_.exchange(false)) return;
  if (port_->proactor.wake() != 0) count(&znetworkerstats::WakeErrors);
}

ptr znetworker::allocate(size_t size) {
  ptr block = nodes_.take(size);
  count(block ? &znetworkerstats::NodeCacheHits : &znetworkerstats::NodeCacheMisses);
  return block ? block : zrtCalloc(1, NodeCache::blockSize(size));
}

znetworkerstats znetworker::levels() const {
  int waitCode = lastWaitCode_.load();
  return {.LastWaitError = waitCode ? ZNET_ERROR_PORT_WAIT : ZNET_ERROR_NONE,
          .LastWaitSystemCode = waitCode,
          .PendingCommands = commands_.size() + posts_.size(),
          .ActiveTimers = activeTimers_.load(),
          .NodeCachedBytes = nodes_.cachedBytes()};
}

// ---- The thread ----

void znetworker::run() {
  current_ = this;
  threadId_ = platform::threadId();
  port_->proactor.claim();
  turnBegan_ = zrtClock();
  while (!stopping_.load()) {
    runQueued(kTasksPerTurn);
    uint64 timeout = fireTimers();
    if (port_->proactor.needsPoll()) sleep(timeout);
    dispatch();
  }
  drain();
  turnBegan_ = 0;
  threadId_ = 0;
  running_ = false;
  port_->proactor.release();
  current_ = nullptr;
}

size_t znetworker::runQueued(size_t limit) {
  // The limit holds for each queue, so a turn runs up to 2 * 256 = 512 nodes.
  size_t ran = posts_.run(this, limit);
  return ran + commands_.run(this, limit);
}

void znetworker::execute(znetworker* worker, ptr node) {
  // Copied, because the block goes back first, where a command pushed by the procedure can use it
  // again.
  Command command = *static_cast<Command*>(node);
  worker->free(node, sizeof(Command));
  switch (command.kind) {
    case Command::kRunTask:
      command.procedure(worker, command.data);
      if (command.policy) command.policy->Drop(command.data);
      worker->count(&znetworkerstats::PostsExecuted);
      break;
    case Command::kAddTimer:
      if (!worker->placeTimer(command.timer)) worker->finishTimer(command.timer, ZNET_RESULT_ERROR);
      break;
    case Command::kCancelTimer:
      worker->cancelTimer(command.timerId);
      break;
  }
}

bool znetworker::hasQueued() const {
  return posts_.size() || commands_.size() || port_->hasUserEvents();
}

void znetworker::sleep(uint64 timeout) {
  bool idle = timeout != 0 && !hasQueued();
  if (idle) sleeping_ = true;
  lastTurnTime_ = turnTime(platform::coarseMicroseconds());
  turnBegan_.store(0, std::memory_order_relaxed);
  // Looks again now that `sleeping_` is set. Work that came after the first look is either seen
  // here, and the poll doesn't wait, or its sender sees the flag and wakes the port.
  int error = idle && !hasQueued() && !stopping_.load() ? pollParked(timeout) : port_->poll(0);
  turnBegan_.store(zrtClock(), std::memory_order_relaxed);
  sleeping_.store(false, std::memory_order_relaxed);
  port_->collect();
  if (!error) return;
  lastWaitCode_ = error;
  count(&znetworkerstats::WaitErrors);
  // Keeps a poll that fails at once from spinning. An IdleWait of 0 becomes 1000 microseconds, one
  // of 50000 becomes 10000.
  zrtSleepUs(std::clamp<uint64>(engine->config.IdleWait, 1000, 10000));
}

uint64 znetworker::turnTime(uint64 now) const {
  uint64 began = turnBegan_.load(std::memory_order_relaxed);
  // A coarse `now` can lie before `began`, and the unsigned difference would wrap around.
  return began && now > began ? now - began : 0;
}

uint64 znetworker::calleeTime() const {
  uint64 since = calleeSince_.load(std::memory_order_relaxed), now = zrtClock();
  // For a callee told 2000 microseconds ago in a turn that began 300 ago, this gives 300.
  return std::min(turnTime(now), now - since);
}

// While a collector has the graph frozen, the worker stays parked.
int znetworker::pollParked(uint64 timeout) {
  parked_.store(true, std::memory_order_release);
  int error = port_->poll(timeout);
  MutationScope scope;
  parked_.store(false, std::memory_order_relaxed);
  return error;
}

void znetworker::dispatch() {
  auto countEvent = [&] {  // This thread is the only writer, so it need not lock the bus.
    std::atomic_ref(stats_.Events)
        .store(counted(&znetworkerstats::Events) + 1, std::memory_order_relaxed);
  };
  while (Operation* operation = port_->proactor.next()) {
    countEvent();
    if (operation->done) {
      operation->done(*operation);
    } else {
      deliver(port_->requests.finish(Request::of(*operation)));
    }
    bool isLate = turnTime(platform::coarseMicroseconds()) > kPollInterval;
    if (isLate && !port_->proactor.needsPoll()) sleep(0);
  }
  znetportevent event;
  // One at a time, because a procedure may change the table. A socket that it watches again is not
  // found before the next poll, so the loop ends.
  while (port_->watches.size() != 0 && port_->watches.take({&event, 1})) {
    countEvent();
    deliver(event);
  }
  // Procedures may post further events, hence the bound. What is left keeps the next sleep() from
  // waiting, through hasQueued().
  for (size_t left = engine->config.EventBatch; left && port_->takeUserEvents({&event, 1});
       left--) {
    countEvent();
    deliver(event);
  }
}

void znetworker::deliver(const znetportevent& event) {
  auto* completion = static_cast<znetcompletion*>(event.User);
  if (completion && completion->Proc) return completion->Proc(this, &event, completion->Data);
  // Nobody takes over the accepted connection, so it ends here.
  closeQuietly(event.Accepted);
}

// The gate is shut, so only the worker's own embedded posts can still add to its work.
void znetworker::drain() {
  // Queued commands may still add timers, so they run first. Timers ended as CLOSED may post
  // again, hence the second round.
  settleOrStall();
  finishTimersUpTo(ZRT_DEADLINE_NEVER, ZNET_RESULT_CLOSED);
  settleOrStall();
  refusesPosts_ = true;
}

void znetworker::settleOrStall() {
  for (size_t round = 1; runQueued(SIZE_MAX) != 0; round++) {
    // At round 1024 new posts are refused, but the loop goes on until those already accepted have
    // run.
    if (round != kDrainRounds) continue;
    refusesPosts_ = stalled_ = true;
    count(&znetworkerstats::ShutdownStalls);
  }
}
