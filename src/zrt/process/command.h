// What a configuration tells the system to execute: the program's path, its arguments and its
// environment. Arguments travel as an array, so nothing is ever quoted.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/process.h"

namespace zrt::process {

class Command {
 public:
  // The configuration has been checked, and outlives this.
  [[nodiscard]] bool build(const zprocessconfig& config);

  cstr program() const { return program_.get(); }
  // Both end with a null pointer.
  const cstr* arguments() const { return arguments_.data(); }
  const cstr* environment() const { return environment_.data(); }

 private:
  bool buildArguments(const zprocessconfig& config);
  bool buildEnvironment(const zprocessconfig& config);

  Owned<char> program_;
  Vector<cstr> arguments_, environment_;
  Vector<char> inherited_;
  Vector<Owned<char>> assignments_;
};

// The path as seen from the working directory, made absolute but not cleaned.
Owned<char> anchoredPath(cstr path);

}  // namespace zrt::process
