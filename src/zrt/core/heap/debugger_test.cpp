/*
 * These tests drive the memory debugger through its public calls: reports in both formats, the
 * event log, the peaks, switching and resetting, and the limits of the quarantine. The helpers
 * `events` and `report` gather what the debugger hands out into a vector or a string. Tests that
 * compare exact totals or sequence numbers run in a fresh process, because the books belong to the
 * whole process and other tests would add to them.
 */
#include <thread>
#include <vector>

#include "testing/memory_testing.h"
#include "zrt/core/error.h"
#include "zrt/core/heap/block.h"
#include "zrt/temp.h"

namespace zrt::heap {
namespace {

using test::heapSnapshot;

std::vector<zmemdebugevent> events() {
  std::vector<zmemdebugevent> seen;
  zrtMemDebugVisit(
      [](const zmemdebugevent* event, ptr seen) {
        static_cast<std::vector<zmemdebugevent>*>(seen)->push_back(*event);
        return true;
      },
      &seen);
  return seen;
}

// With the block's address shown as @.
std::string report(zmemdebugreportformat format, ptr block) {
  std::string text;
  zrtMemDebugReport(
      format,
      [](zbytesview data, ptr text) {
        // Once any text has arrived this is true; false would make the whole report fail.
        return !static_cast<std::string*>(text)->append(asText(data)).empty();
      },
      &text);
  // Sixteen zero-padded digits and the terminator, so the length replaced below is fixed.
  char address[17];
  std::snprintf(address, sizeof address, "%016zX", uintptr_t(block));
  for (size_t at; (at = text.find(address)) != text.npos;) text.replace(at, 16, "@");
  return text;
}

TEST(MemDebug, ReportKeepsASiteWhoseNameIsGone) {
  // The name is overwritten right after the allocation, so the reports can show it only from the
  // debugger's own copy. Its quote, tab and byte 1 check the escaping as well.
  IN_FRESH_PROCESS({
    std::string file = "a\"b\t\x01.c";
    ptr block = zrtMallocAt(24, file.c_str(), 7);
    file.assign(100, 'x');
    EXPECT_EQ(
        report(ZMEMDEBUG_REPORT_JSON, block),
        R"({"stats":{"enabled":true,"live_count":1,"live_bytes":24,"peak_count":1,"peak_bytes":24,)"
        R"("quarantine_count":0,"quarantine_bytes":0,"alloc_count":1,"free_count":0,)"
        R"("realloc_count":0,"double_free_count":0,"invalid_free_count":0,"overflow_count":0,)"
        R"("underflow_count":0,"use_after_free_count":0,"temp_current_bytes":0,)"
        R"("temp_peak_bytes":0,"temp_reset_count":0},"live_allocations":[{"address":"@",)"
        R"("size":24,"file":"a\"b\t\u0001.c","line":7}],"events":[{"sequence":1,"kind":"alloc",)"
        R"("address":"@","size":24,"file":"a\"b\t\u0001.c","line":7}]})"
        "\n");
    (zrtFree)(block);
    std::string text = report(ZMEMDEBUG_REPORT_TEXT, block);
    EXPECT_TRUE(text.starts_with("ZRT memory debug report\nenabled=true\nlive_count=0\n"));
    EXPECT_EQ(text.substr(text.find("temp_reset")),
              "temp_reset_count=0\nevent_count=2\n\n[live_allocations]\n\n[events]\n"
              "sequence=1 kind=alloc address=@ size=24 site=\"a\\\"b\\t\\u0001.c\":7\n"
              "sequence=2 kind=free address=@ size=24 site=null:0\n");
    EXPECT_NE(report(ZMEMDEBUG_REPORT_JSON, block).find(R"(7},{"sequence":2)"), text.npos);
  });
}

