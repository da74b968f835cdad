// The error domains of this folder, and how its writers end.
#pragma once

#include "zrt/core/arguments.h"
#include "zrt/websocket_stream.h"

namespace zrt::websocket {

inline constexpr ErrorDomain kFrameErrors{"zrt.websocket.frame"};
inline constexpr ErrorDomain kCloseErrors{"zrt.websocket.close"};
inline constexpr ErrorDomain kMessageErrors{"zrt.websocket.message"};
inline constexpr ErrorDomain kHandshakeErrors{"zrt.websocket.handshake"};
inline constexpr ErrorDomain kDeflateErrors{"zrt.websocket.deflate"};
inline constexpr ErrorDomain kStreamErrors{"zrt.websocket.stream"};

// The whole of an Init function.
template <class Record>
void initRecord(const Call& call, Record* record, const std::type_identity_t<Record>& value,
                cstr refusal) {
  if (areUsable({record})) {
    storeUnaligned(record, value);
  } else {
    call.refuse(refusal);
  }
}

// Stores the size of a writer's result, and the result if there is an output.
inline bool deliver(const Call& call, ByteSpan result, void* output, size_t capacity, size_t* size,
                    int32 shortCode, cstr shortMessage) {
  storeUnaligned(size, result.size());
  if (!output) return true;
  if (capacity < result.size()) return call.fail(ZERR_RANGE, shortCode, shortMessage);
  ByteWriter(output, capacity).put(result);
  return true;
}

constexpr bool isRole(zwsrole role) { return role == ZWS_ROLE_CLIENT || role == ZWS_ROLE_SERVER; }

}  // namespace zrt::websocket
