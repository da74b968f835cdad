// HTTP/1 heads and chunks, written whole or not at all.
#include <charconv>

#include "zrt/http/body.h"
#include "zrt/http/field.h"
#include "zrt/http/output.h"
#include "zrt/http_trailer.h"

namespace zrt::http {
namespace {

// For values that can't be put on the wire, as against refuse, which is used for bad arguments.
// The index tells which field is at fault and stays 0 where there is no array.
constexpr Fault unwritable(zhttp1error code, cstr message, uint64 index = 0) {
  return {code, ZERR_VALUE, message, index};
}

Fault checkFields(const zhttpfield* fields, size_t count) {
  // The array's range has to be checked before the loop reads its first element.
  if (!Argument::views(fields, count).valid()) return refuse("HTTP/1 field array is invalid");
  for (size_t i = 0; i < count; ++i) {
    if (!isToken(asText(fields[i].Name))) {
      return unwritable(ZHTTP1_ERROR_FIELD_NAME, "HTTP/1 output field name is invalid", i);
    }
    if (!isFieldValue(asText(fields[i].Value))) {
      return unwritable(ZHTTP1_ERROR_FIELD_VALUE, "HTTP/1 output field value is invalid", i);
    }
  }
  return {};
}

// The order of the checks matters. The size pointer has to be valid and clear of all inputs before
// the needed size is stored through it, which happens even when the capacity is too small.
Fault checkOutput(const Output& output, size_t needed, Arguments views, Fields fields) {
  Argument size(output.size), fieldMemory = Argument::views(fields.data(), fields.size());
  if (!size.valid()) return refuse("HTTP/1 output size range is invalid");
  for (const Argument& view : views) {
    if (view.overlaps(size)) {
      return refuse("HTTP/1 output size overlaps an input view", &view - views.begin());
    }
  }
  if (fieldMemory.overlaps(size)) return refuse("HTTP/1 output size overlaps the field array");
  // A null output with a capacity of 0 asks only for the size, so it passes without a look at the
  // capacity.
  if (!output.data) {
    return output.capacity ? refuse("HTTP/1 null output has nonzero capacity") : Fault{};
  }

  // Only the bytes that would really be written count for the overlap. With a capacity of 100 and
  // 40 bytes needed, an input that starts at byte 50 of the buffer does no harm.
  Argument written(output.data, std::min(output.capacity, needed));
  if (!written.valid() || written.overlaps(size) || fieldMemory.overlaps(written)) {
    return refuse("HTTP/1 output range or alias is invalid");
  }
  if (output.capacity < needed) {
    // Stored in spite of the failure, so that the caller learns how large a buffer to bring.
    storeUnaligned(output.size, needed);
    return overLimit(ZHTTP1_ERROR_OUTPUT_SIZE, "HTTP/1 output capacity is insufficient");
  }
  for (const Argument& view : views) {
    if (view.overlaps(written)) {
      // The index is the view's place in the list that the writer passed, so for a request 0 is
      // the method and 1 the target.
      return refuse("HTTP/1 output overlaps an input view", &view - views.begin());
    }
  }
  return {};
}

// Runs emit twice, first into a counter without a buffer and then into the output. All checks lie
// between the two runs, so a failure leaves the output bytes untouched. For this to hold, emit has
// to put the same bytes both times.
template <class Emit>
bool write(const Output& output, Arguments views, Fields fields, Emit emit,
           cstr ifOverflow = "HTTP/1 output size overflows") {
  ByteWriter counter;
  emit(counter);
  if (counter.overflowed()) {
    return report(overLimit(ZHTTP1_ERROR_OUTPUT_SIZE, ifOverflow), output.operation);
  }
  if (!output.prepare(counter.size(), views, fields)) return false;
  ByteWriter sink(output.data, output.capacity);
  // With null data the size has been stored by now, and that is all the caller asked for.
  if (output.data) emit(sink);
  return true;
}

// Null for a version that we don't speak.
cstr versionText(zhttpversion version) {
  return version == ZHTTP_VERSION_1_1   ? "HTTP/1.1"
         : version == ZHTTP_VERSION_1_0 ? "HTTP/1.0"
                                        : nullptr;
}

void putNumber(ByteWriter& sink, uint64 number, int base) {
  // The largest uint64 has 20 decimal digits and 16 hexadecimal ones, so to_chars can't run out of
  // room for the two bases used here. It adds no terminator, so the text ends at the returned ptr.
  char digits[20];
  sink.put(std::string_view(digits, std::to_chars(digits, std::end(digits), number, base).ptr));
}

// A size of 26 gives "1a" and CRLF. The extensions go in between exactly as they are, with no
// separator added, so they have to be checked beforehand.
void putChunkLine(ByteWriter& sink, uint64 size, zstrview extensions = {}) {
  putNumber(sink, size, 16);
  sink.put(extensions);
  sink.put("\r\n");
}

}  // namespace

// On success stores the needed size, and on failure reports under the output's operation name.
// Nothing is written to data here.
bool Output::prepare(size_t needed, Arguments views, Fields fields) const {
  if (Fault fault = checkOutput(*this, needed, views, fields)) return report(fault, operation);
  storeUnaligned(size, needed);
  return true;
}

}  // namespace zrt::http

