/*
 * Runs the ending steps of generations on one thread, which takes them from a queue in the order
 * of their submission. A step can lead to its generation being submitted again, so the same one
 * passes through several times. Before start() and after stop(), submit() runs the step on the
 * calling thread instead.
 */
#include "server/generation/reaper.h"

#include "server/generation/generation.h"
#include "zrt/core/lock.h"
#include "zrt/core/thread.h"

namespace cvn::reaper {
namespace {

using namespace zrt;

constinit Mutex gMutex;
constinit Condition gChanged;
constinit LinkedList<Generation, &Generation::reaperLink> gQueue GUARDED_BY(gMutex);
constinit bool gRunning GUARDED_BY(gMutex) = false, gPaused GUARDED_BY(gMutex) = false;
constinit zthread* gThread = nullptr;

int32 run(ptr) {
  Lock lock(gMutex);
  for (;;) {
    gChanged.waitUntil(gMutex, ZRT_DEADLINE_NEVER, []() REQUIRES(gMutex) {
      return (!gQueue.empty() && !gPaused) || !gRunning;
    });
    Generation* generation = gQueue.popFront();
    // The queue can be empty here only after stop(), which also overrides a pause, so what is left
    // gets done first.
    if (!generation) return 0;
    // reap() may call submit(), which takes this mutex.
    Unlock unlocked(gMutex);
    generation->reap();
  }
}

}  // namespace

bool start() {
  Lock lock(gMutex);
  gThread = zrtThreadCreate(run, nullptr, 0);
  return gRunning = gThread != nullptr;
}

void pause() {
  Lock lock(gMutex);
  gPaused = true;
}

void stop() {
  {
    Lock lock(gMutex);
    gRunning = false;
    gChanged.notifyOne();
  }
  if (ThreadPtr thread{std::exchange(gThread, nullptr)}) zrtThreadWait(thread.get());
}

void submit(Generation* generation) {
  {
    Lock lock(gMutex);
    if (gRunning) {
      gQueue.pushBack(generation);
      return gChanged.notifyOne();
    }
  }
  generation->reap();
}

}  // namespace cvn::reaper
