// Checks of how code treats the heap: that it leaks nothing, and survives a failed allocation.
#pragma once

#include <functional>

#include "testing/test.h"
#include "zrt/memory_debug.h"

namespace zrt::test {

// Expects no more live blocks at its end than at its start, and names the sites of those that are
// there otherwise. It clears the current error at both ends. Other threads must be done by the end.
class ExpectNoLeaks {
 public:
  ExpectNoLeaks();
  ExpectNoLeaks(const ExpectNoLeaks&) = delete;
  ~ExpectNoLeaks();

 private:
  size_t before_;
};

// Runs `operation` with the calling thread's first allocation failing, then with its second, and so
// on until a run meets no failure. The operation frees what it made and returns whether it
// succeeded. No run may leak, one that fails must leave a MEMORY error (perhaps as a cause), and
// the last must succeed. Returns the number of failures injected.
size_t failEachAllocation(const std::function<bool()>& operation);

zmemdebugsnapshot heapSnapshot();

}  // namespace zrt::test
