#include "platform/environment.h"

#include <stdlib.h>
#include <unistd.h>

namespace zrt::platform {
namespace {

char** gInitial;

// The kernel's array is never freed, unlike those that a script's setenv puts in its place.
[[gnu::constructor(101)]] void rememberEnvironment() { gInitial = environ; }

}  // namespace

const char* const* initialEnvironment() { return gInitial; }

void setForLibraries(const char* name, const char* value) { setenv(name, value, true); }

}  // namespace zrt::platform
