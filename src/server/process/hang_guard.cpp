#include "server/process/hang_guard.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "platform/crash_report.h"
#include "platform/file.h"
#include "zrt/net/worker.h"

namespace cvn {
namespace {

constexpr uint64 kPatience = 10'000'000, kInterval = 100'000;
// Asked so long before the end, a thread has answered by then, and the end need not wait for it.
constexpr uint64 kTimeToAnswer = 2'000'000;

znetworker& longestInTurn(znetengine* engine) {
  znetworker* longest = zrtNetEngineWorker(engine, 0);
  for (uint32 i = 1; i < zrtNetEngineWorkerCount(engine); ++i) {
    znetworker* worker = zrtNetEngineWorker(engine, i);
    if (worker->turnTime() > longest->turnTime()) longest = worker;
  }
  return *longest;
}

[[noreturn]] void endWithout(const zrt::platform::Descriptor& answer) {
  std::puts("[cvn] a script doesn't return: ending without it");
  char calls[4000];
  size_t size = 0;
  zrt::platform::readFile(answer.get(), 0, calls, sizeof calls, &size);
  if (size) std::printf("[cvn] it is in %.*s", int(size), calls);
  std::fflush(stdout);
  std::_Exit(EXIT_FAILURE);
}

}  // namespace

HangGuard::HangGuard(znetengine* engine) : engine_(engine) {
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

void HangGuard::watch() {
  const uint64 began = zrtClock();
  const znetworker* asked = nullptr;
  zrt::platform::Descriptor answer;
  zrt::Lock lock(mutex_);
  while (!changed_.waitUntil(mutex_, zrtDeadlineAfter(kInterval), [&] { return done_; })) {
    const znetworker& held = longestInTurn(engine_);
    uint64 time = std::min(held.turnTime(), zrtClock() - began);
    if (time < kPatience - kTimeToAnswer) {
      asked = nullptr;
    } else if (asked != &held) {
      asked = &held;
      zrt::platform::openMemoryFile({}, &answer);
      zrt::platform::askForPlace(held.threadId(), answer.get());
    } else if (time >= kPatience) {
      endWithout(answer);
    }
  }
}

}  // namespace cvn
