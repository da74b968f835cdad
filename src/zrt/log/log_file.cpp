/*
 * Appends records to a file and moves on to a fresh one by rotation or reopening. Opening,
 * rotating and reopening all go through switchFile, which replaces the open file only once its
 * successor is open and measured. A rotation locks the current file, looks whether the path still
 * leads to it, shifts the backups if so, switches, and closes the old file last. Two things
 * outlive a failure: torn_ tells the next append to end a broken line, and nextBackup_ tells the
 * next rotation where to go on.
 */
#include "zrt/log/log_file.h"

#include "platform/system_error.h"
#include "zrt/core/concat.h"
#include "zrt/log/error.h"
#include "zrt/text/text.h"

namespace zrt::log {
namespace {

constexpr Call kWrite{kLogErrors, ZLOG_ERROR_FILE_WRITE, "file-write"};
constexpr Call kSync{kLogErrors, ZLOG_ERROR_FILE_SYNC, "file-sync"};
constexpr Call kCreate{kLogErrors, ZLOG_ERROR_FILE_OPEN, "file-create"};
constexpr Call kRotate{kLogErrors, ZLOG_ERROR_FILE_ROTATE, "file-rotate"};
constexpr Call kRotateClose{kLogErrors, ZLOG_ERROR_FILE_CLOSE, "file-rotate-close"};
constexpr Call kReopen{kLogErrors, ZLOG_ERROR_FILE_OPEN, "file-reopen"};
constexpr Call kReopenClose{kLogErrors, ZLOG_ERROR_FILE_CLOSE, "file-reopen-close"};

// Backup 0 is the file itself.
Owned<char> backupPath(cstr path, uint32 number) {
  text::StringBuilder name;
  name.append(path);
  if (number) name.appendFormat(".%u", number);
  return Owned<char>(name.release());
}

// Far behind any content, so that it meets few locks of strangers.
constexpr uint64 kLockedByte = INT64_MAX - 1;

// Nobody rotates for long, but may be kept from the processor. Where the file system has no locks,
// or a stranger holds one, it goes on without.
void lockBriefly(zfile* file) {
  IsolateError isolated;
  for (int tries = 0; tries < 10'000; ++tries) {
    int code = platform::lockRange(int(zrtFileNative(file)), ZFILE_LOCK_EXCLUSIVE, kLockedByte,
                                   kLockedByte, false);
    // Ends the wait when the lock is ours, but also on an error other than a conflict.
    if (!platform::wouldBlock(code)) return;
    zrtSleepUs(100);
  }
}

void unlock(zfile* file) {
  platform::unlockRange(int(zrtFileNative(file)), kLockedByte, kLockedByte);
}

}  // namespace

bool LogFile::open(const zlogfileoptions& options) {
  nextBackup_ = backupCount_ = options.BackupCount;
  path_ = concat({options.Path});
  if (!path_) return false;
  file::FilePtr none;
  return switchFile(options.Mode == ZLOG_FILE_TRUNCATE, &none) ||
         kCreate.wrapAs(ZERR_IO, "failed to open the log file");
}

bool LogFile::append(std::string_view line) {
  // `line` must not be empty, as its first byte is cut off here.
  if (!torn_) line.remove_prefix(1);
  size_t written;
  bool whole = zrtWriteFull(file_.get(), line.data(), line.size(), &written);
  stats_.CurrentBytes += written;
  stats_.WrittenBytes += written;
  // A short write may still end on a line feed. If "\n{}\n" follows a torn record, one byte
  // written ends the old line and clears the flag, while two bytes leave "{" and set it. With
  // nothing written, the old state stands.
  if (written) torn_ = !whole && line[written - 1] != '\n';
  if (!whole) return kWrite.wrapAs(ZERR_IO, "failed to write the complete log record");
  ++stats_.Records;
  return true;
}

bool LogFile::sync() {
  if (!zrtFlush(file_.get())) return kSync.wrapAs(ZERR_IO, "failed to synchronize the log file");
  ++stats_.Syncs;
  return true;
}

bool LogFile::rotate() {
  if (!isRegular_) return kRotate.fail(ZERR_TYPE, "only a regular file can be rotated");
  file::FilePtr old;
  lockBriefly(file_.get());  // Until the old file is closed.
  // If another process has rotated already, its new file may hold records, so it is neither
  // shifted nor cut. Without backups the content has nowhere to go, and the file is emptied in
  // place.
  bool moved = hasMoved(), cut = backupCount_ == 0 && !moved;
  if ((!moved && !shiftBackups()) || !switchFile(cut, &old)) {
    // After a failure file_ is still the old file and stays in use, so closing it won't end the
    // lock.
    unlock(file_.get());
    return kRotate.wrapAs(ZERR_IO, "failed to rotate the log file");
  }
  ++stats_.Rotations;
  return zrtClose(old.release()) ||
         kRotateClose.wrapAs(ZERR_IO, "failed to close the active log file before rotation");
}

bool LogFile::reopen() {
  file::FilePtr old;
  if (!switchFile(false, &old)) return kReopen.wrapAs(ZERR_IO, "failed to reopen the log file");
  ++stats_.Reopens;
  return zrtClose(old.release()) ||
         kReopenClose.wrapAs(ZERR_IO,
                             "the new log file is active but the old handle failed to close");
}

bool LogFile::switchFile(bool truncate, file::FilePtr* old) {
  constexpr uint32 kFlags = ZFILE_WRITE | ZFILE_CREATE | ZFILE_APPEND;
  file::FilePtr next = file::openFile(path(), truncate ? kFlags | ZFILE_TRUNCATE : kFlags);
  zfileinfo info;
  if (!next || !zrtFileStat(next.get(), &info)) return false;
  *old = std::exchange(file_, std::move(next));
  stats_.CurrentBytes = info.Size;
  isRegular_ = info.Type == ZFILE_TYPE_FILE;
  // A file with content keeps the flag, because a reopening may lead back to the same torn file.
  if (info.Size == 0) torn_ = false;
  // The path has a file again, so the next rotation starts from the last backup. An unfinished
  // shift keeps its place.
  if (nextBackup_ == 0) nextBackup_ = backupCount_;
  return true;
}

bool LogFile::hasMoved() const {
  zfileinfo ours, found;
  return zrtFileStat(file_.get(), &ours) &&
         (platform::statPath(path(), true, &found) != 0 || !file::isSameObject(ours, found));
}

bool LogFile::shiftBackups() {
  // A file that has appeared under the path since a rotation moved ours away must not be cut.
  if (nextBackup_ == 0 && zrtPathExists(path())) nextBackup_ = backupCount_;
  // From the highest number down, so that each name is vacated before it is filled. With two
  // backups, log.1 becomes log.2 and then log becomes log.1. If the second rename fails,
  // nextBackup_ stays 1 and the next call repeats only that one.
  for (; nextBackup_ > 0; --nextBackup_) {
    Owned<char> from = backupPath(path(), nextBackup_ - 1), to = backupPath(path(), nextBackup_);
    zfileinfo info;
    if (!from || !to || !file::lookAt(from.get(), &info)) return false;
    if (info.Type == ZFILE_TYPE_NONE) continue;
    // Nothing is committed to disk here, because everybody who logs is waiting.
    if (!file::checkRename(platform::rename(from.get(), to.get(), true))) return false;
  }
  return true;
}

}  // namespace zrt::log
