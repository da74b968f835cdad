// A function on a stack of its own, which can be left midway and entered again.
//
// Boost.Context switches the registers. The switch is inline because the processor mispredicts
// every return that follows one, which costs more than the switch itself.
#pragma once

#include <boost/context/detail/fcontext.hpp>
#include <cstddef>

#include "platform/sanitizer.h"

namespace zrt::platform {

namespace context = boost::context::detail;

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
  void enter() {
    void* own = other_;
    IF_ADDRESS_SANITIZER(void* frames; __sanitizer_start_switch_fiber(&frames, stack_, size_));
    IF_THREAD_SANITIZER({
      if (!sanitizer_.ownThread) sanitizer_.ownThread = __tsan_create_fiber(0);
      sanitizer_.hostThread = __tsan_get_current_fiber();
      __tsan_switch_to_fiber(sanitizer_.ownThread, 0);
    });
    other_ = context::jump_fcontext(own, this).fctx;
    IF_ADDRESS_SANITIZER(__sanitizer_finish_switch_fiber(frames, nullptr, nullptr));
    if (!body_) freeStack();
  }

  // From inside: goes back to the caller of `enter`.
  void leave() {
    void* frames = nullptr;
    context::transfer_t from = depart(&frames);
    arrive(from, frames);
  }

 private:
  static void start(context::transfer_t from);

  // `frames` is where the address sanitizer keeps the fiber's locals meanwhile; null for good.
  context::transfer_t depart([[maybe_unused]] void** frames) {
    void* host = other_;
    IF_ADDRESS_SANITIZER(
        __sanitizer_start_switch_fiber(frames, sanitizer_.hostStack, sanitizer_.hostStackSize));
    IF_THREAD_SANITIZER(__tsan_switch_to_fiber(sanitizer_.hostThread, 0));
    return context::jump_fcontext(host, nullptr);
  }

  void arrive(context::transfer_t from, [[maybe_unused]] void* frames) {
    IF_ADDRESS_SANITIZER(
        __sanitizer_finish_switch_fiber(frames, &sanitizer_.hostStack, &sanitizer_.hostStackSize));
    other_ = from.fctx;
  }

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
