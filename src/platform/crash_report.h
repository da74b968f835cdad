// Finding out what the process was doing when it crashed, or hangs.
#pragma once

#include <cstdint>
#include <string_view>

namespace zrt::platform {

// Where an instruction of a script comes from.
struct CodePlace {
  const char* file;
  uint32_t line;
  std::string_view function;
};
// False for all other code. Runs in a copy of the broken process that has only one thread, and is
// to take no lock there and allocate nothing.
using FindPlace = bool (*)(const void* instruction, CodePlace* place);

// The first fatal fault writes crash_<pid>_<date>_<time>.txt, for its owner alone, names it on the
// standard error stream, and then takes its usual course. The report goes into `directory`, unless
// CVN_CRASH_DUMP_DIR names another; that also asks for a core dump there, which holds every secret
// of the process and so is not made unasked.
void reportCrashes(const char* directory, FindPlace findPlace);

// Asks a thread that hangs where in a script it is. It soon writes that to `answer`, in the lines
// of a report, if it can, however late, so `answer` stays open for good. The signal for that ends a
// sleep of the thread.
void askForPlace(uint32_t thread, int answer);

// Whether a file of this name and mode is such a report or a core dump.
bool isCrashFile(std::string_view name, uint32_t mode);

}  // namespace zrt::platform
