#include "server/process/hang_guard.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "platform/crash_report.h"
#include "platform/file.h"
#include "platform/stop_signal.h"
#include "server/script/awaited_call.h"
#include "zrt/net/worker.h"

namespace cvn {
namespace {

constexpr uint64 kPatience = 10'000'000, kInterval = 100'000;
// Asked so long before the end, a thread has answered by then, and the end need not wait for it.
constexpr uint64 kTimeToAnswer = 2'000'000;

struct Call {
  uint64 time;
  uint32 thread;
};

Call longestCall(znetengine* engine) {
  AwaitedCall awaited = awaitedCall(Awaited::kStart);
  Call longest{awaited.time(), awaited.thread};
  for (uint32 i = 0; i < zrtNetEngineWorkerCount(engine); ++i) {
    const znetworker* worker = zrtNetEngineWorker(engine, i);
    uint64 time = worker->calleeTime();
    if (time > longest.time) longest = {time, worker->threadId()};
  }
  return longest;
}

// Returns the file for the answer. It stays open: the thread may write to it at any later time.
int askForPlace(uint32 thread) {
  zrt::platform::Descriptor answer;
  zrt::platform::openMemoryFile({}, &answer);
  zrt::platform::askForPlace(thread, answer.get());
  return answer.release();
}

[[noreturn]] void endWithout(int answer) {
  std::puts("[cvn] a script doesn't return: ending without it");
  char calls[4000];
  size_t size = 0;
  zrt::platform::readFile(answer, 0, calls, sizeof calls, &size);
  if (size) std::printf("[cvn] it is in %.*s", int(size), calls);
  std::fflush(stdout);
  std::_Exit(EXIT_FAILURE);
}

}  // namespace

HangGuard::HangGuard(znetengine* engine, Phase phase)
    : engine_(engine), stopBegan_(phase == kStopping ? zrtClock() : 0) {
  auto run = [](ptr self) {
    static_cast<HangGuard*>(self)->watch();
    return 0;
  };
  thread_.reset(zrtThreadCreate(run, this, 0));
}

HangGuard::~HangGuard() {
  {
    zrt::Lock lock(mutex_);
    done_ = true;
    changed_.notifyOne();
  }
  if (thread_) zrtThreadWait(thread_.get());
}

// It may be saving data, so only a person can tell whether to end without it.
void HangGuard::nameAwaitedEnd() {
  AwaitedCall end = awaitedCall(Awaited::kEnd);
  if (end.began == namedEnd_ || timeInStop(end.time()) < kPatience) return;
  namedEnd_ = end.began;
  std::printf("[cvn] still waiting: %s. Another SIGINT or SIGTERM ends the server without it\n",
              end.problem.text());
}

uint64 HangGuard::timeInStop(uint64 time) const {
  return stopBegan_ ? std::min(time, zrtClock() - stopBegan_) : 0;
}

void HangGuard::watch() {
  uint32 asked = 0;
  int answer = -1;
  zrt::Lock lock(mutex_);
  while (!changed_.waitUntil(mutex_, zrtDeadlineAfter(kInterval),
                             [&]() REQUIRES(mutex_) { return done_; })) {
    bool stops = zrt::platform::stopRequested() || zrt::platform::terminalIsGone();
    if (!stopBegan_ && stops) stopBegan_ = zrtClock();
    nameAwaitedEnd();
    Call held = longestCall(engine_);
    uint64 time = timeInStop(held.time);
    if (time < kPatience - kTimeToAnswer) {
      asked = 0;
    } else if (asked != held.thread) {
      asked = held.thread;
      answer = askForPlace(held.thread);
    } else if (time >= kPatience) {
      endWithout(answer);
    }
  }
}

}  // namespace cvn
