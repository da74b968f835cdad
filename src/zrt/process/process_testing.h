// What the tests of child processes share.
#pragma once

#include <sys/wait.h>

#include <fstream>

#include "testing/async_testing.h"
#include "zrt/process/process.h"

namespace zrt::process {

inline zprocessconfig shell(cstr command) {
  zprocessconfig config;
  zrtProcessShellConfigInit(&config, command);
  return config;
}

inline std::string textOf(cbytes data, size_t size) {
  return std::string(asText(zbytesview{data, size}));
}

// Not even a zombie.
inline bool hasNoChildren() {
  siginfo_t info;
  return waitid(P_ALL, 0, &info, WEXITED | WNOHANG | WNOWAIT) != 0;
}

// For a grandchild. A zombie counts as dead, since nobody may be collecting orphans.
inline bool isAlive(int id) {
  std::string line;
  std::getline(std::ifstream("/proc/" + std::to_string(id) + "/stat"), line);
  return !line.empty() && line.find(") Z ") == line.npos;
}

}  // namespace zrt::process
