/*
 * Finds the app's files, first on disk and then in the pack that was opened from the executable.
 * Relative paths start at the executable's directory, and only what lies below that directory has
 * a name to look up in the pack. The pack is one pointer for the whole process, so loading and
 * unloading must not overlap with its use.
 */
#include "server/pack/app_files.h"

#include <algorithm>

#include "zrt/core/concat.h"
#include "zrt/core/view.h"
#include "zrt/file/path.h"

namespace cvn {
namespace {

using namespace zrt;

Pack* gAppPack;

struct AppDirectory {
  AppDirectory() {
    std::string_view parent = asText(file::kNativePaths.parse(platform::executablePath()).Parent);
    parent.copy(path, parent.size());
  }
  // Stays "." if the executable's path has no parent, since nothing is copied then.
  platform::PathBuffer path = ".";
};

}  // namespace

bool loadAppPack(cstr executable) {
  // The old pack goes first, so a failed open leaves none.
  unloadAppPack();
  return (gAppPack = Pack::open(executable).release());
}

void unloadAppPack() { destroy(std::exchange(gAppPack, nullptr)); }

const Pack* appPack() { return gAppPack; }

Owned<char> resolveAppPath(cstr path) {
  return zrtPathIsAbs(path) ? concat({path}) : Owned<char>(zrtPathJoin(cvnAppPath(), path));
}

std::optional<std::string_view> pathBelow(std::string_view directory, std::string_view path) {
  if (directory.ends_with('/')) directory.remove_suffix(1);  // As the file system's root does.
  if (path == directory) return "";
  // For "/srv/app", "/srv/app/a.js" gives "a.js", but "/srv/application" is refused, as 'l'
  // follows the prefix. The index is in range, since an equal path has returned above.
  if (!path.starts_with(directory) || path[directory.size()] != '/') return std::nullopt;
  return path.substr(directory.size() + 1);
}

std::string_view takeListItem(std::string_view& list) {
  // Skips empty items as well, so an empty result means that the list is at its end.
  list.remove_prefix(std::min(list.find_first_not_of("; "), list.size()));
  std::string_view item = list.substr(0, list.find(';'));
  list.remove_prefix(item.size());
  return item.substr(0, item.find_last_not_of(' ') + 1);
}

const Pack::Entry* findPacked(std::string_view name) {
  char converted[pack::kMaxNameSize];
  if (!gAppPack || name.size() > sizeof converted) return nullptr;
  return gAppPack->find(
      {converted, std::replace_copy(name.begin(), name.end(), converted, '\\', '/')});
}

AppFile readAppFile(cstr path) {
  IsolateError isolated;
  Owned<char> resolved = file::isPath(path) ? resolveAppPath(path) : nullptr;
  if (!resolved) return {};
  size_t size;
  if (bytes data = zrtFileReadAll(resolved.get(), &size)) return {{data, size}, Owned<uint8>(data)};
  // Saved before the pack is searched, and returned even if the file is found there.
  int32 code = zrtErrorSystemCode(zrtGetError());

  std::optional name = pathBelow(cvnAppPath(), resolved.get());
  const Pack::Entry* entry = name ? findPacked(*name) : nullptr;
  return {entry ? gAppPack->read(*entry) : zbytesview{}, nullptr, code};
}

}  // namespace cvn

cstr cvnAppPath() {
  static const cvn::AppDirectory directory;
  return directory.path;
}
