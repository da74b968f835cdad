// Memory for code that is compiled while the program runs.
#pragma once

#include <cstddef>

namespace zrt::platform {

// Writable pages of their own, so that those the compiler makes executable never return to a heap,
// and a call that comes too late faults instead of running whatever took their place.
class CodeMemory {
 public:
  CodeMemory() = default;
  CodeMemory(const CodeMemory&) = delete;
  ~CodeMemory();

  // Once. Returns an error code.
  int allocate(size_t size);

  void* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  void* data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace zrt::platform
