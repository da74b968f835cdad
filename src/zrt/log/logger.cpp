// A logger's list of sinks is never edited, only replaced. A record takes a reference to the list
// and calls the sinks without a lock, so a sink may log, attach and detach.
#include "zrt/core/lock.h"
#include "zrt/core/vector.h"
#include "zrt/log/sink.h"

using namespace zrt;
using namespace zrt::log;

namespace {

struct SinkList {
  static void release(SinkList* list) {
    if (list->references.release()) destroy(list);
  }

  RefCount references;
  Vector<SinkPtr> sinks;
};

using ListPtr = Handle<SinkList, SinkList::release>;
using Sinks = std::span<const SinkPtr>;

Sinks sinksOf(const ListPtr& list) {
  return list ? Sinks(list->sinks.data(), list->sinks.size()) : Sinks();
}

bool holds(const ListPtr& list, const zlogsink* sink) {
  return std::ranges::any_of(sinksOf(list), [&](const SinkPtr& one) { return one.get() == sink; });
}

// A list like `old`, without the sink if that is in it, and else with the sink at its end.
ListPtr toggled(const ListPtr& old, zlogsink* sink) {
  ListPtr list(new (onHeap()) SinkList);
  if (!list || !list->sinks.reserve(sinksOf(old).size() + 1)) return nullptr;
  auto add = [&](zlogsink* one) {
    list->sinks.pushReserved(SinkPtr(zrtLogSinkRef(one)));
    return list->sinks.back() != nullptr;
  };
  for (const SinkPtr& other : sinksOf(old)) {
    if (other.get() != sink && !add(other.get())) return nullptr;
  }
  return holds(old, sink) || add(sink) ? std::move(list) : nullptr;
}

}  // namespace

struct zlogger : Stage {
 public:
  ListPtr list() {
    Lock lock(mutex_);
    if (list_) list_->references.retain();
    return ListPtr(list_.get());
  }

  ListPtr takeList() {
    Lock lock(mutex_);
    return std::move(list_);
  }

  // The new list is built outside the lock, because failing to calls the error handler, which may
  // log. If another thread has been faster, it is built again.
  bool setAttached(zlogsink* sink, bool attached) {
    for (;;) {
      ListPtr old = list();
      if (holds(old, sink) == attached) return attached && fail(ZERR_EXISTS);
      ListPtr next = toggled(old, sink);
      if (!next) return false;
      Lock lock(mutex_);
      if (list_ != old) continue;
      list_.swap(next);
      return true;
    }
  }

  zlogresult submit(zlogrecord record) {
    record.Logger = name();
    return pass(record, [&] { return deliver(record); });
  }

 private:
  zlogresult deliver(const zlogrecord& record) {
    ListPtr current = list();
    zlogresult best = ZLOG_RESULT_SKIPPED;
    AllSteps steps;
    for (const SinkPtr& sink : sinksOf(current)) {
      steps.run([&] {
        zlogresult result = sink->submit(record);
        if (result != ZLOG_RESULT_SKIPPED && best != ZLOG_RESULT_WRITTEN) best = result;
        return result != ZLOG_RESULT_ERROR;
      });
    }
    return steps.ok() ? best : ZLOG_RESULT_ERROR;
  }

  Mutex mutex_;
  ListPtr list_ GUARDED_BY(mutex_);
};

zlogger* zrtLogCreate(zstrview name, zloglevel level) {
  Owned<zlogger> logger(new (onHeap()) zlogger);
  return logger && logger->init(asText(name), level) ? logger.release() : nullptr;
}

zlogger* zrtLogRef(zlogger* logger) { return Stage::retain(logger); }

void zrtLogFree(zlogger* logger) {
  if (!logger || !logger->references.release()) return;
  // The sinks go first, while the logger is whole: a queue's target may log to it as it drains.
  zrtLogDetachAll(logger);
  destroy(logger);
}

zstrview zrtLogName(const zlogger* logger) { return Stage::nameOf(logger); }

zloglevel zrtLogLevel(const zlogger* logger) { return Stage::levelOf(logger); }

bool zrtLogSetLevel(zlogger* logger, zloglevel level) { return Stage::setLevel(logger, level); }

bool zrtLogStats(const zlogger* logger, zlogstats* stats) {
  return Stage::readStats(logger, stats);
}

bool zrtLogAttach(zlogger* logger, zlogsink* sink) {
  return logger && sink ? logger->setAttached(sink, true) : fail(ZERR_ARGUMENT);
}

bool zrtLogDetach(zlogger* logger, zlogsink* sink) {
  return logger && sink ? logger->setAttached(sink, false) : fail(ZERR_ARGUMENT);
}

size_t zrtLogDetachAll(zlogger* logger) {
  return logger ? sinksOf(logger->takeList()).size() : fail(ZERR_ARGUMENT).as(0);
}

size_t zrtLogSinkCount(zlogger* logger) {
  return logger ? sinksOf(logger->list()).size() : fail(ZERR_ARGUMENT).as(0);
}

zlogresult zrtLogSubmit(zlogger* logger, const zlogrecord* record) {
  return logger && zrtLogRecordValidate(record) ? logger->submit(*record) : ZLOG_RESULT_ERROR;
}

bool zrtLogFlush(zlogger* logger) {
  if (!logger) return fail(ZERR_ARGUMENT);
  ListPtr list = logger->list();
  AllSteps steps;
  for (const SinkPtr& sink : sinksOf(list)) steps.run([&] { return sink->flush(); });
  return steps.ok();
}

namespace {

constinit Mutex gDefaultMutex;
constinit zlogger* gDefault GUARDED_BY(gDefaultMutex) = nullptr;

}  // namespace

zlogger* zrtLogDefault() {
  {
    Lock lock(gDefaultMutex);
    if (!gDefault || gDefault->references.tryRetain()) return gDefault;
  }
  return fail(ZERR_STATE);
}

bool zrtLogSetDefault(zlogger* logger) {
  if (logger && !zrtLogRef(logger)) return false;
  {
    Lock lock(gDefaultMutex);
    std::swap(gDefault, logger);
  }
  zrtLogFree(logger);
  return true;
}
