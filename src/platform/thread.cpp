#include "platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

namespace zrt::platform {

uint32_t threadId() {
  thread_local constinit uint32_t id = 0;
  if (id == 0) id = gettid();
  return id;
}

uint32_t processorCount() {
  cpu_set_t allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
  long online = sysconf(_SC_NPROCESSORS_ONLN);
  return online > 0 ? online : 1;
}

void yieldThread() { sched_yield(); }

void atThreadEnd(void (*procedure)()) {
  static const pthread_key_t key = [] {
    pthread_key_t created;
    pthread_key_create(&created, [](void* value) { reinterpret_cast<void (*)()>(value)(); });
    return created;
  }();
  pthread_setspecific(key, reinterpret_cast<void*>(procedure));
}

}  // namespace zrt::platform
