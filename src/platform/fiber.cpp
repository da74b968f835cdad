// A stack is one mapping with a guard at its low end, and takes memory only where it is touched.
#include "platform/fiber.h"

#include <sys/mman.h>

#include <atomic>
#include <cerrno>
#include <utility>

namespace zrt::platform {
namespace {

constexpr size_t kPage = 4096;
// Wider than a page, which a function with a large local array would step over.
constexpr size_t kGuard = 64 << 10;
// For what callers don't reckon with: printf of doubles, name lookups, signal frames.
constexpr size_t kHeadroom = 64 << 10;

// Mapping and unmapping a stack costs far more than a short-lived fiber does, so some stacks of the
// usual size are kept. Smaller requests are rounded up to it.
constexpr size_t kUsualSize = (128 << 10) + kHeadroom;
constinit std::atomic<char*> gSpareStacks[64];

char* takeSpareStack() {
  for (std::atomic<char*>& slot : gSpareStacks) {
    if (!slot.load(std::memory_order_relaxed)) continue;
    if (char* stack = slot.exchange(nullptr)) return stack;
  }
  return nullptr;
}

bool keepSpareStack(char* stack) {
  for (std::atomic<char*>& slot : gSpareStacks) {
    char* seen = slot.load(std::memory_order_relaxed);
    if (!seen && slot.compare_exchange_strong(seen, stack)) return true;
  }
  return false;
}

void unmapStack(char* stack, size_t size) { munmap(stack - kGuard, kGuard + size); }

// Null with errno set.
char* mapStack(size_t size) {
  void* mapping =
      mmap(nullptr, kGuard + size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
  if (mapping == MAP_FAILED) return nullptr;
  char* stack = static_cast<char*>(mapping) + kGuard;
  if (mprotect(stack, size, PROT_READ | PROT_WRITE) == 0) return stack;
  int code = errno;
  unmapStack(stack, size);
  errno = code;
  return nullptr;
}

}  // namespace

int Fiber::create(size_t stackSize, void (*body)(void*), void* argument) {
  size_ = (stackSize + kHeadroom + kPage - 1) & ~(kPage - 1);
  if (size_ <= kUsualSize) {
    size_ = kUsualSize;
    stack_ = takeSpareStack();
  }
  if (!stack_ && !(stack_ = mapStack(size_))) return errno;
  body_ = body;
  argument_ = argument;
  other_ = context::make_fcontext(stack_ + size_, size_, start);
  return 0;
}

void Fiber::start(context::transfer_t from) {
  Fiber* fiber = static_cast<Fiber*>(from.data);
  fiber->arrive(from, nullptr);
  fiber->body_(fiber->argument_);
  fiber->body_ = nullptr;
  fiber->depart(nullptr);
}

void Fiber::freeStack() {
  char* stack = std::exchange(stack_, nullptr);
  if (!stack) return;
  // The frames that never returned are still marked.
  IF_ADDRESS_SANITIZER(__asan_unpoison_memory_region(stack, size_));
  IF_THREAD_SANITIZER(if (sanitizer_.ownThread) __tsan_destroy_fiber(sanitizer_.ownThread));
  if (size_ != kUsualSize || !keepSpareStack(stack)) unmapStack(stack, size_);
}

}  // namespace zrt::platform
