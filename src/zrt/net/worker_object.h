// What every object that lives on one worker has: references, a pin on the engine, and a way for
// any thread to get the worker's attention that allocates nothing and cannot be refused.
//
// The worker owns one reference and the pin until the object retires, which it cannot do while it
// is scheduled. So neither a scheduled object nor one in a callback needs a reference of its own,
// and whoever succeeds in scheduling one knows that the engine is still running.
#pragma once

#include <atomic>

#include "zrt/core/ownership.h"
#include "zrt/net/callback_note.h"
#include "zrt/net/worker.h"

namespace zrt::net {

class WorkerObject {
 public:
  // Builds a T, whose constructor takes the worker first, with one reference for the caller.
  template <class T, class... Arguments>
  static T* create(znetworker* worker, Arguments&&... arguments) {
    if (!zrtNetEnginePin(worker->engine)) return nullptr;
    T* object = new (onHeap()) T(worker, std::forward<Arguments>(arguments)...);
    if (!object) zrtNetEngineUnpin(worker->engine);
    return object;
  }

  WorkerObject(const WorkerObject&) = delete;
  virtual ~WorkerObject() = default;

  // Of a retired object, only good for comparing.
  znetworker* worker() const { return worker_; }
  bool onWorker() const { return znetworker::current() == worker_; }

  // Sets the ARGUMENT error for a count that is dead or cannot grow.
  bool tryRetain() { return references_.tryRetain() || fail(ZERR_ARGUMENT); }
  void retain() { references_.retain(); }
  void release() {
    if (references_.release()) destroy(this);
  }

  // Has onScheduled() called after this moment, unless the object has retired. Calls merge.
  void schedule() {
    if (!leaveIdle(kScheduled)) return;
    auto run = [](znetworker*, ptr data) {
      auto* self = static_cast<WorkerObject*>(data);
      self->phase_ = kIdle;
      self->onScheduled();
    };
    if (!worker_->post(post_, run, this)) panic("a pinned engine refused a post");
  }

 protected:
  explicit WorkerObject(znetworker* worker) : worker_(worker) {}

  virtual void onScheduled() = 0;

  // For a stream or UDP socket, once and on its worker: makes its owner's procedures known until it
  // retires.
  void noteCallbacks(const auto& events) { callbacks_.post(Region::of(&events)); }

  // Gives up the pin; the caller's last act is then to release the worker's reference. False while
  // the object is scheduled: try again in onScheduled().
  [[nodiscard]] bool retire() {
    if (!leaveIdle(kRetired)) return false;
    callbacks_.withdraw();
    if (!zrtNetEngineUnpin(worker_->engine)) panic("a network object lost its engine pin");
    return true;
  }

  // For the creator of an object that could not begin and that nothing has scheduled: leaves only
  // the creator's reference.
  void abandon() {
    if (!retire()) panic("a network object that never began is scheduled");
    release();
  }

  // The object's one timer, for its worker, and to be stopped before it retires. Starting it calls
  // onTimer() after `delay` microseconds, or fails with an error.
  [[nodiscard]] bool startTimer(uint64 delay) {
    auto run = [](znetworker*, uint64, znetresult result, ptr data) {
      auto* self = static_cast<WorkerObject*>(data);
      self->timer_ = 0;
      if (result == ZNET_RESULT_OK) self->onTimer();
    };
    timer_ = zrtNetEngineAfter(worker_->engine, worker_->index, delay, run, this);
    return timerRuns();
  }
  void stopTimer() {
    if (timerRuns()) zrtNetEngineTimerCancelCurrent(worker_->engine, timer_);
  }
  bool timerRuns() const { return timer_ != 0; }
  virtual void onTimer() = 0;

 private:
  enum Phase { kIdle, kScheduled, kRetired };

  bool leaveIdle(Phase next) {
    Phase idle = kIdle;
    return phase_.compare_exchange_strong(idle, next);
  }

  RefCount references_{2};
  std::atomic<Phase> phase_ = kIdle;
  znetworker* const worker_;
  PostNode post_;
  uint64 timer_ = 0;
  CallbackNote callbacks_;
};

// A figure that one thread at a time changes and any thread reads, at the cost of a plain variable.
template <class T>
class Published {
 public:
  operator T() const { return value_.load(std::memory_order_acquire); }
  void operator=(T value) { value_.store(value, std::memory_order_release); }
  void operator+=(T amount) { *this = *this + amount; }
  void operator-=(T amount) { *this = *this - amount; }

 private:
  std::atomic<T> value_{};
};

}  // namespace zrt::net
