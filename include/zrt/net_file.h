/* Reading and writing files from a worker of the network engine, without holding it up.
 *
 * Every operation that was accepted ends with exactly one FILE_READ or FILE_WRITE event, which its
 * completion gets on the worker. The file, the bytes and the completion stay borrowed until then.
 * A file stays with the first worker that it is used on. */
#ifndef ZRT_NET_FILE_H
#define ZRT_NET_FILE_H

#include "zrt/file.h"
#include "zrt/net_engine.h"

/* zrtFileOpen with ZFILE_ASYNC added. Close the file with zrtClose. */
ZRT_API zfile* zrtNetFileOpen(cstr sPath, const zfileoptions* pOptions);

/* The rest is for the worker's own thread. These two move 1 to INT32_MAX bytes, and return the
 * operation's identity or 0. A read brings fewer only at the end of the file. */
ZRT_API uint64 zrtNetFileRead(znetworker* pWorker, zfile* pFile, uint64 iOffset, void* pData,
                              size_t iSize, znetcompletion* pCompletion);
ZRT_API uint64 zrtNetFileWrite(znetworker* pWorker, zfile* pFile, uint64 iOffset, const void* pData,
                               size_t iSize, znetcompletion* pCompletion);
/* The event still comes: CANCELLED, or the real result if the operation had begun. */
ZRT_API bool zrtNetFileCancel(znetworker* pWorker, uint64 iId);

#endif
