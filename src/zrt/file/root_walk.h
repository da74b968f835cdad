// Finding a path below a root.
//
// The system is only ever asked about one name in a directory that is already open, and never to
// follow a link. A ".." removes the name before it, a link's target is spliced in for the link, and
// after either the walk starts again at the root. So no path and no concurrent rename leads out.
#pragma once

#include "platform/file.h"
#include "zrt/core/vector.h"

namespace zrt::file {

inline constexpr ErrorDomain kRootErrors{"zrt.root"};

class RootWalk {
 public:
  // Walks up to the last name of `path`, which need not exist. With `followLast` that name was no
  // link when the walk ended; the caller still must not let the system follow it.
  bool resolve(const zroot* root, cstr path, bool followLast);

  platform::Place place() const { return {directory_ ? directory_.get() : root_, name()}; }
  // The path comes down to the root itself.
  bool atRoot() const { return names_.empty(); }
  bool endsWithSeparator() const { return endsWithSeparator_; }

 private:
  static constexpr size_t kMaxLinks = 8;
  static constexpr int kMaxSteps = 255;

  cstr name() const { return atRoot() ? "." : names_[index_]; }
  bool atLast() const { return index_ + 1 >= names_.size(); }

  bool climb();
  bool followLink(cstr target);
  bool splice(cstr text, size_t replaced);
  void restart();

  int root_ = -1;
  platform::Descriptor directory_;  // Holds names_[index_]; empty at the root.
  Vector<cstr> names_;              // Neither empty nor "."; they point into texts_.
  size_t index_ = 0;
  bool endsWithSeparator_ = false;
  Owned<char> texts_[1 + kMaxLinks];  // The path, then the target of each link.
  size_t links_ = 0;
};

}  // namespace zrt::file
