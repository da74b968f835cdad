/*
 * Prints what clients provoke, with a line budget of its own for each kind of event. Each log
 * function first asks its LineLimit, and returns before any formatting once the budget of the
 * current window is spent. The limits live as long as the process and lock themselves, so all
 * threads share one count, and the printing happens after the lock is released. Only handshake
 * failures go on to report how many lines were left out.
 */
#include "server/listener/client_log.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "server/config/problem.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

constexpr uint64 kWindow = 10'000'000;
constexpr size_t kLongestPath = 200;

class LineLimit {
 public:
  explicit constexpr LineLimit(uint32 linesPerWindow) : most_(linesPerWindow) {}

  // Whether one more line may be printed. The first in a window learns how many were not in the
  // one before.
  bool admits(uint32* suppressedBefore = nullptr) {
    zrt::Lock lock(mutex_);
    uint32 before = 0;
    if (zrtDeadlineExpired(windowEnds_)) {
      // A window starts with the first call after the last one has ended, not at fixed times, so
      // the count taken next may be an old one.
      windowEnds_ = zrtDeadlineAfter(kWindow);
      before = std::exchange(wanted_, 0);
    }
    // Refused calls count too: with a limit of 8 and 20 calls, wanted_ reaches 20, and the first
    // call of the next window gets 12.
    if (suppressedBefore) *suppressedBefore = before > most_ ? before - most_ : 0;
    return ++wanted_ <= most_;
  }

 private:
  const uint32 most_;
  zrt::Mutex mutex_;
  zdeadline windowEnds_ GUARDED_BY(mutex_) = 0;
  uint32 wanted_ GUARDED_BY(mutex_) = 0;  // In this window.
};

constinit LineLimit gAcceptFailures(1), gHandshakeFailures(8), gFallbacks(8), gMissingAnswers(1),
    gForbiddenFiles(1), gStrangers(1), gFullBuffers(1);

}  // namespace

void logAcceptFailure(const zerror* error) {
  if (!gAcceptFailures.admits()) return;
  std::printf("[cvn] a client can't get in: %s\n", describeError(error).text());
}

void logHandshakeFailure(const zerror* error) {
  uint32 suppressed;
  if (!gHandshakeFailures.admits(&suppressed)) return;
  // This line comes on top of the budget, so a window can show nine.
  if (suppressed) {
    std::printf("[cvn] tls handshake failures suppressed: %u in previous window\n", suppressed);
  }
  std::printf("[cvn] tls handshake failed: %s (%s)\n",
              error ? zrtErrorMessage(error) : "unknown error", error ? zrtErrorData(error) : "");
}

void logForbiddenFile(cstr site, std::string_view path) {
  if (!gForbiddenFiles.admits()) return;
  // The precision bounds the read too, as a view need not end in a zero byte. Of 500 bytes, 200
  // are printed.
  std::printf("[cvn] a client gets 404, since the server may not read %s/%.*s\n", site,
              int(std::min(path.size(), kLongestPath)), path.data());
}

void logStranger(cstr app, std::string_view who) {
  if (!gStrangers.admits()) return;
  std::printf("[cvn] app '%s' answers only its own user and pages, not %.*s\n", app,
              int(std::min(who.size(), kLongestPath)), who.data());
}

void logAnswerAndFallback(cstr script, zstrview path) {
  if (!gFallbacks.admits()) return;
  std::printf("[cvn] RequestProc of %s has answered %.*s and returned CVN_FALLBACK\n", script,
              int(std::min(path.Size, kLongestPath)), path.Data);
}

void logNoAnswer(cstr script, zstrview path) {
  if (!gMissingAnswers.admits()) return;
  std::printf("[cvn] RequestProc of %s has returned CVN_OK and not answered %.*s\n", script,
              int(std::min(path.Size, kLongestPath)), path.Data);
}

void logFullBuffer(cstr script, size_t size) {
  if (!gFullBuffers.admits()) return;
  std::printf("[cvn] EventData of %s has left %zu bytes, and gets no more until it takes some\n",
              script, size);
}

}  // namespace cvn
