// The file sink decides what is written, and when the file is rotated and synchronised.
#include "zrt/log/format.h"
#include "zrt/log/log_file.h"
#include "zrt/log/serial_sink.h"

namespace zrt::log {
namespace {

constexpr Call kCreate{kLogErrors, ZLOG_ERROR_FILE_CONFIG, "file-create"};
// Shares its operation name with kLimit, so only the error code tells a failed formatter from an
// oversized record.
constexpr Call kFormat{kLogErrors, ZLOG_ERROR_FILE_FORMAT, "file-format"};
constexpr Call kLimit{kLogErrors, ZLOG_ERROR_FILE_LIMIT, "file-format"};

bool areOptions(const zlogfileoptions& options) {
  // The casts to uint32 turn a negative Mode or Sync into a huge number, so one comparison checks
  // both ends of the range. A zero SyncInterval is refused only under the interval policy, which
  // is the only one that reads it.
  return file::isPath(options.Path) && isThreshold(options.Level) &&
         uint32(options.Mode) <= ZLOG_FILE_TRUNCATE &&
         uint32(options.Sync) <= ZLOG_FILE_SYNC_INTERVAL && options.RecordLimit &&
         (options.SyncInterval || options.Sync != ZLOG_FILE_SYNC_INTERVAL);
}

Failed failLimit() {
  return kLimit.fail(ZERR_RANGE, "formatted log record exceeds the configured byte limit");
}

class FileSink final : public SerialSink {
 public:
  static constexpr Kind kKind = Kind::kFile;

  explicit FileSink(const zlogfileconfig& config)
      : SerialSink(kKind, config.Options.BufferLimit), config_(config) {}

  LogFile file;  // Only its path may be used outside `alone`.

 private:
  bool writeAlone(const zlogrecord& record) override {
    // Formatting comes first because needsRotation measures the finished record, and a record that
    // can't be formatted should not cause a rotation.
    if (!format(record)) return false;
    // One rotation may not do: another process may have rotated the file and filled the new one.
    for (int tries = 0; tries < 2 && needsRotation(); ++tries) {
      // A file that grows too large is better than a lost record.
      IsolateError isolated;
      (void)file.rotate();
    }
    // The sync runs only after a complete append. If it fails, the result is false although the
    // record is already in the file.
    return file.append(buffer_.view()) && syncIfDue();
  }

  bool flushAlone() override { return file.sync(); }

  void drop() override {
    // destroy ends the object that holds config_, so Drop and its UserData are copied to the stack
    // first. Drop comes last, when nothing can call the formatter with that data any more.
    const zlogfileconfig config = config_;
    destroy(this);
    if (config.Drop) config.Drop(config.UserData);
  }

  // The buffer begins with the line feed that LogFile::append asks for.
  size_t recordSize() const { return buffer_.size() - 1; }

  bool format(const zlogrecord& record) {
    oversized_ = false;
    // If the line feed can't be appended, the formatter isn't called, so recordSize() never
    // subtracts from an empty buffer inside takePiece.
    bool formatted =
        buffer_.append('\n') && config_.Format(&record, takePiece, this, config_.UserData);
    // A formatter may have ignored a refusal, or replaced its error.
    if (oversized_) return failLimit();
    return (formatted && !buffer_.failed()) ||
           kFormat.wrapAs(ZERR_IO, "failed to format the log record");
  }

  static bool takePiece(zbytesview piece, ptr sink) {
    auto& self = *static_cast<FileSink*>(sink);
    // After one refusal the later pieces are refused too. Otherwise a short piece could still fit
    // behind a long one that was left out.
    if (self.oversized_ || self.buffer_.failed()) return false;
    // Comparing with the room that is left avoids a sum that could overflow, and accepted pieces
    // keep recordSize() within the limit, so the subtraction can't wrap. With a limit of 4, "abcd"
    // leaves room for 0 bytes and a following ";" is refused.
    self.oversized_ = piece.Size > self.config_.Options.RecordLimit - self.recordSize();
    return self.oversized_ ? failLimit() : self.buffer_.append(asText(piece));
  }

  bool needsRotation() const {
    const uint64 limit = config_.Options.MaxBytes, size = file.stats().CurrentBytes;
    // A limit of 0 turns rotation by size off. An empty file isn't rotated, so a record larger
    // than the limit gets a file to itself. With a limit of 8, a file of 4 bytes still takes a
    // record of 4, but not one of 5.
    return limit && size && size + recordSize() > limit && file.isRegular();
  }

