// What loggers and sinks have in common: references, a name, a level and the counts of what became
// of their records. Nothing here needs a lock.
#pragma once

#include <atomic>

#include "zrt/core/concat.h"
#include "zrt/core/ownership.h"
#include "zrt/log/error.h"
#include "zrt/log/record.h"

namespace zrt::log {

class Stage {
 public:
  [[nodiscard]] bool init(std::string_view name, zloglevel level) {
    if (!isThreshold(level) || (!name.data() && !name.empty())) return fail(ZERR_ARGUMENT);
    level_ = level;
    name_ = concat({name});
    nameSize_ = name.size();
    return name_ != nullptr;
  }

  zstrview name() const { return {name_.get(), nameSize_}; }

  // The bodies of the public functions, so they check their arguments.
  template <class T>
  static T* retain(T* stage) {
    if (!stage) return fail(ZERR_ARGUMENT);
    return stage->references.tryRetain() ? stage : fail(ZERR_STATE);
  }
  static zstrview nameOf(const Stage* stage) {
    return stage ? stage->name() : fail(ZERR_ARGUMENT).as(zstrview{});
  }
  static zloglevel levelOf(const Stage* stage) {
    return stage ? stage->level_.load() : fail(ZERR_ARGUMENT).as(ZLOG_OFF);
  }
  static bool setLevel(Stage* stage, zloglevel level) {
    if (!stage || !isThreshold(level)) return fail(ZERR_ARGUMENT);
    stage->level_ = level;
    return true;
  }
  static bool readStats(const Stage* stage, zlogstats* stats) {
    if (!stage || !stats) return fail(ZERR_ARGUMENT);
    *stats = {stage->submitted_, stage->count(ZLOG_RESULT_WRITTEN),
              stage->count(ZLOG_RESULT_SKIPPED), stage->count(ZLOG_RESULT_DROPPED),
              stage->count(ZLOG_RESULT_ERROR)};
    return true;
  }

  RefCount references;

 protected:
  // Counts a valid record, and calls `zlogresult deliver()` if it reaches the level.
  zlogresult pass(const zlogrecord& record, auto deliver) {
    ++submitted_;
    zlogresult result = record.Level < level_ ? ZLOG_RESULT_SKIPPED : deliver();
    ++results_[result - ZLOG_RESULT_ERROR];
    return result;
  }

  // Whether no thread is inside `pass`. The results are read first, so they can't run ahead.
  bool settled() const {
    uint64 ended = 0;
    for (const auto& count : results_) ended += count;
    return ended == submitted_;
  }

 private:
  uint64 count(zlogresult result) const { return results_[result - ZLOG_RESULT_ERROR]; }

  std::atomic<zloglevel> level_ = ZLOG_OFF;
  std::atomic<uint64> submitted_ = 0, results_[4] = {};
  Owned<char> name_;
  size_t nameSize_ = 0;
};

}  // namespace zrt::log
