/*
 * Keeps the memory debugger's books in a list of journals, to which this code only ever adds. A
 * journal holds its own counts, a ring of events and the changes in level that are not settled
 * yet. Settling moves those changes into totals shared by all, under a mutex; readers walk the
 * list and combine both. Events carry clock stamps, by which the rings are merged into one
 * sequence.
 */
#include "zrt/core/heap/journal.h"

#include <cstdlib>

#include "zrt/core/lock.h"

namespace zrt::heap {
namespace {

constinit Mutex gSettledMutex;

}  // namespace

// Constant initialisation makes these ready before any constructor of a static object allocates.
constinit Journal::Shared Journal::shared_;
constinit Journal::Level Journal::settled_[]{};
constinit std::atomic<Journal*> Journal::first_;

void Journal::reallocated(const void* block, size_t size, int64 growth, Site site) {
  if (!recording()) return;
  // Only the bytes change, as the number of blocks stays the same.
  change(kBytes, growth);
  append(ZMEMDEBUG_REALLOC, block, size, site);
}

void Journal::temporary(zmemdebugeventkind kind, int64 growth, Site site) {
  // Kept even with the recording off, because `nothingLive` has to know of it.
  if (!recording()) return unrecorded_ += growth;
  change(kTempBytes, growth);
  append(kind, nullptr, std::abs(growth), site);
}

void Journal::misused(zmemdebugeventkind kind, const void* block, size_t size, Site site) {
  if (!recording()) return;
  // Brings the clocks together first, so that a misuse is placed after what other threads recorded
  // before it, such as the free of the same block.
  synchroniseClocks();
  append(kind, block, size, site);
}

void Journal::enlist() {
  // The link is set before the journal becomes visible. A failed exchange loads the new head into
  // it, so the loop needs no body.
  next_ = first_;
  while (!first_.compare_exchange_weak(next_, this)) continue;
}

void Journal::synchronise() {
  settle();
  synchroniseClocks();
}

void Journal::settle() {
  Lock lock(gSettledMutex);
  for (int gauge = 0; gauge < kGaugeCount; ++gauge) {
    Level& level = settled_[gauge];
    // `highest` is relative to the level before this change, so the peak must be taken before
    // `now` moves. With now 100, change +30 and highest +50, the peak is at least 150 and the
    // level becomes 130.
    level.peak = std::max(level.peak, level.now + unsettled_[gauge].highest);
    level.now += unsettled_[gauge].change;
    unsettled_[gauge].change = 0;
    unsettled_[gauge].highest = 0;
  }
}

Journal::Level Journal::measure(Gauge gauge) {
  Lock lock(gSettledMutex);
  Level& settled = settled_[gauge];
  int64 now = settled.now;
  for (Journal* journal = first_; journal; journal = journal->next_) {
    now += journal->unsettled_[gauge].change;
    // Each journal's high point is taken on its own, so peaks that several threads reach together
    // may be missed; with one thread the result is exact.
    settled.peak = std::max(settled.peak, settled.now + journal->unsettled_[gauge].highest);
  }
  settled.peak = std::max(settled.peak, now);
  // It is negative when a block's free was seen here and its allocation was not.
  return {std::max<int64>(now, 0), settled.peak};
}

void Journal::synchroniseClocks() {
  uint64 latest = shared_.clock;
  for (Journal* journal = first_; journal; journal = journal->next_) {
    latest = std::max<uint64>(latest, journal->clock_);
  }
  shared_.clock = latest;
}

void Journal::summarise(zmemdebugsnapshot* snapshot) {
  auto sum = [](zmemdebugeventkind kind) {
    uint64 total = 0;
    for (Journal* journal = first_; journal; journal = journal->next_) {
      total += journal->counts_[kind];
    }
    return total;
  };
  // Events ever recorded; the snapshot reports only as many as can be kept.
  uint64 eventCount = 0;
  for (Journal* journal = first_; journal; journal = journal->next_) {
    eventCount += journal->eventCount_;
  }
  Level blocks = measure(kBlocks), byteCount = measure(kBytes), temp = measure(kTempBytes);
  *snapshot = {.Enabled = recording(),
               .LiveCount = size_t(blocks.now),
               .LiveBytes = size_t(byteCount.now),
               .PeakCount = size_t(blocks.peak),
               .PeakBytes = size_t(byteCount.peak),
               .AllocCount = sum(ZMEMDEBUG_ALLOC),
               .FreeCount = sum(ZMEMDEBUG_FREE),
               .ReallocCount = sum(ZMEMDEBUG_REALLOC),
               .DoubleFreeCount = sum(ZMEMDEBUG_DOUBLE_FREE),
               .InvalidFreeCount = sum(ZMEMDEBUG_INVALID_FREE),
               .OverflowCount = sum(ZMEMDEBUG_OVERFLOW),
               .UnderflowCount = sum(ZMEMDEBUG_UNDERFLOW),
               .UseAfterFreeCount = sum(ZMEMDEBUG_USE_AFTER_FREE),
               .TempCurrentBytes = size_t(temp.now),
               .TempPeakBytes = size_t(temp.peak),
               .TempResetCount = sum(ZMEMDEBUG_TEMP_RESET),
               .EventCount = std::min(eventCount, kEventLimit)};
}

// Calls `take` with the kept events from the newest back, each with its stamp as its sequence, and
// returns how many were ever recorded. It stops where the owner has overwritten one meanwhile.
uint64 Journal::readBackwards(auto take) const {
  const uint64 count = eventCount_;
  keepOrder();
  uint64 later = clock_ + 1;
  for (uint64 age = 1; age <= std::min(count, kEventLimit); ++age) {
    // With 600 events in a ring of 512, age 1 is at 599 % 512 = 87 and age 512 at 88.
    const Event& event = events_[(count - age) % kEventLimit];
    uint64 lineAndKind = event.lineAndKind;
    zmemdebugevent copy{zmemdebugeventkind(lineAndKind & 0xFF),
                        0,
                        reveal(event.address),
                        event.size,
                        event.file,
                        uint32(lineAndKind >> 8)};
    keepOrder();
    // Read last, after the other fields. Stamps must fall on the way back, so one that does not
    // belongs to a newer event written over this place, and the copy may be a mixture.
    copy.Sequence = event.stamp;
    if (copy.Sequence >= later) break;
    later = copy.Sequence;
    take(copy);
  }
  return count;
}

size_t Journal::latestEvents(std::span<zmemdebugevent, kEventLimit> events) {
  synchroniseClocks();
  // The events chosen so far form a heap with the oldest on top.
  auto newer = [](const auto& left, const auto& right) { return left.Sequence > right.Sequence; };
  auto begin = events.begin(), end = begin;
  uint64 total = 0;
  for (Journal* journal = first_; journal; journal = journal->next_) {
    total += journal->readBackwards([&](const zmemdebugevent& event) {
      if (end == events.end()) {
        if (!newer(event, *begin)) return;
        // The oldest event moves to the last place, where the new one then overwrites it.
        std::pop_heap(begin, end--, newer);
      }
      *end++ = event;
      std::push_heap(begin, end, newer);
    });
  }
  // Sorts the newest to the front, so numbering down from the total gives 600 to 89 for 600 events
  // with 512 kept. The reversal then puts the oldest first.
  std::sort_heap(begin, end, newer);
  std::for_each(begin, end, [&](zmemdebugevent& event) { event.Sequence = total--; });
  std::reverse(begin, end);
  return end - begin;
}

bool Journal::nothingLive() {
  int64 live = measure(kBlocks).now + measure(kTempBytes).now;
  // A block may be allocated on one thread and freed on another, so only the sum over all journals
  // means anything.
  for (Journal* journal = first_; journal; journal = journal->next_) live += journal->unrecorded_;
  return live == 0;
}

void Journal::clearAll() {
  for (Journal* journal = first_; journal; journal = journal->next_) {
    // Empties the unsettled changes into the totals, which are cleared last. It takes the same
    // mutex, so the lock below has to wait until the loop is done.
    journal->settle();
    journal->eventCount_ = 0;
    for (auto& count : journal->counts_) count = 0;
  }
  Lock lock(gSettledMutex);
  for (Level& level : settled_) level = {};
}

}  // namespace zrt::heap
