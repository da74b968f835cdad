// The operations on paths, as a table for a task pool.
#include "zrt/core/view.h"
#include "zrt/file/async_request.h"
#include "zrt/file/file.h"

using namespace zrt;
using namespace zrt::file;

namespace {

using In = const Arguments&;
using Out = Outcome&;
using enum FileOperation::Value;

// One entry for three ways to write, which share their error code and texts. The function is a
// template argument because a lambda that captures nothing can serve as a plain function pointer.
template <bool (*Write)(cstr, zbytesview)>
constexpr FileOperation kWrite{ZFILE_ASYNC_ERROR_WRITE, "write-all-file",
                               "failed to write the complete file asynchronously", kRecord,
                               [](In in, Out out) {
                                 // The number of bytes asked for, set before the write. The offset
                                 // is left alone, so after an append the result doesn't tell where
                                 // the bytes went.
                                 out.change.Size = in.data.Size;
                                 return Write(in.path, in.data);
                               }};

// clang-format off
constexpr FileOperation kRead{
    ZFILE_ASYNC_ERROR_READ, "read-all-file", "failed to read the complete file asynchronously",
    kData, [](In in, Out out) {
      // There is no range to compare with, as a read at an offset has, so the end is simply
      // declared.
      out.data.End = true;
      out.data.Data = zrtFileReadAllLimit(in.path, in.number, &out.data.Size);
      // The pointer decides, not the size: an empty file succeeds with a block and a size of 0.
      return out.data.Data != nullptr;
    }};
// `number` is the one numeric argument of all these operations, and each entry reads it in its own
// way. Here it is `replace`, as 0 or 1.
constexpr FileOperation kCopy{
    ZFILE_ASYNC_ERROR_COPY, "copy-file", "failed to copy the file asynchronously",
    kNone, [](In in, Out) { return zrtFileCopy(in.path, in.target, in.number); }};
constexpr FileOperation kMove{
    ZFILE_ASYNC_ERROR_MOVE, "move-file", "failed to move the file asynchronously",
    kNone, [](In in, Out) { return zrtFileMove(in.path, in.target, in.number); }};
constexpr FileOperation kDelete{
    ZFILE_ASYNC_ERROR_DELETE, "delete-file", "failed to delete the file asynchronously",
    kNone, [](In in, Out) { return zrtFileDelete(in.path); }};
// `number` is the mode, widened from 32 bits by the caller and narrowed again here without loss.
constexpr FileOperation kCreate{
    ZFILE_ASYNC_ERROR_CREATE, "create-directory", "failed to create the directory asynchronously",
    kNone, [](In in, Out) { return zrtDirCreateMode(in.path, in.number); }};
constexpr FileOperation kCreateAll{
    ZFILE_ASYNC_ERROR_CREATE, "create-directories",
    "failed to create the directory path asynchronously",
    kNone, [](In in, Out) { return zrtDirCreateAllMode(in.path, in.number); }};
// Shares its error code with the deletion of a file; the name and the message tell them apart.
constexpr FileOperation kRemove{
    ZFILE_ASYNC_ERROR_DELETE, "remove-directory", "failed to remove the directory asynchronously",
    kNone, [](In in, Out) { return zrtDirRemove(in.path); }};
// The answer is in the outcome. The returned bool says only whether the question could be
// answered, so a directory with entries is a success with Empty false.
constexpr FileOperation kIsEmpty{
    ZFILE_ASYNC_ERROR_QUERY, "query-directory-empty",
    "failed to query the directory asynchronously",
    kRecord, [](In in, Out out) { return zrtDirEmpty(in.path, &out.query.Empty); }};
constexpr FileOperation kCopyTree{
    ZFILE_ASYNC_ERROR_TREE, "copy-directory-tree",
    "failed to copy the directory tree asynchronously",
    kRecord, [](In in, Out out) {
      // The options are rebuilt here from the flags, so the job holds no pointer to the caller's
      // structure, which may be gone by now.
      ztreecopyoptions options{uint32(in.number)};
      return zrtFileTreeCopy(in.path, in.target, &options, &out.stats);
    }};
// `number` is `keepRoot`, so this one entry serves both removing a tree and emptying it.
constexpr FileOperation kRemoveTree{
    ZFILE_ASYNC_ERROR_TREE, "remove-directory-tree",
    "failed to remove the directory tree asynchronously",
    kRecord, [](In in, Out out) { return zrtFileTreeRemove(in.path, in.number, &out.stats); }};
// Unlike the copy and the removal of a tree, a move reports no statistics, hence kNone.
constexpr FileOperation kMoveTree{
    ZFILE_ASYNC_ERROR_TREE, "move-directory-tree",
    "failed to move the directory tree asynchronously",
    kNone, [](In in, Out) { return zrtDirMove(in.path, in.target, in.number); }};
// `number` is `recursive`, here and in the next entry. The two differ in what they fill in: the
// whole statistics, or the size alone.
constexpr FileOperation kCountTree{
    ZFILE_ASYNC_ERROR_TREE, "stat-directory-tree",
    "failed to inspect the directory tree asynchronously",
    kRecord, [](In in, Out out) { return zrtDirStats(in.path, in.number, &out.stats); }};
constexpr FileOperation kMeasureTree{
    ZFILE_ASYNC_ERROR_TREE, "size-directory-tree",
    "failed to query the directory tree size asynchronously",
    kRecord, [](In in, Out out) { return zrtDirSize(in.path, in.number, &out.size.Size); }};
constexpr FileOperation kEnsureEmpty{
    ZFILE_ASYNC_ERROR_TREE, "ensure-empty-directory",
    "failed to ensure an empty directory asynchronously",
    kNone, [](In in, Out) { return zrtDirEnsureEmpty(in.path); }};
// clang-format on

zfuture* start(ztaskpool* pool, const FileOperation& operation, const Arguments& arguments) {
  // Checked on the calling thread, so a bad argument gives null at once and not a future that
  // fails later. Operations without data come with an empty view, which has to count as valid.
  if (!pool || !isPath(arguments.path) || !isValid(arguments.data)) return fail(ZERR_ARGUMENT);
  // There is no open file to keep alive, so unlike the operations on one, these give submit()
  // nothing to call when done.
  return submit(pool, operation, arguments);
}

zfuture* startOnTwo(ztaskpool* pool, const FileOperation& operation, cstr source, cstr target,
                    uint64 number) {
  // The target is checked here because start() can't: for operations on one path it is rightly
  // null. The source is left to start().
  if (!isPath(target)) return fail(ZERR_ARGUMENT);
  return start(pool, operation, {.path = source, .target = target, .number = number});
}

}  // namespace

