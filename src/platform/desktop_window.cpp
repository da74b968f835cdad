#include <signal.h>

#include <cstdio>
#include <string_view>
#include <utility>

#include "platform/desktop.h"
#include "platform/desktop_library.h"
#include "platform/file.h"
#include "platform/locations.h"

namespace zrt::platform::desktop {
namespace {

constexpr int kTopLevel = 0, kIconified = 2, kNavigation = 0, kCannotShow = 101;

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

// The web view keeps what pages store, but cookies only where it is told. They know no port, so
// each executable has its own, in a folder that only the user can read.
void keepCookies() {
  constexpr int kSqlite = 1;
  PathBuffer file;
  std::snprintf(file, sizeof file, "%s/%s/cookies-%08x/cookies.sqlite",
                call<const char*>("g_get_user_data_dir"), call<const char*>("g_get_prgname"),
                call<unsigned>("g_str_hash", executablePath()));
  void* folder = call<void*>("g_path_get_dirname", file);
  if (call<int>("g_mkdir_with_parents", folder, 0700) == 0) {
    call("webkit_cookie_manager_set_persistent_storage",
         call<void*>("webkit_web_context_get_cookie_manager", gLastingContext), file, kSqlite);
  }
  call("g_free", folder);
}

}  // namespace

bool Window::create(const char* title, const PageRights& rights, const Events& events) {
  if (rights.lastingStorage) keepCookies();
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
  if (followsDrop) {
    call("webkit_policy_decision_ignore", decision);
    call("g_strfreev", std::exchange(self->dropped_, nullptr));  // The page may go there later.
  }
  return followsDrop;
}

void Window::noteDrop(void* view, void* drag, int, int, void* data, unsigned, unsigned,
                      Window* self) {
  if (call<void*>("gtk_drag_get_source_widget", drag) == view) return;  // It stays anyway.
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
