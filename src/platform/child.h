// Starting, awaiting and signalling child processes. An int result is an error code.
#pragma once

#include "platform/descriptor.h"
#include "zrt/process.h"

namespace zrt::platform {

inline constexpr char kShell[] = "/bin/sh";
inline constexpr char kDefaultProgramPath[] = "/usr/local/bin:/usr/bin:/bin";

struct Launch {
  const char* program;  // A path; nothing is searched.
  const char* const* arguments;
  const char* const* environment;
  const char* workDirectory;  // May be null.
  bool newSession;
  // Either the terminal that the child starts a session on, or what becomes its 0, 1 and 2.
  int terminal = -1;
  int streams[3] = {-1, -1, -1};
};

// A regular file that this process may execute.
bool isProgram(const char* path);

// Also reports a program that could not be executed.
int startChild(const Launch& launch, int* id);
// Empty where the kernel has no such descriptors.
Descriptor openChildHandle(int id);

// Waits for the end and fills in all of the status but Stop. The child stays a zombie, which keeps
// its id, and that of its group and session, from being given to another process.
int awaitChild(int id, zprocessstatus* status);
void reapChild(int id);

// For a child that has not been reaped. KILL_TREE needs `ownSession`.
int stopChild(int id, bool ownSession, zprocessstop step);

}  // namespace zrt::platform
