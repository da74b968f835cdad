// A handshake message and an extension are framed alike: four bytes of type and length, then the
// content.
#pragma once

#include "zrt/tls/message/codec.h"

namespace zrt::tls {

template <size_t kTypeSize>
struct Frame {
  static constexpr size_t kHeaderSize = 4;
  static constexpr size_t kLengthSize = kHeaderSize - kTypeSize;

  // With the header.
  static size_t sizeOf(cbytes header) {
    return kHeaderSize + loadBig<uint32, kLengthSize>(header + kTypeSize);
  }

  // The frame at the start of the input, as a record of type, content and encoded size.
  template <class Record>
  static ztlsresult parse(zbytesview input, Record* record, size_t* required = nullptr) {
    size_t size = input.Size < kHeaderSize ? kHeaderSize : sizeOf(input.Data);
    if (required) *required = size;
    if (input.Size < size) return ZTLS_AGAIN;
    *record = {decltype(record->Type)(loadBig<uint32, kTypeSize>(input.Data)),
               {input.Data + kHeaderSize, size - kHeaderSize},
               size};
    return ZTLS_OK;
  }

  // The content may overlap the output.
  static void write(uint32 type, zbytesview content, void* output) {
    writeAround(content, output, kHeaderSize + content.Size,
                [&](ByteWriter& head) { head.u32(type << 8 * kLengthSize | content.Size); });
  }
};

using MessageFrame = Frame<1>;
using ExtensionFrame = Frame<2>;

}  // namespace zrt::tls
