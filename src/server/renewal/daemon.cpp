#include "server/renewal/daemon.h"

#include "fetch/transport.h"
#include "server/certificates/groups.h"
#include "server/certificates/stand_in.h"
#include "server/pack/app_files.h"
#include "server/renewal/check.h"
#include "zrt/async/cancel.h"
#include "zrt/core/concat.h"
#include "zrt/core/lock.h"
#include "zrt/core/thread.h"
#include "zrt/file/file.h"
#include "zrt/time.h"

namespace cvn::acme_daemon {
namespace {

using namespace zrt;

constexpr uint64 kFirstCheckUs = 5 * ZRT_TIME_MINUTE;
constexpr uint64 kFirstRetryUs = 10 * ZRT_TIME_MINUTE;
constexpr uint64 kStopPatienceUs = 15 * ZRT_TIME_SECOND;
constexpr uint32 kSecondsPerDay = 86400;

// What ends the thread's sleep early. It is set under the mutex.
struct Alarm {
  void ring(std::atomic<bool>& reason) {
    Lock lock(mutex);
    reason = true;
    condition.notifyAll();
  }

  // False when the daemon is to stop.
  bool sleepUntil(zdeadline deadline) {
    Lock lock(mutex);
    condition.waitUntil(mutex, deadline, [&] { return stopping || urgent; });
    urgent = false;
    return !stopping;
  }

  Mutex mutex;
  Condition condition;
  std::atomic<bool> stopping;
  std::atomic<bool> urgent;  // A host has got a stand-in, or a group another domain.
};

constinit Alarm gAlarm{};

uint64 timeUntilNextCheck(const AcmeSettings& acme) {
  if (acme.checkHour < 0) return acme.checkIntervalHours * ZRT_TIME_HOUR;
  zdatetime now;
  if (!zrtTimeLocal(zrtNow(), &now)) return ZRT_TIME_HOUR;
  return secondsUntilDailyCheck(acme, now.Hour * 3600 + now.Minute * 60 + now.Second) *
         ZRT_TIME_SECOND;
}

class Daemon {
 public:
  explicit Daemon(Config& config) : plan_(config), acme_(config.acme) {}
  ~Daemon() { fetch::stopEngine(engine_); }

  bool start(Problem& problem) {
    if (!plan_.load(problem)) return false;
    stop_.reset(zrtCancelCreate());
    engine_ = fetch::startEngine();
    if (!stop_ || !engine_) return problem.set("acme engine create/start failed");
    describeGroups();
    auto isWaiting = [&](const AcmeSettings::Group& group) {
      return lacksDomain(group) && !serversOf(acme_, group).empty();
    };
    if (std::ranges::any_of(acme_.groups, isWaiting)) gAlarm.ring(gAlarm.urgent);
    Lock untilDescribed(gAlarm.mutex);
    if (uint64 rest = restOfPause()) {
      firstPause_ = rest;
      if (gAlarm.urgent.exchange(false)) {
        std::puts(
            "[cvn] acme: the server died before an order had succeeded, so the next one waits. "
            "A restart orders at once");
      }
    }
    thread_.reset(
        zrtThreadCreate([](ptr self) { return static_cast<Daemon*>(self)->run(); }, this, 0));
    if (!thread_) return problem.set("acme thread create failed");
    describeAuthorities();
    describeSchedule();
    return true;
  }

  bool endsInTime() {
    zrtCancelRequest(stop_.get());
    forgetFailure();  // At once, since a second signal may end the process.
    return zrtThreadWaitFor(thread_.get(), kStopPatienceUs) == ZWAIT_OK;
  }

 private:
  // After a process that has died, since one that keeps crashing would order each time.
  uint64 restOfPause() const {
    zfileinfo failure;
    if (!zrtPathStat(plan_.lastFailure.get(), true, &failure)) return 0;
    uint64 age = zrtNow() - failure.Changed;
    return age < kFirstRetryUs ? kFirstRetryUs - age : 0;
  }

  void forgetFailure() const {
    IsolateError quiet;  // Mostly there was none.
    zrtFileDelete(plan_.lastFailure.get());
  }

