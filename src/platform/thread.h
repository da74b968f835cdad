// Native threads.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zrt::platform {

// Starts a detached thread with HUP blocked, which is the main thread's to admit. INT and TERM are
// not: the programs that a thread starts inherit what it blocks, and nobody could end them. It has
// `stackSize` bytes of stack (0: 8 MiB). Returns 0 or an errno value.
int startThread(void* (*body)(void*), void* argument, size_t stackSize);

// While this lives, the thread that made it runs its SA_ONSTACK signal handlers on memory of their
// own, so that a crash can be reported even when the stack has overflowed. Declare it in the
// thread's first function; `main` should have one too. A thread that has such a stack already keeps
// it.
class SignalStack {
 public:
  SignalStack();
  SignalStack(const SignalStack&) = delete;
  ~SignalStack();

 private:
  // Not a part of this object: the compiler's protection against stack clashes touches each page of
  // a large frame, which took most of the time of starting a thread.
  void* memory_ = nullptr;
};

// The system's id of the calling thread: never 0, and reused after the thread has ended.
uint32_t threadId();

// The processors that this process may run on; at least 1.
uint32_t processorCount();

void yieldThread();

// For the body of a spin loop.
inline void pauseProcessor() { __builtin_ia32_pause(); }

// A full fence. The thread sanitizer refuses to compile the standard one.
inline void fenceMemory() { asm volatile("mfence" ::: "memory"); }

// Has `procedure` called when the calling thread ends, whoever started it. A thread has one such
// procedure. Set again while the thread is ending, it is called again.
void atThreadEnd(void (*procedure)());

}  // namespace zrt::platform
