// A file that records are appended to, and its numbered backups. For one thread at a time.
//
// Once opened it is never without a file: a rotation or a reopening lets go of the old one only
// when it has the new one, so their failure loses no record. Other sinks and processes may write
// and rotate the same file: whoever does holds a lock on it, and the others only go over to the new
// one.
#pragma once

#include "zrt/file/file.h"
#include "zrt/logger.h"

namespace zrt::log {

class LogFile {
 public:
  [[nodiscard]] bool open(const zlogfileoptions& options);

  // `line` is a line feed and then the record. The line feed is written only to end what a short
  // write has left.
  [[nodiscard]] bool append(std::string_view line);
  [[nodiscard]] bool sync();
  [[nodiscard]] bool rotate();
  [[nodiscard]] bool reopen();

  cstr path() const { return path_.get(); }
  // Not so for a device or a pipe such as /dev/stdout, which can't be rotated.
  bool isRegular() const { return isRegular_; }
  const zlogfilestats& stats() const { return stats_; }

 private:
  // Goes over to the file that has the path now, and hands back the one before.
  bool switchFile(bool truncate, file::FilePtr* old);
  bool shiftBackups();
  // Whether the path no longer leads to the open file.
  bool hasMoved() const;

  Owned<char> path_;
  file::FilePtr file_;
  zlogfilestats stats_{};
  bool isRegular_ = false;
  bool torn_ = false;  // The file ends in a part of a record.
  uint32 backupCount_ = 0;
  // The backup that is filled next, or 0 when only the new file is missing. A rotation goes on
  // where the last one failed: starting again each time would push one backup after another off the
  // end.
  uint32 nextBackup_ = 0;
};

}  // namespace zrt::log
