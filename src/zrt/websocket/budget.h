// How many bytes each sort of frame may add to those that wait to be sent.
//
// Each sort leaves room for the ones that matter more. So however full messages make the queue, a
// Ping fits, after that the automatic Pong, and after that the Close.
#pragma once

#include <algorithm>

#include "zrt/websocket/frame.h"

namespace zrt::websocket {

// The number is that of the control frames which one of this sort leaves room for.
enum class FrameSort { kClose = 0, kAutoPong = 1, kControl = 2, kData = 3 };

struct SendBudget {
  static constexpr size_t kRecordSize = 16384;

  size_t limit;
  size_t controlReserve;
  bool masked;
  size_t recordOverhead = 0;  // What TLS adds to each kRecordSize bytes.

  constexpr size_t onWire(size_t size) const {
    return size + recordOverhead * ((size + kRecordSize - 1) / kRecordSize);
  }
  // `payloadSize` is at most ZWS_FRAME_PAYLOAD_MAX, so nothing overflows.
  constexpr size_t cost(size_t payloadSize) const {
    return onWire(headSize(payloadSize, masked) + payloadSize);
  }

  // With nothing pending, this is the most that such a frame can ever have.
  constexpr size_t room(FrameSort sort, size_t pending = 0) const {
    size_t kept = sort == FrameSort::kData ? controlReserve : controlFrames(sort);
    size_t left = limit - std::min(limit, pending);
    return left - std::min(left, kept);
  }

  constexpr bool valid() const {
    return controlReserve >= controlFrames(FrameSort::kData) && room(FrameSort::kData) >= cost(0);
  }

 private:
  constexpr size_t controlFrames(FrameSort sort) const {
    return static_cast<size_t>(sort) * cost(kLargestControlPayload);
  }
};

}  // namespace zrt::websocket
