// What a server needs for the process as a whole.
#pragma once

#include <cstdint>

namespace zrt::platform {

// Has each standard stream that was closed lead nowhere. The next file or socket would take its
// place otherwise, and get what the process prints. To be called before anything is opened.
void openStandardStreams();

// Writing to a closed pipe or socket becomes an error instead of the end of the process. A handler
// that the program has installed stays.
void ignoreBrokenPipes();

// How many descriptors may be open, and raising that as far as allowed.
uint64_t descriptorLimit();
void raiseDescriptorLimit();

// Ends the process without its exit handlers, but writes out what C's files have buffered. A thread
// may hold one for as long as it waits for input, so this gets a second.
[[noreturn]] void endProcess(int status);

}  // namespace zrt::platform
