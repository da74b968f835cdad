/*
 * Builds a list of TLS extensions in a buffer that the caller owns. Init binds the buffer with a
 * size of zero; an append then goes through checkAppend, writes at Data + Size and raises Size
 * last, so a refused one leaves the list unchanged. Ready-made data goes through
 * zrtTlsWriterExtension, while NewExtension first measures what a write function puts and then
 * runs it on the buffer.
 */
#include "zrt/tls/message/vector_writer.h"

#include "zrt/tls/message/frame.h"

namespace zrt::tls {
namespace {

constexpr Call kWrite{kErrors, "write-extension"};
constexpr cstr kInvalidWriter = "TLS writer is invalid";

}  // namespace

// A null buffer is valid only with no capacity. Size staying within Capacity is what keeps the
// subtraction in checkAppend from wrapping.
bool isWriter(const ztlswriter* writer) {
  return writer && (writer->Data || !writer->Capacity) && writer->Size <= writer->Capacity;
}

bool checkAppend(const ztlswriter* writer, ztlsextensiontype type, size_t dataSize) {
  if (!isWriter(writer)) return kWrite.refuse("TLS writer or output position is invalid");
  if (uint32(type) > kMax16) {
    return kWrite.fail(ZERR_VALUE, ZTLS_ERROR_EXTENSION,
                       "TLS extension type does not fit the wire format");
  }
  // The list is read back from the buffer on each append, since that is where the types already
  // used are recorded.
  Extensions written({writer->Data, writer->Size});
  if (!written.check()) return false;
  if (written.find(type)) {
    return kWrite.failAt(ZERR_EXISTS, ZTLS_ERROR_EXTENSION,
                         "TLS extension type already exists in the writer", writer->Size);
  }
  size_t size = zrtTlsExtensionSize(dataSize);
  // With a capacity of 10 and 4 bytes written, 6 are free: data of 2 bytes fits with its 4-byte
  // header, data of 3 does not.
  if (size > writer->Capacity - writer->Size) {
    return kWrite.failAt(ZERR_RANGE, ZTLS_ERROR_EXTENSION, "TLS writer capacity is too small",
                         writer->Size);
  }
  // A size of zero passes the capacity test above but still counts as a refusal.
  return size != 0;
}

bool appendNumber(ztlswriter* writer, ztlsextensiontype type, uint16 number) {
  auto write = [&](ByteWriter& out) { writeNumberExtension(out, type, number); };
  return NewExtension(writer, type, write).append();
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsWriterInit(ztlswriter* writer, void* data, size_t capacity) {
  if (!writer || (!data && capacity)) {
    return Call{kErrors, "init-tls-writer"}.refuse("TLS writer or buffer is invalid");
  }
  *writer = {static_cast<bytes>(data), capacity, 0};
  return true;
}

bool zrtTlsWriterReset(ztlswriter* writer) {
  if (!isWriter(writer)) return Call{kErrors, "reset-tls-writer"}.refuse(kInvalidWriter);
  // Only the size goes back; the old bytes stay in the buffer until overwritten.
  writer->Size = 0;
  return true;
}

zbytesview zrtTlsWriterData(const ztlswriter* writer) {
  if (isWriter(writer)) return {writer->Data, writer->Size};
  return Call{kErrors, "get-tls-writer-data"}.refuse(kInvalidWriter).as(zbytesview{});
}

bool zrtTlsWriterExtension(ztlswriter* writer, ztlsextensiontype type, zbytesview data) {
  if (!isValid(data)) return kWrite.refuse("TLS extension data is invalid");
  if (!checkAppend(writer, type, data.Size)) return false;
  ExtensionFrame::write(type, data, writer->Data + writer->Size);
  writer->Size += ZTLS_EXTENSION_HEADER_SIZE + data.Size;
  return true;
}
