// Reads what stands around the compressed data of a gzip member (RFC 1952), a byte at a time.
#pragma once

#include "zrt/core/view.h"

namespace zrt::compress {

inline constexpr uint32 kGzipFixedHeaderSize = 10;

class GzipFrame {
 public:
  explicit GzipFrame(uint32 headerLimit = 0) : headerRoom_(headerLimit) {}

  bool inData() const { return part_ == kData; }
  bool complete() const { return part_ == kComplete; }

  // The next byte of the header or the trailer.
  [[nodiscard]] bool take(uint8 byte);
  // For the trailer to be checked against.
  void addDecoded(ByteSpan piece);
  void endData() { part_ = kTrailer; }

 private:
  enum Part { kFixed, kExtraSize, kExtra, kName, kComment, kHeaderCrc, kData, kTrailer, kComplete };

  bool gather(uint8 byte, size_t size);
  bool isPresent(Part part) const;

  Part part_ = kFixed;
  uint8 flags_ = 0;
  uint8 field_[kGzipFixedHeaderSize] = {};
  uint8 fieldSize_ = 0;
  uint16 extraLeft_ = 0;
  uint32 headerRoom_;
  uint32 headerCrc_ = 0;
  uint32 dataCrc_ = 0;
  uint32 dataSize_ = 0;  // Modulo 2^32, as in the trailer.
};

}  // namespace zrt::compress
