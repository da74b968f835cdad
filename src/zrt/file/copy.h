// Copying one file, alone or as part of a tree.
#pragma once

#include "platform/file.h"

namespace zrt::file {

// What a copy takes over besides the content.
enum class Carry {
  kNothing,
  kModeAndTimes,
  kEverything,  // For a move: the owner too, and it is on disk before the original goes.
};

struct CopyRules {
  bool replace;
  bool follow = false;
  Carry carry = Carry::kNothing;
  bool commitName = true;  // A tree commits each directory once instead.
};

bool copyFile(platform::Place source, platform::Place target, CopyRules rules);

// From one open file or directory to another that is complete. `info` describes the original, whose
// descriptor only a move needs.
bool carryOver(Carry carry, int original, const zfileinfo& info, int copy);
bool changeMode(int descriptor, uint32 mode);
bool commit(int descriptor);

}  // namespace zrt::file
