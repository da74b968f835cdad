// The operations on any reader or writer. They hold the procedures to their contract and see to it
// that every failure carries an error.
#include "zrt/text/stream.h"

#include "zrt/core/output.h"

using namespace zrt;
using namespace zrt::text;

namespace {

// How a procedure's errors read. Readers and writers differ only in the messages.
struct Procedure {
  struct Messages {
    cstr failed, unsupported;
  };
  // The stream's type picks the overload, so call() needs no flag to tell readers from writers.
  const Messages& messages(const zreader*) const { return reader; }
  const Messages& messages(const zwriter*) const { return writer; }

  Call call;
  Messages reader, writer;
};

// Read, write, flush and close have no `unsupported` text: zrtReaderCreate() and zrtWriterCreate()
// insist on the first two, and the callers of the others look for the procedure first.
constexpr Procedure kRead{{kIoErrors, ZIO_ERROR_READ, "read"}, {"reader callback failed"}, {}};
constexpr Procedure kWrite{{kIoErrors, ZIO_ERROR_WRITE, "write"}, {}, {"writer callback failed"}};
constexpr Procedure kFlush{{kIoErrors, ZIO_ERROR_FLUSH, "flush"}, {}, {"writer flush failed"}};
constexpr Procedure kClose{
    {kIoErrors, ZIO_ERROR_CLOSE, "close"}, {"reader close failed"}, {"writer close failed"}};
constexpr Procedure kSeek{{kIoErrors, ZIO_ERROR_SEEK, "seek"},
                          {"reader seek failed", "reader does not support seeking"},
                          {"writer seek failed", "writer does not support seeking"}};
constexpr Procedure kTell{{kIoErrors, ZIO_ERROR_TELL, "tell"},
                          {"reader tell failed", "reader does not support position queries"},
                          {"writer tell failed", "writer does not support position queries"}};
constexpr Procedure kSize{{kIoErrors, ZIO_ERROR_SIZE, "size"},
                          {"reader size query failed", "reader does not support size queries"},
                          {"writer size query failed", "writer does not support size queries"}};

// The procedure starts without a current error, so that its own can't be mistaken for an older one.
bool call(auto* stream, const Procedure& texts, auto procedure, auto... arguments) {
  auto [failed, unsupported] = texts.messages(stream);
  if (!procedure) return texts.call.fail(ZERR_UNSUPPORTED, unsupported);
  FreshError fresh;
  bool succeeded = procedure(stream->Context, arguments...);
  // A procedure may raise an error on the way and still succeed. That error is dropped, so a
  // success leaves none of its own behind.
  if (succeeded && fresh.raised()) zrtClearError();
  // A procedure's own error is kept, since it says more than the general one. Only a silent
  // failure gets the ZERR_IO message.
  if (!succeeded && !fresh.raised()) {
    texts.call.fail(ZERR_IO, failed);
  }
  return succeeded;
}

// Checks the arguments and zeroes the result, if it was asked for and can be written safely.
bool begin(auto* stream, auto* result, Region other = {}) {
  Region record = Region::of(stream);
  // The result must not share memory with the stream or the buffer, because zeroing it would
  // damage them.
  if (!isOptionalOutput(result, record, other)) return fail(ZERR_ARGUMENT);
  setOptional(result, 0);
  // A null stream is refused only now, so the caller finds a zero result in that case too.
  return (stream && record.valid() && other.valid()) || fail(ZERR_ARGUMENT);
}

template <class Stream>
bool seek(Stream* stream, int64 offset, zseek origin, uint64* position) {
  if (!begin(stream, position)) return false;
  if (origin != ZSEEK_START && origin != ZSEEK_CURRENT && origin != ZSEEK_END) {
    return fail(ZERR_ARGUMENT);
  }
  // The procedure fills a local, so a failed one can't leave a number in *position.
  uint64 reached = 0;
  if (!call(stream, kSeek, stream->Ops.Seek, offset, origin, &reached)) return false;
  setOptional(position, reached);
  return true;
}

bool query(auto* stream, const Procedure& texts, auto procedure, uint64* answer) {
  // begin() lets a null result pass, but a query has nothing else to give.
  if (!answer) return fail(ZERR_ARGUMENT);
  uint64 value = 0;
  if (!begin(stream, answer) || !call(stream, texts, stream->Ops.*procedure, &value)) {
    return false;
  }
  *answer = value;
  return true;
}

bool close(auto* stream) {
  // A null stream or one without Close counts as closed. Close runs first because it is given the
  // record's Context. The record then goes even if Close failed, so the pointer must not be used
  // again either way.
  bool closed = !stream || !stream->Ops.Close || call(stream, kClose, stream->Ops.Close);
  destroy(stream);
  return closed;
}

// Succeeds if the input has ended. If not, a byte is lost.
bool expectEnd(zreader* reader, cstr operation, cstr message) {
  uint8 probe;
  size_t count;
  // A reader known to be at its end answers 0 at once. Otherwise a single byte is asked for, and
  // getting it proves that the input goes on.
  if (!zrtReaderRead(reader, &probe, 1, &count)) return false;
  return count == 0 || kIoErrors.fail(ZERR_RANGE, ZIO_ERROR_LIMIT, operation, message);
}

// Copies until the input ends or `limit` is reached, and then lets `finish(reachedLimit)` decide.
bool copy(zreader* reader, zwriter* writer, uint64 limit, uint64* copied, auto finish) {
  if (!begin(reader, copied, Region::of(writer))) return false;
  if (!writer) return fail(ZERR_ARGUMENT);
  uint8 chunk[16384];
  uint64 total = 0;
  // Runs on every way out from here on, so a failed copy still reports how much the writer took.
  Defer report([&] { setOptional(copied, total); });
  while (total < limit) {
    size_t count, written;
    // limit - total caps the request, so this loop takes nothing beyond the limit from the reader.
    if (!zrtReaderRead(reader, chunk, std::min<uint64>(sizeof chunk, limit - total), &count)) {
      return false;
    }
    if (count == 0) break;
    bool whole = zrtWriterWriteFull(writer, chunk, count, &written);
    // Added before the failure is looked at, because a write can fail halfway: a writer with room
    // for 5 bytes leaves *copied at 5. The rest of the chunk has already left the reader and is
    // lost.
    total += written;
    if (!whole) return false;
  }
  return finish(total == limit);
}

}  // namespace

