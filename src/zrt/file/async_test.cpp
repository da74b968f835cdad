/*
 * Runs the asynchronous file functions on real files and checks the values, the errors and the
 * completion order of their futures. The fixture's helpers wait for a future and keep it in last,
 * where its value or error can be read until the next one replaces it. Calls refused at once are
 * checked with EXPECT_FAILS, while a failure on a worker is looked up in the future.
 */
#include <algorithm>

#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/file/file.h"
#include "zrt/file_async.h"

namespace zrt::file {
namespace {

using async::FuturePtr;
using test::endOf;

constexpr zfileoptions kCreating{ZFILE_READ | ZFILE_WRITE | ZFILE_CREATE, 0600};

// Members are destroyed in reverse order: the pool first, then the last future, and the leak check
// after all the others.
class AsyncFiles : public testing::Test {
 protected:
  // The value lasts until the next call.
  template <class T>
  const T& valueOf(zfuture* future) {
    EXPECT_TRUE(succeeds(future));
    return *static_cast<T*>(zrtFutureValue(future));
  }
  bool succeeds(zfuture* future) {
    last.reset(future);
    return endOf(future) == ZFUTURE_RESOLVED;
  }
  std::string textOf(zfuture* future) {
    const zfiledata& data = valueOf<zfiledata>(future);
    // The data is read as a C string, so a zero byte has to follow the content. The "$" marks a
    // read that met the end of the file.
    return reinterpret_cast<cstr>(data.Data) + std::string(data.End ? "$" : "");
  }

