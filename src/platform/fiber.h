// A function on a stack of its own, which can be left midway and entered again.
#pragma once

#include <cstddef>

namespace zrt::platform {

// It runs on one thread only. Each fiber has its own floating-point modes, which start as those of
// its creator.
class Fiber {
 public:
  Fiber() = default;
  Fiber(const Fiber&) = delete;
  // Not for a fiber that was left midway.
  ~Fiber() { freeStack(); }

  // Reserves `stackSize` bytes for `body`, and more for the C library below it. Returns an errno
  // value, 0 for success.
  int create(size_t stackSize, void (*body)(void*), void* argument);

  // Runs the body until it leaves or returns. Its return frees the stack.
  void enter();
  // From inside: goes back to the caller of `enter`.
  void leave();

 private:
  struct Switch;

  void freeStack();

  void* other_ = nullptr;  // The registers of the side that isn't running.
  char* stack_ = nullptr;  // Its lowest byte.
  size_t size_ = 0;
  void (*body_)(void*) = nullptr;  // Null once it has returned.
  void* argument_ = nullptr;

  // What the sanitizers must be told at a switch.
  struct {
    const void* hostStack;
    size_t hostStackSize;
    void* hostThread;
    void* ownThread;
  } sanitizer_ = {};
};

}  // namespace zrt::platform
