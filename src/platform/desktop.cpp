#include "platform/desktop.h"

#include <dlfcn.h>
#include <locale.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>
#include <string_view>
#include <utility>

#include "platform/stop_signal.h"

namespace zrt::platform::desktop {
namespace {

void* gLibrary;  // Its handle also finds GTK and GLib. It is never unloaded.

// The functions are declared by their calls: objects are void*, and gboolean and enumerations int.
template <class Result = void, class... Arguments>
Result call(const char* name, Arguments... arguments) {
  return reinterpret_cast<Result (*)(Arguments...)>(dlsym(gLibrary, name))(arguments...);
}

constexpr int kDefaultPriority = 0, kHighPriority = -100, kReadable = 1, kHungUp = 16;
constexpr int kTopLevel = 0, kIconified = 2, kDownloadsFolder = 2;
constexpr int kClosesWithParent = 2, kWarning = 1, kOkButton = 1;
constexpr int kNavigation = 0, kCannotShow = 101, kCancelled = 400;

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

// The handler is a lambda or function of the signal's own parameters and result.
void connect(void* object, const char* signal, auto handler, void* data) {
  call("g_signal_connect_data", object, signal, +handler, data, nullptr, 0);
}

void *gLastingContext, *gPassingContext;  // By what becomes of the data that pages store.
DownloadHandlers gDownloadHandlers;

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
}

// In the program that the user has for addresses of this scheme. The page chooses the address, so
// nothing is opened by what lies there.
void launch(const char* scheme, const char* address) {
  void* program = call<void*>("g_app_info_get_default_for_uri_scheme", scheme);
  if (!program) return;
  void* context =
      call<void*>("gdk_display_get_app_launch_context", call<void*>("gdk_display_get_default"));
  void* addresses = call<void*>("g_list_append", nullptr, address);
  // The program inherits the signals that this thread blocks, and couldn't be ended.
  sigset_t none, before;
  sigemptyset(&none);
  pthread_sigmask(SIG_SETMASK, &none, &before);
  call("g_app_info_launch_uris", program, addresses, context, nullptr);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  call("g_list_free", addresses);
  call("g_object_unref", context);
  call("g_object_unref", program);
}

// Programs for other schemes may trust what they are given, so a browser would ask first.
void openOutside(std::string_view address) {
  for (const char* scheme : {"http", "https", "mailto", "tel"}) {
    if (address.substr(0, address.find(':')) == scheme) launch(scheme, address.data());
  }
}

const char* addressOf(void* navigation) {
  void* request = call<void*>("webkit_navigation_action_get_request", navigation);
  return call<const char*>("webkit_uri_request_get_uri", request);
}

// For links to a new window, which there never is.
void* openNewWindow(void*, void* navigation, void*) {
  openOutside(addressOf(navigation));
  return nullptr;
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
  if (owner) {
    call("gtk_window_set_title", window, call<const char*>("gtk_window_get_title", owner));
  }
  auto answered = [](void* window, int, void*) { call("gtk_widget_destroy", window); };
  connect(window, "response", answered, nullptr);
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
  if (!call<int>("gtk_init_check", nullptr, nullptr)) return false;
  gDownloadHandlers = handlers;
  gLastingContext = call<void*>("webkit_web_context_get_default");
  connect(gLastingContext, "download-started", startDownload, nullptr);
  askForUsersLanguages();
  return true;
}

void setPassingStorage(const char* folder) {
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

bool Window::create(const char* title, const PageRights& rights, const Events& events) {
  view_ = call<void*>("webkit_web_view_new_with_context",
                      rights.lastingStorage ? gLastingContext : gPassingContext);
  if (!view_) return false;
  call("webkit_settings_set_enable_developer_extras",
       call<void*>("webkit_web_view_get_settings", view_), int{rights.developerTools});
  window_ = call<void*>("gtk_window_new", kTopLevel);
  call("gtk_window_set_title", window_, title);
  call("gtk_container_add", window_, view_);

  events_ = events;
  auto closing = [](void*, void*, Window* self) -> int {
    self->events_.onClose(self->events_.data);
    return true;  // Handled.
  };
  auto focused = [](void* window, void*, void*) -> int {
    call("gtk_window_set_urgency_hint", window, 0);
    return false;
  };
  auto pageLost = [](void*, int, Window* self) { self->events_.onPageLost(self->events_.data); };
  connect(window_, "delete-event", closing, this);
  connect(window_, "focus-in-event", focused, nullptr);
  connect(view_, "web-process-terminated", pageLost, this);
  connect(view_, "create", openNewWindow, nullptr);
  connect(view_, "drag-data-received", noteDrop, this);
  connect(view_, "decide-policy", noteNavigation, this);
  connect(view_, "load-failed", handleFailure, this);
  return true;
}

// The page gets what is dropped on it. If it has no place for that, the view would go there, and
// what the user has typed would be gone.
int Window::noteNavigation(void*, void* decision, int type, Window* self) {
  if (type != kNavigation) return false;  // Allowed, as by default.
  void* action = call<void*>("webkit_navigation_policy_decision_get_navigation_action", decision);
  self->userNavigates_ = call<int>("webkit_navigation_action_is_user_gesture", action);
  bool followsDrop = !self->userNavigates_ && self->dropped_ &&
                     call<int>("g_strv_contains", self->dropped_, addressOf(action));
  if (followsDrop) call("webkit_policy_decision_ignore", decision);
  return followsDrop;
}

void Window::noteDrop(void*, void*, int, int, void* data, unsigned, unsigned, Window* self) {
  void* addresses = call<void*>("gtk_selection_data_get_uris", data);
  if (addresses) call("g_strfreev", std::exchange(self->dropped_, addresses));
}

// An address that no web view can show leaves the page as it is.
int Window::handleFailure(void*, int, const char* address, void* error, Window* self) {
  uint32_t domain = call<uint32_t>("webkit_policy_error_quark");
  if (!call<int>("g_error_matches", error, domain, kCannotShow)) return false;
  if (self->userNavigates_) openOutside(address);
  return true;
}

void Window::destroy() {
  call("gtk_widget_destroy", window_);
  window_ = view_ = nullptr;
}

void Window::resize(int width, int height) {
  call("gtk_window_set_default_size", window_, width, height);
}

void Window::setMinimumSize(int width, int height) {
  call("gtk_widget_set_size_request", window_, width, height);
}

void Window::move(int x, int y) { call("gtk_window_move", window_, x, y); }

void Window::maximize() { call("gtk_window_maximize", window_); }

Rectangle Window::bounds() const {
  Rectangle bounds;
  call("gtk_window_get_position", window_, &bounds.x, &bounds.y);
  call("gtk_window_get_size", window_, &bounds.width, &bounds.height);
  return bounds;
}

bool Window::isMaximized() const { return call<int>("gtk_window_is_maximized", window_); }

bool Window::isMinimized() const {
  void* surface = call<void*>("gtk_widget_get_window", window_);
  return surface && call<int>("gdk_window_get_state", surface) & kIconified;
}

void Window::show() { call("gtk_widget_show_all", window_); }

// A window that comes back is placed anew, unless it has been told a position.
void Window::hide() {
  Rectangle before = bounds();
  call("gtk_widget_hide", window_);
  move(before.x, before.y);
}

void Window::present() {
  call("gtk_window_present", window_);
  bool inFront = call<int>("gtk_window_is_active", window_);
  if (!inFront) call("gtk_window_set_urgency_hint", window_, 1);  // Until the focus comes.
}

void Window::requestClose() { call("gtk_window_close", window_); }

void Window::loadUrl(const char* url) { call("webkit_web_view_load_uri", view_, url); }

void Window::reload() { loadUrl(call<const char*>("webkit_web_view_get_uri", view_)); }

void Window::loadHtml(const char* html) { call("webkit_web_view_load_html", view_, html, nullptr); }

}  // namespace zrt::platform::desktop
