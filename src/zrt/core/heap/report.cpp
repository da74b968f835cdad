// The memory debugger's report, as text and as JSON.
#include <cinttypes>
#include <cstdarg>
#include <cstdio>

#include "zrt/core/error.h"
#include "zrt/core/heap/debugger.h"
#include "zrt/core/view.h"

namespace zrt::heap {
namespace {

// The two forms differ only in these texts.
struct Layout {
  // start, counter, eventCount, event, block and line are printf formats, and both layouts must
  // fit the same arguments in the same order. The others are put out as they stand, so a percent
  // sign in them is plain text.
  cstr start, counter, eventCount, blocksStart, eventsStart, separator, event, block, blockStart,
      line, end;
};

constexpr Layout kText = {.start = "ZRT memory debug report\nenabled=%s\n",
                          .counter = "%s=%" PRIu64 "\n",
                          .eventCount = "event_count=%zu\n",
                          .blocksStart = "\n[live_allocations]\n",
                          .eventsStart = "\n[events]\n",
                          .separator = "",
                          .event = "sequence=%" PRIu64 " kind=%s ",
                          .block = "address=%016" PRIXPTR " size=%zu site=",
                          .blockStart = "",
                          .line = ":%u\n",
                          .end = ""};

// The braces are split among the pieces. start opens the stats object and blocksStart closes it.
// An entry is opened by event, or by blockStart for a live block, and closed by line in both
// cases. The address is a string because JSON has no hexadecimal numbers.
constexpr Layout kJson = {.start = R"({"stats":{"enabled":%s)",
                          .counter = R"(,"%s":%)" PRIu64,
                          .eventCount = "",
                          .blocksStart = R"(},"live_allocations":[)",
                          .eventsStart = R"(],"events":[)",
                          .separator = ",",
                          .event = R"({"sequence":%)" PRIu64 R"(,"kind":"%s",)",
                          .block = R"("address":"%016)" PRIXPTR R"(","size":%zu,"file":)",
                          .blockStart = "{",
                          .line = R"(,"line":%u})",
                          .end = "]}\n"};

class Report {
 public:
  Report(const Layout& layout, zmemdebugwriteproc write, ptr data)
      : layout_(layout), write_(write), data_(data) {}

  // False when the writer refused something; it is not called after that.
  bool write(const zmemdebugsnapshot& snapshot, std::span<const zmemdebugallocation> blocks,
             std::span<const zmemdebugevent> events) {
    writeCounters(snapshot);
    print(layout_.eventCount, events.size());
    put(layout_.blocksStart);
    for (const zmemdebugallocation& block : blocks) {
      // Comparing addresses finds the first element, which has no separator before it.
      if (&block != blocks.data()) put(layout_.separator);
      put(layout_.blockStart);
      writeBlock(block);
    }
    put(layout_.eventsStart);
    for (const zmemdebugevent& event : events) {
      if (&event != events.data()) put(layout_.separator);
      print(layout_.event, event.Sequence, zrtMemDebugEventName(event.Kind));
      // An event ends with the same four fields as a live block, so it borrows that writer.
      // blockStart is left out, for the event's own text has opened the entry.
      writeBlock({event.Address, event.Size, event.File, event.Line});
    }
    put(layout_.end);
    return accepted_;
  }

