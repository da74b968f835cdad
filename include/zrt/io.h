/* Readers and writers: synchronous byte streams over a table of procedures, and lines from a
 * reader.
 *
 * One object must not be used by two threads at once. Counts and the position after a seek may be
 * NULL, and a count tells how much was transferred also when the call fails. */
#ifndef ZRT_IO_H
#define ZRT_IO_H

#include "zrt/buffer.h"

/* Codes of the domain "zrt.io". */
typedef enum zioerror {
  ZIO_ERROR_READ = 1,
  ZIO_ERROR_WRITE = 2,
  ZIO_ERROR_SEEK = 3,
  ZIO_ERROR_TELL = 4,
  ZIO_ERROR_SIZE = 5,
  ZIO_ERROR_FLUSH = 6,
  ZIO_ERROR_CLOSE = 7,
  ZIO_ERROR_EOF = 8,
  ZIO_ERROR_NO_PROGRESS = 9,
  ZIO_ERROR_LIMIT = 10,
  ZIO_ERROR_CALLBACK = 11
} zioerror;

typedef struct zreader zreader;
typedef struct zwriter zwriter;

/* A procedure that fails should set an error; if it doesn't, a general IO error is set for it.
 * Reads and writes may be short. Reading nothing means the end of the input; writing nothing is an
 * error. */
typedef bool (*zreadproc)(ptr pContext, ptr pBuffer, size_t iRequest, size_t* pRead);
typedef bool (*zwriteproc)(ptr pContext, const void* pBuffer, size_t iRequest, size_t* pWritten);
typedef bool (*zseekproc)(ptr pContext, int64 iOffset, zseek eOrigin, uint64* pPosition);
typedef bool (*ztellproc)(ptr pContext, uint64* pPosition);
typedef bool (*zsizeproc)(ptr pContext, uint64* pSize);
typedef bool (*zflushproc)(ptr pContext);
typedef bool (*zcloseproc)(ptr pContext);

/* Only the first procedure is required. */
typedef struct zreaderops {
  zreadproc Read;
  zseekproc Seek;
  ztellproc Tell;
  zsizeproc Size;
  zcloseproc Close;
} zreaderops;

typedef struct zwriterops {
  zwriteproc Write;
  zseekproc Seek;
  ztellproc Tell;
  zsizeproc Size;
  zflushproc Flush;
  zcloseproc Close;
} zwriterops;

/* Copy the table. On failure the context stays the caller's. */
ZRT_API zreader* zrtReaderCreate(const zreaderops* pOps, ptr pContext);
ZRT_API zwriter* zrtWriterCreate(const zwriterops* pOps, ptr pContext);
/* Call Close, never Flush, and return its result; the object is gone either way. NULL is ignored.
 */
ZRT_API bool zrtReaderDestroy(zreader* pReader);
ZRT_API bool zrtWriterDestroy(zwriter* pWriter);

/* Reads once. After the end of the input it keeps reading nothing, until a seek. */
ZRT_API bool zrtReaderRead(zreader* pReader, ptr pBuffer, size_t iRequest, size_t* pRead);
/* Fails if the input ends before the buffer is full. */
ZRT_API bool zrtReaderReadFull(zreader* pReader, ptr pBuffer, size_t iRequest, size_t* pRead);
/* The rest of the input, for zrtBufferDestroy. Fails with RANGE if there is more than the limit, of
 * which one byte has then been consumed. */
ZRT_API zbuffer* zrtReaderReadAll(zreader* pReader, size_t iLimit);
ZRT_API bool zrtReaderEOF(const zreader* pReader);

ZRT_API bool zrtWriterWrite(zwriter* pWriter, const void* pBuffer, size_t iRequest,
                            size_t* pWritten);
ZRT_API bool zrtWriterWriteFull(zwriter* pWriter, const void* pBuffer, size_t iRequest,
                                size_t* pWritten);
