/*
 * Puts threads to sleep and wakes them through the futex system call, in its private form, which
 * works only within one process.
 */
#include "platform/futex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "platform/posix.h"

namespace zrt::platform {

// The kernel compares the word as it goes to sleep, so a change just before isn't missed: the call
// fails with EAGAIN, which counts as true here. Callers must check the word again.
bool waitOnWord(const std::atomic<uint32_t>& word, uint32_t expected, uint64_t deadline) {
  timespec end = toTimespec(deadline);
  // The bitset form is the one that takes an absolute time.
  return syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, expected,
                 deadline == UINT64_MAX ? nullptr : &end, nullptr, FUTEX_BITSET_MATCH_ANY) == 0 ||
         errno != ETIMEDOUT;
}

void wakeOne(const std::atomic<uint32_t>* word) { syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1); }

void wakeAll(const std::atomic<uint32_t>* word) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, INT32_MAX);
}

}  // namespace zrt::platform
