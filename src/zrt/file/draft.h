// Making a file appear whole: it is written under a temporary name in the directory of its target,
// and then renamed onto it. A draft that is not published is deleted.
#pragma once

#include "platform/file.h"
#include "platform/system_error.h"
#include "zrt/file/file.h"

namespace zrt::file {

class Draft {
 public:
  Draft(cstr target, cstr prefix, uint32 mode) : target_(target) {
    Owned<char> directory(zrtPathParent(target));
    if (directory) file_ = createTempFile(directory.get(), prefix, ".tmp", mode, &path_);
  }
  ~Draft() {
    if (path_) platform::removeFile(path_.get());
  }

  // Null, with the error set, when it could not be created.
  zfile* file() const { return file_.get(); }
  cstr path() const { return path_.get(); }

  // Takes on the owner and the mode of `model`, less the `dropped` bits. A model that has vanished
  // leaves the draft private.
  bool resemble(cstr model, uint32 dropped) {
    int code = platform::copyOwnerAndMode(file_->descriptor.get(), model, dropped);
    zerrkind kind = platform::errorKind(code);
    // Some file systems have one mode for all their files and refuse to change it.
    if (kind == ZERR_NOT_FOUND || kind == ZERR_PERMISSION || kind == ZERR_UNSUPPORTED) return true;
    return kFileErrors.check(code, ZFILE_ERROR_METADATA, "set-mode",
                             "failed to update the path mode");
  }

  bool close() { return zrtClose(file_.release()); }

  // After close. Returns the system's error code.
  int publish(bool replace) {
    int code = renameDurably(path_.get(), target_, replace);
    if (code == 0) path_.reset();
    return code;
  }

 private:
  cstr target_;
  Owned<char> path_;
  FilePtr file_;
};

}  // namespace zrt::file
