// Taking path text apart. Nothing here touches the file system, and only the copies allocate.
#include "zrt/file/path.h"

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"

namespace zrt::file {
namespace {

using std::string_view;

constexpr uint32 kIterating = 0x50544849;
constexpr PathStyle kWindows(ZPATH_WINDOWS);

// find_first_not_of gives npos when only separators are left, and the minimum turns that into the
// end of the path, so the result can be used as an offset.
size_t skipSeparators(PathStyle style, string_view path, size_t from) {
  return std::min(path.find_first_not_of(style.separators(), from), path.size());
}

size_t skipName(PathStyle style, string_view path, size_t from) {
  return std::min(path.find_first_of(style.separators(), from), path.size());
}

// Where "server\share" at `from` ends, with the separators after it; 0 when either name is missing.
size_t shareEnd(string_view path, size_t from) {
  // In "\\srv\share\x" with from at 2 the server ends at 5, the share starts at 6, and the result
  // is 12, past the separator before "x".
  size_t serverEnd = skipName(kWindows, path, from);
  size_t share = skipSeparators(kWindows, path, serverEnd);
  if (serverEnd == from || share == path.size()) return 0;
  return skipSeparators(kWindows, path, skipName(kWindows, path, share));
}

size_t deviceRootSize(string_view path) {
  if (path[2] == '?' && path.size() >= 8 && ascii::equalFold(path.substr(4, 3), "unc") &&
      kWindows.isSeparator(path[7])) {
    if (size_t end = shareEnd(path, 8)) return end;
  }
  return kWindows.startsWithDrive(path.substr(4)) ? skipSeparators(kWindows, path, 6) : 4;
}

PathRoot windowsRoot(string_view path) {
  if (kWindows.startsWithDrive(path)) {
    size_t end = skipSeparators(kWindows, path, 2);
    return {end, end == 2 ? ZPATH_ROOT_DRIVE_RELATIVE : ZPATH_ROOT_DRIVE};
  }
  size_t leading = skipSeparators(kWindows, path, 0);
  // Exactly two separators can begin a device or a share; three or more are a plain root. "\\srv"
  // has no share name, so it falls through to a root of 2.
  if (leading == 2) {
    if (path.size() >= 4 && (path[2] == '.' || path[2] == '?') && kWindows.isSeparator(path[3])) {
      return {deviceRootSize(path), ZPATH_ROOT_DEVICE};
    }
    if (size_t end = shareEnd(path, 2)) return {end, ZPATH_ROOT_UNC};
  }
  return {leading, leading ? ZPATH_ROOT_WINDOWS : ZPATH_ROOT_NONE};
}

uint32 rootFlags(zpathroot kind) {
  if (kind == ZPATH_ROOT_NONE) return 0;
  // "\x" lacks the drive and "D:x" the starting directory, so both are rooted without being
  // absolute.
  bool absolute = kind != ZPATH_ROOT_WINDOWS && kind != ZPATH_ROOT_DRIVE_RELATIVE;
  return ZPATH_FLAG_ROOTED | (absolute ? ZPATH_FLAG_ABSOLUTE : 0);
}

bool isLocal(PathStyle style, string_view path) {
  if (path.empty() || style.root(path).size) return false;
  size_t depth = 0;
  for (string_view name; !(name = style.takeComponent(path)).empty();) {
    if (name == "..") {
      // More ".." than names so far would leave the starting directory: "a/.." passes and
      // "a/../.." fails at its last component.
      if (depth-- == 0) return false;
    } else if (name != ".") {
      if (style.windows() && (name.find(':') != name.npos || isDeviceName(name))) return false;
      ++depth;
    }
  }
  return true;
}

// All parts are empty, and the error is set, for a null path.
zpathparts parseNative(cstr path) {
  return path ? kNativePaths.parse(path) : fail(ZERR_ARGUMENT).as(zpathparts{});
}

str copyPart(cstr path, zstrview zpathparts::*part) {
  if (!path) return fail(ZERR_ARGUMENT);
  return concat({asText(kNativePaths.parse(path).*part)}).release();
}

// The caller can alter the struct between calls, so the offsets are checked against the text
// before zrtPathNext cuts it there.
bool isIntact(const zpathiter& iterator) {
  return iterator.State == kIterating && isValid(iterator.Path) &&
         std::max(iterator.Position, iterator.RootSize) <= iterator.Path.Size &&
         (iterator.Style == ZPATH_POSIX || iterator.Style == ZPATH_WINDOWS);
}

}  // namespace

bool isDeviceName(string_view component) {
  string_view base = component.substr(0, component.find('.'));
  // "con .txt" becomes "con " and then "con". For a base of spaces alone, npos + 1 is 0 and
  // nothing remains.
  base = base.substr(0, base.find_last_not_of(' ') + 1);
  for (string_view name : {"con", "prn", "aux", "nul", "conin$", "conout$"}) {
    if (ascii::equalFold(base, name)) return true;
  }
  string_view family = base.substr(0, 3), number = base.substr(family.size());
  if (!ascii::equalFold(family, "com") && !ascii::equalFold(family, "lpt")) return false;
  return (number.size() == 1 && number[0] >= '1' && number[0] <= '9') || number == "¹" ||
         number == "²" || number == "³";
}

bool PathStyle::startsWithDrive(string_view path) const {
  return windows_ && path.size() >= 2 && ascii::isAlpha(path[0]) && path[1] == ':';
}

PathRoot PathStyle::root(string_view path) const {
  if (windows_) return windowsRoot(path);
  size_t leading = skipSeparators(*this, path, 0);
  return {leading, leading ? ZPATH_ROOT_POSIX : ZPATH_ROOT_NONE};
}

// For "//a//b.tar.gz/" in the POSIX style the root is "//", the rest is trimmed to "a//b.tar.gz",
// the name is "b.tar.gz" and the parent "//a".
zpathparts PathStyle::parse(string_view path) const {
  auto [rootSize, kind] = root(path);
  zpathparts parts{.RootKind = kind, .Flags = rootFlags(kind)};
  if (rootSize) parts.Parent = parts.Root = strView(path.substr(0, rootSize));

  string_view rest = path.substr(rootSize);
  auto trim = [&] { rest = rest.substr(0, rest.find_last_not_of(separators()) + 1); };
  // Has to come before the trim, which removes the separators it looks for. The root is already
  // cut off, so "/" does not count as having a trailing separator.
  if (!rest.empty() && isSeparator(rest.back())) parts.Flags |= ZPATH_FLAG_TRAILING_SEPARATOR;
  trim();
  if (rest.empty()) return parts;

  string_view name = rest.substr(rest.find_last_of(separators()) + 1);
  rest.remove_suffix(name.size());
  trim();
  parts.Parent = strView(path.substr(0, rootSize + rest.size()));
  parts.Stem = parts.Name = strView(name);
  // The last dot splits "b.tar.gz" into "b.tar" and ".gz". A leading dot alone does not start an
  // extension, so ".bashrc" and "." are all stem, and ".." is excluded by name.
  if (size_t dot = name.rfind('.'); dot != name.npos && dot != 0 && name != "..") {
    parts.Stem = strView(name.substr(0, dot));
    parts.Ext = strView(name.substr(dot));
  }
  return parts;
}

string_view PathStyle::takeComponent(string_view& rest) const {
  size_t begin = 0;
  while (begin < rest.size() && isSeparator(rest[begin])) ++begin;
  size_t end = begin;
  while (end < rest.size() && !isSeparator(rest[end])) ++end;
  // The new rest is computed from the old one before the exchange, and the name is cut from the
  // old view. "//a/b" gives "a" and leaves "/b".
  return std::exchange(rest, rest.substr(end)).substr(begin, end - begin);
}

bool checkStyle(zpathstyle style) { return uint32(style) <= ZPATH_WINDOWS || fail(ZERR_ARGUMENT); }

// The result of clean is read again as a C string, where a null byte inside would cut the path
// short.
bool checkPathText(zstrview path, cstr operation) {
  if (!isValid(path)) return fail(ZERR_ARGUMENT);
  return asText(path).find('\0') == string_view::npos ||
         kPathErrors.fail(ZERR_VALUE, ZPATH_ERROR_FORMAT, operation,
                          "path contains an embedded null byte");
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bool zrtPathParse(zstrview path, zpathstyle style, zpathparts* parts) {
  if (!parts) return fail(ZERR_ARGUMENT);
  if (!checkStyle(style) || !checkPathText(path, "parse")) return false;
  *parts = PathStyle(style).parse(asText(path));
  return true;
}

str zrtPathName(cstr path) { return copyPart(path, &zpathparts::Name); }
str zrtPathStem(cstr path) { return copyPart(path, &zpathparts::Stem); }
str zrtPathExt(cstr path) { return copyPart(path, &zpathparts::Ext); }
str zrtPathParent(cstr path) { return copyPart(path, &zpathparts::Parent); }

// The iterator and its components are views of the given path, so its text has to outlive them.
// ZPATH_NATIVE is replaced below because isIntact accepts only the two concrete styles.
bool zrtPathIterInit(zpathiter* iterator, zstrview path, zpathstyle style) {
  if (!iterator) return fail(ZERR_ARGUMENT);
  if (!checkStyle(style) || !checkPathText(path, "iterate")) return false;
  *iterator = {.Path = path,
               .RootSize = PathStyle(style).root(asText(path)).size,
               .Style = style == ZPATH_NATIVE ? ZPATH_POSIX : style,
               .State = kIterating};
  return true;
}

bool zrtPathNext(zpathiter* iterator, zpathcomponent* component) {
  if (component) *component = {};
  if (!iterator || !component) return fail(ZERR_ARGUMENT);
  if (!isIntact(*iterator)) return fail(ZERR_STATE);

  // Position 0 with a root means that the root is still to be given. A root has at least one byte,
  // so this happens once.
  if (iterator->Position == 0 && iterator->RootSize) {
    iterator->Position = iterator->RootSize;
    *component = {{iterator->Path.Data, iterator->RootSize}, ZPATH_COMPONENT_ROOT};
    return true;
  }
  string_view rest = asText(iterator->Path).substr(iterator->Position);
  string_view name = PathStyle(iterator->Style).takeComponent(rest);
  iterator->Position = iterator->Path.Size - rest.size();
  // The end sets no error, unlike a damaged iterator or a null argument, though all of them return
  // false.
  if (name.empty()) return false;
  *component = {strView(name), name == "."    ? ZPATH_COMPONENT_CURRENT
                               : name == ".." ? ZPATH_COMPONENT_PARENT
                                              : ZPATH_COMPONENT_NORMAL};
  return true;
}

char zrtPathSep() { return kNativePaths.separator(); }
char zrtPathListSep() { return ':'; }

bool zrtPathIsAbs(cstr path) { return parseNative(path).Flags & ZPATH_FLAG_ABSOLUTE; }
bool zrtPathIsRooted(cstr path) { return parseNative(path).Flags & ZPATH_FLAG_ROOTED; }

bool zrtPathIsRoot(cstr path) {
  zpathparts parts = parseNative(path);
  return parts.Flags & ZPATH_FLAG_ABSOLUTE && parts.Name.Size == 0;
}

bool zrtPathIsLocal(zstrview path, zpathstyle style) {
  return checkStyle(style) && checkPathText(path, "iterate") &&
         isLocal(PathStyle(style), asText(path));
}

bool zrtPathIsLocalStrict(zstrview path) {
  if (!isValid(path)) return fail(ZERR_ARGUMENT);
  // As uint8 the bytes of UTF-8 text cannot be negative, and so below 0x20, where char is signed.
  // A null byte gives false here without an error.
  for (uint8 byte : asText(path)) {
    if (byte < 0x20 || byte == 0x7F || byte == '\\') return false;
  }
  return isLocal(kNativePaths, asText(path));
}
