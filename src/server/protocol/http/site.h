// One host of an HTTP server: its script, its directory and its "static" settings, all fixed at
// assembly so that a request reads them without a lock.
#pragma once

#include "server/config/config.h"
#include "server/script/script.h"
#include "zrt/file.h"
#include "zrt/text/text.h"

namespace cvn {

struct Site {
  struct ErrorPage {
    uint16 status;
    zrt::Owned<char> path;
  };

  bool open(CVN_HostInfo& host, Problem& problem);

  // The file that is configured for a status, or null.
  cstr errorPage(uint16 status) const;

  CVN_HostInfo* host = nullptr;
  ScriptRef script;
  zrt::Handle<zroot, zrtRootClose> root;  // Null if there are no files, or only in the app pack.
  bool denyDotFiles = true;
  zrt::Vector<zrt::Owned<char>> indexFiles;
  zrt::Vector<ErrorPage> errorPages;
  zrt::text::StringBuilder extraFields;  // Whole lines.

 private:
  bool openRoot(Problem& problem);
};

}  // namespace cvn
