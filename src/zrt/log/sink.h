// The base of all sinks. It filters, counts and guards the caller's error, so that a kind of sink
// has only to write and to flush.
#pragma once

#include "zrt/log/stage.h"

struct zlogsink : zrt::log::Stage {
 public:
  enum class Kind { kCallbacks, kConsole, kFile, kAsync, kRing };

  explicit zlogsink(Kind kind) : kind(kind) {}
  virtual ~zlogsink() = default;

  // The record is valid.
  zlogresult submit(const zlogrecord& record);
  bool flush();
  // The last reference has gone.
  virtual void drop() { zrt::destroy(this); }

  const Kind kind;

 private:
  // Both start without a current error, and what they leave there counts only if they fail.
  virtual zlogresult onWrite(const zlogrecord& record) = 0;
  virtual bool onFlush() = 0;
};

namespace zrt::log {

using SinkPtr = Handle<zlogsink, zrtLogSinkFree>;

template <class Sink>
Owned<Sink> newSink(std::string_view name, zloglevel level, const auto&... arguments) {
  Owned<Sink> sink(new (onHeap()) Sink(arguments...));
  return sink && sink->init(name, level) ? std::move(sink) : nullptr;
}

// Null with the ARGUMENT error unless it is of that kind.
template <class Sink>
Sink* sinkAs(const zlogsink* sink) {
  if (!sink || sink->kind != Sink::kKind) return fail(ZERR_ARGUMENT);
  return static_cast<Sink*>(const_cast<zlogsink*>(sink));
}

// Every zrtLogAdd function.
bool addSink(zlogger* logger, auto create, auto... arguments) {
  if (!logger) return fail(ZERR_ARGUMENT);
  SinkPtr sink(create(arguments...));
  return sink && zrtLogAttach(logger, sink.get());
}

// Every ConfigInit function.
template <class Config>
bool initConfig(Config* config, const Config& defaults) {
  if (!config) return fail(ZERR_ARGUMENT);
  *config = defaults;
  return true;
}

}  // namespace zrt::log
