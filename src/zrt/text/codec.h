// What the hexadecimal, Base64 and percent codecs share.
#pragma once

#include "zrt/codec.h"
#include "zrt/core/ascii.h"
#include "zrt/core/output.h"

namespace zrt::text {

inline constexpr ErrorDomain kCodecErrors{"zrt.codec"};

inline zbytesview inputOf(const void* data, size_t size) {
  return {static_cast<cbytes>(data), size};
}

// Where a decoder's New form puts its result. Bytes are of no use without their number.
class NewBytes : public NewBlock {
 public:
  using Result = bytes;

  explicit NewBytes(size_t* size, Site site = {}) : NewBlock(size, site), hasSize_(size) {}

  bool accepts(Region input) const { return hasSize_ && NewBlock::accepts(input); }
  bytes deliver(size_t length, auto write) const {
    return reinterpret_cast<bytes>(NewBlock::deliver(length, write));
  }

 private:
  bool hasSize_;
};

}  // namespace zrt::text
