// The member "window" of an app server. What is missing, or of the wrong type, has its default. The
// console names all that is of no use.
#pragma once

#include "platform/desktop.h"
#include "server/config/config.h"

namespace cvn {

// Its texts are borrowed from the server's configuration.
struct WindowSettings {
  explicit WindowSettings(const CVN_ServerInfo& server);

  std::string_view title = "cvn app";
  int width = 1280, height = 800;
  int minWidth = 0, minHeight = 0;
  zrt::platform::desktop::Window::PageRights rights{};
  bool hides = false;          // Else closing it stops the process, once it is the last such.
  bool meansHeadless = false;  // A machine without a web view needs no advice.
};

// The address of the window's first page, once the server listens. Null without memory.
zrt::Owned<char> startUrl(const CVN_ServerInfo& server);

}  // namespace cvn
