// Tasks on workers. One travels as a post or as a timer, and is settled on its worker either way.
#include "zrt/async/task.h"
#include "zrt/net/engine.h"
#include "zrt/task_net.h"

using namespace zrt;
using namespace zrt::async;

namespace {

constexpr ErrorDomain kErrors{"zrt.task.net"};

// The submitter and the worker each hold a reference: the task may end before its submission has.
class NetTask {
 public:
  // Without a deadline it is posted.
  static zfuture* start(znetengine* engine, uint64 affinity, ztasknetproc procedure, ptr data,
                        const ztaskargs* args, const zdeadline* deadline) {
    if (!engine || !procedure) return fail(ZERR_ARGUMENT);
    Owned<NetTask> self(new (onHeap()) NetTask(engine, procedure, data, args));
    FuturePtr future;
    if (!self || !self->create(&future)) return nullptr;
    bool queued = deadline ? self->schedule(affinity, *deadline) : self->post(affinity);
    if (!queued) return nullptr;
    self.release()->release();
    return future.release();
  }

 private:
  NetTask(znetengine* engine, ztasknetproc procedure, ptr data, const ztaskargs* args)
      : engine_(engine), procedure_(procedure), data_(data), args_(args ? *args : ztaskargs{}) {}

  static NetTask* of(ptr self) { return static_cast<NetTask*>(self); }

  bool create(FuturePtr* future) {
    auto run = [](zcancel* token, ptr self, ztaskvalue* value) {
      return of(self)->procedure_(znetworker::current(), token, of(self)->data_, value);
    };
    auto drop = [](ptr self, ptr context) { of(self)->args_.Destroy(of(self)->data_, context); };
    ztaskargs args{args_.Cancel, args_.Destroy ? +drop : nullptr, args_.DestroyData};
    task_ = Task::create({run, this, &args}, future);
    if (task_) task_->accept();
    return task_ != nullptr;
  }

  bool post(uint64 affinity) {
    auto run = [](znetworker*, ptr self) { of(self)->end(ZNET_RESULT_OK); };
    return zrtNetEnginePost(engine_, affinity, run, this);
  }

  // The watch and the submitter each write their own fact and then read the other's, so whichever
  // comes second cancels the timer.
  bool schedule(uint64 affinity, zdeadline deadline) {
    auto cancel = [](ptr self) {
      of(self)->cancelled_ = true;
      of(self)->cancelTimer();
    };
    auto run = [](znetworker*, uint64, znetresult result, ptr self) { of(self)->end(result); };
    watch_.reset(zrtCancelWatch(task_->token(), cancel, this));
    if (!watch_) return false;
    timer_ = zrtNetEngineSchedule(engine_, affinity, deadline, run, this);
    if (cancelled_) cancelTimer();
    return timer_ != 0;
  }

  // By a post of its own, which no full queue refuses. An engine that is stopping does, and closes
  // the timer anyway.
  void cancelTimer() {
    if (!timer_ || cancelPosted_.exchange(true)) return;
    references_.retain();
    if (!engine_->workerFor(timer_ - 1)->post(cancelPost_, endTimer, this)) release();
  }

  static void endTimer(znetworker* worker, ptr self) {
    bool ended = !of(self)->task_ || worker->cancelTimer(of(self)->timer_);
    // If not, the timer is still on its way to the worker.
    if (ended || !worker->post(of(self)->cancelPost_, endTimer, self)) of(self)->release();
  }

  void end(znetresult result) {
    watch_.reset();
    if (result == ZNET_RESULT_OK) {
      task_->run();
    } else if (result == ZNET_RESULT_CANCELLED || zrtCancelRequested(task_->token())) {
      task_->cancel();
    } else {
      reject(result);
    }
    task_.reset();
    release();
  }

  void reject(znetresult result) {
    IsolateError isolated;
    if (result == ZNET_RESULT_CLOSED) {
      kErrors.fail(ZERR_CLOSED, result, nullptr, "network engine stopped before the task deadline");
    } else {
      kErrors.fail(ZERR_INTERNAL, result, nullptr, "network engine timer failed");
    }
    task_->reject(zrtGetError());
  }

  void release() {
    if (references_.release()) destroy(this);
  }

  RefCount references_{2};
  znetengine* const engine_;
  const ztasknetproc procedure_;
  const ptr data_;
  const ztaskargs args_;
  std::atomic<uint64> timer_ = 0;
  std::atomic<bool> cancelled_ = false, cancelPosted_ = false;
  net::PostNode cancelPost_;
  TaskPtr task_;
  CancelWatchPtr watch_;  // Its end waits for a cancel that is looking at this record.
};

}  // namespace

zfuture* zrtTaskNet(znetengine* engine, uint64 affinity, ztasknetproc procedure, ptr data,
                    const ztaskargs* args) {
  return NetTask::start(engine, affinity, procedure, data, args, nullptr);
}

zfuture* zrtTaskNetUntil(znetengine* engine, uint64 affinity, ztasknetproc procedure, ptr data,
                         const ztaskargs* args, zdeadline deadline) {
  return NetTask::start(engine, affinity, procedure, data, args, &deadline);
}

zfuture* zrtTaskNetAfter(znetengine* engine, uint64 affinity, ztasknetproc procedure, ptr data,
                         const ztaskargs* args, uint64 timeout) {
  return zrtTaskNetUntil(engine, affinity, procedure, data, args, zrtDeadlineAfter(timeout));
}

zfuture* zrtTaskGroupNet(ztaskgroup* group, znetengine* engine, uint64 affinity,
                         ztasknetproc procedure, ptr data, const ztaskargs* args) {
  return startInGroup(group, engine && procedure,
                      [&] { return zrtTaskNet(engine, affinity, procedure, data, args); });
}

zfuture* zrtTaskGroupNetUntil(ztaskgroup* group, znetengine* engine, uint64 affinity,
                              ztasknetproc procedure, ptr data, const ztaskargs* args,
                              zdeadline deadline) {
  return startInGroup(group, engine && procedure, [&] {
    return zrtTaskNetUntil(engine, affinity, procedure, data, args, deadline);
  });
}

zfuture* zrtTaskGroupNetAfter(ztaskgroup* group, znetengine* engine, uint64 affinity,
                              ztasknetproc procedure, ptr data, const ztaskargs* args,
                              uint64 timeout) {
  return zrtTaskGroupNetUntil(group, engine, affinity, procedure, data, args,
                              zrtDeadlineAfter(timeout));
}