zreader* zrtReaderCreate(const zreaderops* ops, ptr context) {
  // Read is the only procedure a reader must have. The table is copied below, so the caller's may
  // be a local.
  if (!ops || !ops->Read) return fail(ZERR_ARGUMENT);
  return new (onHeap()) zreader{*ops, context};
}

zwriter* zrtWriterCreate(const zwriterops* ops, ptr context) {
  if (!ops || !ops->Write) return fail(ZERR_ARGUMENT);
  return new (onHeap()) zwriter{*ops, context};
}

bool zrtReaderDestroy(zreader* reader) { return close(reader); }
bool zrtWriterDestroy(zwriter* writer) { return close(writer); }

bool zrtReaderRead(zreader* reader, ptr buffer, size_t request, size_t* read) {
  if (!begin(reader, read, {buffer, request})) return false;
  // After the end the procedure isn't called again until a seek clears AtEnd.
  if (request == 0 || reader->AtEnd) return true;
  size_t count = 0;
  if (!call(reader, kRead, reader->Ops.Read, buffer, request, &count)) return false;
  // The procedure broke its contract, so its count isn't passed on and *read stays 0.
  if (count > request) {
    return kIoErrors.fail(ZERR_INTERNAL, ZIO_ERROR_CALLBACK, "read",
                          "reader callback returned more bytes than requested");
  }
  // The request isn't 0 here, so a count of 0 can only mean the end.
  reader->AtEnd = count == 0;
  setOptional(read, count);
  return true;
}

bool zrtReaderReadFull(zreader* reader, ptr buffer, size_t request, size_t* read) {
  if (!begin(reader, read, {buffer, request})) return false;
  // The running total is stored after each part, so after a failure *read tells how much of the
  // buffer is filled. If the procedure gives 2 bytes at a time, a request for 3 gets 2 and then 1.
  for (size_t total = 0, count; total < request; setOptional(read, total += count)) {
    if (!zrtReaderRead(reader, static_cast<bytes>(buffer) + total, request - total, &count)) {
      return false;
    }
    if (count == 0) {
      return kIoErrors.fail(ZERR_IO, ZIO_ERROR_EOF, "read-full",
                            "reader reached EOF before filling the output");
    }
  }
  return true;
}

zbuffer* zrtReaderReadAll(zreader* reader, size_t limit) {
  if (!reader) return fail(ZERR_ARGUMENT);
  Handle<zbuffer, zrtBufferDestroy> all(zrtBufferCreate());
  if (!all) return nullptr;
  while (all->Size < limit) {
    size_t request = std::min<size_t>(limit - all->Size, 65536), count;
    // Reads straight into the spare capacity, and Size grows only by what came in. The sum is at
    // most `limit`, so it can't overflow. Data is looked up after reserving, which may move it.
    if (!zrtBufferReserve(all.get(), all->Size + request) ||
        !zrtReaderRead(reader, all->Data + all->Size, request, &count)) {
      return nullptr;
    }
    if (count == 0) break;
    all->Size += count;
  }
  // If the loop met the end of the input, this succeeds without another call. If it met the limit,
  // an input of exactly `limit` bytes still passes; a longer one fails and what was read is thrown
  // away.
  bool ended = expectEnd(reader, "read-all", "reader exceeds the configured read-all limit");
  return ended ? all.release() : nullptr;
}