zfuture* zrtFileReadAllAsync(ztaskpool* pool, cstr path) {
  // No size_t exceeds this limit, so it never cuts in.
  return zrtFileReadAllLimitAsync(pool, path, SIZE_MAX);
}

zfuture* zrtFileReadAllLimitAsync(ztaskpool* pool, cstr path, size_t limit) {
  return start(pool, kRead, {.path = path, .number = limit});
}

zfuture* zrtFileWriteAllAsync(ztaskpool* pool, cstr path, zbytesview data) {
  // The three writers differ only in the function they name here; the checks and the form of the
  // result are the same.
  return start(pool, kWrite<zrtFileWriteAll>, {.path = path, .data = data});
}

zfuture* zrtFileAppendAsync(ztaskpool* pool, cstr path, zbytesview data) {
  return start(pool, kWrite<zrtFileAppend>, {.path = path, .data = data});
}

zfuture* zrtFileWriteAtomicAsync(ztaskpool* pool, cstr path, zbytesview data) {
  return start(pool, kWrite<zrtFileWriteAtomic>, {.path = path, .data = data});
}

zfuture* zrtFileCopyAsync(ztaskpool* pool, cstr source, cstr target, bool replace) {
  return startOnTwo(pool, kCopy, source, target, replace);
}

zfuture* zrtFileMoveAsync(ztaskpool* pool, cstr source, cstr target, bool replace) {
  return startOnTwo(pool, kMove, source, target, replace);
}

