/* File operations that run on a task pool, so that a network worker never waits for a disk.
 *
 * Each returns a future, which the caller owns, or NULL: a full or closed pool refuses at once.
 * Paths and data are copied unless a function says otherwise. A future fails with an error of the
 * domain "zrt.file.async" whose cause is that of the ordinary operation. One that is cancelled
 * before it starts touches nothing. Operations start in order but run side by side. */
#ifndef ZRT_FILE_ASYNC_H
#define ZRT_FILE_ASYNC_H

#include "zrt/file_tree.h"
#include "zrt/task.h"

typedef enum zfileasyncerror {
  ZFILE_ASYNC_ERROR_OPEN = 1,
  ZFILE_ASYNC_ERROR_SUBMIT = 2,
  ZFILE_ASYNC_ERROR_READ = 3,
  ZFILE_ASYNC_ERROR_WRITE = 4,
  ZFILE_ASYNC_ERROR_FLUSH = 5,
  ZFILE_ASYNC_ERROR_SIZE = 6,
  ZFILE_ASYNC_ERROR_RESIZE = 7,
  ZFILE_ASYNC_ERROR_CLOSE = 8,
  ZFILE_ASYNC_ERROR_COPY = 9,
  ZFILE_ASYNC_ERROR_MOVE = 10,
  ZFILE_ASYNC_ERROR_DELETE = 11,
  ZFILE_ASYNC_ERROR_CREATE = 12,
  ZFILE_ASYNC_ERROR_TREE = 13,
  ZFILE_ASYNC_ERROR_QUERY = 14
} zfileasyncerror;

/* ---- The values of the futures, which own them ---- */

typedef struct zfiledata {
  bytes Data; /* followed by a zero byte */
  size_t Size;
  uint64 Offset;
  bool End; /* the file ended before the request was met; always true for a whole file */
} zfiledata;

/* What was written, or 0 and the new size. */
typedef struct zfilechange {
  uint64 Offset;
  uint64 Size;
} zfilechange;

typedef struct zfilesize {
  uint64 Size;
} zfilesize;

typedef struct zdirquery {
  bool Empty;
} zdirquery;

/* ---- An open file. Any thread may use it. ---- */

typedef struct zasyncfile zasyncfile;

/* Opening itself is not asynchronous. ZFILE_APPEND is refused; ZFILE_ASYNC, which is for the
 * network engine, makes every transfer fail. The pool can't be destroyed while the file is open. */
ZRT_API zasyncfile* zrtAsyncFileOpen(ztaskpool* pPool, cstr sPath, const zfileoptions* pOptions);
/* Takes the file over on success. */
ZRT_API zasyncfile* zrtAsyncFileAdopt(ztaskpool* pPool, zfile* pFile);
ZRT_API uint32 zrtAsyncFileFlags(const zasyncfile* pFile);
/* Gives the file up. The future is done after those of all its operations, and once the file is
 * closed. This works in a full or closed pool too. */
ZRT_API zfuture* zrtAsyncFileClose(zasyncfile* pFile);

/* A zfiledata. */
ZRT_API zfuture* zrtAsyncFileReadAt(zasyncfile* pFile, uint64 iOffset, size_t iSize);

typedef void (*zfileasyncreleaseproc)(ptr pContext, cbytes pData, size_t iSize);

/* A zfilechange each. Ref borrows the data and calls the procedure before the future is done,
 * unless the data is empty. Take frees it with zrtFree. After NULL the data is still the caller's.
 */
ZRT_API zfuture* zrtAsyncFileWriteAt(zasyncfile* pFile, uint64 iOffset, zbytesview tData);
ZRT_API zfuture* zrtAsyncFileWriteAtRef(zasyncfile* pFile, uint64 iOffset, zbytesview tData,
                                        zfileasyncreleaseproc procRelease, ptr pContext);
ZRT_API zfuture* zrtAsyncFileWriteAtTake(zasyncfile* pFile, uint64 iOffset, bytes pData,
                                         size_t iSize);
ZRT_API zfuture* zrtAsyncFileResize(zasyncfile* pFile, uint64 iSize);

/* No value. It covers the writes whose futures are done, and succeeds for a read-only file. */
ZRT_API zfuture* zrtAsyncFileFlush(zasyncfile* pFile);
/* A zfilesize. */
ZRT_API zfuture* zrtAsyncFileSize(zasyncfile* pFile);

/* ---- The functions of zrt/file.h and zrt/file_tree.h that take paths ---- */

/* A zfiledata each. */
ZRT_API zfuture* zrtFileReadAllAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtFileReadAllLimitAsync(ztaskpool* pPool, cstr sPath, size_t iLimit);

/* A zfilechange each, with the offset 0. */
ZRT_API zfuture* zrtFileWriteAllAsync(ztaskpool* pPool, cstr sPath, zbytesview tData);
ZRT_API zfuture* zrtFileAppendAsync(ztaskpool* pPool, cstr sPath, zbytesview tData);
ZRT_API zfuture* zrtFileWriteAtomicAsync(ztaskpool* pPool, cstr sPath, zbytesview tData);

/* No value. */
ZRT_API zfuture* zrtFileCopyAsync(ztaskpool* pPool, cstr sSource, cstr sTarget, bool bReplace);
ZRT_API zfuture* zrtFileMoveAsync(ztaskpool* pPool, cstr sSource, cstr sTarget, bool bReplace);
ZRT_API zfuture* zrtFileDeleteAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirCreateAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirCreateModeAsync(ztaskpool* pPool, cstr sPath, uint32 iMode);
ZRT_API zfuture* zrtDirCreateAllAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirCreateAllModeAsync(ztaskpool* pPool, cstr sPath, uint32 iMode);
ZRT_API zfuture* zrtDirRemoveAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirMoveAsync(ztaskpool* pPool, cstr sSource, cstr sTarget, bool bReplace);
ZRT_API zfuture* zrtDirEnsureEmptyAsync(ztaskpool* pPool, cstr sPath);

/* A zwalkstats each. */
ZRT_API zfuture* zrtFileTreeCopyAsync(ztaskpool* pPool, cstr sSource, cstr sTarget,
                                      const ztreecopyoptions* pOptions);
ZRT_API zfuture* zrtDirCopyAsync(ztaskpool* pPool, cstr sSource, cstr sTarget, bool bReplace);
ZRT_API zfuture* zrtFileTreeRemoveAsync(ztaskpool* pPool, cstr sPath, bool bKeepRoot);
ZRT_API zfuture* zrtDirRemoveAllAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirCleanAsync(ztaskpool* pPool, cstr sPath);
ZRT_API zfuture* zrtDirStatsAsync(ztaskpool* pPool, cstr sPath, bool bRecursive);

/* A zfilesize. */
ZRT_API zfuture* zrtDirSizeAsync(ztaskpool* pPool, cstr sPath, bool bRecursive);
/* A zdirquery. */
ZRT_API zfuture* zrtDirEmptyAsync(ztaskpool* pPool, cstr sPath);

#endif
