// Frame headers and masking (RFC 6455, section 5.2), without argument checks.
#pragma once

#include "zrt/core/view.h"
#include "zrt/websocket.h"

namespace zrt::websocket {

inline constexpr uint32 kRsvFlags = ZWS_FRAME_RSV1 | ZWS_FRAME_RSV2 | ZWS_FRAME_RSV3;
inline constexpr uint32 kFrameFlags = ZWS_FRAME_FIN | ZWS_FRAME_MASKED | kRsvFlags;
inline constexpr size_t kLargestControlPayload = 125;

constexpr bool isControl(uint8 opcode) { return opcode >= ZWS_OPCODE_CLOSE; }

constexpr size_t headSize(uint64 payloadSize, bool masked) {
  return (payloadSize <= 125 ? 2 : payloadSize <= UINT16_MAX ? 4 : 10) + masked * ZWS_MASK_SIZE;
}

// MORE leaves `frame` undefined. ERROR sets the current error and `fault`.
[[nodiscard]] zwsframestatus parseHead(ByteSpan input, const zwsframeconfig& config,
                                       zwsframe& frame, zwsframeerrorinfo& fault);
// Returns the size, which is that of headSize().
size_t writeHead(const zwsframe& frame, uint8* output);

// Copies a piece that lies at `offset` in its payload, masking or unmasking it. It may be its own
// output.
void copyMasked(ByteSpan piece, uint8* output, const uint8* key, uint64 offset);

}  // namespace zrt::websocket
