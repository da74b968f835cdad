/*
 * Drives native file reads and writes through a two-worker engine against a temporary file and
 * checks the events they report. `finish` submits on the first worker while the test thread waits
 * on a promise that the shared completion fulfils. One buffer, completion and promise serve each
 * operation, so only one may be in flight at a time.
 */
#include "zrt/file/file.h"
#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/net_file.h"

namespace zrt::test {
namespace {

class NetFile : public testing::Test {
 protected:
  // Runs a submission on the first worker and returns its event.
  znetportevent finish(std::function<uint64(znetworker*)> submit) {
    uint64 id;
    // A promise can be fulfilled only once, so each submission gets a new one.
    ended = {};
    engine.run([&] { id = submit(znetworker::current()); });
    // A refused submission has no completion, and waiting for one would hang.
    if (id == 0) return {.Result = ZNET_RESULT_ERROR};
    znetportevent event = ended.get_future().get();
    EXPECT_EQ(event.Id, id);
    // The promise wakes this thread from inside the callback, so one more run on that worker comes
    // before the next submission.
    engine.run([] {});
    return event;
  }
  uint64 read(znetworker* worker, uint64 offset, size_t size = sizeof data) {
    return zrtNetFileRead(worker, file.get(), offset, data, size, &completion);
  }

  TempDir dir;
  zfileoptions options{ZFILE_READ | ZFILE_WRITE};
  file::FilePtr file{zrtNetFileOpen(dir.write("f", "0123456789").c_str(), &options)};
  char data[8];
  std::promise<znetportevent> ended;
  znetcompletion completion{[](znetworker*, const znetportevent* event, ptr self) {
                              static_cast<NetFile*>(self)->ended.set_value(*event);
                            },
                            this};
  // Declared last and so destroyed first, while the file, buffer and completion it may still use
  // exist.
  Engine engine{2};
};

TEST_F(NetFile, WritesAndReadsAtOffsets) {
  znetportevent event = finish([&](znetworker* worker) {
    return zrtNetFileWrite(worker, file.get(), 8, "abcd", 4, &completion);
  });
  EXPECT_EQ(event.Type, ZNET_PORT_EVENT_FILE_WRITE);
  EXPECT_EQ(dir.read("f"), "01234567abcd");
  event = finish([&](znetworker* worker) { return read(worker, 6); });
  EXPECT_EQ(std::string_view(data, event.Bytes), "67abcd");
  // Offset 100 is past the 12 bytes now in the file, so the read yields no bytes whether or not
  // the cancel wins.
  event = finish([&](znetworker* worker) {
    uint64 id = read(worker, 100);
    EXPECT_TRUE(zrtNetFileCancel(worker, id));
    return id;
  });
  EXPECT_TRUE(event.Result == ZNET_RESULT_CANCELLED || event.Result == ZNET_RESULT_OK);
  EXPECT_EQ(event.Bytes, 0u);
}

TEST_F(NetFile, RefusesOtherThreadsOtherWorkersAndOrdinaryFiles) {
  EXPECT_FAILS(read(zrtNetEngineWorker(engine, 0), 0), ZERR_STATE);
  finish([&](znetworker* worker) {
    EXPECT_FAILS(read(worker, INT64_MAX, 2), ZERR_RANGE);
    EXPECT_FAILS(read(worker, 0, 1u << 31), ZERR_RANGE, "native file operation range is too large");
    // `finish` needs one accepted operation to wait for.
    return read(worker, 0);
  });
  engine.run([&] { EXPECT_FAILS(read(znetworker::current(), 0), ZERR_STATE); }, 1);
  file = file::openFile((dir / "f").c_str(), ZFILE_READ);
  engine.run([&] { EXPECT_FAILS(read(znetworker::current(), 0), ZERR_STATE); });
}

}  // namespace
}  // namespace zrt::test
