#include "platform/stop_signal.h"

#include <poll.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <initializer_list>

#include "platform/clock.h"

namespace zrt::platform {
namespace {

// Tools such as `timeout` signal a process and then its group, which is one request.
constexpr uint64_t kSameRequest = 1'000'000;

constinit std::atomic<bool> gRequested;
constinit std::atomic<uint64_t> gSignalledAt;  // 0 before the first signal.
// Not a bare futex: the thread sanitizer holds a signal back during a wait that it doesn't know.
sem_t gWakeUp;

[[noreturn]] void dieOf(int number) {
  sigset_t none;
  sigemptyset(&none);
  signal(number, SIG_DFL);
  pthread_sigmask(SIG_SETMASK, &none, nullptr);
  raise(number);
  _exit(128 + number);  // The first process of a container is spared the default action.
}

void setBlocked(int how, std::initializer_list<int> numbers) {
  sigset_t signals;
  sigemptyset(&signals);
  for (int number : numbers) sigaddset(&signals, number);
  pthread_sigmask(how, &signals, nullptr);
}

void onStopSignal(int number) {
  int savedError = errno;
  uint64_t now = monotonicMicroseconds(), first = 0;
  bool repeated = !gSignalledAt.compare_exchange_strong(first, now);
  if (repeated && number != SIGHUP && now > first + kSameRequest) dieOf(number);
  requestStop();
  errno = savedError;
}

}  // namespace

void catchStopSignals() {
  sem_init(&gWakeUp, 0, 0);
  struct sigaction action = {}, before;
  action.sa_handler = onStopSignal;
  action.sa_flags = SA_RESTART | SA_ONSTACK;
  setBlocked(SIG_BLOCK, {SIGHUP});
  for (int number : {SIGINT, SIGTERM, SIGHUP}) {
    sigaction(number, nullptr, &before);
    if (number != SIGHUP || before.sa_handler != SIG_IGN) sigaction(number, &action, nullptr);
  }
  // A program hands on what its own thread has blocked.
  setBlocked(SIG_UNBLOCK, {SIGINT, SIGTERM});
}

void admitHangups() { setBlocked(SIG_UNBLOCK, {SIGHUP}); }

bool terminalIsGone() {
  sigset_t waiting;
  sigpending(&waiting);
  pollfd terminal = {STDIN_FILENO, 0, 0};
  return sigismember(&waiting, SIGHUP) && poll(&terminal, 1, 0) > 0 && (terminal.revents & POLLHUP);
}

void requestStop() {
  gRequested = true;
  sem_post(&gWakeUp);
}

bool stopRequested() { return gRequested; }

bool waitForStopSignal(uint32_t seconds) {
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += seconds;
  while (!gRequested) {
    if (sem_clockwait(&gWakeUp, CLOCK_MONOTONIC, &end) != 0 && errno == ETIMEDOUT) return false;
  }
  return true;
}

void spareProgramsOfThread() { setBlocked(SIG_BLOCK, {SIGINT, SIGTERM}); }

}  // namespace zrt::platform