ZRT_API bool zrtWriterWriteBuffer(zwriter* pWriter, const zbuffer* pBuffer);
/* Succeeds if the writer has no Flush. */
ZRT_API bool zrtWriterFlush(zwriter* pWriter);

/* These fail with UNSUPPORTED if the procedure is missing. */
ZRT_API bool zrtReaderSeek(zreader* pReader, int64 iOffset, zseek eOrigin, uint64* pPosition);
ZRT_API bool zrtWriterSeek(zwriter* pWriter, int64 iOffset, zseek eOrigin, uint64* pPosition);
ZRT_API bool zrtReaderTell(zreader* pReader, uint64* pPosition);
ZRT_API bool zrtWriterTell(zwriter* pWriter, uint64* pPosition);
ZRT_API bool zrtReaderSize(zreader* pReader, uint64* pSize);
ZRT_API bool zrtWriterSize(zwriter* pWriter, uint64* pSize);
ZRT_API bool zrtReaderCanSeek(const zreader* pReader);
ZRT_API bool zrtWriterCanSeek(const zwriter* pWriter);
ZRT_API bool zrtReaderCanSize(const zreader* pReader);
ZRT_API bool zrtWriterCanSize(const zwriter* pWriter);

/* Copy to the end of the input; exactly `iSize` bytes; to the end, but fail as zrtReaderReadAll
 * does beyond the limit. */
ZRT_API bool zrtReaderCopy(zreader* pReader, zwriter* pWriter, uint64* pCopied);
ZRT_API bool zrtReaderCopyN(zreader* pReader, zwriter* pWriter, uint64 iSize, uint64* pCopied);
ZRT_API bool zrtReaderCopyLimit(zreader* pReader, zwriter* pWriter, uint64 iLimit, uint64* pCopied);

/* ---- Streams over memory. What they borrow must outlive them. ----
 *
 * All but the discarding writer can seek, and a gap that a writer skips reads as zeros. */

ZRT_API zreader* zrtReaderFromMemory(zbytesview tData);
/* Fails with RANGE once the memory is full. */
ZRT_API zwriter* zrtWriterFromMemory(ptr pData, size_t iCapacity);
/* The buffer must not change while the reader lives. */
ZRT_API zreader* zrtReaderFromBuffer(const zbuffer* pBuffer);
/* The reader will destroy the buffer. On success `*ppBuffer` becomes NULL. */
ZRT_API zreader* zrtReaderTakeBuffer(zbuffer** ppBuffer);
/* Starts at the buffer's end and grows it. */
ZRT_API zwriter* zrtWriterFromBuffer(zbuffer* pBuffer);
/* Only counts; its position and size tell how much. */
ZRT_API zwriter* zrtWriterDiscard(void);

/* ---- Lines ---- */

typedef struct zlinereader zlinereader;

/* A CR without an LF is content. */
typedef enum zlineend { ZLINE_END_NONE = 0, ZLINE_END_LF = 1, ZLINE_END_CRLF = 2 } zlineend;
typedef enum zlinenext { ZLINE_NEXT_ERROR = -1, ZLINE_NEXT_END = 0, ZLINE_NEXT_LINE = 1 } zlinenext;

typedef struct zlineview {
  zstrview Text; /* without the ending; good until the next call on the line reader */
  zlineend End;
} zlineview;

/* Borrows the reader. `iMaxLine`, at least 1, bounds a line's content and so the memory used. */
ZRT_API zlinereader* zrtLineReaderCreate(zreader* pReader, size_t iMaxLine);
/* The line reader will destroy the reader. On success `*ppReader` becomes NULL. */
ZRT_API zlinereader* zrtLineReaderTake(zreader** ppReader, size_t iMaxLine);
/* After a line that is too long or a failed read, every further call fails with STATE. */
ZRT_API zlinenext zrtLineReaderNext(zlinereader* pLines, zlineview* pLine);
/* False if closing an owned reader failed. NULL is ignored. */
ZRT_API bool zrtLineReaderDestroy(zlinereader* pLines);

#endif
