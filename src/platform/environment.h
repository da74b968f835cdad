// The environment that the process was started with.
#pragma once

namespace zrt::platform {

// "NAME=value" texts up to a null pointer. They last as long as the process.
const char* const* initialEnvironment();

}  // namespace zrt::platform
