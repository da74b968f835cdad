// Leaving a report behind when the process crashes.
#pragma once

#include <cstdint>
#include <string_view>

namespace zrt::platform {

// The first fatal fault writes crash_<pid>_<date>_<time>.txt, for its owner alone, and then takes
// its usual course. The report goes into `directory`, unless CVN_CRASH_DUMP_DIR names another; that
// also asks for a core dump there, which holds every secret of the process and so is not made
// unasked.
void reportCrashes(const char* directory);

// Whether a file of this name and mode is such a report or a core dump.
bool isCrashFile(std::string_view name, uint32_t mode);

}  // namespace zrt::platform
