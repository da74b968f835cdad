// Making a file appear whole: it is written under a temporary name in the directory of its target,
// and then renamed onto it. A draft that is not published is deleted.
#pragma once

#include "platform/file.h"
#include "platform/system_error.h"
#include "zrt/file/file.h"

namespace zrt::file {

inline constexpr cstr kWritePrefix = ".zrt-write-";

class Draft {
 public:
  Draft(platform::Place target, cstr prefix, uint32 mode) : target_(target) {
    Owned<char> parent(zrtPathParent(target.path));
    if (!parent) return;
    file_ = createTempFile({target.directory, parent.get()}, prefix, ".tmp", mode, &path_);
  }
  ~Draft() {
    if (path_) platform::removeFile(place());
  }

  // Null, with the error set, when it could not be created.
  zfile* file() const { return file_.get(); }

  // Takes on the owner and the mode of `model`, less the `dropped` bits. A model that has vanished
  // leaves the draft private.
  bool resemble(cstr model, uint32 dropped) {
    int code = platform::copyOwnerAndMode(file_->descriptor.get(), model, dropped);
    return platform::errorKind(code) == ZERR_NOT_FOUND || checkModeChange(code);
  }

  bool close() { return zrtClose(file_.release()); }

  // After close. Returns the system's error code.
  int publish(bool replace, bool durably = true) {
    int code = (durably ? renameDurably : platform::rename)(place(), target_, replace);
    if (code == 0) path_.reset();
    return code;
  }

 private:
  platform::Place place() const { return {target_.directory, path_.get()}; }

  platform::Place target_;
  Owned<char> path_;
  FilePtr file_;
};

}  // namespace zrt::file
