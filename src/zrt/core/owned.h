// C++ ownership of the runtime's heap blocks and C objects.
#pragma once

#include <memory>
#include <new>
#include <utility>

#include "zrt/memory.h"

namespace zrt {

// The place of the call that this is a default argument of, for the memory debugger.
struct Site {
  constexpr Site(cstr file = __builtin_FILE(), uint32 line = __builtin_LINE())
      : file(file), line(line) {}
  cstr file;
  uint32 line;
};

struct HeapPlacement {
  size_t extra;
  Site site;
};

// `new (onHeap()) T(…)` builds a T on the runtime's heap, or yields null with the MEMORY error set.
// `extra` bytes follow the object.
constexpr HeapPlacement onHeap(size_t extra = 0, Site site = {}) { return {extra, site}; }

// The `delete` of `new (onHeap())`. Null is ignored.
template <class T>
void destroy(T* object) {
  if (!object) return;
  object->~T();
  zrtFree(const_cast<std::remove_const_t<T>*>(object));
}

template <auto Release>
struct Releaser {
  void operator()(auto* object) const { Release(object); }
};

// Owns an object, or a reference to one, that `Release` gives up: `Handle<zfile, zrtClose>`.
template <class T, auto Release>
using Handle = std::unique_ptr<T, Releaser<Release>>;

struct Destroyer {
  void operator()(auto* object) const { destroy(object); }
};

// Owns a block of the runtime's heap. `Owned<char>` holds the text of a function ending in New.
template <class T>
using Owned = std::unique_ptr<T, Destroyer>;

// Runs a step at the end of the scope, unless dismissed: `Defer undo([&] { … });`
template <class Step>
class Defer {
 public:
  explicit Defer(Step step) : step_(std::move(step)) {}
  Defer(const Defer&) = delete;
  ~Defer() {
    if (armed_) step_();
  }

  void dismiss() { armed_ = false; }

 private:
  Step step_;
  bool armed_ = true;
};

}  // namespace zrt

inline void* operator new(size_t size, zrt::HeapPlacement heap) noexcept {
  size_t total = heap.extra > SIZE_MAX - size ? SIZE_MAX : size + heap.extra;
  return zrtMallocAt(total, heap.site.file, heap.site.line);
}
