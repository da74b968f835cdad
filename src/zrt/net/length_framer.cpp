// Frames that carry their length. The peer chooses that number, so every sum is checked.
#include <algorithm>

#include "zrt/core/record.h"
#include "zrt/net/error.h"
#include "zrt/net_frame.h"

namespace zrt::net {
namespace {

constexpr uint32 kGuard = guardOf("LENG");

Failed failFrame(zerrkind kind, zneterror code, cstr message) {
  return kNetErrors.fail(kind, code, "length frame", message);
}

// The order matters: LengthSize is known to fit in MaxFrame before it is subtracted from it.
// Together the checks keep the whole length field inside the largest frame, so that LengthOffset +
// LengthSize can't wrap later on, and the upper bound of 8 keeps the field within the array in
// readLength.
bool isValid(const znetlengthconfig& config) {
  return config.LengthSize >= 1 && config.LengthSize <= 8 && config.LengthSize <= config.MaxFrame &&
         config.LengthOffset <= config.MaxFrame - config.LengthSize &&
         config.Strip <= config.MaxFrame &&
         (config.Order == ZNET_FRAME_BIG_ENDIAN || config.Order == ZNET_FRAME_LITTLE_ENDIAN);
}

bool readLength(const znetlengthconfig& config, const znetbuf* input, uint64* declared) {
  uint8 field[8];
  // Peeking leaves the field in the input, since the frame's size counts it and a later consume
  // takes it away.
  if (zrtNetBufPeek(input, config.LengthOffset, field, config.LengthSize) < config.LengthSize) {
    return failFrame(ZERR_STATE, ZNET_ERROR_FRAME_STATE, "length field is outside the input");
  }
  *declared = 0;
  for (size_t i = 0; i < config.LengthSize; i++) {
    // The place is the byte's weight. The bytes 01 02 give 1 * 256 + 2 = 258 in big endian and 1 +
    // 2 * 256 = 513 in little endian.
    size_t place = config.Order == ZNET_FRAME_LITTLE_ENDIAN ? i : config.LengthSize - 1 - i;
    *declared |= uint64{field[i]} << 8 * place;
  }
  return true;
}

// Size is header plus declared length plus Adjustment. A 4-byte header that declares 10 makes 14;
// where the declared 14 already counts the header, an Adjustment of -4 makes 14 as well.
bool measureFrame(const znetlengthconfig& config, uint64 declared, size_t* size) {
  size_t header = config.LengthOffset + config.LengthSize;
  if (__builtin_add_overflow(header, declared, size)) {
    return failFrame(ZERR_RANGE, ZNET_ERROR_FRAME_LENGTH, "declared frame length overflows");
  }
  // The builtin reports a sum that doesn't fit in size_t, at either end. The sign of Adjustment
  // tells which end it was.
  if (__builtin_add_overflow(*size, config.Adjustment, size)) {
    return config.Adjustment > 0
               ? failFrame(ZERR_RANGE, ZNET_ERROR_FRAME_LENGTH, "adjusted frame length overflows")
               : failFrame(ZERR_VALUE, ZNET_ERROR_FRAME_LENGTH,
                           "adjusted frame length is negative");
  }
  // A frame has to cover its own header, and also the stripped bytes, or else size - Strip would
  // wrap in zrtNetLengthNext.
  if (*size < std::max(header, config.Strip)) {
    return failFrame(ZERR_RANGE, ZNET_ERROR_FRAME_LENGTH, "length frame boundaries are invalid");
  }
  return *size <= config.MaxFrame ||
         failFrame(ZERR_RANGE, ZNET_ERROR_FRAME_LIMIT, "frame exceeds configured limit");
}

}  // namespace
}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

void zrtNetLengthConfigInit(znetlengthconfig* config) {
  // A 4-byte length at the very start, which is stripped from the payload, and frames of up to 1
  // MiB in all, header included.
  if (config) *config = {.LengthSize = 4, .Strip = 4, .MaxFrame = 1 << 20};
}

bool zrtNetLengthInit(znetlengthframer* framer, const znetlengthconfig* config) {
  if (!framer || !config || !isValid(*config)) {
    return failFrame(ZERR_ARGUMENT, ZNET_ERROR_FRAME_CONFIG, "invalid length frame configuration");
  }
  *framer = {*config, kGuard};
  return true;
}

// The framer keeps no progress: each call measures the frame at the front of the input again. The
// caller consumes a frame before asking for the next, or gets the same one.
znetframestatus zrtNetLengthNext(const znetlengthframer* framer, const znetbuf* input,
                                 znetframe* frame) {
  if (!framer || !input || !frame) return fail(ZERR_ARGUMENT).as(ZNET_FRAME_ERROR);
  const znetlengthconfig& config = framer->Config;
  if (framer->Guard != kGuard || !isValid(config)) {
    return failFrame(ZERR_STATE, ZNET_ERROR_FRAME_STATE, "invalid length framer state")
        .as(ZNET_FRAME_ERROR);
  }
  *frame = {};
  if (input->Size < config.LengthOffset + config.LengthSize) return ZNET_FRAME_MORE;
  uint64 declared;
  size_t size;
  // The limit is checked before the body has arrived, so an oversized frame fails on its header
  // instead of making the caller gather input for it.
  if (!readLength(config, input, &declared) || !measureFrame(config, declared, &size)) {
    return ZNET_FRAME_ERROR;
  }
  // With Strip 4 and a declared 10, this waits for 14 bytes and then reports a payload of 10 at
  // offset 4.
  if (input->Size < size) return ZNET_FRAME_MORE;
  *frame = {config.Strip, size - config.Strip, size, declared};
  return ZNET_FRAME_READY;
}
