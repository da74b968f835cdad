#include "server/script/awaited_call.h"

#include "platform/thread.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

constinit zrt::Mutex gMutex;
constinit AwaitedCall gCurrent;

void setCurrent(const AwaitedCall& call) {
  zrt::Lock lock(gMutex);
  gCurrent = call;
}

}  // namespace

AwaitedCall awaitedCall() {
  zrt::Lock lock(gMutex);
  return gCurrent;
}

AwaitedScope::AwaitedScope(cstr procedure, cstr script) {
  AwaitedCall call{.began = zrtClock(), .thread = zrt::platform::threadId()};
  call.problem.set("%s of %s hasn't returned", procedure, script);
  setCurrent(call);
}

AwaitedScope::~AwaitedScope() { setCurrent({}); }

}  // namespace cvn
