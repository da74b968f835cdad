/*
 * Starts threads and looks after what belongs to each one: its signal stack, its id and a
 * procedure to run at its end. Threads are detached, so nothing can join them. A SignalStack has
 * to be destroyed by the thread that made it, as the system keeps that setting per thread.
 */
#include "platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

namespace zrt::platform {
namespace {

constexpr size_t kSignalStackSize = 64 << 10;

}  // namespace

// Returns 0 or an errno value. On failure `body` never runs, so `argument` is still the caller's
// to free.
int startThread(void* (*body)(void*), void* argument, size_t stackSize) {
  // Keeps the sum below from wrapping round to a tiny stack.
  if (stackSize > PTRDIFF_MAX) return ENOMEM;
  // The C library takes a thread's own variables out of its stack.
  constexpr size_t kReserve = 32 << 10;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  // A size of 0 stands for 8 MiB.
  pthread_attr_setstacksize(&attributes, (stackSize ? stackSize : 8 << 20) + kReserve);
  // Wide, since code from the script compiler doesn't touch each page of a large frame.
  pthread_attr_setguardsize(&attributes, 64 << 10);

  sigset_t blocked, before;
  sigemptyset(&blocked);
  sigaddset(&blocked, SIGHUP);
  // A new thread inherits the mask, so HUP is blocked before it exists and can't reach it even
  // briefly. The caller's mask is then put back.
  pthread_sigmask(SIG_BLOCK, &blocked, &before);
  pthread_t thread;
  int code = pthread_create(&thread, &attributes, body, argument);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  pthread_attr_destroy(&attributes);
  return code;
}

SignalStack::SignalStack() {
  stack_t present;
  // A stack that is already set stays, and the destructor leaves it alone because memory_ was not
  // set.
  if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE)) return;
  void* memory = mmap(nullptr, kSignalStackSize, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
  if (memory == MAP_FAILED) return;
  memory_ = memory;
  stack_t own{.ss_sp = memory_, .ss_size = kSignalStackSize};
  sigaltstack(&own, nullptr);
}

SignalStack::~SignalStack() {
  if (!memory_) return;
  stack_t none{.ss_flags = SS_DISABLE};
  // Comes before the unmapping, or a handler could run on memory that is gone.
  sigaltstack(&none, nullptr);
  munmap(memory_, kSignalStackSize);
}

uint32_t threadId() {
  thread_local constinit uint32_t id = 0;
  // No thread has the id 0, so it can mark one not yet asked for.
  if (id == 0) id = gettid();
  return id;
}

uint32_t processorCount() {
  cpu_set_t allowed;
  // Counts the processors this thread may use: pinned to 4 of 64, it gets 4. The call fails where
  // the machine has more than the set can hold.
  if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
  long online = sysconf(_SC_NPROCESSORS_ONLN);
  return online > 0 ? online : 1;
}

void yieldThread() { sched_yield(); }

// The procedure is itself the thread's value for the key, and the key's destructor calls it. A
// second call from the same thread replaces the first.
void atThreadEnd(void (*procedure)()) {
  static const pthread_key_t key = [] {
    pthread_key_t created;
    pthread_key_create(&created, [](void* value) { reinterpret_cast<void (*)()>(value)(); });
    return created;
  }();
  pthread_setspecific(key, reinterpret_cast<void*>(procedure));
}

}  // namespace zrt::platform