 private:
  void writeCounters(const zmemdebugsnapshot& snapshot) {
    // The order here is the order of the output, and the names serve both forms. As uint64, each
    // value matches the PRIu64 in the counter's format, which a variable argument list would not
    // convert.
    const std::pair<cstr, uint64> counters[] = {
        {"live_count", snapshot.LiveCount},
        {"live_bytes", snapshot.LiveBytes},
        {"peak_count", snapshot.PeakCount},
        {"peak_bytes", snapshot.PeakBytes},
        {"quarantine_count", snapshot.QuarantineCount},
        {"quarantine_bytes", snapshot.QuarantineBytes},
        {"alloc_count", snapshot.AllocCount},
        {"free_count", snapshot.FreeCount},
        {"realloc_count", snapshot.ReallocCount},
        {"double_free_count", snapshot.DoubleFreeCount},
        {"invalid_free_count", snapshot.InvalidFreeCount},
        {"overflow_count", snapshot.OverflowCount},
        {"underflow_count", snapshot.UnderflowCount},
        {"use_after_free_count", snapshot.UseAfterFreeCount},
        {"temp_current_bytes", snapshot.TempCurrentBytes},
        {"temp_peak_bytes", snapshot.TempPeakBytes},
        {"temp_reset_count", snapshot.TempResetCount}};
    print(layout_.start, snapshot.Enabled ? "true" : "false");
    for (auto [name, value] : counters) print(layout_.counter, name, value);
  }

  void writeBlock(const zmemdebugallocation& block) {
    print(layout_.block, reinterpret_cast<uintptr_t>(block.Address), block.Size);
    // Without quotes, so that JSON reads a missing file as null and not as a name.
    block.File ? writeQuoted(block.File) : put("null");
    print(layout_.line, block.Line);
  }

  // As a JSON string.
  void writeQuoted(std::string_view text) {
    // The two strings pair up by position: a tab is at index 3 of the first, and the second has t
    // there. A character added to one needs its letter in the other.
    constexpr std::string_view kEscaped = "\"\\\b\t\n\f\r", kLetters = "\"\\btnfr";
    put("\"");
    size_t plainFrom = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      size_t escape = kEscaped.find(text[i]);
      // Without the cast, bytes from 0x80 up would be negative where char is signed, and be taken
      // for control characters. As it is, UTF-8 passes through unchanged.
      if (escape == kEscaped.npos && static_cast<uint8>(text[i]) >= ' ') continue;
      put(text.substr(plainFrom, i - plainFrom));
      escape == kEscaped.npos ? print("\\u%04x", text[i]) : print("\\%c", kLetters[escape]);
      plainFrom = i + 1;
    }
    put(text.substr(plainFrom));
    put("\"");
  }

  // The pieces hold only numbers and short names.
  void print(cstr format, ...) {
    // vsnprintf cuts a piece after 127 characters. File names can be longer, so they go through
    // writeQuoted and put instead.
    char piece[128];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(piece, sizeof piece, format, arguments);
    va_end(arguments);
    put(piece);
  }

  void put(std::string_view text) {
    // The writer gets a view, not a terminated string, and must use it during the call: a piece
    // from print is gone afterwards.
    if (accepted_ && !text.empty()) accepted_ = write_(bytesView(text), data_);
  }

  const Layout& layout_;
  zmemdebugwriteproc write_;
  ptr data_;
  bool accepted_ = true;
};

}  // namespace
}  // namespace zrt::heap

using namespace zrt;
using namespace zrt::heap;

bool zrtMemDebugReport(zmemdebugreportformat format, zmemdebugwriteproc write, ptr data) {
  if (!write || (format != ZMEMDEBUG_REPORT_TEXT && format != ZMEMDEBUG_REPORT_JSON)) {
    return fail(ZERR_ARGUMENT);
  }
  zmemdebugsnapshot snapshot;
  // The counters are read apart from the events and blocks, so they may disagree with the lists
  // while other threads allocate.
  zrtMemDebugSnapshot(&snapshot);
  Copies<zmemdebugevent> events;
  Copies<zmemdebugallocation> blocks;
  if (!events.check() || !blocks.check()) return false;

  FreshError fresh;
  Report report(format == ZMEMDEBUG_REPORT_TEXT ? kText : kJson, write, data);
  if (report.write(snapshot, blocks.items(), events.items())) return true;
  // An error raised while the report was written, as by the writer itself, is kept. ZERR_STATE is
  // for a writer that refused without raising one.
  return !fresh.raised() && fail(ZERR_STATE);
}
