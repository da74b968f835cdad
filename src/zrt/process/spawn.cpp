// From a configuration to a running child.
#include <cstring>

#include "platform/child.h"
#include "zrt/process/command.h"
#include "zrt/process/process.h"

namespace zrt::process {
namespace {

using platform::Descriptor;

constexpr Call kTerminal{kErrors, ZPROCESS_ERROR_TERMINAL, "spawn.terminal"};

// ---- Checking ----

bool isText(cstr text) { return text && *text; }

bool checkCommand(const zprocessconfig& config) {
  auto refuse = [](cstr operation, cstr message) {
    return kErrors.fail(ZERR_ARGUMENT, ZPROCESS_ERROR_COMMAND, operation, message);
  };
  if (config.Target == ZPROCESS_EXEC) {
    if (!isText(config.Program))
      return refuse("spawn.program", "direct process requires a program");
  } else if (config.Target == ZPROCESS_SHELL) {
    if (!isText(config.Command)) return refuse("spawn.command", "shell process requires a command");
  } else {
    return kErrors.fail(ZERR_VALUE, ZPROCESS_ERROR_CONFIG, "spawn.target",
                        "process target is invalid");
  }
  if (config.ArgCount && !config.Args)
    return refuse("spawn.args", "process argument array is null");
  for (cstr argument : std::span(config.Args, config.ArgCount)) {
    if (!argument) return refuse("spawn.args", "process argument is null");
  }
  return true;
}

bool checkEnvironment(const zprocessconfig& config) {
  constexpr Call kCall{kErrors, ZPROCESS_ERROR_ENVIRONMENT, "spawn.environment"};
  if (config.EnvCount && !config.Env) return kCall.refuse("process environment array is null");
  for (const zprocessenv& entry : std::span(config.Env, config.EnvCount)) {
    if (!isText(entry.Name) || std::strchr(entry.Name, '=')) {
      return kCall.fail(ZERR_VALUE, "process environment name is invalid");
    }
  }
  return true;
}

bool isSetting(zprocessio io, zprocessiomode highest) {
  return uint32(io.Mode) <= highest &&
         (io.Mode != ZPROCESS_IO_HANDLE || (io.Handle >= 0 && io.Handle <= INT32_MAX));
}

bool checkStreams(const zprocessconfig& config) {
  if (!isSetting(config.Stdin, ZPROCESS_IO_HANDLE) ||
      !isSetting(config.Stdout, ZPROCESS_IO_HANDLE) ||
      !isSetting(config.Stderr, ZPROCESS_IO_MERGE)) {
    return kErrors.fail(ZERR_VALUE, ZPROCESS_ERROR_CONFIG, "spawn.stdio",
                        "process standard stream config is invalid");
  }
  if (config.NewConsole && config.HideWindow) {
    return kErrors.fail(ZERR_VALUE, ZPROCESS_ERROR_CONFIG, "spawn.console",
                        "new console and hidden window are mutually exclusive");
  }
  if (!config.Terminal) return true;
  if (config.NewConsole || config.HideWindow) {
    return kTerminal.fail(ZERR_VALUE, "terminal cannot use new-console or hidden-window mode");
  }
  return checkTerminalSize(config.Columns, config.Rows, kTerminal.operation);
}

// ---- Connecting. What returns an int returns the system's error code. ----

int openStream(zprocessstream stream, zprocessio io, Descriptor* childEnd, ParentEnd& parentEnd) {
  if (io.Mode == ZPROCESS_IO_PIPE) {
    Descriptor own;
    int code = stream == ZPROCESS_STDIN ? platform::openPipe(childEnd, &own)
                                        : platform::openPipe(&own, childEnd);
    return code ? code : parentEnd.open(std::move(own));
  }
  if (io.Mode == ZPROCESS_IO_HANDLE) return platform::duplicate(io.Handle, childEnd);
  if (io.Mode == ZPROCESS_IO_INHERIT && platform::hasStandardStream(stream)) {
    return platform::duplicate(stream, childEnd);
  }
  return platform::openNullDevice(childEnd);
}

bool openStreams(const zprocessconfig& config, zprocess& process, Descriptor (&childEnds)[3]) {
  auto open = [&](zprocessstream stream, zprocessio io, cstr operation, cstr failure) {
    return kErrors.check(openStream(stream, io, &childEnds[stream], process.ends[stream]),
                         ZPROCESS_ERROR_PIPE, operation, failure);
  };
  if (!open(ZPROCESS_STDIN, config.Stdin, "spawn.stdin", "process stdin could not be prepared") ||
      !open(ZPROCESS_STDOUT, config.Stdout, "spawn.stdout",
            "process stdout could not be prepared")) {
    return false;
  }
  zprocessio errors = config.Stderr;
  if (errors.Mode == ZPROCESS_IO_MERGE) {
    errors = {ZPROCESS_IO_HANDLE, childEnds[ZPROCESS_STDOUT].get()};
  }
  return open(ZPROCESS_STDERR, errors, "spawn.stderr", "process stderr could not be prepared");
}

int openTerminal(const zprocessconfig& config, zprocess& process) {
  if (int code = platform::openTerminal(&process.terminal)) return code;
  for (zprocessstream stream : {ZPROCESS_STDIN, ZPROCESS_STDOUT}) {
    Descriptor end;
    if (int code = platform::duplicate(process.terminal.get(), &end)) return code;
    if (int code = process.ends[stream].open(std::move(end))) return code;
  }
  return platform::resizeTerminal(process.terminal.get(), config.Columns, config.Rows);
}

bool start(const zprocessconfig& config, zprocess& process) {
  Descriptor childEnds[3];
  bool connected = config.Terminal ? kTerminal.check(openTerminal(config, process),
                                                     "process terminal could not be created")
                                   : openStreams(config, process, childEnds);
  Command command;
  if (!connected || !command.build(config)) return false;
  platform::Launch launch{.program = command.program(),
                          .arguments = command.arguments(),
                          .environment = command.environment(),
                          .workDirectory = config.WorkDir,
                          .newSession = config.NewGroup,
                          .terminal = process.terminal.get(),
                          .streams = {childEnds[0].get(), childEnds[1].get(), childEnds[2].get()}};
  return kErrors.check(
      platform::startChild(launch, &process.id), ZPROCESS_ERROR_SPAWN, "spawn.exec",
      config.Terminal ? "terminal process could not be started" : "process could not be started");
}

}  // namespace

ProcessPtr spawn(const zprocessconfig* config, bool reapLater) {
  if (!config) {
    return kErrors.refuse("spawn", "process config is null");
  }
  if (!checkCommand(*config) || !checkEnvironment(*config) || !checkStreams(*config)) {
    return nullptr;
  }
  ProcessPtr process(new (onHeap()) zprocess);
  if (!process || !start(*config, *process)) return nullptr;
  process->newGroup = config->NewGroup;
  process->hasTerminal = config->Terminal;
  process->reapLater = reapLater;
  process->handle = platform::openChildHandle(process->id);
  return startWaiter(*process) ? std::move(process) : nullptr;
}

}  // namespace zrt::process

using namespace zrt;
using namespace zrt::process;

bool zrtProcessConfigInit(zprocessconfig* config) {
  if (!config) {
    return kErrors.refuse("config.init", "process config output is null");
  }
  *config = {.InheritEnv = true, .NewGroup = true, .Columns = 120, .Rows = 30};
  return true;
}

bool zrtProcessShellConfigInit(zprocessconfig* config, cstr command) {
  if (!zrtProcessConfigInit(config)) return false;
  config->Target = ZPROCESS_SHELL;
  config->Command = command;
  return true;
}

zprocessio zrtProcessFile(zfile* file) {
  if (!file) kErrors.refuse("file", "process file is invalid");
  return {ZPROCESS_IO_HANDLE, file ? zrtFileNative(file) : -1};
}

bool zrtProcessTerminalSupported(void) {
  Descriptor terminal;
  return platform::openTerminal(&terminal) == 0;
}

zprocess* zrtProcessSpawn(const zprocessconfig* config) { return spawn(config, false).release(); }
