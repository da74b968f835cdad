// An open file whose operations run on a task pool.
//
// The caller is one user until it closes the file, and so is each operation until its future is
// done. The last user hands the closing to the pool, which can't refuse that job.
#include <atomic>

#include "zrt/async/future.h"
#include "zrt/async/task_pool.h"
#include "zrt/core/ownership.h"
#include "zrt/core/view.h"
#include "zrt/file/async_request.h"
#include "zrt/file/file.h"

// Must not move once created, because `closeJob` and the running operations hold its address.
// closeNow() frees it.
struct zasyncfile {
  ztaskpool* const pool;
  // Null between create() and the moment the file is opened or adopted.
  zrt::file::FilePtr file;
  // Made along with the record, so that closing later has its promise ready. The future is handed
  // out by zrtAsyncFileClose().
  zrt::async::FuturePair closed;
  // Part of the record, so that the last user needs no memory to hand it over.
  zrt::async::ReclaimJob closeJob;
  zrt::RefCount users{1};
  std::atomic<bool> closing = false;
};

using namespace zrt;
using namespace zrt::file;

namespace {

// One read may be short without being the last.
bool readAt(const Arguments& arguments, Outcome& outcome) {
  // Reads until the range is full or a read brings nothing. If 10 bytes are wanted and 6 are left,
  // the reads bring 6 and then 0, and End is set. If exactly 10 are left, End stays false, and
  // only the next read finds the end.
  zfiledata& result = outcome.data;
  const size_t wanted = arguments.number;
  result.Offset = arguments.offset;
  // The extra byte is for the closing zero. The sum can't overflow, since start() refuses sizes
  // above INT64_MAX.
  result.Data = static_cast<bytes>(zrtMalloc(wanted + 1));
  if (!result.Data) return false;
  size_t count;
  do {
    if (!zrtReadAt(arguments.file, result.Offset + result.Size, result.Data + result.Size,
                   wanted - result.Size, &count)) {
      return false;
    }
    result.Size += count;
  } while (count && result.Size < wanted);
  result.Data[result.Size] = 0;
  result.End = result.Size < wanted;
  return true;
}

bool writeAt(const Arguments& arguments, Outcome& outcome) {
  // Holds the range asked for, set before the write; it is true of the file only if the write
  // succeeds, which takes all the bytes.
  outcome.change = {arguments.offset, arguments.data.Size};
  return zrtWriteAtFull(arguments.file, arguments.offset, arguments.data.Data, arguments.data.Size,
                        nullptr);
}

bool flush(const Arguments& arguments, Outcome&) {
  // A file not open for writing has nothing to flush, so that counts as success.
  return !(arguments.file->flags & ZFILE_WRITE) || zrtFlush(arguments.file);
}

bool measure(const Arguments& arguments, Outcome& outcome) {
  return zrtFileSize(arguments.file, &outcome.size.Size);
}

bool resize(const Arguments& arguments, Outcome& outcome) {
  outcome.change.Size = arguments.number;
  return zrtFileResize(arguments.file, arguments.number);
}

// Each operation joins its error code, name and message with the kind of its result and the
// function that does the work. The kind must fit what the function fills in: kData for `data`,
// kRecord for `change` or `size`, kNone if the outcome is left alone.
constexpr FileOperation kRead{ZFILE_ASYNC_ERROR_READ, "read-file",
                              "failed to read the asynchronous file", FileOperation::kData, readAt};
constexpr FileOperation kWrite{ZFILE_ASYNC_ERROR_WRITE, "write-file",
                               "failed to write the asynchronous file", FileOperation::kRecord,
                               writeAt};
constexpr FileOperation kFlush{ZFILE_ASYNC_ERROR_FLUSH, "flush-file",
                               "failed to flush the asynchronous file", FileOperation::kNone,
                               flush};
constexpr FileOperation kSize{ZFILE_ASYNC_ERROR_SIZE, "size-file",
                              "failed to query the asynchronous file size", FileOperation::kRecord,
                              measure};
constexpr FileOperation kResize{ZFILE_ASYNC_ERROR_RESIZE, "resize-file",
                                "failed to resize the asynchronous file", FileOperation::kRecord,
                                resize};

void closeNow(ptr data) {
  // Takes the record over, so it is freed on return, whether or not the closing succeeds. The
  // promise belongs to it and must be settled before that.
  Owned<zasyncfile> file(static_cast<zasyncfile*>(data));
  IsolateError isolated;
  zpromise* promise = file->closed.promise.get();
  // The handle lets go first, or it would close the file a second time.
  if (zrtClose(file->file.release())) return void(zrtPromiseResolve(promise, nullptr));
  kAsyncErrors.wrap(ZFILE_ASYNC_ERROR_CLOSE, "close-file", "failed to close the asynchronous file");
  zrtPromiseReject(promise, ErrorPtr(zrtTakeError()).get());
}

void leave(ptr data) {
  auto* file = static_cast<zasyncfile*>(data);
  // If others remain, any of them may be the last a moment later, and the record may then be
  // freed. So nothing here touches it after the count has dropped or the job is handed over.
  if (file->users.release()) async::reclaimPoolResource(file->pool, &file->closeJob);
}

// Still without its file, but counted by the pool.
Owned<zasyncfile> create(ztaskpool* pool, uint32 flags) {
  // On Linux a file opened for appending writes at its end whatever offset is given, so it can't
  // serve writes at an offset.
  if (!pool || flags & ZFILE_APPEND) return fail(ZERR_ARGUMENT);
  Owned<zasyncfile> file(new (onHeap()) zasyncfile{pool});
  // The pool comes last, so that no failure in here has to give it back. A caller that fails after
  // this must do so.
  if (!file || !file->closed.create() || !async::acquirePoolResource(pool)) return nullptr;
  file->closeJob = {closeNow, file.get()};
  return file;
}

// `size` is that of the range from the offset on that the operation touches.
zfuture* start(zasyncfile* file, const FileOperation& operation, Arguments arguments,
               uint64 size = 0) {
  if (!file) return fail(ZERR_ARGUMENT);
  // The offset is tested first, so the subtraction can't wrap. At an offset of INT64_MAX - 4, a
  // size of 4 passes and 5 fails.
  if (arguments.offset > INT64_MAX || size > INT64_MAX - arguments.offset) {
    return failSizeOverflow();
  }
  // An operation that gets past this just before the file is closed counts as a user, and the
  // closing waits for it.
  if (file->closing || !file->users.tryRetain()) return fail(ZERR_CLOSED);
  arguments.file = file->file.get();
  zfuture* future = submit(file->pool, operation, arguments, leave, file);
  // Without a future nobody else gives back the user counted above.
  if (!future) leave(file);
  return future;
}

}  // namespace

