// Order matters in both directions. Every ServiceInit of a server runs before its listener exists,
// and no server takes a connection before all are assembled. On the way down no script's code is
// unloaded before the engine has stopped, since the engine calls back whatever is left on it.
#include "server/process/run.h"

#include "platform/freed_memory.h"
#include "platform/process_setup.h"
#include "platform/stop_signal.h"
#include "server/config/server_class.h"
#include "server/generation/reaper.h"
#include "server/generation/registry.h"
#include "server/pack/app_files.h"
#include "server/process/assembly.h"
#include "server/process/hang_guard.h"
#include "server/process/hang_notice.h"
#include "server/protocol/connection.h"
#include "server/protocol/http/secret_files.h"
#include "server/reload/coordinator.h"
#include "server/renewal/daemon.h"

namespace cvn {
namespace {

using namespace zrt;

// How long clients get to take what is queued for them.
constexpr uint64 kGraceTime = 10'000'000;
// And how long a script's own connections get after its ServiceUnit. One may be sending the last
// lines to a slow collector.
constexpr uint64 kLastWait = 60'000'000;
constexpr uint64 kReportInterval = 5'000'000;
constexpr uint32 kCareInterval = 5;
// How often those are let go who have got everything.
constexpr uint64 kDropInterval = 500'000;

// What a window says.
constexpr Wording kReaperFailed{"generation reaper 初始化失败", "The generation reaper failed"};
constexpr Wording kReloadFailed{"reload 运行时初始化失败", "The reload runtime failed"};
constexpr Wording kServersFailed{"服务装配失败，详见控制台日志", "The servers could not be set up"};
constexpr Wording kEngineFailed{"引擎启动失败", "The engine failed"};

void install(Topology topology) {
  Lock lock(registry::mutex());
  topology = registry::replace(std::move(topology));
}

class Process {
 public:
  Process(Config& config, AppWindows& windows) : config_(config), windows_(windows) {}

  bool run() {
    if (!startEngine()) return false;
    acme_daemon::prepare(config_);
    started_ = (reaper::start() || complain("generation reaper init failed", kReaperFailed)) &&
               (startReloads() || complain("reload runtime init failed", kReloadFailed)) &&
               (startServers() || complain("assemble failed, exit", kServersFailed));
    if (started_) {
      reload::open();
      platform::admitHangups();  // A script may answer one by reloading.
      acme_daemon::start(config_);
      windows_.showSites();
      std::puts("[cvn] running, press Ctrl+C to stop");
      platform::FreedMemory memory;
      HangNotice hangs;
      while (!platform::waitForStopSignal(kCareInterval)) {
        memory.giveBack();
        hangs.nameNewHangs(engine_);
      }
      std::puts("[cvn] stopping");
      windows_.close();
    }
    acme_daemon::stop();
    stopAll();
    zrtNetEngineDestroy(engine_);
    std::puts("[cvn] engine stopped");
    install({});
    reaper::stop();
    return started_;
  }

 private:
  // For the console, and for whoever looks at a window.
  Failed complain(cstr line, const Wording& shown) {
    std::printf("[cvn] %s\n", line);
    windows_.showFailure(shown, *problem_.text() ? problem_.text() : line);
    windows_.close();
    return {};
  }

  bool startEngine() {
    znetengineconfig settings;
    zrtNetEngineConfigInit(&settings);
    // A full TLS record is a little over 16 KiB, and a bulk read is 64 KiB. In the default classes
    // the one would leave half of each block empty, and the other would never be cached.
    static constexpr znetbufpoolconfig kPool = {
        {512, 2048, 17 << 10, 65 << 10}, {256, 128, 64, 16}, 2 << 20};
    settings.BufferPool = &kPool;
    settings.Workers = config_.workers;
    engine_ = zrtNetEngineCreate(&settings);
    if (!engine_ || !zrtNetEngineStart(engine_)) {
      cstr what = engine_ ? "engine start failed" : "engine create failed";
      problem_.set("%s: %s", what, describeError().text());
      zrtNetEngineDestroy(engine_);
      return complain(problem_.text(), kEngineFailed);
    }
    for (CVN_ServerInfo& server : config_.servers) server.Engine = engine_;
    std::printf("[cvn] engine started, workers=%u\n", zrtNetEngineWorkerCount(engine_));
    return true;
  }

  // A configuration from the app pack has no file that could change.
  bool startReloads() { return reload::start(engine_, appPack() ? "" : config_.path); }

