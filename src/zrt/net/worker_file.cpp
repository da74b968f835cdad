// Files on workers: the port's file operations, for an open file and with an identity of their own.
#include "zrt/file/file.h"
#include "zrt/net/worker.h"
#include "zrt/net_file.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// Ties the file to the first port that uses it. 0 stands for none yet; if the exchange fails,
// `bound` holds the id that is there, so the same port passes again and another is refused. Of two
// ports that try at once, one wins.
bool bind(zfile* file, const znetport* port) {
  uint64 bound = 0;
  return file->port.compare_exchange_strong(bound, port->id) || bound == port->id;
}

// `submit` is the port's call for the direction that `access` names.
uint64 transfer(auto submit, zfileflag access, znetworker* worker, zfile* file, uint64 offset,
                auto* data, size_t size, znetcompletion* completion) {
  Call call{kNetErrors, ZNET_ERROR_PORT_SUBMIT, access == ZFILE_READ ? "read-file" : "write-file"};
  if (!worker || !file || !completion || !completion->Proc) return fail(ZERR_ARGUMENT).as(0);
  if (!worker->isCurrent() || !(file->flags & ZFILE_ASYNC) || !(file->flags & access)) {
    return fail(ZERR_STATE).as(0);
  }
  if (!data || size == 0) return fail(ZERR_ARGUMENT).as(0);
  znetport* port = worker->port();
  if (!checkFileRange(offset, size, call) ||
      !port->checkCapability(ZNET_PORT_CAP_FILE_IO, call,
                             "network worker has no native file I/O capability")) {
    return 0;
  }
  // Only after the checks, so that a call with bad arguments ties the file to nothing. The tie
  // remains if the submission fails.
  if (!bind(file, port)) return fail(ZERR_STATE).as(0);
  // 0 is no valid id, as it tells the caller of a failure. The completion travels as the event's
  // user pointer, where the worker's deliver() finds it.
  uint64 id = zrtNetWorkerOperationId(worker);
  bool submitted =
      id && submit(port, file->descriptor.get(), offset, data, size, id, completion, nullptr);
  return submitted ? id : 0;
}

}  // namespace

zfile* zrtNetFileOpen(cstr path, const zfileoptions* given) {
  zfileoptions options;
  zrtFileOptionsInit(&options);
  if (given) options = *given;
  // Set after the caller's options are copied, so they can't leave it out: transfer() refuses a
  // file without it.
  options.Flags |= ZFILE_ASYNC;
  return zrtFileOpen(path, &options);
}

uint64 zrtNetFileRead(znetworker* worker, zfile* file, uint64 offset, void* data, size_t size,
                      znetcompletion* completion) {
  return transfer(zrtNetPortFileRead, ZFILE_READ, worker, file, offset, data, size, completion);
}

uint64 zrtNetFileWrite(znetworker* worker, zfile* file, uint64 offset, const void* data,
                       size_t size, znetcompletion* completion) {
  return transfer(zrtNetPortFileWrite, ZFILE_WRITE, worker, file, offset, data, size, completion);
}

bool zrtNetFileCancel(znetworker* worker, uint64 id) {
  if (!worker || id == 0) return fail(ZERR_ARGUMENT);
  // Like the transfers, a cancel must come from the worker's own thread.
  if (!worker->isCurrent()) return fail(ZERR_STATE);
  return zrtNetPortCancel(worker->port(), id);
}
