// The command line, and finding the configuration.
#include <cstdio>

#include "platform/crash_report.h"
#include "platform/process_setup.h"
#include "platform/stop_signal.h"
#include "platform/thread.h"
#include "server/pack/app_files.h"
#include "server/pack/tool.h"
#include "server/process/banner.h"
#include "server/process/run.h"
#include "server/renewal/daemon.h"
#include "server/script/script.h"
#include "server/script/vfs.h"
#include "zrt/core/view.h"
#include "zrt/path.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr cstr kConfigName = "cvn.json";
constexpr size_t kPathLimit = 4200;

ConfigRef announce(ConfigRef config, cstr source, cstr failure, const Problem& problem) {
  if (config) {
    std::printf("[cvn] config loaded: %s (%zu servers)\n", source, config->servers.size());
  } else {
    std::printf("[cvn] %s: %s\n", failure, problem.text());
  }
  return config;
}

ConfigRef configFromPack(cstr path) {
  constexpr cstr kSource = "app-pack:cvn.json";
  zbytesview text = appPack()->read(kConfigName);
  if (!text.Data) {
    std::puts("[cvn] app pack present but cvn.json missing");
    return nullptr;
  }
  std::printf("[cvn] app pack: %zu entries\n", appPack()->entries().size());
  Problem problem;
  return announce(parseConfig(asText(text), path, kSource, problem), kSource,
                  "config load failed (from app pack)", problem);
}

// A path that is given starts at the working directory, as any program's arguments do.
ConfigRef findConfig(cstr given, bool usePack) {
  Owned<char> path = given ? Owned<char>(zrtPathAbs(given)) : resolveAppPath(kConfigName);
  cstr name = path ? path.get() : "";
  if (!given && usePack && loadAppPack()) return configFromPack(name);
  Problem problem;
  return announce(loadConfig(name, problem), name, "config load failed", problem);
}

int serve(cstr configPath, bool usePack) {
  platform::catchStopSignals();
  platform::ignoreBrokenPipes();
  platform::raiseDescriptorLimit();
  printVersion();
  Defer forgetFiles([] {
    unmountAll();
    unloadAppPack();
  });
  ConfigRef config = findConfig(configPath, usePack);
  if (!config) return 1;
  printSummary(*config);
  AppWindows windows;
  if (std::optional<int> status = windows.open(*config)) {
    std::puts("[cvn] bye (secondary instance)");
    windows.finish(*status);
    return *status;
  }
  int status = runServers(*config, windows) ? 0 : 1;
  if (status == 0) std::puts("[cvn] bye");
  windows.finish(status);
  if (acme_daemon::lingers()) platform::endProcess(status);
  return status;
}

int run(std::span<char*> arguments) {
  if (!arguments.empty() && arguments[0] == std::string_view("pack")) {
    return runPackTool(arguments.subspan(1));
  }
  cstr configPath = nullptr;
  bool usePack = true;
  for (std::string_view argument : arguments) {
    if (argument == "--help" || argument == "-h") {
      printUsage();
      return 0;
    } else if (argument == "--version") {
      printVersion();
      return 0;
    } else if (argument == "--no-vfs") {
      usePack = false;
    } else if (configPath) {
      std::printf("[cvn] unexpected argument: %s\n", argument.data());
      printUsage();
      return 1;
    } else if (argument.size() >= kPathLimit) {
      std::puts("[cvn] config path is too long");
      return 1;
    } else {
      configPath = argument.data();
    }
  }
  return serve(configPath, usePack);
}

}  // namespace
}  // namespace cvn

int main(int count, char** arguments) {
  zrt::platform::openStandardStreams();
  // Also into a file or a pipe. Without a buffer, lines of several threads would mix.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  zrt::platform::SignalStack stack;
  zrt::platform::reportCrashes(cvnAppPath(), cvn::findInScripts);
  return cvn::run({arguments + (count > 0), arguments + count});
}
