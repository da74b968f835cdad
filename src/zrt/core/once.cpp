// A once is one word: not done, done, or the id of the thread that is running the procedure.
#include "platform/futex.h"
#include "platform/thread.h"
#include "zrt/core/error.h"
#include "zrt/sync.h"

using namespace zrt;

bool zrtOnce(zonce* once, zonceproc procedure, ptr data) {
  if (!once || !procedure) return fail(ZERR_ARGUMENT);
  constexpr uint32 kNotDone = 0, kDone = UINT32_MAX;
  auto& state = *reinterpret_cast<std::atomic<uint32>*>(once);
  for (uint32 seen; (seen = state.load()) != kDone;) {
    if (seen == platform::threadId()) return fail(ZERR_STATE);
    if (seen != kNotDone) {
      platform::waitOnWord(state, seen);
    } else if (state.compare_exchange_strong(seen, platform::threadId())) {
      bool done = procedure(data);
      state.store(done ? kDone : kNotDone);
      platform::wakeAll(&state);
      return done;
    }
  }
  return true;
}
