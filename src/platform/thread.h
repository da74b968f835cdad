// Native threads.
#pragma once

#include <cstdint>

namespace zrt::platform {

// The system's id of the calling thread: never 0, and reused after the thread has ended.
uint32_t threadId();

// The processors that this process may run on; at least 1.
uint32_t processorCount();

void yieldThread();

// For the body of a spin loop.
inline void pauseProcessor() { __builtin_ia32_pause(); }

// Has `procedure` called when the calling thread ends, whoever started it. A thread has one such
// procedure. Set again while the thread is ending, it is called again.
void atThreadEnd(void (*procedure)());

}  // namespace zrt::platform
