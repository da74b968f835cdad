#include "server/process/hang_guard.h"

#include <cstdio>
#include <cstdlib>

#include "zrt/net/worker.h"

namespace cvn {
namespace {

constexpr uint64 kPatience = 10'000'000, kInterval = 100'000;

bool hangs(znetengine* engine) {
  for (uint32 i = 0; i < zrtNetEngineWorkerCount(engine); ++i) {
    if (zrtNetEngineWorker(engine, i)->turnTime() >= kPatience) return true;
  }
  return false;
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
  zrt::Lock lock(mutex_);
  uint64 wait = kPatience;
  while (!changed_.waitUntil(mutex_, zrtDeadlineAfter(wait), [&] { return done_; })) {
    if (hangs(engine_)) {
      std::puts("[cvn] a script doesn't return: ending without it");
      std::fflush(stdout);
      std::_Exit(EXIT_FAILURE);
    }
    wait = kInterval;
  }
}

}  // namespace cvn
