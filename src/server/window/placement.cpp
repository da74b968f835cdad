/*
 * Keeps one line of text per server, "x,y,width,height,maximized", and applies it to a window
 * again. Both directions find the file through fileOf(), which prefers the application's folder
 * and falls back to the user's state folder. What is read counts only if all five numbers are
 * there and the place fits today's screen; otherwise the window stays untouched.
 */
#include "server/window/placement.h"

#include <cstdio>

#include "cvnbase.h"
#include "platform/locations.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/environment.h"
#include "zrt/file.h"
#include "zrt/path.h"

namespace cvn {
namespace {

using namespace zrt;
using platform::desktop::Rectangle;
using platform::desktop::Window;

// Where desktop programs keep such things, in a folder named after the program.
Owned<char> userFolder() {
  Owned<char> state(zrtEnvGet("XDG_STATE_HOME")), home(zrtPathHome());
  // Anything but an absolute path gives way to the usual folder below the home directory, as a
  // relative one would depend on where the program was started.
  if (!zrtPathIsAbs(state.get())) state = home ? concat({home.get(), "/.local/state"}) : nullptr;
  Owned<char> program(zrtPathName(platform::executablePath()));
  return state && program ? concat({state.get(), "/", program.get()}) : nullptr;
}

Owned<char> fileOf(cstr serverName) {
  bool isOurs = platform::isWritableDirectory(cvnAppPath());
  Owned<char> folder = isOurs ? concat({cvnAppPath()}) : userFolder();
  return folder ? concat({folder.get(), "/window-state-", serverName, ".txt"}) : nullptr;
}

// Not on a monitor that has gone since, though it may stick out a little.
bool isUsable(Rectangle window, Rectangle screen) {
  // The numbers come from a file and may be anything an int holds. In 64 bits, start + size can't
  // overflow.
  auto fits = [](int64 start, int64 size, int64 smallest, int64 screenStart, int64 screenSize) {
    constexpr int64 kOverhang = 40;
    return size >= smallest && size <= INT16_MAX && start >= screenStart - kOverhang &&
           start + size <= screenStart + screenSize + kOverhang;
  };
  // On a screen 1920 wide that starts at 0, a window 1280 wide may start anywhere from -40 to 680,
  // since 680 + 1280 is 1920 + 40.
  return fits(window.x, window.width, 200, screen.x, screen.width) &&
         fits(window.y, window.height, 150, screen.y, screen.height);
}

}  // namespace

void savePlacement(const Window& window, cstr serverName) {
  // A minimized window has no place worth keeping, so the file of an earlier time stays.
  if (window.isMinimized()) return;
  Rectangle place = window.bounds();
  // Five ints take at most 55 characters, and the commas, the line end and the final zero 6 more.
  char line[64];
  std::snprintf(line, sizeof line, "%d,%d,%d,%d,%d\n", place.x, place.y, place.width, place.height,
                window.isMaximized());
  Owned<char> file = fileOf(serverName), folder(zrtPathParent(file.get()));
  if (zrtDirCreateAll(folder.get())) zrtFileWriteAtomic(file.get(), bytesView(line));
}

void restorePlacement(Window& window, cstr serverName) {
  size_t size;
  Owned<uint8> line(zrtFileReadAllLimit(fileOf(serverName).get(), 4096, &size));
  Rectangle place;
  int maximized;
  // The order matters: `place` has no values until sscanf() has filled all five, and only then may
  // isUsable() look at it.
  if (!line ||
      std::sscanf(reinterpret_cast<cstr>(line.get()), "%d,%d,%d,%d,%d", &place.x, &place.y,
                  &place.width, &place.height, &maximized) != 5 ||
      !isUsable(place, platform::desktop::screenBounds())) {
    return;
  }
  // The plain size and place are set before the window is maximized, so that they are there for it
  // to return to.
  window.move(place.x, place.y);
  window.resize(place.width, place.height);
  if (maximized == 1) window.maximize();
}

}  // namespace cvn
