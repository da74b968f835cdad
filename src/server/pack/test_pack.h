// Builds app packs for tests, byte by byte and without the reader's records.
#pragma once

#include <lzma.h>

#include <string>
#include <vector>

namespace cvn::test {

struct PackBuilder {
  struct Entry {
    std::string name, stored;
    uint8_t method;
    uint64_t offset, size;
    uint32_t crc;
  };

  static uint32_t crcOf(const std::string& data) {
    return lzma_crc32(reinterpret_cast<const uint8_t*>(data.data()), data.size(), 0);
  }

  static std::string little(uint64_t value, size_t width) {
    return std::string(reinterpret_cast<const char*>(&value), width);
  }

  // Without an end marker.
  static std::string compress(const std::string& data) {
    lzma_options_lzma options;
    lzma_lzma_preset(&options, 0);
    options.ext_flags = 0;
    lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN}};
    std::vector<uint8_t> out(data.size() * 2 + 100);
    size_t size = 5;
    if (lzma_properties_encode(filters, out.data()) != LZMA_OK ||
        lzma_raw_buffer_encode(filters, nullptr, reinterpret_cast<const uint8_t*>(data.data()),
                               data.size(), out.data(), &size, out.size()) != LZMA_OK) {
      std::abort();
    }
    return std::string(out.begin(), out.begin() + size);
  }

  // Add them in the order of their names.
  PackBuilder& add(std::string name, const std::string& content, bool compressed = false) {
    uint64_t offset = entries.empty() ? 64 : entries.back().offset + entries.back().stored.size();
    entries.push_back({name, compressed ? compress(content) : content, compressed, offset,
                       content.size(), crcOf(content)});
    return *this;
  }

  std::string appendTo(const std::string& executable) const {
    std::string data, index;
    for (const Entry& entry : entries) {
      data += entry.stored;
      index += little(entry.name.size(), 2) + entry.name + little(entry.method, 2) +
               little(entry.offset, 8) + little(entry.stored.size(), 4) + little(entry.size, 8) +
               little(entry.crc, 4);
    }
    std::string header = std::string("CVNFHDR", 8) + little(1, 2) + little(64, 2) +
                         little(entries.size(), 4) + little(64, 8) + little(64 + data.size(), 8) +
                         little(88 + data.size() + index.size(), 8) + little(crcOf(index), 4) +
                         std::string(20, 0);
    std::string trailer = std::string("CVNPACK", 8) + little(executable.size(), 8);
    return executable + header + data + index + trailer + little(crcOf(trailer + header), 8);
  }

  std::vector<Entry> entries;
};

}  // namespace cvn::test
