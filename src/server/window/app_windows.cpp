/*
 * Shows the enabled services of class "app" in desktop windows, or in the browser when the web
 * view is missing, and lets a second start of the program wake the first. open() has begin() run
 * on a new thread and waits for the stage it reaches. By that stage showSites(), showFailure() and
 * close() decide what to do, and they post work on windows to that thread. Closing the last window
 * that doesn't hide leads through stopOnceSaved() to a stop request. close() has to come before
 * finish(), which waits for the windows' thread to end.
 */
#include "server/window/app_windows.h"

#include <cstdio>
#include <cstdlib>

#include "cvn_webview.h"
#include "platform/environment.h"
#include "platform/locations.h"
#include "platform/process_setup.h"
#include "platform/stop_signal.h"
#include "server/config/problem.h"
#include "server/window/downloads.h"
#include "server/window/placement.h"
#include "zrt/core/concat.h"
#include "zrt/environment.h"
#include "zrt/file_tree.h"
#include "zrt/process.h"

namespace cvn {
namespace {

using namespace zrt;
namespace desktop = platform::desktop;

constexpr size_t kMostWindows = 32;
constexpr uint64 kFailureShown = 600'000'000, kCloseWait = 5'000'000;
// kPatience serves both sides: a new process waits that long for one that is ending, and saving
// may go on that long without receiving anything.
constexpr uint64 kPromptAnswer = 1'000'000, kPatience = 60'000'000;
constexpr uint64 kShortLife = 60'000'000;  // A page that dies again this soon is left alone.

// FNV-1a, which is the same in every process.
uint32 hashOf(std::string_view text, uint32 hash = 0x811c9dc5) {
  // The start value may be the hash of another text, which joins two texts into one name, as in
  // isServedAlready(). An empty text leaves it as it is. The product wraps at 32 bits, as the
  // algorithm wants.
  for (uint8 byte : text) hash = (hash ^ byte) * 16777619;
  return hash;
}

void reportMissingWebView(const WindowSettings& settings) {
  if (settings.meansHeadless) {
    std::puts("[cvn] app: web view missing, headless (install_fallback=headless)");
  } else {
    std::printf("[cvn] app: web view missing, headless (it needs a display and the package %s)\n",
                desktop::kPackage);
  }
}

// A browser asks no proxy for this machine's own addresses, but the web view does.
void exemptLoopbackFromProxy() {
  Owned<char> others(zrtEnvGet("no_proxy"));
  if (!others) others.reset(zrtEnvGet("NO_PROXY"));
  constexpr cstr kLoopback = "127.0.0.1,localhost,::1";
  bool isAlone = !others || !*others;
  Owned<char> all = isAlone ? concat({kLoopback}) : concat({others.get(), ",", kLoopback});
  if (all) platform::setForLibraries("no_proxy", all.get());
}

}  // namespace

// The method is a template argument and not a captured value, so the lambda captures nothing and
// can be passed as a plain function pointer. The object itself travels as the untyped argument and
// has to outlive the thread.
template <void (AppWindows::*kMethod)()>
bool AppWindows::startThread() {
  auto body = [](ptr self) -> int32 { return (static_cast<AppWindows*>(self)->*kMethod)(), 0; };
  thread_.reset(zrtThreadCreate(body, this, 0));
  return bool(thread_);
}

template <void (AppWindows::*kMethod)()>
void AppWindows::post(uint32 delayMilliseconds) {
  auto task = [](ptr self) { (static_cast<AppWindows*>(self)->*kMethod)(); };
  desktop::post(task, this, delayMilliseconds);
}

// Returns the exit status if this process is to leave at once, and nothing if it is to go on
// serving, with or without windows.
std::optional<int> AppWindows::open(Config& config) {
  IsolateError isolated;
  configPath_ = config.path;
  for (const CVN_ServerInfo& server : config.servers) {
    if (!server.Enabled || std::string_view(server.Class) != "app") continue;
    // Of 35 such services 32 are kept and 3 only counted, for the message in begin(). One that
    // can't be stored for lack of memory counts the same way.
    if (apps_.size() == kMostWindows || !apps_.push({*this, server})) ++unshownApps_;
  }
  if (apps_.empty()) return {};
  stage_ = awaitThread();
  if (stage_ == Stage::kShowing) return {};
  // Outside kShowing, run() returns right after begin(). Waiting for that leaves thread_ free for
  // browse() and ends the other thread's use of instance_ before this one claims.
  if (thread_) zrtThreadWait(thread_.get());
  if (stage_ == Stage::kSecondInstance || isServedAlready()) return leaveToFirst();
  return {};
}

// One that is ending may still be saving, and two would use the same data.
bool AppWindows::claim(uint32 name) {
  if (instance_.claim(name, kPromptAnswer, first_)) return true;
  // A path in first_ means that the other process has answered, so waiting longer would gain
  // nothing. An empty one leaves open whether it is just ending.
  if (*first_ || platform::stopRequested()) return false;
  std::puts("[cvn] app: another instance is busy, waiting for it");
  return instance_.claim(name, kPatience, first_);
}

// Headless services may share an executable. But whoever starts the same app again, and sees
// nothing, would leave one more server each time, unless its port is taken.
bool AppWindows::isServedAlready() {
  auto takesAnyPort = [](const App& app) { return app.server.Port == 0; };
  // Unlike the name in begin(), this one includes the configuration's path, so one executable can
  // serve several configurations side by side.
  return (stage_ == Stage::kInBrowser || std::ranges::any_of(apps_, takesAnyPort)) &&
         !claim(hashOf(configPath_, hashOf(platform::executablePath())));
}

// The status is 0 if the first instance runs the same configuration, and 1 if it runs another or
// gave no answer in time. A stop request during the wait also ends with 0.
int AppWindows::leaveToFirst() {
  if (!*first_) {
    if (platform::stopRequested()) return 0;
    std::puts("[cvn] app: another instance neither answers nor ends, exit");
    return 1;
  }
  bool isOther = std::string_view(first_) != configPath_;
  std::printf("[cvn] app: another instance running, wake signal sent, exit");
  if (isOther) std::printf(": it runs %s; each app needs its own copy of the executable", first_);
  std::puts("");
  return isOther;
}

AppWindows::Stage AppWindows::awaitThread() {
  if (!desktop::hasDisplay()) {
    reportMissingWebView(apps_[0].settings);
    return Stage::kHeadless;
  }
  // This comes before the thread starts, since changing the environment while another thread reads
  // it isn't safe, and the web view is to find the setting when it loads.
  exemptLoopbackFromProxy();
  if (!startThread<&AppWindows::run>()) {
    for (const App& app : apps_) {
      std::printf("[cvn] app '%s': UI thread create failed, headless\n", app.server.Name);
    }
    return Stage::kHeadless;
  }
  // run() sets the stage under the same mutex, so its notification can't slip in between the check
  // and the wait.
  Lock lock(mutex_);
  while (begunAs_ == Stage::kStarting) begun_.wait(mutex_);
  return begunAs_;
}

void AppWindows::showSites() {
  for (App& app : apps_) {
    // A headless app keeps a null url, by which browse() later knows that there is nothing to
    // open.
    if (stage_ == Stage::kHeadless || !(app.url = startUrl(app.server))) continue;
    std::printf("[cvn] app '%s': frontend ready -> %s\n", app.server.Name, app.url.get());
  }
  if (stage_ == Stage::kShowing) {
    post<&AppWindows::loadSites>();
  } else if (stage_ == Stage::kInBrowser || instance_.descriptor() >= 0) {
    startThread<&AppWindows::browse>();
  }
}

void AppWindows::showFailure(const Wording& message, cstr reason) {
  if (stage_ != Stage::kShowing) return;
  hasFailed_ = true;
  failurePage_ = failurePage(message, reason, desktop::userReadsChinese());
  if (!failurePage_) return;
  // If every window hides, the count is 0 and the loop below would end at once. With this it is 1,
  // loadFailure() makes it 2 for one such window and then takes this one back, and the user's
  // closing brings it to 0.
  ++stoppingWindows_;  // Until loadFailure() has counted them.
  post<&AppWindows::loadFailure>();
  zdeadline end = zrtDeadlineAfter(kFailureShown);
  while (stoppingWindows_ && !platform::stopRequested() && !zrtDeadlineExpired(end)) zrtSleep(20);
}

void AppWindows::close() {
  if (stage_ == Stage::kShowing) post<&AppWindows::destroyAll>();
}

void AppWindows::finish(int exitStatus) {
  // A thread may still be in browse() or in the windows' loop at this point, so the process is
  // ended explicitly and not by returning.
  if (!thread_) return;
  bool isClosing = stage_ == Stage::kShowing && !desktop::displayLost();
  if (isClosing) zrtThreadWaitFor(thread_.get(), kCloseWait);
  // The web view's helper may be adding to it.
  for (int tries = 5; tries > 0 && !zrtDirRemoveAll(passingStorage_.get()); --tries) zrtSleep(1);
  platform::endProcess(exitStatus);
}

// Once, and again whenever the user starts the app anew. A headless one only answers.
void AppWindows::browse() {
  do {
    for (App& app : apps_) {
      if (!app.url || zrtProcessOpen(app.url.get())) continue;
      std::printf("[cvn] app '%s': no browser: %s\n", app.server.Name, describeError().text());
    }
  } while (instance_.awaitWakeUp(configPath_));
}

// ---- On the windows' thread ----

void AppWindows::run() {
  Stage stage = begin();
  {
    Lock lock(mutex_);
    begunAs_ = stage;
    begun_.notifyOne();
  }
  // Entered only after the notification, or open() would wait until the windows were gone.
  if (stage == Stage::kShowing) desktop::run();
}

AppWindows::Stage AppWindows::begin() {
  const WindowSettings& settings = apps_[0].settings;
  bool isInstalled = !Owned<char>(zrtEnvGet("CVN_WV2_FORCE_MISSING")) && desktop::load();
  if (!isInstalled && !settings.meansHeadless) {
    std::printf(
        "[cvn] app: web view missing, so the browser shows the pages (it needs the package %s)\n",
        desktop::kPackage);
    return Stage::kInBrowser;
  }
  if (!isInstalled || !desktop::start({saveDownload, dropDownload})) {
    reportMissingWebView(settings);
    return Stage::kHeadless;
  }
  // Claimed before any folder or window is made, so a second instance leaves nothing behind. The
  // name is the executable's alone, so with windows even another configuration counts as a second
  // instance.
  if (!claim(hashOf(platform::executablePath()))) return Stage::kSecondInstance;

  // A context without any folder would be simpler, but its databases take no files.
  passingStorage_.reset(zrtDirTemp(nullptr, "cvn-app-", nullptr));
  desktop::setPassingStorage(passingStorage_.get());
  for (App& app : apps_) create(app);
  if (unshownApps_) {
    std::printf("[cvn] app: %zu app services but window cap %zu, extra run headless\n",
                apps_.size() + unshownApps_, kMostWindows);
  }
  if (instance_.descriptor() >= 0) {
    auto woken = [](ptr self) { static_cast<AppWindows*>(self)->wake(); };
    desktop::watch(instance_.descriptor(), woken, this);
  }
  Owned<char> autoClose(zrtEnvGet("CVN_APP_AUTOCLOSE_MS"));
  // atoi() gives 0 for text that isn't a number, and like a negative number that sets no timer.
  if (int delay = autoClose ? std::atoi(autoClose.get()) : 0; delay > 0) {
    post<&AppWindows::requestCloses>(delay);
  }
  return Stage::kShowing;
}

void AppWindows::create(App& app) {
  const WindowSettings& settings = app.settings;
  cstr name = app.server.Name;
  std::printf("[cvn] app '%s': frontend window loading (close=%s)\n", name,
              settings.hides ? "hide" : "stop");
  Owned<char> title = concat({settings.title});
  // The window keeps the app's address, so apps_ mustn't grow or move any more. open() fills it
  // before it starts the thread.
  desktop::Window::Events events{
      [](ptr app) { static_cast<App*>(app)->owner.onClose(*static_cast<App*>(app)); },
      [](ptr app) { onPageLost(*static_cast<App*>(app)); }, &app};
  if (!title || !app.window.create(title.get(), settings.rights, events)) {
    std::printf("[cvn] app '%s': webview create failed, headless\n", name);
    return;
  }
  // Counts only windows whose closing should end the program. One that failed to open has returned
  // above, and onClose() would never take it off again.
  if (!settings.hides) ++stoppingWindows_;
  app.window.resize(settings.width, settings.height);
  if (settings.minWidth && settings.minHeight) {
    app.window.setMinimumSize(settings.minWidth, settings.minHeight);
  }
  restorePlacement(app.window, name);
  if (Owned<char> page = loadingPage(desktop::userReadsChinese())) app.window.loadHtml(page.get());
  app.window.show();
}

void AppWindows::onClose(App& app) {
  // Saved before the window is hidden or destroyed, as there is no placement to ask for
  // afterwards.
  savePlacement(app.window, app.server.Name);
  if (app.settings.hides) return app.window.hide();
  app.window.destroy();
  if (--stoppingWindows_ > 0) return;
  savingEnds_ = zrtDeadlineAfter(kPatience);
  stopOnceSaved();
}

// Calls itself again through the queue until nothing is being saved. Data that arrives moves the
// deadline, so a slow download may finish while a stalled one is given up. An open warning holds
// up the stop without limit.
void AppWindows::stopOnceSaved() {
  if (!savingEnds_) return;  // The user has started the app again.
  if (desktop::hasReceived()) savingEnds_ = zrtDeadlineAfter(kPatience);
  bool waits = desktop::isWarning() || (desktop::isSaving() && !zrtDeadlineExpired(savingEnds_));
  if (!waits) return platform::requestStop();
  forEachWindow([](App& app) { app.window.destroy(); });  // Those that hide.
  post<&AppWindows::stopOnceSaved>(100);
}

// Once, since a page may end its process each time. After that the user has to ask for it.
void AppWindows::onPageLost(App& app) {
  // A second death before shortLifeEnds marks the page dead, while a later one gets another
  // reload. loadSite() clears the mark, as when wake() finds it set.
  app.isDead = !zrtDeadlineExpired(app.shortLifeEnds);
  std::printf("[cvn] app '%s': the process that shows the page has died%s\n", app.server.Name,
              app.isDead ? " again" : ", and the page is loaded again");
  if (app.isDead) return;
  app.shortLifeEnds = zrtDeadlineAfter(kShortLife);
  app.window.reload();
}

// Passes over apps whose window couldn't be created or is already destroyed.
void AppWindows::forEachWindow(auto visit) {
  for (App& app : apps_) {
    if (app.window.exists()) visit(app);
  }
}

void AppWindows::loadSite(App& app) {
  app.isDead = false;
  if (app.url) app.window.loadUrl(app.url.get());
}

void AppWindows::loadSites() { forEachWindow(loadSite); }

void AppWindows::loadFailure() {
  forEachWindow([&](App& app) {
    // Nothing runs that a hidden window could come back to.
    if (std::exchange(app.settings.hides, false)) {
      // The window now stops the program when closed, so it has to be in the count that onClose()
      // lowers.
      ++stoppingWindows_;
      app.window.present();
    }
    app.window.loadHtml(failurePage_.get());
  });
  --stoppingWindows_;
}

void AppWindows::wake() {
  // The user may have mended the cause of a failure, so the new process is to try for itself.
  bool givesWay = hasFailed_;
  // An empty answer makes the new process treat this one as busy: its claim() then waits with
  // kPatience while this one stops.
  if (!instance_.takeWakeUp(givesWay ? "" : configPath_)) return;
  if (givesWay) return platform::requestStop();
  // The windows are gone by then and the count is 0, so create() builds both up again. Setting the
  // deadline to 0 also makes a stopOnceSaved() that is still queued return without stopping.
  if (std::exchange(savingEnds_, 0)) {
    for (App& app : apps_) create(app);
    loadSites();
  }
  forEachWindow([](App& app) {
    if (app.isDead) loadSite(app);
    app.window.present();
  });
}

void AppWindows::requestCloses() {
  forEachWindow([](App& app) { app.window.requestClose(); });
}

void AppWindows::destroyAll() {
  forEachWindow([](App& app) { app.window.destroy(); });
  // The servers still send what was asked for, as when a page has a button to quit.
  if (desktop::isSaving()) return post<&AppWindows::destroyAll>(100);
  // Ends desktop::run() and with it the thread, for which finish() waits no longer than
  // kCloseWait, even if something is still being saved.
  desktop::quit();
}

}  // namespace cvn

int cvnWebviewAvailable() { return 1; }

int cvnWebviewVersion() { return 1200; }
