/*
 * Resolves a path one name at a time, keeping a list of names, an index into it and the open
 * directory that holds the current name. Plain directories advance the index; ".." and links
 * rewrite the list and send the walk back to the root. Nothing resets the list or the link count,
 * so an object serves for one walk.
 */
#include "zrt/file/root_walk.h"

#include <cstring>

#include "zrt/core/concat.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

Failed failEscape(cstr operation, cstr message) {
  return kRootErrors.fail(ZERR_PERMISSION, ZROOT_ERROR_ESCAPE, operation, message);
}

}  // namespace

bool RootWalk::resolve(const zroot* root, cstr path, bool followLast) {
  if (!root || !isPath(path)) return fail(ZERR_ARGUMENT);
  if (*path == '/') return failEscape("resolve", "an absolute path cannot be used inside a root");
  root_ = zrtRootNative(root);
  if (!splice(path, 0)) return false;

  platform::PathBuffer target;
  for (int step = 0; step < kMaxSteps; ++step) {
    // Comes before the test for the last name, because a final ".." has to climb too.
    if (std::strcmp(name(), "..") == 0) {
      if (!climb()) return false;
    } else if (atLast()) {
      // A failed read means that the name is no link or does not exist, and either ends the walk.
      if (!followLast || platform::readLink(place(), target) != 0) return true;
      if (!followLink(target)) return false;
    } else if (int code = platform::openAnchor(place(), false, &directory_); code == 0) {
      ++index_;
    } else if (platform::isNotDirectory(code) && platform::readLink(place(), target) == 0) {
      if (!followLink(target)) return false;
    } else {
      return kRootErrors.failSystem(ZROOT_ERROR_RESOLVE, "resolve", code,
                                    "failed to open a root path directory");
    }
  }
  return kRootErrors.fail(ZERR_RANGE, ZROOT_ERROR_LIMIT, "resolve",
                          "the root path requires too many resolution steps");
}

bool RootWalk::climb() {
  if (index_ == 0) return failEscape("resolve", "the path escapes above the root directory");
  // The later name goes first, so the earlier index still holds: "x", "y", "..", "f" becomes "x",
  // "f".
  names_.erase(&names_[index_]);
  names_.erase(&names_[index_ - 1]);
  restart();
  return true;
}

bool RootWalk::followLink(cstr target) {
  if (links_ == kMaxLinks) {
    return kRootErrors.fail(ZERR_RANGE, ZROOT_ERROR_LIMIT, "resolve-link",
                            "the root path contains too many links");
  }
  if (!*target) {
    return kRootErrors.fail(ZERR_PROTOCOL, ZROOT_ERROR_LINK, "resolve-link",
                            "the link has an empty target");
  }
  if (*target == '/') return failEscape("resolve-link", "an absolute link target escapes the root");
  ++links_;
  return splice(target, 1);
}

// Puts the names of `text` in the place of `replaced` names at the index.
bool RootWalk::splice(cstr text, size_t replaced) {
  // The names point into this copy, so it is kept as long as the walk.
  char* copy = (texts_[links_] = concat({text})).get();
  if (!copy) return false;
  // A separator counts only if the text supplies the last name: "x/y/" for "deep" in "deep/f" does
  // not.
  if (atLast()) endsWithSeparator_ |= std::string_view(text).ends_with('/');

  Vector<cstr> names;
  if (!names.append({names_.data(), index_})) return false;
  // Repeated separators yield no empty names.
  for (char *rest, *name = strtok_r(copy, "/", &rest); name; name = strtok_r(nullptr, "/", &rest)) {
    if (std::strcmp(name, ".") != 0 && !names.push(name)) return false;
  }
  if (!names.append({names_.begin() + index_ + replaced, names_.end()})) return false;
  names_ = std::move(names);
  restart();
  return true;
}

void RootWalk::restart() {
  directory_.close();
  index_ = 0;
}

}  // namespace zrt::file
