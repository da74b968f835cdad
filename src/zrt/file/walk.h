// The walk over a tree, as the tree operations use it.
#pragma once

#include "platform/file.h"
#include "zrt/file_tree.h"

namespace zrt::file {

// What every procedure really gets. To act on `place` is safe from links that are swapped into the
// path: below the root it is a name in a directory that the walk holds open.
struct WalkEntry : zwalkentry {
  platform::Place place;
};

// zrtFileWalk with checked arguments. Paths start with `root.path`.
bool walk(platform::Place root, const zwalkoptions& options, zwalkproc procedure, ptr data,
          zwalkstats* stats);

// Calls `bool visit(const WalkEntry&)` for everything, until it fails with an error.
template <class Visit>
bool visitTree(platform::Place root, uint32 flags, zwalkstats* stats, Visit visit) {
  auto forward = [](const zwalkentry* entry, ptr data) {
    bool visited = (*static_cast<Visit*>(data))(*static_cast<const WalkEntry*>(entry));
    return visited ? ZWALK_CONTINUE : ZWALK_ERROR;
  };
  return walk(root, {flags, SIZE_MAX}, forward, &visit, stats);
}

}  // namespace zrt::file
