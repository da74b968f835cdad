// What the operations on whole trees share.
#pragma once

#include "zrt/file/file.h"
#include "zrt/file/walk.h"

namespace zrt::file {

inline constexpr ErrorDomain kTreeErrors{"zrt.tree"};

// Fails with the message when something other than a directory is there.
[[nodiscard]] bool checkIsDirectory(platform::Place place, bool follow, zfileinfo* info,
                                    cstr operation, cstr message);

enum class Removal {
  kAll,
  kContents,
  kOwnWork,  // All, of a tree that we have just made: its read-only directories are no obstacle.
};

bool removeTree(platform::Place directory, Removal removal, zwalkstats* stats = nullptr);
// Anything but a directory. It is no failure if it has gone already.
bool removeItem(platform::Place item, zfiletype type);

struct TreeCopySpec {
  platform::Place source;  // A directory.
  cstr target;
  uint32 flags;  // ztreecopyflag
  bool forMove;
};

bool copyTree(const TreeCopySpec& spec, zwalkstats* stats);

[[gnu::cold]] Failed failSourceInTheWay(cstr operation);

}  // namespace zrt::file