zasyncfile* zrtAsyncFileOpen(ztaskpool* pool, cstr path, const zfileoptions* options) {
  if (!isPath(path)) return fail(ZERR_ARGUMENT);
  Owned<zasyncfile> file = create(pool, options ? options->Flags : 0);
  if (!file) return nullptr;
  // The opening itself runs on the calling thread; the pool sees only what follows.
  file->file.reset(zrtFileOpen(path, options));
  if (file->file) return file.release();
  // Undoes what create() did with the pool. The record goes with its owner.
  async::releasePoolResource(pool);
  return kAsyncErrors.wrap(ZFILE_ASYNC_ERROR_OPEN, "open-file",
                           "failed to open the asynchronous file");
}

zasyncfile* zrtAsyncFileAdopt(ztaskpool* pool, zfile* given) {
  if (!given) return fail(ZERR_ARGUMENT);
  Owned<zasyncfile> file = create(pool, given->flags);
  // The given file changes hands only here, so after a failure it is still the caller's.
  if (file) file->file.reset(given);
  return file.release();
}

uint32 zrtAsyncFileFlags(const zasyncfile* file) {
  return zrtFileFlags(file ? file->file.get() : nullptr);
}

zfuture* zrtAsyncFileClose(zasyncfile* file) {
  if (!file) return fail(ZERR_ARGUMENT);
  // The exchange lets one call through, even if several threads close at once.
  if (file->closing.exchange(true)) return fail(ZERR_CLOSED);
  // Must be taken before leaving: if no operation is running, the closing starts at once and may
  // free the record.
  zfuture* future = file->closed.future.release();
  leave(file);
  return future;
}

zfuture* zrtAsyncFileReadAt(zasyncfile* file, uint64 offset, size_t size) {
  // The size goes in twice, as the number that readAt() wants and as the range that start()
  // checks.
  return start(file, kRead, {.offset = offset, .number = size}, size);
}

zfuture* zrtAsyncFileWriteAt(zasyncfile* file, uint64 offset, zbytesview data) {
  if (!isValid(data)) return fail(ZERR_ARGUMENT);
  return start(file, kWrite, {.data = data, .offset = offset}, data.Size);
}

zfuture* zrtAsyncFileWriteAtRef(zasyncfile* file, uint64 offset, zbytesview data,
                                zfileasyncreleaseproc release, ptr context) {
  // An empty write has nothing to release, so `release` is neither called nor required.
  if (data.Size == 0) return zrtAsyncFileWriteAt(file, offset, {});
  if (!isValid(data) || !release) return fail(ZERR_ARGUMENT);
  return start(file, kWrite,
               {.data = data, .release = release, .releaseContext = context, .offset = offset},
               data.Size);
}

zfuture* zrtAsyncFileWriteAtTake(zasyncfile* file, uint64 offset, bytes data, size_t size) {
  // The empty write above would drop this block without freeing it, so it is refused and stays the
  // caller's.
  if (data && size == 0) return fail(ZERR_ARGUMENT);
  auto free = [](ptr block, cbytes, size_t) { zrtFree(block); };
  // The block is its own context, which is all that `free` looks at.
  return zrtAsyncFileWriteAtRef(file, offset, {data, size}, free, data);
}

zfuture* zrtAsyncFileResize(zasyncfile* file, uint64 size) {
  // The new size counts as a range from offset 0, so sizes above INT64_MAX are refused.
  return start(file, kResize, {.number = size}, size);
}

zfuture* zrtAsyncFileFlush(zasyncfile* file) { return start(file, kFlush, {}); }

zfuture* zrtAsyncFileSize(zasyncfile* file) { return start(file, kSize, {}); }
