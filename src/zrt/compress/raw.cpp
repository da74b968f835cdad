#include "zrt/compress/raw.h"

#include <algorithm>

namespace zrt::compress {
namespace {

// zlib counts in 32 bits.
constexpr size_t kLargestFeed = 1 << 30;
constexpr int kMemoryLevel = 8;

constexpr int kZlibFlushes[] = {Z_NO_FLUSH, Z_SYNC_FLUSH, Z_FULL_FLUSH, Z_FINISH};
static_assert(ZDEFLATE_STRATEGY_FILTERED == Z_FILTERED && ZDEFLATE_STRATEGY_FIXED == Z_FIXED);

constexpr z_stream kOnOurHeap = {
    .zalloc = [](void*, uInt count, uInt size) { return zrtMalloc(size_t{count} * size); },
    .zfree = [](void*, void* block) { zrtFree(block); }};

// One call of inflate or deflate, which moves `input` on and adds to `size`.
int advance(z_stream& zlib, int (*step)(z_stream*, int), int flush, ByteSpan& input,
            std::span<uint8> room, size_t& size) {
  size_t offered = std::min(input.size(), kLargestFeed);
  zlib.next_in = const_cast<uint8*>(input.data());
  zlib.avail_in = offered;
  zlib.next_out = room.data();
  zlib.avail_out = room.size();
  int result = step(&zlib, offered == input.size() ? flush : Z_NO_FLUSH);
  input = input.subspan(offered - zlib.avail_in);
  size += room.size() - zlib.avail_out;
  return result;
}

}  // namespace

Decompressor::Decompressor() : zlib_(kOnOurHeap) {}

bool Decompressor::start(int windowBits, bool wrapped) {
  fullWindow_ = windowBits == MAX_WBITS;
  int bits = wrapped ? windowBits : -windowBits;
  return (zlib_.state ? inflateReset2(&zlib_, bits) : inflateInit2(&zlib_, bits)) == Z_OK;
}

// zlib lets a match reach through the window and all that the same call has written. With one byte
// a call that is the window alone. The largest window needs no such care: no match can exceed it.
Decompressor::Status Decompressor::fill(ByteSpan& input, size_t& size) {
  while (size < sizeof output_) {
    std::span room(output_ + size, fullWindow_ ? sizeof output_ - size : 1);
    lastResult_ = advance(zlib_, inflate, Z_NO_FLUSH, input, room, size);
    if (lastResult_ == Z_STREAM_END) return kEnded;
    if (lastResult_ != Z_OK && lastResult_ != Z_BUF_ERROR) return kFailed;
    if (zlib_.avail_out && input.empty()) return kHungry;
  }
  return kFull;
}

Decompressor::Status Decompressor::report() const {
  return (lastResult_ == Z_MEM_ERROR ? fail(ZERR_MEMORY) : failCorrupt()).as(kFailed);
}

Compressor::Compressor() : zlib_(kOnOurHeap) {}

// zlib refuses 8 bits, but always stays 262 bytes short of its window: 9 bits reach back 250.
bool Compressor::start(Effort effort) {
  ended_ = false;
  if (zlib_.state && effort == effort_) return deflateReset(&zlib_) == Z_OK;
  deflateEnd(&zlib_);
  effort_ = effort;
  return deflateInit2(&zlib_, std::min(effort.level, Z_BEST_COMPRESSION), Z_DEFLATED,
                      -std::max<int>(effort.windowBits, 9), kMemoryLevel, effort.strategy) == Z_OK;
}

bool Compressor::fill(ByteSpan& input, zdeflateflush flush, size_t& size) {
  int result = advance(zlib_, deflate, kZlibFlushes[flush], input, output_, size);
  ended_ = result == Z_STREAM_END;
  if (result == Z_BUF_ERROR && flush != ZDEFLATE_FLUSH_NONE) {
    // zlib skips a flush with nothing new, but callers count on its empty stored block.
    output_[0] = 0;
    size = std::ranges::copy(kSyncTail, output_ + 1).out - output_;
  }
  return result != Z_STREAM_ERROR ||
         kDeflateErrors.fail(ZERR_INTERNAL, ZDEFLATE_ERROR_CODEC, "write-deflate",
                             "Deflate codec entered an invalid state");
}

}  // namespace zrt::compress
