// The files that one reload works from. Each is read once, so that all its servers see the same
// bytes, and adds its name and content to the reload's revision.
#pragma once

#include "server/pack/app_files.h"
#include "zrt/core/vector.h"

namespace cvn {

class Snapshot {
 public:
  // From disk only. The content is the snapshot's, and missing if the file can't be read.
  AppFile read(cstr path);

  // 0 until a file has been read.
  uint64 revision() const { return revision_; }

 private:
  struct File {
    zrt::Owned<char> path;
    zrt::Owned<uint8> content;
    size_t size;
  };

  zrt::Vector<File> files_;
  uint64 revision_ = 0;
};

}  // namespace cvn
