#include "platform/desktop.h"

#include <locale.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>
#include <string_view>
#include <utility>

#include "platform/desktop_library.h"
#include "platform/file.h"
#include "platform/stop_signal.h"

namespace zrt::platform::desktop {
namespace {

constexpr int kDefaultPriority = 0, kHighPriority = -100, kReadable = 1, kHungUp = 16;
constexpr int kDownloadsFolder = 2, kCancelled = 400;
constexpr int kClosesWithParent = 2, kWarning = 1, kOkButton = 1;

// As GLib reports it.
struct Error {
  uint32_t domain;
  int code;
  const char* message;
};

// A task on its way through GLib, which frees it.
struct Source {
  static Source* create(Task task, void* data) {
    return new (call<void*>("g_malloc", sizeof(Source))) Source{task, data};
  }
  static void destroy(void* source) { call("g_free", source); }

  Task task;
  void* data;
};

DownloadHandlers gDownloadHandlers;
int gDownloads, gWarnings;  // How many there are now.
bool gHasReceived;

// For as long as the object lives. A download's goes when the file is whole, or when that has
// failed, in whatever way.
void countIn(int& number, void* object) {
  auto gone = +[](int* number, void*) { --*number; };
  call("g_object_weak_ref", object, gone, &number);
  ++number;
}

void startDownload(void*, void* download, void*) {
  auto choosePlace = [](void* download, const char* name, void*) -> int {
    gDownloadHandlers.choosePlace({download}, name);
    if (!Download{download}.path()) call("webkit_download_cancel", download);
    return true;
  };
  auto failed = [](void* download, Error* error, void*) {
    if (error->code != kCancelled) gDownloadHandlers.onFailure({download}, error->message);
  };
  connect(download, "decide-destination", choosePlace, nullptr);
  connect(download, "failed", failed, nullptr);
  auto received = [](void*, uint64_t, void*) { gHasReceived = true; };
  connect(download, "received-data", received, nullptr);
  countIn(gDownloads, download);
}

// The web view would take them from the process's locale, which is "C".
void askForUsersLanguages() {
  const char* languages[16] = {};
  size_t count = 0;
  for (auto name = call<const char* const*>("g_get_language_names"); *name; ++name) {
    // "de_DE.UTF-8" has "de_DE" beside it, which is enough.
    if (!std::strpbrk(*name, ".@") && count < std::size(languages) - 1) languages[count++] = *name;
  }
  call("webkit_web_context_set_preferred_languages", gLastingContext, languages);
}

std::atomic<bool> gDisplayLost;

// The toolkit's next step would be to end the process, and scripts have something to save.
[[noreturn]] void loseDisplay() {
  gDisplayLost = true;
  requestStop();
  while (true) pause();
}

// X has a function for it. With Wayland, whoever sees first that the connection has gone wins.
void expectDisplayLoss() {
  void* display = call<void*>("gdk_display_get_default");
  std::string_view type = call<const char*>("g_type_name_from_instance", display);
  if (type == "GdkWaylandDisplay") {
    void* connection = call<void*>("gdk_wayland_display_get_wl_display", display);
    auto hungUp = +[](int, int, void*) -> int { loseDisplay(); };
    call("g_unix_fd_add_full", kHighPriority, call<int>("wl_display_get_fd", connection), kHungUp,
         hungUp, nullptr, nullptr);
  } else {
    auto failed = +[](void*) -> int { loseDisplay(); };
    call("XSetIOErrorHandler", failed);
  }
}

}  // namespace

bool hasDisplay() {
  auto isSet = [](const char* name) { return std::getenv(name) && *std::getenv(name); };
  return isSet("DISPLAY") || isSet("WAYLAND_DISPLAY");
}

const char* Download::folder() {
  return call<const char*>("g_get_user_special_dir", kDownloadsFolder);
}

const char* Download::address() const {
  return call<const char*>("webkit_uri_request_get_uri",
                           call<void*>("webkit_download_get_request", object));
}

const char* Download::path() const {
  return call<const char*>("webkit_download_get_destination", object);
}

void Download::saveTo(const char* path) const {
  call("webkit_download_set_allow_overwrite", object, true);
  call("webkit_download_set_destination", object, path);
}

void Download::showWarning(const char* text) const {
  void* view = call<void*>("webkit_download_get_web_view", object);
  auto create = reinterpret_cast<void* (*)(void*, int, int, int, const char*, ...)>(
      dlsym(gLibrary, "gtk_message_dialog_new"));
  void* owner = view ? call<void*>("gtk_widget_get_toplevel", view) : nullptr;
  void* window = create(owner, kClosesWithParent, kWarning, kOkButton, "%s", text);
  call("gtk_window_set_title", window,
       owner ? call<const char*>("gtk_window_get_title", owner)
             : call<const char*>("g_get_prgname"));
  auto answered = [](void* window, int, void*) { call("gtk_widget_destroy", window); };
  connect(window, "response", answered, nullptr);
  countIn(gWarnings, window);
  call("gtk_widget_show", window);
}

bool load() {
  gLibrary = dlopen("libwebkit2gtk-4.1.so.0", RTLD_NOW | RTLD_LOCAL);
  return gLibrary;
}

bool start(const DownloadHandlers& handlers) {
  // Only for this thread, or scripts would write "1,5".
  call("gtk_disable_setlocale");
  uselocale(newlocale(LC_ALL_MASK, "", nullptr));
  // Ctrl+C also reaches the web view's helpers, which have yet to save what the page stores.
  spareProgramsOfThread();
  if (!call<int>("gtk_init_check", nullptr, nullptr)) return false;
  gDownloadHandlers = handlers;
  gLastingContext = call<void*>("webkit_web_context_get_default");
  connect(gLastingContext, "download-started", startDownload, nullptr);
  askForUsersLanguages();
  return true;
}

// GLib asks the environment, as the process's locale is "C".
bool userReadsChinese() {
  return std::string_view(*call<const char* const*>("g_get_language_names")).starts_with("zh");
}

// A helper of the web view writes a moment longer than we live, and by the folder's own path it
// would make anew what has been removed. The way through this process ends with it.
void setPassingStorage(const char* folder) {
  static Descriptor anchor;
  char path[40];
  if (folder && openAnchor(folder, true, &anchor) == 0) {
    std::snprintf(path, sizeof path, "/proc/%d/fd/%d", getpid(), anchor.get());
    folder = path;
  }
  auto create = reinterpret_cast<void* (*)(const char*, ...)>(
      dlsym(gLibrary, "webkit_website_data_manager_new"));
  void* storage = create("base-data-directory", folder, "base-cache-directory", folder, nullptr);
  gPassingContext = call<void*>("webkit_web_context_new_with_website_data_manager", storage);
  connect(gPassingContext, "download-started", startDownload, nullptr);
}

void run() {
  expectDisplayLoss();
  call("gtk_main");
}

bool displayLost() { return gDisplayLost; }

bool isSaving() { return gDownloads > 0; }
bool isWarning() { return gWarnings > 0; }
bool hasReceived() { return std::exchange(gHasReceived, false); }

void quit() { call("gtk_main_quit"); }

void post(Task task, void* data, uint32_t delayMilliseconds) {
  auto runOnce = +[](Source* source) -> int { return source->task(source->data), false; };
  call("g_timeout_add_full", kDefaultPriority, delayMilliseconds, runOnce,
       Source::create(task, data), Source::destroy);
}

void watch(int descriptor, Task task, void* data) {
  auto runAgain = +[](int, int, Source* source) -> int { return source->task(source->data), true; };
  call("g_unix_fd_add_full", kDefaultPriority, descriptor, kReadable, runAgain,
       Source::create(task, data), Source::destroy);
}

Rectangle screenBounds() {
  void* display = call<void*>("gdk_display_get_default");
  int count = call<int>("gdk_display_get_n_monitors", display);
  if (count == 0) return {};
  int left = INT_MAX, top = INT_MAX, right = INT_MIN, bottom = INT_MIN;
  for (int i = 0; i < count; ++i) {
    Rectangle monitor;
    call("gdk_monitor_get_geometry", call<void*>("gdk_display_get_monitor", display, i), &monitor);
    left = std::min(left, monitor.x);
    top = std::min(top, monitor.y);
    right = std::max(right, monitor.x + monitor.width);
    bottom = std::max(bottom, monitor.y + monitor.height);
  }
  return {left, top, right - left, bottom - top};
}

}  // namespace zrt::platform::desktop
