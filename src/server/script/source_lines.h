// Which line of a script an instruction comes from, for a crash report.
#pragma once

#include <libtcc.h>

#include <span>

#include "platform/crash_report.h"

namespace cvn {

class SourceLines {
 public:
  // Of the code that the compiler has linked, which must outlive this.
  void read(TCCState* compiler);

  // Allocates nothing and takes no lock.
  bool find(const void* instruction, zrt::platform::CodePlace* place) const;

 private:
  struct Entry;

  std::span<const Entry> entries_;
  const char* names_ = nullptr;
};

}  // namespace cvn
