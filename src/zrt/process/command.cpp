/*
 * Finds the program's path and assembles the argument and environment arrays for starting it.
 * Command::build does this in order and stops at the first failure. The arrays hold bare pointers:
 * arguments point into the configuration, inherited variables into one copied block, and
 * configured ones into strings that the Command owns. So both the configuration and the Command
 * must live as long as the arrays are used.
 */
#include "zrt/process/command.h"

#include <cstring>

#include "platform/child.h"
#include "platform/file.h"
#include "platform/system_error.h"
#include "zrt/core/concat.h"
#include "zrt/file/environment.h"
#include "zrt/process/parent_end.h"

namespace zrt::process {
namespace {

Failed failUnresolved(int systemCode) {
  return kErrors.failSystem(ZPROCESS_ERROR_COMMAND, "spawn.command", systemCode,
                            "process program could not be resolved");
}

// Empty and relative elements are passed over: they would run a file planted in the working
// directory.
Owned<char> searchPath(cstr name) {
  str variable;
  if (!zrtEnvLookup("PATH", &variable)) return nullptr;
  Owned<char> owned(variable);
  // A null variable is replaced by the default path. An empty one isn't: the loop doesn't run and
  // the search ends as not found.
  for (std::string_view rest = variable ? variable : platform::kDefaultProgramPath;
       !rest.empty();) {
    std::string_view directory = rest.substr(0, rest.find(':'));
    // The extra byte is the colon. The last element has none, so for "/bin" the cut is held at 4
    // instead of 5.
    rest.remove_prefix(std::min(directory.size() + 1, rest.size()));
    if (!directory.starts_with('/')) continue;
    Owned<char> path = concat({directory, "/", name});
    // A null path means that concat failed. Returning it at once keeps that error from being
    // replaced by "not found".
    if (!path || platform::isProgram(path.get())) return path;
  }
  return failUnresolved(platform::kNotFound);
}

Owned<char> findProgram(cstr name) {
  if (!std::strchr(name, '/')) return searchPath(name);
  zfileinfo info;
  int code = platform::statPath(name, true, &info);
  // A directory passes the status query but can't be executed, so it is reported as not found.
  if (code == 0 && info.Type == ZFILE_TYPE_DIRECTORY) code = platform::kNotFound;
  return code ? failUnresolved(code) : anchoredPath(name);
}

bool mentions(std::span<const zprocessenv> entries, std::string_view name) {
  return std::any_of(entries.begin(), entries.end(),
                     [&](const zprocessenv& entry) { return entry.Name == name; });
}

}  // namespace

Owned<char> anchoredPath(cstr path) {
  if (*path == '/') return concat({path});
  Owned<char> directory(zrtPathCwd());
  return directory ? concat({directory.get(), "/", path}) : nullptr;
}

bool Command::build(const zprocessconfig& config) {
  program_ = findProgram(config.Target == ZPROCESS_SHELL ? platform::kShell : config.Program);
  return program_ && buildArguments(config) && buildEnvironment(config);
}

bool Command::buildArguments(const zprocessconfig& config) {
  if (config.Target == ZPROCESS_SHELL) {
    // Without the "--", a command that starts with a dash would be taken for an option.
    const cstr words[] = {"sh", "-c", "--", config.Command, nullptr};
    return arguments_.append(words);
  }
  return arguments_.push(config.Arg0 ? config.Arg0 : config.Program) &&
         arguments_.append({config.Args, config.ArgCount}) && arguments_.push(nullptr);
}

bool Command::buildEnvironment(const zprocessconfig& config) {
  std::span entries(config.Env, config.EnvCount);
  if (config.InheritEnv && !file::copyEnvironment(&inherited_)) return false;
  // The block holds strings back to back, each with its terminator. It must not change from here
  // on, since the environment points into it.
  for (cstr text = inherited_.begin(); text != inherited_.end(); text += std::strlen(text) + 1) {
    std::string_view name(text, std::strcspn(text, "="));
    // A configured name displaces the inherited variable, even if its value is null. That is how a
    // variable is removed.
    if (!mentions(entries, name) && !environment_.push(text)) return false;
  }
  for (size_t i = 0; i < entries.size(); ++i) {
    auto [name, value] = entries[i];
    // The last entry for a name wins: A=1 followed by A=2 leaves A=2, and A=1 followed by a null A
    // leaves none.
    if (!value || mentions(entries.subspan(i + 1), name)) continue;
    Owned<char> text = concat({name, "=", value});
    // The pointer is taken before ownership moves on. Moving the owner doesn't move the
    // characters, so it stays valid.
    if (!text || !environment_.push(text.get()) || !assignments_.push(std::move(text))) {
      return false;
    }
  }
  return environment_.push(nullptr);
}

}  // namespace zrt::process
