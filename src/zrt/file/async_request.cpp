/*
 * Carries one file operation from the submitting thread to a pool worker and its result back
 * through a future. submit packs the arguments into one heap block, perform runs the operation on
 * it and allocates the future's value, and releaseData hands back data that was borrowed instead
 * of copied. Once the pool has accepted the task, the block goes to the watch on the future,
 * together with the function that frees it.
 */
#include "zrt/file/async_request.h"

#include <cstring>

#include "zrt/async/future.h"
#include "zrt/core/checked.h"

namespace zrt::file {
namespace {

// The copies of its paths and data follow it in the same block.
struct Request {
  FileOperation operation;
  Arguments arguments;
  void (*done)(ptr context);
  ptr context;
  zfuturewatch watch;
};

size_t sizeOfPath(cstr path) { return path ? std::strlen(path) + 1 : 0; }

// The sizes are added with an overflow check. A path "a/1" and one byte of data need 4 + 1 extra
// bytes, and the data then starts at offset 4 behind the record.
Owned<Request> makeRequest(const Request& model) {
  const Arguments& given = model.arguments;
  const size_t pathSize = sizeOfPath(given.path), targetSize = sizeOfPath(given.target),
               dataSize = given.release ? 0 : given.data.Size;
  size_t extra;
  if (!addSizes(pathSize + targetSize, dataSize, &extra)) return nullptr;
  Owned<Request> request(new (onHeap(extra)) Request(model));
  if (!request) return nullptr;

  auto* end = reinterpret_cast<char*>(request.get() + 1);
  // Something of size 0, such as data with a release procedure, keeps the caller's pointer.
  auto keep = [&]<class T>(const T*& pointer, size_t size) {
    if (size) pointer = static_cast<T*>(std::memcpy(std::exchange(end, end + size), pointer, size));
  };
  keep(request->arguments.path, pathSize);
  keep(request->arguments.target, targetSize);
  keep(request->arguments.data.Data, dataSize);
  return request;
}

void freeRecord(ptr outcome, ptr) { zrtFree(outcome); }

void freeData(ptr outcome, ptr) {
  zrtFree(static_cast<Outcome*>(outcome)->data.Data);
  zrtFree(outcome);
}

ztaskoutcome perform(zcancel*, ptr data, ztaskvalue* value) {
  const Request& request = *static_cast<Request*>(data);
  const FileOperation& operation = request.operation;
  // Allocated first, so that no operation is carried out and then reported as failed.
  auto* outcome = static_cast<Outcome*>(zrtCalloc(1, sizeof(Outcome)));
  if (!outcome) return ZTASK_FAILED;
  *value = {outcome, operation.value == FileOperation::kData ? freeData : freeRecord};
  if (!operation.run(request.arguments, *outcome)) {
    kAsyncErrors.wrap(operation.code, operation.name, operation.failure);
    return ZTASK_FAILED;
  }
  // An operation without a result leaves its future an empty value, so the record goes at once.
  if (operation.value == FileOperation::kNone) zrtFree(std::exchange(*value, {}).Value);
  return ZTASK_SUCCESS;
}

// The pool calls this before it completes the future.
void releaseData(ptr data, ptr) {
  const Arguments& arguments = static_cast<Request*>(data)->arguments;
  if (arguments.release) {
    arguments.release(arguments.releaseContext, arguments.data.Data, arguments.data.Size);
  }
}

void announceDone(ptr data) {
  const Request& request = *static_cast<Request*>(data);
  if (request.done) request.done(request.context);
}

}  // namespace

zfuture* submit(ztaskpool* pool, const FileOperation& operation, const Arguments& arguments,
                void (*done)(ptr context), ptr context) {
  Owned<Request> request = makeRequest({operation, arguments, done, context});
  if (!request) return nullptr;
  const ztaskargs args{.Destroy = releaseData};
  zfuture* future = zrtTaskSubmit(pool, perform, request.get(), &args);
  if (!future) {
    return kAsyncErrors.wrap(ZFILE_ASYNC_ERROR_SUBMIT, "submit-file-operation",
                             "failed to submit the asynchronous file operation");
  }
  // A worker may already be using the block, so it has to outlive this call. The watch lies inside
  // it and needs no further allocation that could fail.
  Request* accepted = request.release();
  auto free = [](ptr data) { destroy(static_cast<Request*>(data)); };
  async::watchOrRun(future, &accepted->watch, announceDone, free, accepted);
  return future;
}

}  // namespace zrt::file
