// What the tests of logging share.
#pragma once

#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/log/sink.h"

namespace zrt::log {

using LoggerPtr = Handle<zlogger, zrtLogFree>;
using Messages = std::vector<std::string>;

inline constexpr zlogtextconfig kPlainLines{ZLOG_TEXT_NEWLINE};

// Goes straight to the sink, past any logger, so the record has no logger name and its time is
// zero.
inline zlogresult say(const SinkPtr& sink, std::string_view message, zloglevel level = ZLOG_INFO) {
  zlogrecord record{.Level = level, .Message = strView(message)};
  return zrtLogSinkSubmit(sink.get(), &record);
}

template <class Stats, class Source>
Stats statsOf(bool (*read)(Source*, Stats*), const auto& source) {
  Stats stats{};
  EXPECT_TRUE(read(source.get(), &stats));
  return stats;
}

// Has no time limit: a condition that never comes true hangs the test.
inline void await(auto condition) {
  while (!condition()) std::this_thread::yield();
}

// The far side of sinks that keep their messages, and "(flush)" for a flush. It can hold writers
// up.
class Recorder {
 public:
  // The sink keeps a bare pointer to this recorder, which must therefore outlive it.
  SinkPtr newSink(zloglevel level = ZLOG_TRACE) {
    zlogsinkconfig config{strView("recorder"),
                          level,
                          [](const zlogrecord* record, ptr self) {
                            static_cast<Recorder*>(self)->note(asText(record->Message));
                            return static_cast<Recorder*>(self)->onWrite(*record);
                          },
                          [](ptr self) {
                            static_cast<Recorder*>(self)->note("(flush)");
                            return static_cast<Recorder*>(self)->onFlush();
                          },
                          [](ptr self) { ++static_cast<Recorder*>(self)->drops; },
                          this};
    return SinkPtr(zrtLogSinkCreate(&config));
  }

  Messages messages() {
    std::lock_guard lock(mutex_);
    return messages_;
  }

  // Returns when the worker of `wrapper` is stuck in here, with the message "held".
  void holdUp(const SinkPtr& wrapper) {
    // Must be set before the message goes out, or the worker could run through. The recorder must
    // still be empty, since any earlier message would end the wait below at once. `wrapper` has to
    // write from a thread of its own: a direct sink would block this one inside say().
    held_ = true;
    EXPECT_EQ(say(wrapper, "held"), ZLOG_RESULT_WRITTEN);
    await([&] { return !messages().empty(); });
  }
  void letGo() {
    held_ = false;
    held_.notify_all();
  }

  // Tests replace these without a lock, so only while no other thread is writing or flushing.
  std::function<zlogresult(const zlogrecord&)> onWrite = [](auto&) { return ZLOG_RESULT_WRITTEN; };
  std::function<bool()> onFlush = [] { return true; };
  std::atomic<int> drops = 0;

 private:
  void note(std::string_view message) {
    {
      // Let go before the wait below. A held writer that kept the mutex would block messages(),
      // and holdUp() would never return.
      std::lock_guard lock(mutex_);
      messages_.emplace_back(message);
    }
    held_.wait(true);
  }

  std::mutex mutex_;
  Messages messages_;
  std::atomic<bool> held_ = false;
};

}  // namespace zrt::log
