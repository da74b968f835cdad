#include "platform/stop_signal.h"

#include <signal.h>

#include <cerrno>
#include <initializer_list>

#include "platform/futex.h"

namespace zrt::platform {
namespace {

constinit std::atomic<uint32_t> gStopRequested;

void onStopSignal(int number) {
  int savedError = errno;
  if (gStopRequested.exchange(1) && number != SIGHUP) {
    signal(number, SIG_DFL);
    raise(number);
  }
  wakeAll(&gStopRequested);
  errno = savedError;
}

}  // namespace

void catchStopSignals() {
  struct sigaction action = {}, before;
  action.sa_handler = onStopSignal;
  action.sa_flags = SA_RESTART | SA_ONSTACK;
  for (int number : {SIGINT, SIGTERM, SIGHUP}) {
    sigaction(number, nullptr, &before);
    if (number != SIGHUP || before.sa_handler != SIG_IGN) sigaction(number, &action, nullptr);
  }
}

void waitForStopSignal() {
  while (!gStopRequested) waitOnWord(gStopRequested, 0);
}

}  // namespace zrt::platform
