// The desktop windows of the app servers. They only display: whatever goes wrong here, the servers
// go on serving without them. Where only the web view is missing, the user's browser stands in.
//
// One thread owns all windows. The methods are the main thread's, and post to it. The windows open
// before the servers are assembled, with a loading page, and a reload leaves them as they are.
#pragma once

#include <atomic>
#include <optional>

#include "platform/desktop.h"
#include "platform/single_instance.h"
#include "server/config/config.h"
#include "server/window/pages.h"
#include "server/window/settings.h"
#include "zrt/core/lock.h"
#include "zrt/thread.h"

namespace cvn {

class AppWindows {
 public:
  // A status if this process is to end with that: another one has the executable's windows, and has
  // been woken, or serves the same app without any. One that is ending is waited for first. The
  // configuration must outlive the windows.
  std::optional<int> open(Config& config);
  // The servers are running.
  void showSites();
  // They never will be. Returns when the user has seen it.
  void showFailure(const Wording& message, cstr reason);
  void close();
  // After close(), with all else done. A process that has a thread for this ends here: the
  // toolkit's exit handlers abort on any thread but its own, and one that awaits wake-ups goes on
  // to the end.
  void finish(int exitStatus);

 private:
  struct App {
    AppWindows& owner;
    const CVN_ServerInfo& server;
    WindowSettings settings{server};
    zrt::platform::desktop::Window window{};
    zrt::Owned<char> url{};
    zdeadline shortLifeEnds = 0;  // Of the page, after it was loaded again.
    bool isDead = false;          // And so is the window, until a page is loaded.
  };
  enum class Stage { kStarting, kHeadless, kInBrowser, kSecondInstance, kShowing };

  Stage awaitThread();
  bool claim(uint32 name);
  bool isServedAlready();
  int leaveToFirst();
  template <void (AppWindows::*kMethod)()>
  bool startThread();
  template <void (AppWindows::*kMethod)()>
  void post(uint32 delayMilliseconds = 0);

  // On a thread of its own, where there are no windows.
  void browse();

  // On the windows' thread.
  void run();
  Stage begin();
  void create(App& app);
  void onClose(App& app);
  void stopOnceSaved();
  static void onPageLost(App& app);
  void forEachWindow(auto visit);
  static void loadSite(App& app);
  void loadSites();
  void loadFailure();
  void wake();
  void requestCloses();
  void destroyAll();

  cstr configPath_ = nullptr;
  zrt::Vector<App> apps_;
  size_t unshownApps_ = 0;
  zrt::Owned<char> failurePage_;
  zrt::Owned<char> passingStorage_;  // A folder.
  zrt::platform::SingleInstance instance_;
  zrt::platform::PathBuffer first_;  // The configuration of the process that runs already.
  zrt::Handle<zthread, zrtThreadDestroy> thread_;
  std::atomic<uint32> stoppingWindows_ = 0;  // Those open that don't hide.
  Stage stage_ = Stage::kStarting;           // The main thread's.
  std::atomic<bool> hasFailed_ = false;      // The windows only show why nothing is served.
  // The windows' thread's: 0, or after the user has closed the app, when it ends though downloads
  // have not, unless more of them arrives.
  zdeadline savingEnds_ = 0;

  zrt::Mutex mutex_;
  zrt::Condition begun_;
  Stage begunAs_ GUARDED_BY(mutex_) = Stage::kStarting;  // What begin() has returned.
};

}  // namespace cvn