  bool syncIfDue() {
    const zlogfileoptions& options = config_.Options;
    if (options.Sync == ZLOG_FILE_SYNC_MANUAL) return true;
    const uint64 now = zrtClock();
    // lastSync_ starts at 0, so the first record is due as soon as the clock itself has reached
    // the interval.
    if (options.Sync == ZLOG_FILE_SYNC_INTERVAL && now - lastSync_ < options.SyncInterval)
      return true;
    if (!file.sync()) return false;
    // Set only after success, so a failed sync is tried again with the next record.
    lastSync_ = now;
    return true;
  }

  const zlogfileconfig config_;  // Its path is the creator's, and gone.
  uint64 lastSync_ = 0;
  bool oversized_ = false;
};

// A file sink with a built-in format, which owns a copy of that format's configuration.
template <auto write, class Format>
zlogsink* newFormattedFile(const zlogfileoptions& options, const Format& format) {
  // The copy belongs to this function until the sink exists. After a failure Owned frees it, and
  // after success the Drop callback does.
  Owned<Format> copy(new (onHeap()) Format(format));
  if (!copy) return nullptr;
  zlogfileconfig config{
      options,
      [](const zlogrecord* record, zlogwriteproc writer, ptr writerData, ptr data) {
        return write(record, static_cast<Format*>(data), writer, writerData, nullptr);
      },
      [](ptr data) { zrtFree(data); }, copy.get()};
  zlogsink* sink = zrtLogFile(&config);
  if (sink) copy.release();
  return sink;
}

bool withFile(zlogsink* sink, auto step) {
  // The step runs inside `alone`, as writes do, so it can't overlap a record. A sink of another
  // kind gives false and the step is not run.
  FileSink* self = sinkAs<FileSink>(sink);
  return self && self->alone([&] { return step(self->file); });
}

}  // namespace
}  // namespace zrt::log

using namespace zrt;
using namespace zrt::log;

bool zrtLogFileOptionsInit(zlogfileoptions* options, cstr path) {
  if (!file::isPath(path)) return fail(ZERR_ARGUMENT);
  // Members not named here are zero, so a new configuration has no size limit and keeps no
  // backups.
  return initConfig(options, {.Path = path,
                              .Level = ZLOG_INFO,
                              .RecordLimit = ZLOG_FILE_RECORD_LIMIT_DEFAULT,
                              .BufferLimit = ZLOG_FILE_BUFFER_LIMIT_DEFAULT,
                              .SyncInterval = ZRT_TIME_SECOND});
}

zlogsink* zrtLogFile(const zlogfileconfig* config) {
  if (!config || !config->Format || !areOptions(config->Options)) {
    return kCreate.refuse("invalid log file configuration");
  }
  Owned<FileSink> sink = newSink<FileSink>("file", config->Options.Level, *config);
  // Ownership passes to the caller only once the file is open. Until then a failure destroys the
  // new sink.
  return sink && sink->file.open(config->Options) ? sink.release() : nullptr;
}

zlogsink* zrtLogTextFile(const zlogfileoptions* options, const zlogtextconfig* text) {
  if (!text) text = &kFullText;
  if (!options || !isTextConfig(*text)) return fail(ZERR_ARGUMENT);
  return newFormattedFile<zrtLogTextWrite>(*options, *text);
}

zlogsink* zrtLogJsonFile(const zlogfileoptions* options, const zlogjsonconfig* json) {
  if (!options) return fail(ZERR_ARGUMENT);
  // Checked now, so that a bad configuration fails at creation and not with each record.
  if (json && !zrtLogJsonConfigValidate(json)) return nullptr;
  zlogjsonconfig defaults;
  zrtLogJsonConfigInit(&defaults);
  return newFormattedFile<zrtLogJsonWrite>(*options, json ? *json : defaults);
}

bool zrtLogAddTextFile(zlogger* logger, const zlogfileoptions* options,
                       const zlogtextconfig* text) {
  return addSink(logger, zrtLogTextFile, options, text);
}

bool zrtLogAddJsonFile(zlogger* logger, const zlogfileoptions* options,
                       const zlogjsonconfig* json) {
  return addSink(logger, zrtLogJsonFile, options, json);
}

cstr zrtLogFilePath(const zlogsink* sink) {
  FileSink* self = sinkAs<FileSink>(sink);
  return self ? self->file.path() : nullptr;
}

bool zrtLogFileStats(zlogsink* sink, zlogfilestats* stats) {
  if (!stats) return fail(ZERR_ARGUMENT);
  return withFile(sink, [&](LogFile& file) {
    *stats = file.stats();
    return true;
  });
}

bool zrtLogFileRotate(zlogsink* sink) {
  return withFile(sink, [](LogFile& file) { return file.rotate(); });
}

bool zrtLogFileReopen(zlogsink* sink) {
  return withFile(sink, [](LogFile& file) { return file.reopen(); });
}
