// The memory debugger's books. Each thread writes a journal of its own, without locked
// instructions, and a reader adds them all up.
//
// Events of different threads are ordered by stamps from a loose logical clock: a thread never
// stamps behind the shared clock, and moves that forward only when it is far ahead. So the shared
// word is seldom written, and an event is out of place by at most that distance.
#pragma once

#include <algorithm>
#include <span>

#include "zrt/core/heap/block.h"
#include "zrt/core/owned.h"
#include "zrt/memory_debug.h"

namespace zrt::heap {

class Journal {
 public:
  static constexpr size_t kEventLimit = ZRT_MEMDEBUG_EVENT_LIMIT;

  static bool recording() { return !shared_.paused; }

  // ---- For the owning thread ----

  [[gnu::always_inline]] void allocated(const void* block, size_t size, Site site) {
    if (!recording()) return unrecorded_ += 1;
    raise(kBlocks, 1);
    raise(kBytes, size);
    append(ZMEMDEBUG_ALLOC, block, size, site);
  }

  [[gnu::always_inline]] void freed(const void* block, size_t size, Site site) {
    if (!recording()) return unrecorded_ += -1;
    lower(kBlocks, 1);
    lower(kBytes, size);
    append(ZMEMDEBUG_FREE, block, size, site);
  }

  // `growth` is that of a block resized in place.
  void reallocated(const void* block, size_t size, int64 growth, Site site);
  void temporary(zmemdebugeventkind kind, int64 growth, Site site = {});
  [[gnu::cold]] void misused(zmemdebugeventkind kind, const void* block, size_t size, Site site);

  // Makes a new journal known to readers, for ever.
  void enlist();
  // For when a thread takes the journal or gives it up: puts the events so far before all later
  // ones, and makes the peaks exact.
  void synchronise();

  // ---- For readers, over all journals ----

  // Fills in all but the quarantine's fields.
  static void summarise(zmemdebugsnapshot* snapshot);
  // The latest events, oldest first, and their number.
  static size_t latestEvents(std::span<zmemdebugevent, kEventLimit> events);
  static bool nothingLive();
  static void setRecording(bool on) { shared_.paused = !on; }
  static void clearAll();

 private:
  // Amounts that rise and fall. A thread keeps its changes to itself until they pass the slack.
  enum Gauge { kBlocks, kBytes, kTempBytes, kGaugeCount };
  static constexpr int64 kSlack[] = {1 << 10, 1 << 18, 1 << 18};
  static constexpr uint64 kClockSlack = 256;

  struct Unsettled {
    Published<int64> change, highest;
  };
  struct Level {
    int64 now, peak;
  };
  struct Event {
    Published<uint64> stamp;
    Published<HiddenAddress> address;
    Published<size_t> size;
    Published<cstr> file;
    Published<uint64> lineAndKind;
  };
  struct Shared {
    alignas(128) Published<uint64> clock;
    alignas(128) Published<bool> paused;
  };

  void raise(Gauge gauge, int64 amount) {
    int64 change = unsettled_[gauge].change + amount;
    unsettled_[gauge].change = change;
    if (change <= unsettled_[gauge].highest) return;
    unsettled_[gauge].highest = change;
    if (change > kSlack[gauge]) settle();
  }

  void lower(Gauge gauge, int64 amount) {
    int64 change = unsettled_[gauge].change - amount;
    unsettled_[gauge].change = change;
    if (change < -kSlack[gauge]) settle();
  }

  [[gnu::always_inline]] void append(zmemdebugeventkind kind, const void* block, size_t size,
                                     Site site) {
    uint64 sharedClock = shared_.clock, stamp = std::max<uint64>(clock_, sharedClock) + 1;
    if (stamp - sharedClock > kClockSlack) [[unlikely]]
      shared_.clock = stamp;
    clock_ = stamp;

    // The stamp goes first and the count last: by them a reader knows a half-written event.
    uint64 index = eventCount_;
    Event& event = events_[index % kEventLimit];
    event.stamp = stamp;
    keepOrder();
    event.address = hide(block);
    event.size = size;
    event.file = site.file;
    event.lineAndKind = uint64{site.line} << 8 | kind;
    keepOrder();
    eventCount_ = index + 1;
    counts_[kind] += 1;
  }

  // The processor keeps stores in order, and loads too; this holds the compiler to the same.
  static void keepOrder() { std::atomic_signal_fence(std::memory_order_acq_rel); }

  void change(Gauge gauge, int64 growth) {
    growth < 0 ? lower(gauge, -growth) : raise(gauge, growth);
  }
  [[gnu::cold]] void settle();
  uint64 readBackwards(auto take) const;
  static Level measure(Gauge gauge);
  static void synchroniseClocks();

  static Shared shared_;
  static Level settled_[kGaugeCount];
  static std::atomic<Journal*> first_;

  Journal* next_ = nullptr;
  Published<uint64> clock_;
  Published<uint64> eventCount_;
  Unsettled unsettled_[kGaugeCount];
  Published<uint64> counts_[ZMEMDEBUG_TEMP_RESET + 1];  // By kind of event.
  Published<int64> unrecorded_;  // Blocks and temporary bytes, while recording is off.
  Event events_[kEventLimit];
};

}  // namespace zrt::heap
