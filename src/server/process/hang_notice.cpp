#include "server/process/hang_notice.h"

#include <cstdio>

#include "server/script/script.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr uint64 kPatience = 3'000'000;

// The code stays in memory while it is held, and until its worker has gone on for a few turns.
void name(const void* callee, int seconds) {
  HeldCode code(LoadedCode::hold(callee));
  platform::CodePlace place;
  if (code && static_cast<const Script*>(code->owner)->find(callee, &place)) {
    std::printf("[cvn] %.*s of %s hasn't returned for %d s\n", int(place.function.size()),
                place.function.data(), place.file, seconds);
  }
}

}  // namespace

void HangNotice::nameNewHangs(znetengine* engine) {
  uint64 now = zrtClock(), passed = now - std::exchange(lastLook_, now);
  for (uint32 i = 0; i < zrtNetEngineWorkerCount(engine); ++i) {
    const znetworker* worker = zrtNetEngineWorker(engine, i);
    const void* callee = worker->callee();
    uint64 time = worker->calleeTime();
    if (time >= kPatience && time - kPatience < passed) name(callee, time / 1'000'000);
  }
}

}  // namespace cvn
