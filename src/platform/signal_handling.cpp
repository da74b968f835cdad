#include "platform/signal_handling.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <utility>

#include "platform/posix.h"

namespace zrt::platform {
namespace {

static_assert(ZSIGNAL_HUP == SIGHUP && ZSIGNAL_INT == SIGINT && ZSIGNAL_TERM == SIGTERM);

struct Takeover {
  std::atomic<SignalNotice> notice;  // Never cleared: a handler may be about to read it.
  bool inForce;
  struct sigaction before;
};

constinit Takeover gTakeovers[SIGTERM + 1] = {};

void onSignal(int number) {
  int savedError = errno;
  gTakeovers[number].notice.load()(zsignal(number));
  errno = savedError;
}

}  // namespace

void takeOverSignal(zsignal code, SignalNotice notice) {
  Takeover& takeover = gTakeovers[code];
  if (notice) takeover.notice = notice;
  struct sigaction action = {};
  action.sa_handler = notice ? onSignal : SIG_IGN;
  action.sa_flags = SA_RESTART | SA_ONSTACK;
  sigaction(code, &action, std::exchange(takeover.inForce, true) ? nullptr : &takeover.before);
}

void giveBackSignal(zsignal code) {
  Takeover& takeover = gTakeovers[code];
  if (std::exchange(takeover.inForce, false)) sigaction(code, &takeover.before, nullptr);
}

int raiseSignal(zsignal code) { return errorOf(kill(getpid(), code)); }

}  // namespace zrt::platform
