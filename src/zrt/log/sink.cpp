/*
 * Puts the guards around every sink's own write and flush, and gives the public functions their
 * way to a sink. A submitted record is counted and held against the level by pass, then reaches
 * the subclass's onWrite through runCallback; a flush takes the same way without the level. A sink
 * made of plain callbacks is built here too. Once its last reference has gone, a sink ends itself
 * through drop.
 */
#include "zrt/log/sink.h"

using namespace zrt;
using namespace zrt::log;

namespace {

constexpr Call kWrite{kLogErrors, ZLOG_ERROR_CALLBACK, "write"};
constexpr Call kFlush{kLogErrors, ZLOG_ERROR_CALLBACK, "flush"};

class CallbackSink final : public zlogsink {
 public:
  explicit CallbackSink(const zlogsinkconfig& config)
      : zlogsink(Kind::kCallbacks), config_(config) {}

 private:
  zlogresult onWrite(const zlogrecord& record) override {
    int result = config_.Write(&record, config_.UserData);
    // A number outside the four results would index past the counts that pass keeps, so it becomes
    // an error here.
    bool known = result >= ZLOG_RESULT_ERROR && result <= ZLOG_RESULT_DROPPED;
    return known ? zlogresult(result) : fail(ZERR_INTERNAL).as(ZLOG_RESULT_ERROR);
  }

  bool onFlush() override { return !config_.Flush || config_.Flush(config_.UserData); }

  // The callback goes first, because it is read from the object that destroy frees.
  void drop() override {
    if (config_.Drop) config_.Drop(config_.UserData);
    destroy(this);
  }

  const zlogsinkconfig config_;
};

}  // namespace

zlogresult zlogsink::submit(const zlogrecord& record) {
  return pass(record, [&] {
    // runCallback learns only whether the write failed, so the exact result leaves the lambda
    // through this variable.
    zlogresult result;
    runCallback(kWrite, "log sink write callback failed",
                [&] { return (result = onWrite(record)) != ZLOG_RESULT_ERROR; });
    return result;
  });
}

bool zlogsink::flush() {
  return runCallback(kFlush, "log sink flush callback failed", [&] { return onFlush(); });
}

zlogsink* zrtLogSinkCreate(const zlogsinkconfig* config) {
  if (!config || !config->Write) return fail(ZERR_ARGUMENT);
  return newSink<CallbackSink>(asText(config->Name), config->Level, *config).release();
}

zlogsink* zrtLogSinkRef(zlogsink* sink) { return Stage::retain(sink); }

void zrtLogSinkFree(zlogsink* sink) {
  // Null is ignored, and a thread that doesn't release the last reference leaves here without
  // touching the sink again.
  if (!sink || !sink->references.release()) return;
  IsolateError isolated;
  sink->drop();
}

zstrview zrtLogSinkName(const zlogsink* sink) { return Stage::nameOf(sink); }

zloglevel zrtLogSinkLevel(const zlogsink* sink) { return Stage::levelOf(sink); }

bool zrtLogSinkSetLevel(zlogsink* sink, zloglevel level) { return Stage::setLevel(sink, level); }

bool zrtLogSinkStats(const zlogsink* sink, zlogstats* stats) {
  return Stage::readStats(sink, stats);
}

zlogresult zrtLogSinkSubmit(zlogsink* sink, const zlogrecord* record) {
  return sink && zrtLogRecordValidate(record) ? sink->submit(*record) : ZLOG_RESULT_ERROR;
}

bool zrtLogSinkFlush(zlogsink* sink) { return sink ? sink->flush() : fail(ZERR_ARGUMENT); }
