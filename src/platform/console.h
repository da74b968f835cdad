// Standard output and standard error. What can fail returns 0 or an errno value.
#pragma once

#include <string_view>

namespace zrt::platform {

enum class Console { kOutput = 1, kError = 2 };

bool isTerminal(Console console);

// Sends on what the C library's stream has buffered.
int flushConsole(Console console);

// Writes all of both, past that buffer, in one call where the system takes it.
int writeConsole(Console console, std::string_view text, std::string_view ending);

// The errno value for text in a wrong encoding.
extern const int kInvalidText;

}  // namespace zrt::platform