// True only once a read has come back with 0: right after its last byte a reader doesn't know yet.
bool zrtReaderEOF(const zreader* reader) { return reader && reader->AtEnd; }

bool zrtWriterWrite(zwriter* writer, const void* buffer, size_t request, size_t* written) {
  if (!begin(writer, written, {buffer, request})) return false;
  if (request == 0) return true;
  size_t count = 0;
  if (!call(writer, kWrite, writer->Ops.Write, buffer, request, &count)) return false;
  if (count > request) {
    return kIoErrors.fail(ZERR_INTERNAL, ZIO_ERROR_CALLBACK, "write",
                          "writer callback consumed more bytes than requested");
  }
  // Taking fewer bytes than offered is fine, but taking none must fail, or zrtWriterWriteFull()
  // would loop forever.
  if (count == 0) {
    return kIoErrors.fail(ZERR_IO, ZIO_ERROR_NO_PROGRESS, "write",
                          "writer callback made no progress");
  }
  setOptional(written, count);
  return true;
}

bool zrtWriterWriteFull(zwriter* writer, const void* buffer, size_t request, size_t* written) {
  if (!begin(writer, written, {buffer, request})) return false;
  for (size_t total = 0, count; total < request; setOptional(written, total += count)) {
    if (!zrtWriterWrite(writer, static_cast<cbytes>(buffer) + total, request - total, &count)) {
      return false;
    }
  }
  return true;
}

bool zrtWriterWriteBuffer(zwriter* writer, const zbuffer* buffer) {
  if (!isConsistent(buffer)) return fail(ZERR_ARGUMENT);
  return zrtWriterWriteFull(writer, buffer->Data, buffer->Size, nullptr);
}

bool zrtWriterFlush(zwriter* writer) {
  if (!writer) return fail(ZERR_ARGUMENT);
  return !writer->Ops.Flush || call(writer, kFlush, writer->Ops.Flush);
}

bool zrtReaderSeek(zreader* reader, int64 offset, zseek origin, uint64* position) {
  if (!seek(reader, offset, origin, position)) return false;
  // Without this, zrtReaderRead() would go on reporting the end after a seek back. A failed seek
  // leaves the flag alone.
  reader->AtEnd = false;
  return true;
}

bool zrtWriterSeek(zwriter* writer, int64 offset, zseek origin, uint64* position) {
  return seek(writer, offset, origin, position);
}

bool zrtReaderTell(zreader* reader, uint64* position) {
  return query(reader, kTell, &zreaderops::Tell, position);
}

bool zrtWriterTell(zwriter* writer, uint64* position) {
  return query(writer, kTell, &zwriterops::Tell, position);
}

bool zrtReaderSize(zreader* reader, uint64* size) {
  return query(reader, kSize, &zreaderops::Size, size);
}

bool zrtWriterSize(zwriter* writer, uint64* size) {
  return query(writer, kSize, &zwriterops::Size, size);
}

// These four tell whether a procedure was supplied, not whether calling it will succeed.
bool zrtReaderCanSeek(const zreader* reader) { return reader && reader->Ops.Seek; }
bool zrtWriterCanSeek(const zwriter* writer) { return writer && writer->Ops.Seek; }
bool zrtReaderCanSize(const zreader* reader) { return reader && reader->Ops.Size; }
bool zrtWriterCanSize(const zwriter* writer) { return writer && writer->Ops.Size; }

bool zrtReaderCopy(zreader* reader, zwriter* writer, uint64* copied) {
  // UINT64_MAX serves as no limit. A total that reached it could not be counted further, so that
  // is reported as an overflow.
  return copy(reader, writer, UINT64_MAX, copied,
              [](bool full) { return !full || failSizeOverflow(); });
}

bool zrtReaderCopyN(zreader* reader, zwriter* writer, uint64 size, uint64* copied) {
  // Ending early is the failure here. A size of 0 succeeds without a read.
  return copy(reader, writer, size, copied, [](bool full) {
    return full || kIoErrors.fail(ZERR_IO, ZIO_ERROR_EOF, "copy-n",
                                  "reader reached EOF before the requested copy size");
  });
}

bool zrtReaderCopyLimit(zreader* reader, zwriter* writer, uint64 limit, uint64* copied) {
  return copy(reader, writer, limit, copied, [&](bool full) {
    // An input of exactly `limit` bytes succeeds. A longer one fails with `limit` bytes written
    // and one more taken from the reader.
    return !full || expectEnd(reader, "copy-limit", "reader exceeds the configured copy limit");
  });
}
