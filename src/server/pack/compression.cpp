#include "server/pack/compression.h"

#include <lzma.h>

#include <algorithm>

namespace cvn {
namespace {

constexpr lzma_allocator kHeap{
    [](void*, size_t count, size_t size) { return zrtMalloc(count * size); },
    [](void*, void* block) { zrtFree(block); }};

}  // namespace

Compressed compress(zbytesview content) {
  lzma_options_lzma options{};
  if (content.Size <= kPropertiesSize || lzma_lzma_preset(&options, 9)) return {};
  // With the whole dictionary of this level the encoder would take 700 MB for the smallest file.
  options.dict_size = std::clamp<size_t>(content.Size, LZMA_DICT_SIZE_MIN, options.dict_size);
  lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN}};

  zrt::Owned<uint8> data(static_cast<uint8*>(zrtMalloc(content.Size)));
  size_t size = kPropertiesSize;
  if (!data || lzma_properties_encode(filters, data.get()) != LZMA_OK ||
      lzma_raw_buffer_encode(filters, &kHeap, content.Data, content.Size, data.get(), &size,
                             content.Size) != LZMA_OK ||
      size == content.Size) {
    return {};
  }
  return {std::move(data), size};
}

zrt::Owned<uint8> decompress(zbytesview stored, size_t size) {
  lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT}, {LZMA_VLI_UNKNOWN}};
  if (stored.Size < kPropertiesSize ||
      lzma_properties_decode(filters, &kHeap, stored.Data, kPropertiesSize) != LZMA_OK) {
    return nullptr;
  }
  zrt::Owned<lzma_options_lzma> options(static_cast<lzma_options_lzma*>(filters[0].options));
  // Nothing refers back beyond the start, however large a dictionary the writer announces.
  options->dict_size = std::min<size_t>(options->dict_size, size);
  options->ext_flags = LZMA_LZMA1EXT_ALLOW_EOPM;
  lzma_set_ext_size(*options, size);

  zrt::Owned<uint8> data(static_cast<uint8*>(zrtMalloc(size + 1)));
  size_t read = kPropertiesSize, written = 0;
  if (!data || lzma_raw_buffer_decode(filters, &kHeap, stored.Data, &read, stored.Size, data.get(),
                                      &written, size + 1) != LZMA_OK) {
    return nullptr;
  }
  return read == stored.Size && written == size ? std::move(data) : nullptr;
}

uint32 checksum(zbytesview data, uint32 before) { return lzma_crc32(data.Data, data.Size, before); }

}  // namespace cvn
