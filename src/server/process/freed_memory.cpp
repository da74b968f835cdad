#include "server/process/freed_memory.h"

#include <algorithm>

#include "platform/memory_use.h"
#include "zrt/memory_debug.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr int64 kWorthwhile = 64 << 20;

int64 unusedMemory() {
  zmemdebugsnapshot heap;
  zrtMemDebugSnapshot(&heap);
  return platform::residentMemory() - heap.LiveBytes;
}

}  // namespace

void FreedMemory::giveBack() {
  int64 unused = unusedMemory();
  // Only what was of no use the last time either: a busy server would soon want it again.
  if (std::min(unused, last_) - kWorthwhile > usual_) {
    platform::giveBackFreedMemory();
    unused = usual_ = unusedMemory();
  }
  usual_ = std::min(usual_, unused);
  last_ = unused;
}

}  // namespace cvn
