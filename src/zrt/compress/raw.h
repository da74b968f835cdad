// Bare DEFLATE with a window of exactly 8 to 15 bits, on top of zlib, which is not exact by itself.
//
// `put(ByteSpan)` takes each piece of output, and stops the work by returning false.
#pragma once

#include <zlib.h>

#include "zrt/compress.h"
#include "zrt/core/error.h"
#include "zrt/core/view.h"

namespace zrt::compress {

inline constexpr ErrorDomain kInflateErrors{"zrt.inflate"};
inline constexpr ErrorDomain kDeflateErrors{"zrt.deflate"};
inline constexpr Call kInflateData{kInflateErrors, ZINFLATE_ERROR_DATA, "inflate-data"};

// How a SYNC or FULL flush ends.
inline constexpr uint8 kSyncTail[] = {0x00, 0x00, 0xFF, 0xFF};

constexpr bool isWindow(int bits) {
  return bits >= ZINFLATE_WINDOW_MIN && bits <= ZINFLATE_WINDOW_MAX;
}

struct Effort {
  int32 level;
  zdeflatestrategy strategy;
  uint8 windowBits;

  bool valid() const {
    return level >= 0 && level <= 10 && uint32(strategy) <= ZDEFLATE_STRATEGY_FIXED &&
           isWindow(windowBits);
  }
  bool operator==(const Effort&) const = default;
};

// The CRC-32 of gzip and PNG, which starts at 0.
inline uint32 extendCrc(uint32 crc, ByteSpan data) {
  return data.empty() ? crc : crc32_z(crc, data.data(), data.size());
}

class Decompressor {
 public:
  enum Status { kHungry, kEnded, kFailed, kFull };

  Decompressor();
  Decompressor(const Decompressor&) = delete;
  ~Decompressor() { inflateEnd(&zlib_); }

  // Begins a stream, which is bare or has the zlib header and checksum.
  [[nodiscard]] bool start(int windowBits, bool wrapped);
  // Begins a bare stream that may refer to the one which has ended.
  void startAnother() { inflateResetKeep(&zlib_); }

  // Takes input until it is used up or the stream ends. Never kFull.
  Status run(ByteSpan& input, auto&& put) {
    for (;;) {
      size_t size = 0;
      Status status = fill(input, size);
      if (size && !put(ByteSpan(output_, size))) return kFailed;
      if (status == kFailed) return report();
      if (status != kFull) return status;
    }
  }

  // Whether the input so far ends with a whole block, on the boundary of a byte.
  bool atBlockEnd() const { return zlib_.data_type == kAtBlockEnd; }

  static Failed failCorrupt() {
    return kInflateData.failPeer("DEFLATE stream is corrupt or truncated");
  }

 private:
  static constexpr int kAtBlockEnd = 128;  // zlib.h tells of this number beside Z_BLOCK.

  Status fill(ByteSpan& input, size_t& size);
  Status report() const;

  z_stream zlib_;
  int lastResult_ = Z_OK;
  bool fullWindow_ = true;
  uint8 output_[32 << 10];
};

class Compressor {
 public:
  Compressor();
  Compressor(const Compressor&) = delete;
  ~Compressor() { deflateEnd(&zlib_); }

  // Begins a stream. The tables are reused if the effort is the same as before.
  [[nodiscard]] bool start(Effort effort);

  [[nodiscard]] bool run(ByteSpan input, zdeflateflush flush, auto&& put) {
    if (input.empty() && flush == ZDEFLATE_FLUSH_NONE) return true;
    for (bool more = true; more;) {
      size_t size = 0;
      if (!fill(input, flush, size) || !put(ByteSpan(output_, size))) return false;
      more = !input.empty() || (size == sizeof output_ && !ended_);
    }
    return true;
  }

 private:
  bool fill(ByteSpan& input, zdeflateflush flush, size_t& size);

  z_stream zlib_;
  Effort effort_ = {};
  bool ended_ = false;
  uint8 output_[16 << 10];
};

}  // namespace zrt::compress