  bool createGenerations() {
    Topology first{.config = config_.retain()};
    Defer installAnyway([&] { install(std::move(first)); });  // So that they are retired.
    for (CVN_ServerInfo& server : config_.servers) {
      GenerationRef generation;
      if (first.servers.reserve(config_.servers.size())) {
        generation = Generation::create(server, config_);
      }
      if (!generation) {
        std::printf("[cvn] server '%s' generation create failed\n", server.Name);
        return false;
      }
      first.servers.pushReserved(std::move(generation));
    }
    return true;
  }

  bool startServers() {
    HangGuard guard(engine_, HangGuard::kStarting);
    auto assembles = [&](const GenerationRef& generation) {
      return assemble(*generation, problem_);
    };
    return createGenerations() &&
           SecretFiles::ofProcess().hide(SecretNames::collect(config_, {})) &&
           std::ranges::all_of(generations_, assembles) && publishAll();
  }

  bool publishAll() {
    Lock lock(registry::mutex());
    for (const GenerationRef& generation : generations_) {
      if (generation->slot && !generation->slot->intact()) {
        std::printf("[cvn] server '%s' initial listener activation precheck failed\n",
                    generation->server.Name);
        return false;
      }
    }
    for (const GenerationRef& generation : generations_) generation->publish();
    return true;
  }

  void stopAll() {
    HangGuard guard(engine_, HangGuard::kStopping);
    reload::stop();
    stopServers();
    waitUntilQuiet();
    reaper::pause();
    while (!zrtNetEngineStop(engine_)) {
      std::puts("[cvn] engine stop deferred: terminal callbacks still draining");
      zrtSleep(100);
    }
    for (const GenerationRef& generation : generations_) generation->server.Engine = nullptr;
  }

  // A custom server's script has built its own listeners and connections, and only its ServiceUnit
  // closes them. That comes first, while the other servers can still be found.
  void stopServers() {
    for (const GenerationRef& generation : generations_) generation->slot.reset();
    Connection::dismissAll(engine_);
    for (const GenerationRef& generation : generations_) {
      if (!isCustom(generation->server)) continue;
      generation->retire();
      while (!generation->finalized()) zrtSleep(1);
    }
    registry::close();
    for (const GenerationRef& generation : generations_) generation->retire();
  }

  static void reportLeases(uint32 count) {
    std::printf("[cvn] waiting topology leases: %u\n", count);
    std::printf(
        "[cvn] still waiting, perhaps for a task of %s. "
        "Another SIGINT or SIGTERM ends the server without it\n",
        registry::leasedScripts().text());
  }

  // With the status that it would have had. The engine may still call the scripts, so nothing is
  // taken apart any more.
  [[noreturn]] void endWithConnections() {
    std::puts("[cvn] a connection that a script has opened doesn't close: ending without it");
    int status = started_ ? EXIT_SUCCESS : EXIT_FAILURE;
    windows_.finish(status);
    platform::endProcess(status);
  }

  // Until the connections are gone, every ServiceUnit has run, and what scripts held is let go.
  void waitUntilQuiet() {
    zdeadline graceEnds = zrtDeadlineAfter(kGraceTime),
              nextReport = zrtDeadlineAfter(kReportInterval),
              nextDrop = zrtDeadlineAfter(kDropInterval),
              lastWaitEnds = zrtDeadlineAfter(kLastWait);
    for (;; zrtSleep(1)) {
      uint32 leases = registry::leases();
      bool scriptsAreDone = Generation::allFinalized() && leases == 0;
      znetenginestats engine;
      zrtNetEngineStats(engine_, &engine);
      if (scriptsAreDone && engine.LiveObjects == 0) return;
      if (!scriptsAreDone) lastWaitEnds = zrtDeadlineAfter(kLastWait);
      if (zrtDeadlineExpired(lastWaitEnds)) endWithConnections();
      if (zrtDeadlineExpired(nextReport)) {
        nextReport += kReportInterval;
        if (leases) reportLeases(leases);
        if (engine.LiveObjects) {
          std::printf(
              "[cvn] waiting for %zu live engine objects to close. "
              "Another SIGINT or SIGTERM ends the server without them\n",
              engine.LiveObjects);
        }
      }
      if (zrtDeadlineExpired(nextDrop)) {
        nextDrop += kDropInterval;
        Connection::dismissFurther(engine_);
      }
      if (zrtDeadlineExpired(graceEnds)) {
        graceEnds = ZRT_DEADLINE_NEVER;
        Connection::abortAll(engine_);
      }
    }
  }

  Config& config_;
  AppWindows& windows_;
  Problem problem_;
  znetengine* engine_ = nullptr;
  bool started_ = false;
  const Vector<GenerationRef>& generations_ = registry::topology().servers;
};

}  // namespace

bool runServers(Config& config, AppWindows& windows) { return Process(config, windows).run(); }

}  // namespace cvn
