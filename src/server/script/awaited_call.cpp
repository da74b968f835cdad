#include "server/script/awaited_call.h"

#include "platform/thread.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

constinit zrt::Mutex gMutex;
constinit AwaitedCall gStart GUARDED_BY(gMutex), gEnd GUARDED_BY(gMutex);

AwaitedCall& current(Awaited what) REQUIRES(gMutex) {
  return what == Awaited::kStart ? gStart : gEnd;
}

void setCurrent(Awaited what, const AwaitedCall& call) {
  zrt::Lock lock(gMutex);
  current(what) = call;
}

}  // namespace

AwaitedCall awaitedCall(Awaited what) {
  zrt::Lock lock(gMutex);
  return current(what);
}

AwaitedScope::AwaitedScope(Awaited what, cstr procedure, cstr script) : what_(what) {
  AwaitedCall call{.began = zrtClock(), .thread = zrt::platform::threadId()};
  call.problem.set("%s of %s hasn't returned", procedure, script);
  setCurrent(what, call);
}

AwaitedScope::~AwaitedScope() { setCurrent(what_, {}); }

}  // namespace cvn