zfuture* zrtFileDeleteAsync(ztaskpool* pool, cstr path) {
  return start(pool, kDelete, {.path = path});
}

zfuture* zrtDirCreateAsync(ztaskpool* pool, cstr path) {
  // Goes through the variant with a mode, so both take the same path and differ in nothing but the
  // default.
  return zrtDirCreateModeAsync(pool, path, kSharedDirectoryMode);
}

zfuture* zrtDirCreateModeAsync(ztaskpool* pool, cstr path, uint32 mode) {
  return start(pool, kCreate, {.path = path, .number = mode});
}

zfuture* zrtDirCreateAllAsync(ztaskpool* pool, cstr path) {
  return zrtDirCreateAllModeAsync(pool, path, kSharedDirectoryMode);
}

zfuture* zrtDirCreateAllModeAsync(ztaskpool* pool, cstr path, uint32 mode) {
  return start(pool, kCreateAll, {.path = path, .number = mode});
}

zfuture* zrtDirRemoveAsync(ztaskpool* pool, cstr path) {
  return start(pool, kRemove, {.path = path});
}

zfuture* zrtDirEmptyAsync(ztaskpool* pool, cstr path) {
  return start(pool, kIsEmpty, {.path = path});
}

zfuture* zrtFileTreeCopyAsync(ztaskpool* pool, cstr source, cstr target,
                              const ztreecopyoptions* options) {
  // The flags are read before this returns, so the options need to live no longer than the call.
  // Null means no flags.
  return startOnTwo(pool, kCopyTree, source, target, options ? options->Flags : 0);
}

zfuture* zrtDirCopyAsync(ztaskpool* pool, cstr source, cstr target, bool replace) {
  // Replacing needs both flags, one to enter a target that exists and one to overwrite what is in
  // it; otherwise neither is set. The entry is that of zrtFileTreeCopyAsync(), so the result has
  // the same form.
  return startOnTwo(pool, kCopyTree, source, target,
                    replace ? ZTREE_COPY_MERGE | ZTREE_COPY_REPLACE : 0);
}

zfuture* zrtFileTreeRemoveAsync(ztaskpool* pool, cstr path, bool keepRoot) {
  // True leaves the directory at `path` in place and removes what is in it; false removes that
  // directory as well.
  return start(pool, kRemoveTree, {.path = path, .number = keepRoot});
}

zfuture* zrtDirRemoveAllAsync(ztaskpool* pool, cstr path) {
  return zrtFileTreeRemoveAsync(pool, path, false);
}

zfuture* zrtDirCleanAsync(ztaskpool* pool, cstr path) {
  // Keeps the root and, through the shared entry, reports statistics, which
  // zrtDirEnsureEmptyAsync() does not.
  return zrtFileTreeRemoveAsync(pool, path, true);
}

zfuture* zrtDirMoveAsync(ztaskpool* pool, cstr source, cstr target, bool replace) {
  return startOnTwo(pool, kMoveTree, source, target, replace);
}

zfuture* zrtDirStatsAsync(ztaskpool* pool, cstr path, bool recursive) {
  // The bool travels as 0 or 1 and turns back into one when the job runs.
  return start(pool, kCountTree, {.path = path, .number = recursive});
}

zfuture* zrtDirSizeAsync(ztaskpool* pool, cstr path, bool recursive) {
  return start(pool, kMeasureTree, {.path = path, .number = recursive});
}

zfuture* zrtDirEnsureEmptyAsync(ztaskpool* pool, cstr path) {
  // Takes no number and fills in no outcome: all the future can tell is success or failure.
  return start(pool, kEnsureEmpty, {.path = path});
}