  int32 run() {
    uint64 retry = 0;
    for (uint64 pause = firstPause_; gAlarm.sleepUntil(zrtDeadlineAfter(pause));) {
      bool canWait = true;
      for (size_t i = 0; i < acme_.groups.size() && !gAlarm.stopping; i++) {
        canWait &= checkGroup(plan_, i, engine_, stop_.get());
      }
      pause = timeUntilNextCheck(acme_);
      retry = canWait ? 0 : pauseBeforeRetry(retry, pause);
      if (canWait || gAlarm.stopping) continue;
      pause = retry;
      std::printf("[cvn] acme: next check in %u minutes with the settings of the start\n",
                  uint32(pause / ZRT_TIME_MINUTE));
    }
    forgetFailure();  // An order may have begun after the stop.
    std::puts("[cvn] acme: daemon stopped");
    return 0;
  }

  void describeGroups() const {
    for (size_t i = 0; i < acme_.groups.size(); i++) {
      const AcmeSettings::Group& group = acme_.groups[i];
      std::printf("[cvn] acme group '%s': %zu domain(s) -> %s (%zu server(s))\n", group.name,
                  group.domains.size(), plan_.outDirs[i].get(), serversOf(acme_, group).size());
      if (const AcmeSettings::Group* rival = rivalOf(acme_, group)) {
        std::printf("[cvn] warning: acme '%s' gets no certificate, as '%s' has the same out_dir\n",
                    group.name, rival->name);
      }
    }
  }

  void describeAuthorities() const {
    for (size_t i = 0; i < plan_.authorities.size(); i++) {
      const RenewalPlan::Authority& each = plan_.authorities[i];
      std::printf("[cvn] acme ca chain [%zu]: '%s' -> %s%s%s\n", i, each.name.get(), each.url,
                  each.eabKid ? " (eab)" : "", each.caPem ? " (custom trust)" : "");
    }
  }

  void describeSchedule() const {
    char schedule[32], first[32] = "now";
    if (acme_.checkHour < 0) {
      std::snprintf(schedule, sizeof schedule, "check every %uh", acme_.checkIntervalHours);
    } else {
      std::snprintf(schedule, sizeof schedule, "daily at %02d:%02u", acme_.checkHour,
                    acme_.checkMinute);
    }
    if (!gAlarm.urgent) {
      std::snprintf(first, sizeof first, "in %umin", uint32(firstPause_ / ZRT_TIME_MINUTE));
    }
    std::printf(
        "[cvn] acme: daemon started (%zu group(s), %zu ca(s) in fallback chain, %s, first check "
        "%s)\n",
        acme_.groups.size(), plan_.authorities.size(), schedule, first);
  }

  RenewalPlan plan_;
  const AcmeSettings& acme_;
  async::CancelPtr stop_;  // For a check that is under way.
  znetengine* engine_ = nullptr;
  ThreadPtr thread_;
  uint64 firstPause_ = kFirstCheckUs;
};

constinit Daemon* gDaemon = nullptr;
constinit const Config* gStart = nullptr;  // Its settings hold until a restart.

}  // namespace

uint32 secondsUntilDailyCheck(const AcmeSettings& acme, uint32 secondOfDay) {
  uint32 check = acme.checkHour * 3600 + acme.checkMinute * 60;
  return check + (check > secondOfDay ? 0 : kSecondsPerDay) - secondOfDay;
}

uint64 pauseBeforeRetry(uint64 last, uint64 untilCheck) {
  return std::min(std::max(2 * last, kFirstRetryUs), untilCheck);
}

void prepare(Config& config) {
  gStart = &config;
  if (config.acme.enabled) stand_in::allow(&config);
}

void start(Config& config) {
  if (!config.acme.enabled) return;
  replaceStandIns();
  IsolateError isolated;
  Problem problem;
  Owned<Daemon> daemon(new (onHeap()) Daemon(config));
  if (!daemon) problem.set("acme: out of memory (config snapshot)");
  if (daemon && daemon->start(problem)) {
    gDaemon = daemon.release();
  } else {
    std::printf("[cvn] %s; no certificate is renewed until a restart\n", problem.text());
  }
}

void compareSettings(const Config& running, const Config& wanted) {
  auto differsFrom = [&](const Config& other) {
    return !zrtValueEqualNullable(other.acme.written.get(), wanted.acme.written.get());
  };
  if (differsFrom(running) && differsFrom(*gStart)) {
    std::puts("[cvn] acme: settings changed; restart required to apply");
  }
}

void replaceStandIns() {
  if (stand_in::anyNew()) gAlarm.ring(gAlarm.urgent);
}

void stop() {
  gAlarm.ring(gAlarm.stopping);
  if (gDaemon && gDaemon->endsInTime()) destroy(std::exchange(gDaemon, nullptr));
  stand_in::allow(nullptr);
}

bool lingers() { return gDaemon != nullptr; }

}  // namespace cvn::acme_daemon
