// The environment that the process was started with.
#pragma once

namespace zrt::platform {

// "NAME=value" texts up to a null pointer. They last as long as the process.
const char* const* initialEnvironment();

// For the libraries that the process loads, and their helpers. Only while it has one thread: later
// another one may be reading what this frees.
void setForLibraries(const char* name, const char* value);

}  // namespace zrt::platform
