// Making new path text. Joins and relative paths assemble a rough text and leave the rest to clean.
#include <cstring>

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/core/vector.h"
#include "zrt/core/view.h"
#include "zrt/file/path.h"

namespace zrt::file {
namespace {

using std::string_view;

string_view textOf(const Vector<char>& text) { return {text.data(), text.size()}; }

// Writes a root with one separator for each run of them, and returns the end.
char* writeRoot(PathStyle style, string_view root, zpathroot kind, char* out) {
  // The loop folds the two leading separators of a share into one, so the other is written here:
  // "//s//h/" becomes "\\s\h\".
  if (kind == ZPATH_ROOT_UNC) *out++ = style.separator();
  bool inRun = false;
  for (char c : root) {
    bool separator = style.isSeparator(c);
    if (!separator || !inRun) *out++ = separator ? style.separator() : c;
    inRun = separator;
  }
  return out;
}

Owned<char> clean(PathStyle style, string_view path) {
  auto [rootSize, kind] = style.root(path);
  if (kind == ZPATH_ROOT_DEVICE) return concat({path});
  // Only an empty path grows, to "." and its null byte; every other result fits in the length of
  // the input and one byte more.
  Owned<char> result(static_cast<char*>(zrtMalloc(path.size() + 2)));
  if (!result) return nullptr;

  char* const begin = result.get();
  char* const body = writeRoot(style, path.substr(0, rootSize), kind, begin);
  // Under a fixed root a ".." with nothing to remove is dropped, so "\a\..\.." gives "\", while
  // "E:.." keeps it.
  const bool canClimb = kind == ZPATH_ROOT_NONE || kind == ZPATH_ROOT_DRIVE_RELATIVE;
  char* end = body;
  size_t depth = 0;  // The components that a ".." can remove.
  path.remove_prefix(rootSize);
  for (string_view name; !(name = style.takeComponent(path)).empty();) {
    // Stepping back stops on the separator before the last component and so drops it too: "a/b"
    // becomes "a". With a single component it stops at body, which leaves the root alone.
    if (name == ".." && depth) {
      while (end > body && *--end != style.separator()) continue;
      --depth;
    } else if (name != "." && (name != ".." || canClimb)) {
      if (end > body) *end++ = style.separator();
      end = std::copy(name.begin(), name.end(), end);
      // A ".." that was kept must not be removed by the next one, so "..\.." keeps both.
      depth += name != "..";
    }
  }
  if (end == begin) *end++ = '.';
  *end = '\0';
  // "a\..\c:\b" is relative and has to stay so.
  if (kind == ZPATH_ROOT_NONE && style.startsWithDrive(begin)) return concat({".\\", begin});
  return result;
}

bool appendPart(PathStyle style, Vector<char>& path, string_view part) {
  if (part.empty()) return true;
  PathRoot root = style.root(part), pathRoot = style.root(textOf(path));
  // "E:" and "x" must give "E:x"; a separator would turn the drive's current directory into its
  // root.
  bool separate = !(path.size() == 2 && style.startsWithDrive(textOf(path)));
  // A part rooted without a drive or share takes over the one already in path: "E:foo" with "\bar"
  // gives "E:\bar".
  if (root.kind == ZPATH_ROOT_WINDOWS && pathRoot.kind >= ZPATH_ROOT_DRIVE_RELATIVE) {
    path.truncate(pathRoot.size);  // The volume stays.
    part.remove_prefix(root.size);
    // A bare "E:" has turned this off above, but "E:" with "\x" has to give "E:\x".
    separate = true;
  } else if (root.size) {
    path.clear();
  }
  separate = separate && !path.empty() && !style.isSeparator(path.back());
  return (!separate || path.push(style.separator())) && path.append(part);
}

Owned<char> build(PathStyle style, std::span<const zstrview> parts) {
  Vector<char> path;
  for (zstrview part : parts) {
    if (!checkPathText(part, "build") || !appendPart(style, path, asText(part))) return nullptr;
  }
  return clean(style, textOf(path));
}

str join(zstrview left, cstr right) {
  return build(kNativePaths, {{left, strView(right)}}).release();
}

bool sameName(PathStyle style, string_view left, string_view right) {
  return style.windows() ? ascii::equalFold(left, right) : left == right;
}

// A root in the form in which it is compared: a share is the same with and without a separator.
string_view rootName(PathStyle style, string_view path, PathRoot root) {
  bool trim = root.kind == ZPATH_ROOT_UNC && style.isSeparator(path[root.size - 1]);
  return path.substr(0, root.size - trim);
}

Failed failRelative(zerrkind kind, cstr message) {
  return kPathErrors.fail(kind, ZPATH_ERROR_ROOT, "relative", message);
}

// Both paths are clean.
Owned<char> relative(PathStyle style, string_view base, string_view target) {
  PathRoot baseRoot = style.root(base), targetRoot = style.root(target);
  auto sameByte = [&](char a, char b) {
    return ascii::toLower(a) == ascii::toLower(b) || (style.isSeparator(a) && style.isSeparator(b));
  };
  string_view left = rootName(style, base, baseRoot), right = rootName(style, target, targetRoot);
  if (!std::equal(left.begin(), left.end(), right.begin(), right.end(), sameByte)) {
    return failRelative(ZERR_VALUE, "paths have different roots");
  }
  if (baseRoot.kind == ZPATH_ROOT_DEVICE) {
    return failRelative(ZERR_UNSUPPORTED,
                        "device namespace paths do not have ordinary relative semantics");
  }
  base.remove_prefix(baseRoot.size);
  target.remove_prefix(targetRoot.size);

  // In a clean path "." is either the whole path or stands before a name like "c:", so skipping
  // one is enough.
  auto next = [&](string_view& rest) {
    string_view name = style.takeComponent(rest);
    return name == "." ? style.takeComponent(rest) : name;
  };
  string_view from, to;
  do {
    from = next(base);
    to = next(target);
  } while (!from.empty() && sameName(style, from, to));
  // Climbing out of a ".." would need the name of the directory below it, which the text does not
  // hold. Base "../a" and target "b" end up here. Clean paths have ".." only at the front, so the
  // first unmatched name is enough to check.
  if (from == "..") {
    return failRelative(ZERR_VALUE, "target cannot be expressed from an unresolved parent base");
  }

  Vector<char> way;
  // The "./" keeps a first name such as "c:x" from being read as a drive when clean looks for a
  // root, and it makes equal paths come out as ".".
  bool built = way.append(string_view("./"));
  // One unmatched name is already in from, so it is counted before the next is taken. For "E:\a\b"
  // and "E:\a\c\d" the text is "./../c\d", which clean turns into "..\c\d".
  for (; built && !from.empty(); from = next(base)) built = way.append(string_view("../"));
  if (!built || !way.append(to) || !way.append(target)) return nullptr;
  return clean(style, textOf(way));
}

}  // namespace

Owned<char> childPath(string_view directory, string_view name) {
  Owned<char> path = concat({directory, directory.empty() ? "" : "/", name});
  if (!path) return nullptr;
  for (string_view rest = path.get(); !rest.empty();) {
    if (kNativePaths.takeComponent(rest) == "..") return path;
  }
  return clean(kNativePaths, path.get());
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

str zrtPathClean(zstrview path, zpathstyle style) {
  if (!checkStyle(style) || !checkPathText(path, "clean")) return nullptr;
  return clean(PathStyle(style), asText(path)).release();
}

str zrtPathBuild(const zstrview* parts, size_t count, zpathstyle style) {
  if (!parts && count) return fail(ZERR_ARGUMENT);
  return checkStyle(style) ? build(PathStyle(style), {parts, count}).release() : nullptr;
}

str zrtPathJoin(cstr left, cstr right) {
  if (!left || !right) return fail(ZERR_ARGUMENT);
  return join(strView(left), right);
}

// The name is joined to the parent and the result cleaned: "../x" in "/a/b/c" gives "/a/x", and a
// rooted name replaces the whole path.
str zrtPathWithName(cstr path, cstr name) {
  if (!path || !name) return fail(ZERR_ARGUMENT);
  return join(kNativePaths.parse(path).Parent, name);
}

str zrtPathWithExt(cstr path, cstr extension) {
  if (!path || !extension) return fail(ZERR_ARGUMENT);
  zstrview stem = kNativePaths.parse(path).Stem;
  cstr problem = stem.Size == 0                   ? "path has no final name"
                 : std::strpbrk(extension, "/\\") ? "extension contains a path separator"
                                                  : nullptr;
  if (problem) return kPathErrors.fail(ZERR_VALUE, ZPATH_ERROR_FORMAT, "with-ext", problem);
  // An empty extension gets no dot, so it just removes the old one: "f.txt" gives "f".
  cstr dot = *extension && *extension != '.' ? "." : "";
  // Takes everything from the start of path to the end of the stem, uncleaned: "d//f.txt/" with
  // "md" gives "d//f.md".
  return concat({string_view(path, stem.Data + stem.Size), dot, extension}).release();
}

str zrtPathRelative(zstrview base, zstrview target, zpathstyle styleName) {
  if (!checkStyle(styleName) || !checkPathText(base, "relative") ||
      !checkPathText(target, "relative")) {
    return nullptr;
  }
  PathStyle style(styleName);
  Owned<char> from = clean(style, asText(base)), to = clean(style, asText(target));
  return from && to ? relative(style, from.get(), to.get()).release() : nullptr;
}
