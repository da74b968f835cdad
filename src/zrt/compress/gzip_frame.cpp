/*
 * Reads a gzip member's header and trailer as a state machine fed single bytes, so input may be
 * cut anywhere. take() gathers a field, checks it and steps to the next part that is present,
 * until the data begins. The decoder then reports its output to addDecoded() and calls endData(),
 * after which take() reads the trailer.
 */
#include "zrt/compress/gzip_frame.h"

#include "zrt/compress/raw.h"
#include "zrt/core/bytes.h"

namespace zrt::compress {
namespace {

constexpr Call kHeader{kInflateErrors, ZINFLATE_ERROR_DATA, "inflate-gzip-header"};
constexpr Call kHeaderLimit{kInflateErrors, ZINFLATE_ERROR_LIMIT, "inflate-gzip-header"};
constexpr Call kTrailerCheck{kInflateErrors, ZINFLATE_ERROR_DATA, "inflate-gzip-trailer"};

enum Flag : uint8 { kHasCrc = 2, kHasExtra = 4, kHasName = 8, kHasComment = 16, kReserved = 0xE0 };

}  // namespace

bool GzipFrame::take(uint8 byte) {
  // The ten fixed bytes count as well: with a limit of 32, the 33rd header byte fails.
  if (part_ < kData && headerRoom_-- == 0) {
    return kHeaderLimit.fail(ZERR_RANGE, "gzip Header exceeds its configured limit");
  }
  // The header checksum covers what precedes it, not its own two bytes.
  if (part_ < kHeaderCrc) headerCrc_ = extendCrc(headerCrc_, {&byte, 1});
  switch (part_) {
    case kFixed:
      if (!gather(byte, kGzipFixedHeaderSize)) return true;
      if (loadBig<uint32, 3>(field_) != 0x1F8B08 || ((flags_ = field_[3]) & kReserved)) {
        return kHeader.failPeer("gzip Header is invalid");
      }
      break;
    case kExtraSize:
      if (!gather(byte, 2)) return true;
      extraLeft_ = loadLittle<uint16>(field_);
      break;
    case kExtra:
      // A length of zero skips this part, so the count cannot wrap.
      if (--extraLeft_) return true;
      break;
    case kName:
    case kComment:
      if (byte) return true;
      break;
    case kHeaderCrc:
      if (!gather(byte, 2)) return true;
      if (loadLittle<uint16>(field_) != uint16(headerCrc_)) {
        return kHeader.failPeer("gzip Header checksum is invalid");
      }
      break;
    default:
      if (!gather(byte, 8)) return true;
      if (loadLittle<uint32>(field_) != dataCrc_ || loadLittle<uint32>(field_ + 4) != dataSize_) {
        return kTrailerCheck.failPeer("gzip trailer checksum or size is invalid");
      }
  }
  // Flags of 16 lead from the fixed part straight to the comment. Data, trailer and completion
  // count as present, which ends the loop.
  do {
    part_ = Part(part_ + 1);
  } while (!isPresent(part_));
  return true;
}

void GzipFrame::addDecoded(ByteSpan piece) {
  dataCrc_ = extendCrc(dataCrc_, piece);
  dataSize_ += piece.size();
}

// True when the field has its `size` bytes.
bool GzipFrame::gather(uint8 byte, size_t size) {
  field_[fieldSize_++] = byte;
  if (fieldSize_ < size) return false;
  fieldSize_ = 0;
  return true;
}

bool GzipFrame::isPresent(Part part) const {
  switch (part) {
    case kExtraSize:
      return flags_ & kHasExtra;
    case kExtra:
      return extraLeft_ != 0;
    case kName:
      return flags_ & kHasName;
    case kComment:
      return flags_ & kHasComment;
    case kHeaderCrc:
      return flags_ & kHasCrc;
    default:
      return true;
  }
}

}  // namespace zrt::compress
