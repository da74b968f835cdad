// What the path functions share: styles, roots and components, all as views of the caller's text.
#pragma once

#include <string_view>

#include "zrt/core/error.h"
#include "zrt/path.h"

namespace zrt::file {

inline constexpr ErrorDomain kPathErrors{"zrt.path"};

struct PathRoot {
  size_t size = 0;
  zpathroot kind = ZPATH_ROOT_NONE;
};

class PathStyle {
 public:
  constexpr explicit PathStyle(zpathstyle style = ZPATH_NATIVE)
      : windows_(style == ZPATH_WINDOWS) {}

  bool windows() const { return windows_; }
  char separator() const { return windows_ ? '\\' : '/'; }
  std::string_view separators() const { return windows_ ? "/\\" : "/"; }
  bool isSeparator(char c) const { return c == '/' || (windows_ && c == '\\'); }
  bool startsWithDrive(std::string_view path) const;

  PathRoot root(std::string_view path) const;
  zpathparts parse(std::string_view path) const;
  // Removes the next component from `rest`, and the separators before it. Empty at the end.
  std::string_view takeComponent(std::string_view& rest) const;

 private:
  bool windows_;
};

inline constexpr PathStyle kNativePaths;

// Whether every system allows the byte in a file name.
inline bool isPortableInName(uint8 byte) {
  return byte >= ' ' && std::string_view("\"*/:<>?\\|").find(byte) == std::string_view::npos;
}
// Whether Windows would take the component for a device, whatever its extension.
bool isDeviceName(std::string_view component);

// The checks of a caller's style and path text. Both set an error.
bool checkStyle(zpathstyle style);
bool checkPathText(zstrview path, cstr operation);

// The path of `name` in `directory`, which may be empty. Unlike a join it always names what the
// system would find there, because a path with ".." is left uncleaned.
Owned<char> childPath(std::string_view directory, std::string_view name);

}  // namespace zrt::file