using namespace zrt;
using namespace zrt::http;

bool zrtHttp1RequestWrite(zstrview method, zstrview target, zhttpversion version,
                          const zhttpfield* fields, size_t count, void* data, size_t capacity,
                          size_t* size) {
  const Output output{"write-http1-request", data, capacity, size};
  auto fail = [&](zhttp1error code) {
    return report(unwritable(code, "HTTP/1 request line is invalid"), output.operation);
  };
  // This check also guards the emitter below, which puts versionText's result without looking for
  // null.
  if (!versionText(version)) return fail(ZHTTP1_ERROR_VERSION);
  if (!zrtHttpTokenValid(method)) return fail(ZHTTP1_ERROR_METHOD);
  if (!zrtHttp1TargetValid(target)) return fail(ZHTTP1_ERROR_TARGET);
  if (Fault fault = checkFields(fields, count)) return report(fault, output.operation);
  return write(output, {method, target}, {fields, count}, [&](ByteWriter& sink) {
    sink.put(method);
    sink.put(' ');
    sink.put(target);
    sink.put(' ');
    sink.put(versionText(version));
    sink.put("\r\n");
    putFieldBlock(sink, {fields, count});
  });
}

bool zrtHttp1ResponseWrite(zhttpversion version, uint16 status, zstrview reason,
                           const zhttpfield* fields, size_t count, void* data, size_t capacity,
                           size_t* size) {
  const Output output{"write-http1-response", data, capacity, size};
  auto fail = [&](zhttp1error code) {
    return report(unwritable(code, "HTTP/1 response line is invalid"), output.operation);
  };
  if (!versionText(version)) return fail(ZHTTP1_ERROR_VERSION);
  // Keeps the status at exactly three digits, which the status line requires. Codes from 600 to
  // 999 pass as well.
  if (status < 100 || status > 999) return fail(ZHTTP1_ERROR_STATUS);
  if (!zrtHttpFieldValueValid(reason)) return fail(ZHTTP1_ERROR_REASON);
  if (Fault fault = checkFields(fields, count)) return report(fault, output.operation);
  return write(output, {reason}, {fields, count}, [&](ByteWriter& sink) {
    sink.put(versionText(version));
    sink.put(' ');
    putNumber(sink, status, 10);
    // This space is put even before an empty reason, since the status line's grammar asks for it.
    sink.put(' ');
    sink.put(reason);
    sink.put("\r\n");
    putFieldBlock(sink, {fields, count});
  });
}

// Writes only the line before the data. The caller has to send chunkSize bytes and a CRLF after
// it. A chunkSize of 0 gives the line of the last chunk.
bool zrtHttp1ChunkLineWrite(uint64 chunkSize, zstrview extensions, void* data, size_t capacity,
                            size_t* size) {
  const Output output{"write-http1-chunk-line", data, capacity, size};
  if (!isValid(extensions) || !isChunkExtensions(asText(extensions))) {
    return report(
        unwritable(ZHTTP1_ERROR_CHUNK_EXTENSION, "HTTP/1 chunk extension suffix is invalid"),
        output.operation);
  }
  return write(output, {extensions}, {},
               [&](ByteWriter& sink) { putChunkLine(sink, chunkSize, extensions); });
}

bool zrtHttp1ChunkWrite(zbytesview chunk, void* data, size_t capacity, size_t* size) {
  const Output output{"write-http1-chunk", data, capacity, size};
  if (!isValid(chunk)) {
    return report(refuse("HTTP/1 chunk data view is invalid"), output.operation);
  }
  auto emit = [&](ByteWriter& sink) {
    // A chunk of size 0 would end the body, so empty data writes nothing and succeeds with a size
    // of 0. For "hello" the output is "5", CRLF, the data and CRLF, 10 bytes in all.
    if (chunk.Size == 0) return;
    putChunkLine(sink, chunk.Size);
    sink.put(asText(chunk));
    sink.put("\r\n");
  };
  return write(output, {chunk}, {}, emit, "HTTP/1 chunk size overflows");
}

bool zrtHttp1ChunkEndWrite(const zhttpfield* trailers, size_t count, void* data, size_t capacity,
                           size_t* size) {
  const Output output{"write-http1-chunk-end", data, capacity, size};
  // Tested apart from the section's rules, so that a null array is reported as a bad argument and
  // not as a forbidden trailer.
  if (!trailers && count) {
    return report(refuse("HTTP/1 trailer array is null"), output.operation);
  }
  if (!zrtHttpTrailerSectionValid(trailers, count)) {
    return report(unwritable(ZHTTP1_ERROR_FORBIDDEN_TRAILER,
                             "HTTP/1 trailer section is invalid or forbidden"),
                  output.operation);
  }
  // There are no views to pass, because the field array is the only input.
  return write(output, {}, {trailers, count}, [&](ByteWriter& sink) {
    putChunkLine(sink, 0);
    putFieldBlock(sink, {trailers, count});
  });
}
