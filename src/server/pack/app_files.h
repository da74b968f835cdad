// The files of a deployment: those in the application directory (cvnAppPath, the executable's
// folder) and those in the executable's own pack. A file on disk wins over a packed one, so the
// same configuration serves both kinds of deployment.
#pragma once

#include <optional>

#include "cvnbase.h"
#include "platform/locations.h"
#include "platform/system_error.h"
#include "server/pack/pack.h"

namespace cvn {

// Both run while no other thread uses the pack. False when there is no sound one.
bool loadAppPack(cstr executable = zrt::platform::kRunningExecutable);
void unloadAppPack();
// Null unless one is loaded.
const Pack* appPack();
// Its entry, or null, for a name from a configuration, where a backslash separates too.
const Pack::Entry* findPacked(std::string_view name);

// An absolute path as it is; any other joined to the application directory. Null without memory.
zrt::Owned<char> resolveAppPath(cstr path);

// What follows `directory` and one separator in `path`: empty for the directory itself, nothing for
// a path elsewhere. Below cvnAppPath(), that is the path's name in the pack.
std::optional<std::string_view> pathBelow(std::string_view directory, std::string_view path);

// Removes the next item from a list of directories separated by ';', and returns it without the
// spaces around it. Empty at the end.
std::string_view takeListItem(std::string_view& list);

struct AppFile {
  explicit operator bool() const { return content.Data; }
  // Why there is no content: "No such file or directory"
  cstr reason() const { return zrt::platform::errorText(systemCode); }

  zbytesview content{};     // Only what comes from disk is followed by a zero byte.
  zrt::Owned<uint8> owner;  // The pack keeps its own.
  int systemCode = zrt::platform::kNotFound;
};

// From disk or else from the pack, on any thread. Sets no error.
AppFile readAppFile(cstr path);

}  // namespace cvn