TEST(MemDebug, FailedWriterIsNotMistakenForAnOlderError) {
  // The stale ZERR_TYPE must give way to ZERR_STATE when a writer fails without setting an error.
  // An error that the writer does set, like ZERR_IO below, is kept.
  fail(ZERR_TYPE);
  zrtMemDebugReport(
      ZMEMDEBUG_REPORT_TEXT, [](zbytesview, ptr) { return false; }, nullptr);
  EXPECT_ERROR(ZERR_STATE);
  zmemdebugwriteproc failing = [](zbytesview, ptr) -> bool { return fail(ZERR_IO); };
  EXPECT_FAILS(zrtMemDebugReport(ZMEMDEBUG_REPORT_JSON, failing, nullptr), ZERR_IO);
}

TEST(MemDebug, KeepsTheLatestEventsOfThreadsThatFollowEachOther) {
  IN_FRESH_PROCESS({
    auto record = [](uint32 firstLine) {
      for (uint32 line = firstLine; line < firstLine + 200; line += 2) {
        zrtFreeAt(zrtMallocAt(8, "", line), "", line + 1);
      }
    };
    record(1);
    std::thread(record, 201).join();
    record(401);
    std::vector<zmemdebugevent> kept = events();
    ASSERT_EQ(kept.size(), 512u);
    for (uint32 i = 0; i < 512; ++i) {
      ASSERT_TRUE(kept[i].Sequence == 89 + i && kept[i].Line == 89 + i) << i;
    }
    EXPECT_EQ(zrtMemDebugVisit([](const zmemdebugevent*, ptr) { return false; }, nullptr), 1u);
  });
}

TEST(MemDebug, PeaksAreExactOnOneThread) {
  IN_FRESH_PROCESS({
    std::vector<ptr> blocks(5000);
    for (ptr& block : blocks) block = zrtMalloc(100);
    EXPECT_EQ(zrtMemDebugVisitLive([](const zmemdebugallocation*, ptr) { return true; }, nullptr),
              5000u);
    for (ptr block : blocks) zrtFree(block);
    EXPECT_EQ(heapSnapshot().PeakCount, 5000u);
    EXPECT_EQ(heapSnapshot().PeakBytes, 500000u);
  });
}

TEST(MemDebug, SwitchesAndResetsOnlyWhileNothingIsLive) {
  IN_FRESH_PROCESS({
    for (bool enabled : {false, true}) {
      ASSERT_TRUE(zrtMemDebugEnable(enabled) && zrtMemDebugReset());
      ptr block = zrtMalloc(2000);
      EXPECT_FAILS(zrtMemDebugEnable(!enabled), ZERR_STATE);
      // This temporary block outlives the heap block, so the reset still fails after the free and
      // works only after the clearing.
      zrtTemp(1);
      zrtFree(block);
      EXPECT_FAILS(zrtMemDebugReset(), ZERR_STATE);
      zrtTempClear();
      EXPECT_EQ(heapSnapshot().TempPeakBytes, enabled ? 16u : 0u);
      // The four are the allocation, the temporary allocation, the free and the clearing; refused
      // calls record nothing.
      EXPECT_EQ(events().size(), enabled ? 4u : 0u);
    }
    EXPECT_TRUE(zrtMemDebugReset());
    zmemdebugsnapshot snapshot = heapSnapshot();
    EXPECT_EQ(
        snapshot.PeakBytes + snapshot.FreeCount + snapshot.QuarantineCount + snapshot.EventCount,
        0u);
  });
}

TEST(MemDebug, QuarantineIsLimitedInCountAndInBytes) {
  if (kSanitized) GTEST_SKIP();
  // Of 257 freed blocks 256 stay. Then the 30 MiB block pushes out the 40 MiB one, and the 65 MiB
  // block is not kept, which leaves exactly 30 MiB.
  IN_FRESH_PROCESS({
    for (int i = 0; i < 257; ++i) zrtFree(zrtMalloc(2000));
    EXPECT_EQ(heapSnapshot().QuarantineCount, 256u);
    for (size_t mebibytes : {40, 30, 65}) zrtFree(zrtCalloc(mebibytes, 1 << 20));
    EXPECT_EQ(heapSnapshot().QuarantineBytes, 30u << 20);
  });
}

}  // namespace
}  // namespace zrt::heap
