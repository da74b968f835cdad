// Sleeping on a word of memory: what every lock and wait of the runtime is made of.
#pragma once

#include <atomic>
#include <cstdint>

namespace zrt::platform {

// Sleeps while `word` holds `expected`, and may return without a reason. False only when the
// monotonic clock has reached `deadline`; UINT64_MAX is no deadline.
bool waitOnWord(const std::atomic<uint32_t>& word, uint32_t expected,
                uint64_t deadline = UINT64_MAX);

// These use only the word's address, so it may have been freed by then.
void wakeOne(const std::atomic<uint32_t>* word);
void wakeAll(const std::atomic<uint32_t>* word);

}  // namespace zrt::platform
