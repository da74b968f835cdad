// The small files that one worker has served last, kept open for the next request.
//
// That spares a request an open and a close. Nothing outdated is served: the path is looked at each
// time and must still lead to the very file that is open here, and what that holds is read anew.
// All of them together take an eighth of the descriptors that the process may have.
#pragma once

#include <array>
#include <atomic>

#include "zrt/core/owned.h"
#include "zrt/file/root.h"

namespace cvn {

class RecentFiles {
 public:
  // Like file::openForServing.
  int open(const zroot* root, cstr path, zrt::file::ServedFile* file);

  // Gives back what `open` has opened for the same path. A large file is closed: if it were
  // deleted, its space would stay taken.
  void keep(const zroot* root, cstr path, zrt::file::ServedFile file);

 private:
  static void endUse(std::atomic<uint64>* count) { --*count; }

  struct Slot {
    zrt::Handle<std::atomic<uint64>, endUse> use;  // Counted from its first file on.
    const zroot* root = nullptr;
    zrt::Owned<char> path;
    zrt::file::ServedFile file;
  };

  Slot& slotOf(std::string_view path);

  std::array<Slot, 64> slots_;
};

}  // namespace cvn
