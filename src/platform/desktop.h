// Windows that show a web page. They come from WebKitGTK, which is loaded only when asked for, so
// that the executable doesn't need it.
//
// The toolkit allows one thread: the one that called start(). Others can only post to it.
#pragma once

#include <cstdint>

namespace zrt::platform::desktop {

// The Debian package that has the library.
inline constexpr const char* kPackage = "libwebkit2gtk-4.1-0";

// A file that a page wants to save.
struct Download {
  void* object;

  static const char* folder();  // The user's for all of them, or null if none is known.
  const char* address() const;
  const char* path() const;  // Null before saveTo().
  // The file is replaced if it exists.
  void saveTo(const char* path) const;
  // In front of the window that it comes from.
  void showWarning(const char* text) const;
};

struct DownloadHandlers {
  // Without saveTo() it isn't saved.
  void (*choosePlace)(const Download& download, const char* proposedName);
  void (*onFailure)(const Download& download, const char* reason);
};

bool hasDisplay();
// Loads the library, and then connects to the display. False if it is missing.
bool load();
bool start(const DownloadHandlers& handlers);
// From any thread, once the library is loaded.
bool userReadsChinese();
// Where pages without lasting storage keep their data. The caller removes it at the end.
void setPassingStorage(const char* folder);
// Handles events and posted tasks until quit(). When the display goes, the process is asked to
// stop, and this never returns.
void run();
void quit();
// Whether there are downloads, and warnings of them. Both outlive the windows, not the process.
bool isSaving();
bool isWarning();
// Whether anything has arrived for a download since the last call.
bool hasReceived();
// From any thread.
bool displayLost();

using Task = void (*)(void* data);

// From any thread, once start() has succeeded. Tasks without a delay run in their order.
void post(Task task, void* data, uint32_t delayMilliseconds = 0);
// Runs the task whenever the descriptor is readable.
void watch(int descriptor, Task task, void* data);

struct Rectangle {
  int x, y, width, height;
};

// The smallest one around all monitors.
Rectangle screenBounds();

class Window {
 public:
  struct Events {
    Task onClose;     // For each request to close. The window stays until destroy().
    Task onPageLost;  // The process that showed the page has died, and the window is dead.
    void* data;
  };
  struct PageRights {
    bool developerTools;
    bool lastingStorage;
  };
  bool create(const char* title, const PageRights& rights, const Events& events);
  void destroy();
  bool exists() const { return window_; }

  void resize(int width, int height);
  void setMinimumSize(int width, int height);
  // Wayland neither tells nor takes a position.
  void move(int x, int y);
  void maximize();
  Rectangle bounds() const;
  bool isMaximized() const;
  bool isMinimized() const;

  void show();
  void hide();
  // Shows it in front, or has it ask for attention where the desktop refuses that.
  void present();
  // As the user does with the close button.
  void requestClose();

  void loadUrl(const char* url);
  void reload();
  void loadHtml(const char* html);

 private:
  static void noteDrop(void* view, void* drag, int x, int y, void* data, unsigned kind,
                       unsigned time, Window* self);
  static int noteNavigation(void* view, void* decision, int type, Window* self);
  static int handleFailure(void* view, int event, const char* address, void* error, Window* self);

  void* window_ = nullptr;
  void* view_ = nullptr;
  Events events_;
  void* dropped_ = nullptr;     // The addresses last dropped on the page, as GLib lists texts.
  bool userNavigates_ = false;  // By a click, say, and not by itself.
};

}  // namespace zrt::platform::desktop
