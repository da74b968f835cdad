// The compression of app packs and of the built-in archive: five bytes of LZMA1 properties, then
// the raw stream. Its decoded size is kept elsewhere.
#pragma once

#include "zrt/core/owned.h"

namespace cvn {

constexpr size_t kPropertiesSize = 5;

struct Compressed {
  zrt::Owned<uint8> data;
  size_t size = 0;
};

// The data is null unless it is smaller than `content`.
Compressed compress(zbytesview content);

// Null unless all of `stored` decodes to exactly `size` bytes.
zrt::Owned<uint8> decompress(zbytesview stored, size_t size);

// The CRC-32 of zlib. `before` is that of the bytes that precede `data`.
uint32 checksum(zbytesview data, uint32 before = 0);

}  // namespace cvn
