#include "server/listener/client_log.h"

#include <cstdio>
#include <utility>

#include "server/config/problem.h"
#include "zrt/core/lock.h"

namespace cvn {
namespace {

constexpr uint64 kWindow = 10'000'000;
constexpr uint32 kLinesPerWindow = 8;

constinit zrt::Mutex gMutex;
constinit zdeadline gWindowEnds = 0;
constinit uint32 gFailures = 0;  // In this window.

constinit std::atomic<zdeadline> gNextAcceptLine = 0;

}  // namespace

void logAcceptFailure(const zerror* error) {
  zdeadline due = gNextAcceptLine;
  if (!zrtDeadlineExpired(due) ||
      !gNextAcceptLine.compare_exchange_strong(due, zrtDeadlineAfter(kWindow))) {
    return;
  }
  zrt::IsolateError isolated;
  zrtSetError(error);
  std::printf("[cvn] a client can't get in: %s\n", describeError().text());
}

void logHandshakeFailure(const zerror* error) {
  uint32 inWindowBefore = 0;
  {
    zrt::Lock lock(gMutex);
    if (zrtDeadlineExpired(gWindowEnds)) {
      gWindowEnds = zrtDeadlineAfter(kWindow);
      inWindowBefore = std::exchange(gFailures, 0);
    }
    if (++gFailures > kLinesPerWindow) return;
  }
  if (inWindowBefore > kLinesPerWindow) {
    std::printf("[cvn] tls handshake failures suppressed: %u in previous window\n",
                inWindowBefore - kLinesPerWindow);
  }
  std::printf("[cvn] tls handshake failed: %s (%s)\n",
              error ? zrtErrorMessage(error) : "unknown error", error ? zrtErrorData(error) : "");
}

}  // namespace cvn
