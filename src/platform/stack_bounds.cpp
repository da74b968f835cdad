/*
 * Asks the C library once per thread where its stack lies, and checks frame addresses against the
 * remembered answer.
 */
#include "platform/stack_bounds.h"

#include <pthread.h>

namespace zrt::platform {
namespace {

struct Bounds {
  uintptr_t start, size;
};

Bounds askForBounds() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return {};
  void* start;
  size_t size;
  pthread_attr_getstack(&attributes, &start, &size);
  pthread_attr_destroy(&attributes);
  return {reinterpret_cast<uintptr_t>(start), size};
}

}  // namespace

uintptr_t threadStackEnd(uintptr_t frame) {
  thread_local const Bounds bounds = askForBounds();
  // One unsigned comparison checks both ends: a frame below the start wraps round to a huge
  // number. Where the lookup failed the size is 0, and no frame passes.
  return frame - bounds.start < bounds.size ? bounds.start + bounds.size : 0;
}

}  // namespace zrt::platform
