/*
 * Prints TLS handshake failures from a count that all threads share, and starts a new window with
 * the number that the last one held back, if any.
 */
#include "server/listener/handshake_log.h"

#include <cstdio>
#include <utility>

#include "zrt/core/lock.h"

namespace cvn {
namespace {

constexpr uint64 kWindow = 10'000'000;
constexpr uint32 kLinesPerWindow = 8;

constinit zrt::Mutex gMutex;
constinit zdeadline gWindowEnds = 0;
constinit uint32 gFailures = 0;  // In this window.

}  // namespace

void logHandshakeFailure(const zerror* error) {
  uint32 inWindowBefore = 0;
  {
    zrt::Lock lock(gMutex);
    if (zrtDeadlineExpired(gWindowEnds)) {
      gWindowEnds = zrtDeadlineAfter(kWindow);
      inWindowBefore = std::exchange(gFailures, 0);
    }
    // Counting goes on past the limit, since the excess is reported later: 20 failures print 8
    // lines and leave 12 for the next window.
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
