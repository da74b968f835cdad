// Reaching all network workers.
#pragma once

#include "zrt/core/error.h"
#include "zrt/net_engine.h"
#include "zrt/thread.h"

namespace cvn {

// Has each worker of a running engine run the task soon. Not for a worker itself, since it waits
// where a queue is full.
inline void postToEveryWorker(znetengine* engine, znettaskproc task, ptr data = nullptr) {
  zrt::IsolateError isolated;
  for (uint32 worker = 0; worker < zrtNetEngineWorkerCount(engine); ++worker) {
    while (!zrtNetEnginePost(engine, worker, task, data)) zrtSleep(1);
  }
}

}  // namespace cvn
