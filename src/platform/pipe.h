// What a child's standard streams are made of, and transfers on them that another thread can
// interrupt. An int result is an error code.
#pragma once

#include "platform/descriptor.h"
#include "zrt/core.h"

namespace zrt::platform {

int openPipe(Descriptor* readEnd, Descriptor* writeEnd);
int openNullDevice(Descriptor* device);
// Whether 0, 1 or 2 is a standard stream, and neither closed nor reused by the runtime.
bool hasStandardStream(int number);

// The parent's side of a new pseudo-terminal. It is non-blocking.
int openTerminal(Descriptor* terminal);
int resizeTerminal(int terminal, uint32 columns, uint32 rows);

// Once it has been rung, no transfer that is given it waits any more.
class Bell {
 public:
  int open();
  void ring();
  int descriptor() const { return descriptor_.get(); }

 private:
  Descriptor descriptor_;
};

// Each waits until it can transfer something. The bell ends that with a code that `wouldBlock`
// knows. One thread at a time uses an end. A terminal that nobody has open reads as ended.
int readPipe(int end, const Bell& bell, void* buffer, size_t size, size_t* done);
int writePipe(int end, const Bell& bell, const void* data, size_t size, size_t* done);

}  // namespace zrt::platform