  test::ExpectNoLeaks noLeaks;
  test::TempDir dir;
  std::string path = dir / "f";
  FuturePtr last;
  test::PoolPtr pool = test::makePool(3);
};

TEST_F(AsyncFiles, ReadsAndWritesAtOffsets) {
  zasyncfile* file = zrtAsyncFileOpen(pool.get(), path.c_str(), &kCreating);
  // This write leaves a hole of two bytes that the next one fills, giving "abcdef". The resize
  // then cuts it to "abcde".
  EXPECT_EQ(valueOf<zfilechange>(zrtAsyncFileWriteAt(file, 2, bytesView(std::string("cdef")))).Size,
            4u);
  auto* block = static_cast<bytes>(zrtMalloc(2));
  std::copy_n("ab", 2, block);
  EXPECT_TRUE(succeeds(zrtAsyncFileWriteAtTake(file, 0, block, 2)));
  EXPECT_TRUE(succeeds(zrtAsyncFileResize(file, 5)) && succeeds(zrtAsyncFileFlush(file)));
  EXPECT_EQ(valueOf<zfilesize>(zrtAsyncFileSize(file)).Size, 5u);
  // Four bytes remain from offset 1. Asking for 4 doesn't meet the end, asking for 5 does.
  EXPECT_EQ(textOf(zrtAsyncFileReadAt(file, 1, 4)), "bcde");
  EXPECT_EQ(textOf(zrtAsyncFileReadAt(file, 1, 5)), "bcde$");
  EXPECT_EQ(textOf(zrtAsyncFileReadAt(file, 9, 0)), "");
  EXPECT_FAILS(zrtAsyncFileReadAt(file, INT64_MAX, 1), ZERR_RANGE);
  EXPECT_FAILS(zrtTaskPoolDestroy(pool.get()), ZERR_STATE);
  EXPECT_TRUE(succeeds(zrtAsyncFileClose(file)));

  // The system gives this one a page at a time, as it gives any file no more than 2 GiB.
  file = zrtAsyncFileOpen(pool.get(), "/proc/self/smaps", nullptr);
  // The mark would make the length 10'001, so this also checks that the end wasn't reported.
  EXPECT_EQ(textOf(zrtAsyncFileReadAt(file, 0, 10'000)).size(), 10'000u);
  // The write is accepted and fails on the worker, so its error is in the future.
  EXPECT_FALSE(succeeds(zrtAsyncFileWriteAt(file, 0, bytesView("x"))));
  EXPECT_STREQ(zrtErrorOperation(zrtFutureError(last.get())), "write-file");
  EXPECT_TRUE(succeeds(zrtAsyncFileClose(file)));
  EXPECT_FAILS(zrtAsyncFileOpen(pool.get(), (dir / "none").c_str(), nullptr), ZERR_NOT_FOUND);
}

TEST_F(AsyncFiles, ClosesAfterTheLastOperation) {
  for (size_t round = 0; round < test::rounds(100, 5000); ++round) {
    zasyncfile* file = zrtAsyncFileAdopt(pool.get(), zrtFileOpen(path.c_str(), &kCreating));
    std::vector<FuturePtr> writes;
    for (int i = 0; i < 4; ++i) writes.emplace_back(zrtAsyncFileWriteAt(file, i, bytesView("x")));
    // Only the close is waited for. The writes must be done by then, so their states are read
    // without waiting.
    ASSERT_TRUE(succeeds(zrtAsyncFileClose(file)));
    for (FuturePtr& write : writes) ASSERT_EQ(zrtFutureState(write.get()), ZFUTURE_RESOLVED);
  }
}

TEST_F(AsyncFiles, AFullOrCancelledPoolWritesNothingAndStillCloses) {
  pool = test::makePool(1, 1);
  zasyncfile* file = zrtAsyncFileOpen(pool.get(), path.c_str(), &kCreating);
  FuturePtr blocker(zrtTaskSubmit(pool.get(), test::blockUntilCancelled, nullptr, nullptr));
  // Until the worker has taken the blocker, it would fill the queue's one slot itself and the
  // first write would be refused.
  ASSERT_TRUE(test::eventually([&] { return test::statsOf(pool).Running == 1; }));
  test::Counter released = 0;
  auto write = [&] {
    auto release = [](ptr counter, cbytes, size_t) { test::count(counter); };
    return zrtAsyncFileWriteAtRef(file, 0, bytesView("x"), release, &released);
  };
  FuturePtr queued(write());
  EXPECT_FAILS(write(), ZERR_AGAIN, "failed to submit the asynchronous file operation");
  // Closing still gets a future although the queue is full, and from then on the file refuses
  // further calls.
  FuturePtr closed(zrtAsyncFileClose(file));
  EXPECT_FAILS(write(), ZERR_CLOSED);
  EXPECT_FAILS(zrtAsyncFileClose(file), ZERR_CLOSED);
  EXPECT_EQ(released, 0);

  zrtTaskPoolCancel(pool.get());
  EXPECT_EQ(endOf(closed.get()), ZFUTURE_RESOLVED);
  EXPECT_EQ(zrtFutureState(queued.get()), ZFUTURE_CANCELLED);
  // One call for the queued write, which never ran, and none for the refused ones.
  EXPECT_EQ(released, 1);
  EXPECT_EQ(dir.read("f"), "");
}

TEST_F(AsyncFiles, RunsEveryOperationOnPaths) {
  ztaskpool* const p = pool.get();
  std::deque<std::string> paths;
  // A deque doesn't move its strings as it grows, so pointers handed out earlier stay valid.
  auto at = [&](cstr name) { return paths.emplace_back(dir / name).c_str(); };
  EXPECT_TRUE(succeeds(zrtDirCreateAllAsync(p, at("a/b"))) &&
              succeeds(zrtDirCreateAsync(p, at("a/c"))) &&
              succeeds(zrtFileWriteAllAsync(p, at("a/1"), bytesView("x"))) &&
              succeeds(zrtFileAppendAsync(p, at("a/1"), bytesView("y"))) &&
              succeeds(zrtFileWriteAtomicAsync(p, at("a/b/2"), bytesView("old"))) &&
              succeeds(zrtFileCopyAsync(p, at("a/1"), at("a/b/2"), true)) &&
              succeeds(zrtFileMoveAsync(p, at("a/1"), at("a/3"), false)) &&
              succeeds(zrtDirRemoveAsync(p, at("a/c"))));
  // The copy counts its root: a, a/b, a/b/2 and a/3. The statistics further down leave the root
  // out and count b and b/2.
  EXPECT_EQ(valueOf<zwalkstats>(zrtDirCopyAsync(p, at("a"), at("copy"), false)).Items, 4u);
  EXPECT_TRUE(succeeds(zrtDirMoveAsync(p, at("copy"), at("moved"), false)));
  EXPECT_EQ(textOf(zrtFileReadAllAsync(p, at("moved/b/2"))), "xy$");
  EXPECT_EQ(valueOf<zfilesize>(zrtDirSizeAsync(p, at("moved"), true)).Size, 4u);
  EXPECT_TRUE(succeeds(zrtFileDeleteAsync(p, at("moved/3"))));
  EXPECT_EQ(valueOf<zwalkstats>(zrtDirStatsAsync(p, at("moved"), false)).Items, 2u);
  EXPECT_TRUE(succeeds(zrtDirEnsureEmptyAsync(p, at("moved"))));
  EXPECT_TRUE(valueOf<zdirquery>(zrtDirEmptyAsync(p, at("moved"))).Empty);

  // The file holds two bytes, one over the limit. Its error can be found under both the
  // asynchronous and the plain file domain.
  EXPECT_FALSE(succeeds(zrtFileReadAllLimitAsync(p, at("a/3"), 1)));
  const zerror* error = zrtFutureError(last.get());
  EXPECT_EQ(zrtErrorKind(error), ZERR_RANGE);
  EXPECT_TRUE(zrtErrorFind(error, "zrt.file.async", ZFILE_ASYNC_ERROR_READ) &&
              zrtErrorFind(error, "zrt.file", ZFILE_ERROR_LIMIT));
  EXPECT_FAILS(zrtFileCopyAsync(p, at("a/3"), "", false), ZERR_ARGUMENT);
  EXPECT_TRUE(succeeds(zrtDirCleanAsync(p, at("a"))) && zrtDirExists(at("a")));
  EXPECT_TRUE(succeeds(zrtDirRemoveAllAsync(p, at("a"))) && !zrtDirExists(at("a")));
}

}  // namespace
}  // namespace zrt::file
